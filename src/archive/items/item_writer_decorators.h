#pragma once

#include "archive/items/item_writer.h"

namespace VizOdiziv {

// The base of writers that support few operations. All but Close throw OperationNotSupported.
class InvalidItemWriter : public ItemWriter {
public:
    void WriteProperties(uint32_t, const PropertyTree&) override { Refuse(); }
    std::shared_ptr<RandomAccessOutputStream> CreateBlob(const BlockInfo&) override { Refuse(); }
    void WriteBlob(const BlobData&) override { Refuse(); }
    std::shared_ptr<PathBuilder> GetPath() override { Refuse(); }
    std::shared_ptr<ItemWriter> CreateChild(uint32_t, const ItemUid&) override { Refuse(); }
    std::shared_ptr<ItemWriter> CreateReferencedChild(uint32_t, const ItemUid&) override {
        Refuse();
    }
    void AddChildReference(const ItemUid&) override { Refuse(); }
    void RemoveChild(const Common::String&) override { Refuse(); }
    void AddChild(const ChildItemData&) override { Refuse(); }
    void Close() override {}

private:
    [[noreturn]] static void Refuse(Common::Here here = {});  // names the operation
};

// Writes items of another backup into that of `backup_time`. Where the main properties of an item
// have a "BackupTime" they get this one. The main properties are those of `rank`, and below this
// item those of each item's own rank.
class BackupTimeOverridingItemWriter final : public ItemWriterDelegate {
public:
    BackupTimeOverridingItemWriter(std::shared_ptr<ItemWriter> writer, uint32_t rank,
                                   int64_t backup_time)
        : ItemWriterDelegate(std::move(writer)), rank_(rank), backup_time_(backup_time) {}

    void WriteProperties(uint32_t rank, const PropertyTree& properties) override;
    void AddChild(const ChildItemData& child) override { ItemWriter::AddChild(child); }

private:
    std::shared_ptr<ItemWriter> WrapChild(std::shared_ptr<ItemWriter> child, uint32_t rank,
                                          const ItemUid&) override {
        return std::make_shared<BackupTimeOverridingItemWriter>(std::move(child), rank,
                                                                backup_time_);
    }

    const uint32_t rank_;
    const int64_t backup_time_;
};

}  // namespace VizOdiziv
