/*
 * Supplies what implementations of Item and Archive fall back on. An operation that a class
 * doesn't override throws InvalidApiUsage through Refuse. The queries of Archive further down
 * serve reading and appending alike, since they reach the data through the virtual GetInput; in an
 * AppendArchiveImpl that call may first open the files.
 */
#include "archive/format/archive.h"
#include "archive/format/messages.h"
#include "archive/format/reading/files_input_archive.h"
#include "archive/format/reading/input_facades.h"
#include "archive/format/reading/slice_enumerator.h"
#include "core/common/error.h"

namespace ArchiveApi {
namespace {

// Being noreturn, it lets the functions below that have a result do without a return statement.
[[noreturn]] void Refuse(Common::Here here = {}) {
    throw Common::Error(Common::RaisedText(Messages::InvalidApiUsage, here));
}

}  // namespace

std::shared_ptr<Item> Item::CreateSubitem() { Refuse(); }
std::shared_ptr<Item> Item::CreateLinkedSubitem(uint64_t) { Refuse(); }
std::shared_ptr<Item> Item::GetLinkedItem() { Refuse(); }
std::shared_ptr<Item> Item::GetRootLinkedItem() { Refuse(); }
std::shared_ptr<Item> Item::FindSubitem(uint64_t) { Refuse(); }
std::shared_ptr<ItemEnumerator> Item::EnumLinkedFromItems(uint64_t) { Refuse(); }
std::shared_ptr<ItemEnumerator> Item::EnumLinkedToItems() { Refuse(); }
void Item::WriteAttribute(uint32_t, uint32_t, const void*, uint64_t) { Refuse(); }
void Item::DeriveNonresidentAttributes(Item&) { Refuse(); }
void Item::ResetAttribute(uint32_t, uint32_t) { Refuse(); }
void Item::AppendAttribute(uint32_t, uint32_t) { Refuse(); }
void Item::SetKeyPoint(uint64_t) { Refuse(); }
std::shared_ptr<ItemEnumerator> Item::EnumSubitems() { Refuse(); }
std::shared_ptr<AttributeEnumerator> Item::EnumAttributes(uint32_t) { Refuse(); }
void Item::InvalidateItem() { Refuse(); }
bool Item::IsItemInvalidated() { Refuse(); }
bool Item::IsItemPartiallyBroken() { Refuse(); }
void Item::Close() { Refuse(); }
std::shared_ptr<Item> Item::Clone() { Refuse(); }

void Archive::Save() { Refuse(); }
void Archive::SaveInvalidation() { Refuse(); }
void Archive::MemorizeItem(Item&) { Refuse(); }
std::shared_ptr<Item> Archive::GetMemorizedItem(uint64_t) { Refuse(); }

std::shared_ptr<ItemEnumerator> Archive::EnumSubitems() {
    return EnumChildren(GetInput().GetRoot());
}

bool Archive::IsDamaged() { return GetInput().GetMetadataEnd().is_damaged; }

bool Archive::HasDeletedSlices() {
    RiFilesInputArchive& input = GetInput();
    InvalidateItemsSupp& invalidation = input.GetInvalidateItemsSupp();
    // Any other result gives false before a slice is looked at, so false doesn't prove that none
    // was deleted.
    if (input.GetPreloadSessionResult() != SF_FINISHED) return false;
    uint64_t id = input.GetNextSliceId(0);
    // ITEM_ID_MAX marks the end and is tested first, so it is never looked up as a slice. With
    // slices 2 and 5, of which 5 is invalidated, the loop passes 2 and stops at 5, which gives
    // true; with neither invalidated it runs on to ITEM_ID_MAX and gives false.
    while (id != ITEM_ID_MAX && invalidation.IsItemInvalidated(id) != ITEM_INVALIDATED)
        id = input.GetNextSliceId(id);
    return id != ITEM_ID_MAX;
}

std::shared_ptr<Item> Archive::GetLastSubitem() {
    RiFilesInputArchive& input = GetInput();
    // The mutex is recursive, so a thread that already holds it through GetMutex can call this.
    const std::lock_guard lock(input.GetMutex());
    return WrapItem(input.GetRoot()->GetLastChild());
}

std::shared_ptr<SliceEnumerator> Archive::EnumSlices() {
    return std::make_shared<SliceEnumerator>(EnumSubitems(), GetInput());
}

std::recursive_mutex& Archive::GetMutex() { return GetInput().GetMutex(); }

}  // namespace ArchiveApi
