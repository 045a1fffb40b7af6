#pragma once

#include "archive/format/item.h"
#include "archive/format/reading/input_item.h"

namespace ArchiveApi {

// An item that was read, as users see it.
class InputItemImpl final : public Item {
public:
    explicit InputItemImpl(std::shared_ptr<InputItem> item) : item_(std::move(item)) {}

    uint64_t GetId() override { return item_->GetId(); }
    std::shared_ptr<Item> GetLinkedItem() override;
    std::shared_ptr<Item> GetRootLinkedItem() override;
    std::shared_ptr<Item> FindSubitem(uint64_t id) override;
    std::shared_ptr<ItemEnumerator> EnumLinkedFromItems(uint64_t largest_id) override;
    std::shared_ptr<ItemEnumerator> EnumLinkedToItems() override;
    std::shared_ptr<ItemEnumerator> EnumSubitems() override;
    // The non-resident ones are those of its prototype, if it has one.
    std::shared_ptr<AttributeEnumerator> EnumAttributes(uint32_t kind) override;
    void InvalidateItem() override { item_->InvalidateItem(); }
    bool IsItemInvalidated() override { return item_->IsItemInvalidated(); }
    bool IsItemPartiallyBroken() override;
    void Close() override {}
    std::shared_ptr<Item> Clone() override { return std::make_shared<InputItemImpl>(*this); }

private:
    std::shared_ptr<InputItem> item_;
};

std::shared_ptr<Item> WrapItem(std::shared_ptr<InputItem> item);  // null stays null

// Over the children that are not invalidated.
std::shared_ptr<ItemEnumerator> EnumChildren(std::shared_ptr<InputItem> item);

}  // namespace ArchiveApi
