/*
 * Turns the calls on a storage writer, its items and its blobs into lines of text in one shared
 * list, so that a test can compare what was written and in which order. Items and blobs hold a
 * plain reference to the storage and report through it, so the storage must outlive them. Two ways
 * lead to the list: Note lets OnCall hear the call first, while Record only appends and serves the
 * destructors.
 */
#pragma once

#include <functional>
#include <mutex>

#include "archive/items/item_storage.h"

namespace VizOdiziv {

// The writing side of a storage, which only takes note of its calls. An item goes by its path:
//
//     CreateChild a/b, WriteProperties a/b 0, AddChildReference a/b c, AddChild a/b/d, Close a/b
//
// and so do the bytes of its blobs: "Write a/b 123", "CloseBlob a/b". What ends without Close is
// noted as "Drop a/b" or "DropBlob a/b".
class RecordingStorage final : public ItemStorageWriter {
public:
    // Hears of every call before it is carried out, except for a drop. It may wait, or throw what
    // the call is to throw. Set it while nobody calls.
    std::function<void(const std::string& call)> OnCall;

    std::vector<std::string> TakeCalls() {
        const std::lock_guard guard(mutex_);
        // Leaves an empty list behind, so a call is handed out once and the next check starts
        // afresh.
        return std::exchange(calls_, {});
    }

    std::shared_ptr<ItemWriter> OpenRoot(const PropertyTree&,
                                         const std::shared_ptr<LinkResolver>&) override {
        Note("OpenRoot");
        // The root has an empty path, so its own lines end in a space: "Close " is the root's,
        // "Close" the storage's.
        return std::make_shared<Item>(*this, "");
    }
    void DeleteBackups(const DeletionPlan&, const std::shared_ptr<PropertyNameEncoder>&) override {
        Note("DeleteBackups");
    }
    void Save() override { Note("Save"); }
    bool Close(bool update_metadata) override {
        Note(update_metadata ? "Close, updating metadata" : "Close");
        // StorageSession::Commit takes this for is_changed and, in append mode, passes it on to
        // the place.
        return true;
    }
    void SetWriteSpeed(uint32_t speed) override { Note("SetWriteSpeed " + std::to_string(speed)); }

private:
    // When OnCall throws, the call isn't recorded. In the Close of an item or a blob is_closed_
    // then stays false, so a drop is noted once the object goes.
    void Note(const std::string& call) {
        // Runs before the mutex is taken, so it may wait while other threads go on recording, and
        // may itself call TakeCalls.
        if (OnCall) OnCall(call);
        Record(call);
    }
    // Leaves OnCall out because destructors come here, and an exception that leaves a destructor
    // ends the program.
    void Record(const std::string& call) {
        const std::lock_guard guard(mutex_);
        calls_.push_back(call);
    }

    class Blob final : public RandomAccessOutputStream {
    public:
        Blob(RecordingStorage& storage, std::string item)
            : storage_(storage), item_(std::move(item)) {}
        ~Blob() override {
            if (!is_closed_) storage_.Record("DropBlob " + item_);
        }

        // No position is kept: this stays 0 whatever was written or set.
        uint64_t GetPosition() override { return 0; }
        void SetPosition(uint64_t position) override { Note("SetPosition", position); }
        void Write(std::shared_ptr<Buffer> data) override { Note("Write", ToText(*data)); }
        void PWrite(uint64_t offset, std::shared_ptr<Buffer> data) override {
            Note("PWrite", std::to_string(offset) + " " + ToText(*data));
        }
        void Truncate(uint64_t size) override { Note("Truncate", size); }
        void Close() override {
            storage_.Note("CloseBlob " + item_);
            is_closed_ = true;
        }

    private:
        // Puts the path between the call and its argument: PWrite of "xy" at offset 5 in a/b
        // becomes "PWrite a/b 5 xy".
        void Note(const std::string& call, const std::string& argument) {
            storage_.Note(call + " " + item_ + " " + argument);
        }
        void Note(const std::string& call, uint64_t argument) {
            Note(call, std::to_string(argument));
        }

        RecordingStorage& storage_;
        const std::string item_;
        bool is_closed_ = false;
    };

    class Item final : public ItemWriter {
    public:
        Item(RecordingStorage& storage, std::string path)
            : storage_(storage), path_(std::move(path)) {}
        ~Item() override {
            if (!is_closed_) storage_.Record("Drop " + path_);
        }

        void WriteProperties(uint32_t rank, const PropertyTree& properties) override {
            std::string call = "WriteProperties " + path_ + " " + std::to_string(rank);
            // The properties follow the rank on the same line, in the order of the tree: rank 0
            // with A set to the text x gives "WriteProperties a/b 0 A=x".
            for (const auto& [name, value] : properties)
                call += " " + name + "=" + ExtractPropertyValue<std::string>(value);
            storage_.Note(call);
        }
        std::shared_ptr<RandomAccessOutputStream> CreateBlob(const BlockInfo&) override {
            storage_.Note("CreateBlob " + path_);
            return std::make_shared<Blob>(storage_, path_);
        }
        void WriteBlob(const BlobData& blob) override {
            storage_.Note("WriteBlob " + path_ + " " + ToText(*blob.Data));
        }
        std::shared_ptr<PathBuilder> GetPath() override { return nullptr; }
        std::shared_ptr<ItemWriter> CreateChild(uint32_t, const ItemUid& uid) override {
            return Create("CreateChild ", uid);
        }
        std::shared_ptr<ItemWriter> CreateReferencedChild(uint32_t, const ItemUid& uid) override {
            return Create("CreateReferencedChild ", uid);
        }
        void AddChildReference(const ItemUid& uid) override {
            storage_.Note("AddChildReference " + path_ + " " + Common::Utf8FromUtf16(uid.FullPath));
        }
        void RemoveChild(const Common::String& name) override {
            storage_.Note("RemoveChild " + GetChildPath(name));
        }
        void AddChild(const ChildItemData& child) override {
            // Only the path and the bytes of the blob are noted. The rank and the properties of
            // the child don't show, so a test can't tell them from this line.
            storage_.Note("AddChild " + GetChildPath(child.Uid.FullPath) +
                          (child.Blob ? " " + ToText(*child.Blob->Data) : ""));
        }
        void Close() override {
            storage_.Note("Close " + path_);
            is_closed_ = true;
        }

    private:
        // Leaves out the slash below the root: b under the empty path is "b", under a it is "a/b".
        std::string GetChildPath(const Common::String& name) const {
            return path_ + (path_.empty() ? "" : "/") + Common::Utf8FromUtf16(name);
        }
        // Notes the call before it makes the item, so when OnCall throws there is no item, and no
        // drop is noted later.
        std::shared_ptr<ItemWriter> Create(const char* call, const ItemUid& uid) {
            const std::string path = GetChildPath(uid.FullPath);
            storage_.Note(call + path);
            return std::make_shared<Item>(storage_, path);
        }

        RecordingStorage& storage_;
        const std::string path_;
        bool is_closed_ = false;
    };

    // Takes the length from the buffer, so zero bytes within the data are kept.
    static std::string ToText(Buffer& data) {
        return {reinterpret_cast<const char*>(data.GetData()), data.GetDataSize()};
    }

    std::mutex mutex_;
    std::vector<std::string> calls_;
};

}  // namespace VizOdiziv
