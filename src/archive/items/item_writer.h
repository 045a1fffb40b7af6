#pragma once

#include "archive/items/item_reader.h"
#include "io/paths/item_path.h"

namespace VizOdiziv {

using StorageItemOptions = std::shared_ptr<const PropertyTree>;  // of a root; null is none

struct BlobData {
    BlockInfo Tag;
    std::shared_ptr<Buffer> Data;  // may be read later, so nobody changes it once it is handed over
};

// A whole item: what AddChild writes at once.
struct ChildItemData {
    uint32_t Rank = 0;
    ItemUid Uid;  // with the item's own name for its path
    PropertySets Properties = {};
    std::optional<BlobData> Blob = {};
};

class DataWriter {
public:
    virtual void WriteProperties(uint32_t rank, const PropertyTree& properties) = 0;

    // The stream's Close completes the blob.
    virtual std::shared_ptr<RandomAccessOutputStream> CreateBlob(const BlockInfo& blob) = 0;

    virtual void WriteBlob(const BlobData& blob);  // by CreateBlob

    virtual ~DataWriter() = default;
};

// Writes one item, on one thread at a time; the writers of an ArchiveSession take several.
class ItemWriter : public DataWriter {
public:
    virtual std::shared_ptr<PathBuilder> GetPath() = 0;

    // Children are open beside their parent, and are closed before it. Their uid holds their own
    // name for its path.
    virtual std::shared_ptr<ItemWriter> CreateChild(uint32_t rank, const ItemUid& uid) = 0;

    // The same for an item that others refer to. No storage here supports it.
    virtual std::shared_ptr<ItemWriter> CreateReferencedChild(uint32_t rank,
                                                              const ItemUid& uid) = 0;

    // Shows an existing item, named by its whole path, below this one.
    virtual void AddChildReference(const ItemUid& uid) = 0;

    // Does nothing in the storages here: what is written stays. The root of "SqliteRanked" refuses.
    virtual void RemoveChild(const Common::String& name) = 0;

    virtual void AddChild(const ChildItemData& child);  // by CreateChild and the child's Close

    // Completes the item. One that is destroyed without it is abandoned.
    virtual void Close() = 0;
};

// The base of writers that change some operations of another one.
class ItemWriterDelegate : public ItemWriter {
public:
    explicit ItemWriterDelegate(std::shared_ptr<ItemWriter> writer) : writer_(std::move(writer)) {}

    void WriteProperties(uint32_t rank, const PropertyTree& properties) override {
        writer_->WriteProperties(rank, properties);
    }
    std::shared_ptr<RandomAccessOutputStream> CreateBlob(const BlockInfo& blob) override {
        return writer_->CreateBlob(blob);
    }
    void WriteBlob(const BlobData& blob) override { writer_->WriteBlob(blob); }
    std::shared_ptr<PathBuilder> GetPath() override { return writer_->GetPath(); }
    std::shared_ptr<ItemWriter> CreateChild(uint32_t rank, const ItemUid& uid) override {
        return WrapChild(writer_->CreateChild(rank, uid), rank, uid);
    }
    std::shared_ptr<ItemWriter> CreateReferencedChild(uint32_t rank, const ItemUid& uid) override {
        return WrapChild(writer_->CreateReferencedChild(rank, uid), rank, uid);
    }
    void AddChildReference(const ItemUid& uid) override { writer_->AddChildReference(uid); }
    void RemoveChild(const Common::String& name) override { writer_->RemoveChild(name); }
    void AddChild(const ChildItemData& child) override { writer_->AddChild(child); }
    void Close() override { writer_->Close(); }

protected:
    // The children that the two operations above create pass through this.
    virtual std::shared_ptr<ItemWriter> WrapChild(std::shared_ptr<ItemWriter> child, uint32_t,
                                                  const ItemUid&) {
        return child;
    }

    const std::shared_ptr<ItemWriter> writer_;
};

}  // namespace VizOdiziv
