/*
 * Turns a tree of item writers and blob streams into calls on one client write session, which
 * knows items and blobs by number. A writer checks that it is still active and passes its number
 * along; a child gets a new number from the session and a longer path. Close commits and
 * destruction without it rolls back, and either way Finalize gives the number back to the session.
 */
#include "archive/sessions/client/simple_item_writer.h"

#include "archive/places/archive_place.h"
#include "core/common/exception.h"
#include "core/file/messages.h"
#include "io/transactable.h"

namespace VizOdiziv {
namespace {

// Properties of other ranks are computed, and storages refuse empty ones.
bool AreStored(uint32_t rank, const PropertyTree& properties) {
    // The last stored rank itself still counts as stored.
    return rank <= kLastStoredRank && !properties.empty();
}

class ClientBlobOutputStream final : public RandomAccessOutputStream, Transactable {
public:
    // Takes over a number that the session has already given out, and from then on has to close
    // it.
    ClientBlobOutputStream(std::shared_ptr<ClientWriteSession> session, uint64_t blob)
        : session_(std::move(session)), blob_(blob) {}
    ~ClientBlobOutputStream() override { Rollback(); }

    void Write(std::shared_ptr<Buffer> buffer) override {
        EnsureActive();
        // Read before the buffer is moved away in the next call.
        const uint64_t size = buffer->GetDataSize();
        session_->WriteToBlob(blob_, position_, std::move(buffer), true);
        // Reached only if the session took the data, so a write that throws leaves the position
        // where it was.
        position_ += size;
    }
    // Writes at the given offset and leaves position_ for the next Write as it is.
    void PWrite(uint64_t offset, std::shared_ptr<Buffer> buffer) override {
        EnsureActive();
        session_->WriteToBlob(blob_, offset, std::move(buffer), false);
    }
    // The position does not follow, even if it now lies beyond the new size.
    void Truncate(uint64_t size) override {
        EnsureActive();
        session_->TruncateBlob(blob_, size);
    }
    uint64_t GetPosition() override { return position_; }
    void SetPosition(uint64_t position) override { position_ = position; }
    void Close() override { Commit(); }

private:
    void Finalize(bool commit) override { session_->CloseBlob(blob_, commit); }

    const std::shared_ptr<ClientWriteSession> session_;
    const uint64_t blob_;
    uint64_t position_ = 0;
};

class SimpleItemWriter final : public ItemWriter, Transactable {
public:
    SimpleItemWriter(std::shared_ptr<ClientWriteSession> session, uint64_t item,
                     std::shared_ptr<PathBuilder> path, uint32_t mode)
        : session_(std::move(session)), item_(item), path_(std::move(path)), mode_(mode) {}
    ~SimpleItemWriter() override { Rollback(); }

    // Properties that are not stored are dropped silently; the caller gets no error.
    void WriteProperties(uint32_t rank, const PropertyTree& properties) override {
        EnsureActive();
        if (AreStored(rank, properties)) session_->WriteProperties(item_, rank, properties);
    }
    // The stream shares the session but not this writer, so it can be used after the writer has
    // gone.
    std::shared_ptr<RandomAccessOutputStream> CreateBlob(const BlockInfo& blob) override {
        EnsureActive();
        return std::make_shared<ClientBlobOutputStream>(session_,
                                                        session_->CreateBlob(item_, blob));
    }
    void WriteBlob(const BlobData& blob) override {
        EnsureActive();
        session_->AddBlob(item_, blob);
    }
    std::shared_ptr<PathBuilder> GetPath() override {
        EnsureActive();
        return path_;
    }
    std::shared_ptr<ItemWriter> CreateChild(uint32_t rank, const ItemUid& uid) override {
        EnsureActive();
        return CreateItem(rank, uid, false);
    }
    // A child that stands for an item of another backup makes sense only in an archive based on
    // changes, so other base modes fail here before the session is called.
    std::shared_ptr<ItemWriter> CreateReferencedChild(uint32_t rank, const ItemUid& uid) override {
        EnsureActive();
        Common::CheckExpression(GetBaseMode(mode_) == MODE_APPEND_CHANGES,
                                "IsChangeBasedMode(Mode)");
        return CreateItem(rank, uid, true);
    }
    // The name is checked for a NUL but not added to the path, so an empty one is not refused here
    // as it is for children.
    void AddChildReference(const ItemUid& uid) override {
        EnsureActive();
        CheckName(uid.FullPath);
        session_->CreateReference(item_, uid);
    }
    void RemoveChild(const Common::String& name) override {
        EnsureActive();
        session_->RemoveChild(item_, name);
    }
    void AddChild(const ChildItemData& child) override {
        EnsureActive();
        // The path is thrown away; the call is here for its refusal of bad names.
        MakeChildPath(child.Uid.FullPath);
        ChildItemData stored = child;
        // Applies to a whole child the filter that WriteProperties applies to one set: of filled
        // sets for kLastStoredRank and the rank after it, just the first remains.
        std::erase_if(stored.Properties,
                      [](const auto& set) { return !AreStored(set.first, set.second); });
        session_->AddItem(item_, std::move(stored));
    }
    void Close() override { Commit(); }

private:
    // Storages read a name up to its first NUL.
    static void CheckName(const Common::String& name) {
        if (name.find(u'\0') != name.npos)
            throw Common::Error(Messages::InvalidUsage).With("path", name);
    }
    std::shared_ptr<PathBuilder> MakeChildPath(const Common::String& name) const {
        CheckName(name);
        return path_->AddChild(name);  // refuses an empty one
    }

    // A refusal after the session has given out the number would leave an item that no writer
    // closes.
    std::shared_ptr<ItemWriter> CreateItem(uint32_t rank, const ItemUid& uid, bool is_referenced) {
        auto path = MakeChildPath(uid.FullPath);  // first, since it may refuse the name
        return std::make_shared<SimpleItemWriter>(
            session_, session_->CreateItem(item_, rank, uid, is_referenced), std::move(path),
            mode_);
    }
    void Finalize(bool commit) override { session_->CloseItem(item_, commit); }

    const std::shared_ptr<ClientWriteSession> session_;
    const uint64_t item_;
    const std::shared_ptr<PathBuilder> path_;
    const uint32_t mode_;
};

}  // namespace

std::unique_ptr<ItemWriter> CreateSimpleItemWriter(std::shared_ptr<ClientWriteSession> session,
                                                   const Common::String& storage_name,
                                                   const StorageItemOptions& options,
                                                   uint32_t mode) {
    // The root gets an empty path, and each child writer extends that of its parent.
    const uint64_t item = session->OpenStorageItem(storage_name, options);
    return std::make_unique<SimpleItemWriter>(std::move(session), item, CreatePathBuilder({}),
                                              mode);
}

}  // namespace VizOdiziv
