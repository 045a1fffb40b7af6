/*
 * Puts the Item interface over InputItem, so that users need not deal with the archive's lock.
 * Facades and enumerators share ownership of what they read, which keeps it open. Calls into an
 * item that may load or open something run under the archive's mutex, which is held for that one
 * call and not between the steps of an enumerator.
 */
#include "archive/format/reading/input_facades.h"

#include "archive/format/reading/attribute_enumerators.h"
#include "archive/format/reading/files_input_archive.h"
#include "core/common/safe_assert.h"

namespace ArchiveApi {
namespace {

class InputChildEnumerator final : public ItemEnumerator {
public:
    explicit InputChildEnumerator(std::shared_ptr<InputItem> item) : item_(std::move(item)) {}

    bool Next() override {
        const std::lock_guard lock(item_->GetArchive().GetMutex());
        // Invalidation is looked up at each step, so a child invalidated after the enumerator was
        // made is still left out.
        while (item_->MoveToNextChild(cursor_))
            if (!item_->IsChildInvalidated(cursor_)) return true;
        return false;
    }
    std::shared_ptr<Item> GetItem() override {
        const std::lock_guard lock(item_->GetArchive().GetMutex());
        // The cursor has to stand on a child: before the first Next and behind the last child,
        // this throws InvalidApiUsage.
        return WrapItem(item_->GetChild(cursor_));
    }
    uint64_t GetItemId() override { return GetChildId(cursor_); }

private:
    std::shared_ptr<InputItem> item_;
    ChildCursor cursor_;
};

class ItemEnumeratorOnArchiveItem final : public ItemEnumerator {
public:
    explicit ItemEnumeratorOnArchiveItem(std::shared_ptr<InputArchiveItemEnumerator> items)
        : items_(std::move(items)) {}

    bool Next() override { return items_->MoveNext(); }
    // Null when nobody has the item open; its id can be had all the same.
    std::shared_ptr<Item> GetItem() override { return WrapItem(items_->GetCurrentItem()); }
    uint64_t GetItemId() override { return items_->GetCurrentId(); }

private:
    std::shared_ptr<InputArchiveItemEnumerator> items_;
};

}  // namespace

std::shared_ptr<Item> WrapItem(std::shared_ptr<InputItem> item) {
    return item ? std::make_shared<InputItemImpl>(std::move(item)) : nullptr;
}

std::shared_ptr<ItemEnumerator> EnumChildren(std::shared_ptr<InputItem> item) {
    return std::make_shared<InputChildEnumerator>(std::move(item));
}

std::shared_ptr<Item> InputItemImpl::GetLinkedItem() {
    const std::lock_guard lock(item_->GetArchive().GetMutex());
    return WrapItem(item_->GetLinkedItem(LINK_VERSION));
}

std::shared_ptr<Item> InputItemImpl::GetRootLinkedItem() {
    const std::lock_guard lock(item_->GetArchive().GetMutex());
    return WrapItem(item_->GetArchive().GetRootLinkedItem(item_->GetId()));
}

std::shared_ptr<Item> InputItemImpl::FindSubitem(uint64_t id) {
    const std::lock_guard lock(item_->GetArchive().GetMutex());
    return WrapItem(item_->FindSubitem(id));
}

std::shared_ptr<ItemEnumerator> InputItemImpl::EnumLinkedFromItems(uint64_t largest_id) {
    return std::make_shared<ItemEnumeratorOnArchiveItem>(
        item_->GetArchive().EnumLinkedFromItems(item_->GetId(), largest_id, true));
}

std::shared_ptr<ItemEnumerator> InputItemImpl::EnumLinkedToItems() {
    return std::make_shared<ItemEnumeratorOnArchiveItem>(
        item_->GetArchive().EnumLinkedToItems(item_->GetId(), true));
}

std::shared_ptr<ItemEnumerator> InputItemImpl::EnumSubitems() { return EnumChildren(item_); }

std::shared_ptr<AttributeEnumerator> InputItemImpl::EnumAttributes(uint32_t kind) {
    // The flag is cleared first, so the resident kind leads here with or without it. These
    // attributes were loaded by the item's constructor, so no lock is taken.
    if (ClearDedublicatedFlag(kind) == ATTRIBUTE_RESIDENT)
        return std::make_shared<ResidentAttributeEnumerator>(item_, item_->GetResidentAttributes());

    const std::lock_guard lock(item_->GetArchive().GetMutex());
    const std::shared_ptr<InputItem> prototype = item_->GetLinkedItem(LINK_PROTOTYPE);
    // An item with a prototype must have none of its own, as they would be hidden here. The lock
    // also covers their first loading.
    SAFE_ASSERT(!prototype || item_->GetNonresidentAttributes().empty());
    return std::make_shared<InputNonresidentAttributeEnumerator>(prototype ? prototype : item_);
}

bool InputItemImpl::IsItemPartiallyBroken() {
    // The call may load the descriptions of the attributes, which changes the item.
    const std::lock_guard lock(item_->GetArchive().GetMutex());
    return item_->IsItemPartiallyBroken();
}

}  // namespace ArchiveApi
