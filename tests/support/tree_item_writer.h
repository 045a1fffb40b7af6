/*
 * Builds TreeItem values in memory behind the ItemWriter interface. A writer fills an item of its
 * own, and Close moves it into the list it was given, which for a child is the parent's Children.
 * Child writers and blobs refer to the parent's item, so they must be closed before the parent is,
 * and mustn't be used once it is gone.
 */
#pragma once

#include "io/streams/forward_only_streams.h"
#include "support/item_tree.h"

namespace VizOdiziv {

// Makes the items of an ItemTree. What is dropped without Close isn't there.
//
//     std::vector<TreeItem> items;
//     TreeItemWriter writer(items);
class TreeItemWriter final : public ItemWriter {
public:
    explicit TreeItemWriter(std::vector<TreeItem>& siblings, TreeItem item = {})
        : siblings_(siblings), item_(std::move(item)) {}

    void WriteProperties(uint32_t rank, const PropertyTree& properties) override {
        // Replaces what was written for this rank before; nothing is merged.
        item_.Properties[rank] = properties;
    }
    std::shared_ptr<RandomAccessOutputStream> CreateBlob(const BlockInfo& blob) override {
        return CreateRandomAccessOutputStreamStub(std::make_unique<Blob>(item_, blob));
    }
    std::shared_ptr<PathBuilder> GetPath() override { return nullptr; }
    std::shared_ptr<ItemWriter> CreateChild(uint32_t rank, const ItemUid& uid) override {
        return std::make_shared<TreeItemWriter>(item_.Children, TreeItem{.Uid = uid, .Rank = rank});
    }
    std::shared_ptr<ItemWriter> CreateReferencedChild(uint32_t rank, const ItemUid& uid) override {
        // The tree keeps no trace of the difference: the child isn't marked as a reference.
        return CreateChild(rank, uid);
    }
    void AddChildReference(const ItemUid& uid) override {
        item_.Children.push_back({.Uid = uid, .IsReference = true});
    }
    void RemoveChild(const Common::String& name) override {
        // Removes every closed child or reference with this path, whatever its type or time. One
        // still being written isn't in the list yet and stays.
        std::erase_if(item_.Children,
                      [&](const auto& child) { return child.Uid.FullPath == name; });
    }
    // Leaves the item moved from, so call it once and last.
    void Close() override { siblings_.push_back(std::move(item_)); }

private:
    struct Blob final : OutputStream {
        Blob(TreeItem& owner, const BlockInfo& info) : item(owner), tag(info) {}

        void Write(std::shared_ptr<Buffer> data) override {
            bytes.insert(bytes.end(), data->GetData(), data->GetData() + data->GetDataSize());
        }
        void Close() override { item.Blobs.push_back({tag, CreateBufferOverBlob(bytes)}); }

        TreeItem& item;
        const BlockInfo tag;
        std::vector<uint8_t> bytes;
    };

    std::vector<TreeItem>& siblings_;
    TreeItem item_;
};

}  // namespace VizOdiziv
