#pragma once

#include "archive/format/item.h"
#include "archive/format/writing/output_item.h"

namespace ArchiveApi {

// An item that is being written, as users see it. It keeps the items above it open as well, which
// must not be closed before it.
class OutputItemImpl final : public Item {
public:
    OutputItemImpl(std::shared_ptr<OutputItem> item, std::shared_ptr<void> parent)
        : parent_(std::move(parent)), item_(std::move(item)) {}

    uint64_t GetId() override { return item_->GetId(); }
    std::shared_ptr<Item> CreateSubitem() override;
    std::shared_ptr<Item> CreateLinkedSubitem(uint64_t link_to) override;
    std::shared_ptr<Item> GetLinkedItem() override;
    std::shared_ptr<Item> GetRootLinkedItem() override { return nullptr; }
    std::shared_ptr<Item> FindSubitem(uint64_t) override { return nullptr; }
    void WriteAttribute(uint32_t id, uint32_t kind, const void* data, uint64_t size) override;
    void DeriveNonresidentAttributes(Item& source) override;
    void ResetAttribute(uint32_t id, uint32_t kind) override;
    void AppendAttribute(uint32_t id, uint32_t kind) override;
    void SetKeyPoint(uint64_t offset) override { item_->SetKeyPoint(offset); }
    // Its items can only tell their id and their linked item. One whose record is written already
    // can't be had: InvalidApiUsage.
    std::shared_ptr<ItemEnumerator> EnumSubitems() override;
    std::shared_ptr<AttributeEnumerator> EnumAttributes(uint32_t kind) override;  // resident only
    void Close() override { item_->Close(); }
    std::shared_ptr<Item> Clone() override { return std::make_shared<OutputItemImpl>(*this); }

private:
    std::shared_ptr<void> parent_;  // goes after the item
    std::shared_ptr<OutputItem> item_;
};

}  // namespace ArchiveApi
