#include "archive/format/writing/output_item.h"

#include <algorithm>

#include "archive/format/item.h"
#include "archive/format/reading/files_input_archive.h"
#include "archive/format/reading/item_table.h"
#include "archive/format/writing/kept_items.h"
#include "archive/format/writing/output_archive.h"

namespace ArchiveApi {
namespace {

[[noreturn]] void Refuse(Common::Here here = {}) {
    throw Common::Error(Common::RaisedText(Messages::InvalidApiUsage, here));
}

// Of its own, or from an earlier version.
bool ShowsChildren(std::shared_ptr<InputItem> item) {
    while (item && !item->HasChildren()) item = item->GetLinkedItem(LINK_VERSION);
    return item != nullptr;
}

// Better an error now than when the new item is read.
void CheckData(InputArchive& input, const std::vector<NonresidentAttribute>& attributes) {
    InputStreamManager* const data = input.GetInputDataStreamManager();
    for (const NonresidentAttribute& attribute : attributes)
        for (const NonresidentPart& part : attribute.parts) {
            const uint64_t start = part.begin->GetUnitOffset();
            if (data && !data->HasUnits(start, part.end->GetUnitOffset()))
                throw Common::Error(Messages::DataReadError).With("UnitOffset", start);
        }
}

}  // namespace

std::shared_ptr<InputItem> OpenLinkTarget(OutputArchive& archive, uint64_t id) {
    InputArchive& input = archive.GetUsedInputArchive();
    const UnitPosition position = input.GetLinkHelper().GetItemPosition(id);
    return position.IsValid() ? input.GetItemAt(id, position) : nullptr;
}

// ---- OutputItem

void OutputItem::SetLink(uint64_t linked_id, uint16_t policy) {
    if (linked_id == ITEM_ID_ROOT || !links_.emplace(policy, linked_id).second) Refuse();
}

const std::vector<ResidentAttribute>& OutputItem::GetResidentAttributes() {
    static const std::vector<ResidentAttribute> none;
    return none;
}
const std::vector<NonresidentAttribute>& OutputItem::GetNonresidentAttributes() {
    static const std::vector<NonresidentAttribute> none;
    return none;
}

uint64_t OutputItem::GetMetadataSize() {
    uint64_t size = 32 + 52 * links_.size() + (GetHashMark() ? 16 : 4);
    if (const StoredItem* const stored = GetStoredItem())
        size += stored->GetRecord().GetBytes().size();
    for (const ResidentAttribute& attribute : GetResidentAttributes())
        size += 6 + attribute.data.size();
    for (const NonresidentAttribute& attribute : GetNonresidentAttributes())
        size += 8 + 20 * (attribute.parts.size() + attribute.key_points.size());
    return size;
}

std::shared_ptr<OutputItem> OutputItem::CreateSubitem() { Refuse(); }
std::shared_ptr<OutputItem> OutputItem::CreateLinkedSubitem(uint64_t, uint16_t) { Refuse(); }
void OutputItem::WriteResidentAttribute(uint32_t, const void*, uint64_t) { Refuse(); }
void OutputItem::WriteNonResidentAttribute(uint32_t, const void*, uint64_t) { Refuse(); }
void OutputItem::DeriveNonresidentAttributes(uint64_t) { Refuse(); }
void OutputItem::ResetAttribute(uint32_t, uint32_t) { Refuse(); }
void OutputItem::AppendAttribute(uint32_t, uint32_t) { Refuse(); }
void OutputItem::SetKeyPoint(uint64_t) { Refuse(); }

// ---- OutputItemCommon

std::shared_ptr<OutputItem> OutputItemCommon::CreateSubitem() {
    const uint64_t id = archive_.NewItemId();
    subitem_ids_.push_back(id);
    return archive_.GetOrCreateItem(id, id_);
}

std::shared_ptr<OutputItem> OutputItemCommon::CreateLinkedSubitem(uint64_t link_to,
                                                                  uint16_t policy) {
    if (link_to == ITEM_ID_ROOT) Refuse();
    archive_.GetUsedInputArchive().GetLinkHelper().PrepareLinkedItem(link_to);
    std::shared_ptr<InputItem> base = OpenLinkTarget(archive_, link_to);
    if (policy != LINK_VERSION) base.reset();
    if (base && !archive_.GetKeptItems().Contains(link_to)) {
        if (ShowsChildren(base)) Refuse();  // they would be the new item's, too
        base.reset();
    }
    std::shared_ptr<OutputItem> item = CreateSubitem();
    if (base && !base->IsItemPartiallyBroken()) item->SetBaseItem(std::move(base));
    item->SetLink(link_to, policy);
    return item;
}

void OutputItemCommon::WriteResidentAttribute(uint32_t id, const void* data, uint64_t size) {
    auto found = std::ranges::find(resident_, id, &ResidentAttribute::id);
    const size_t old_size = found == resident_.end() ? 0 : found->data.size();
    if (size > kMostResidentSize - old_size) Refuse();
    constexpr uint64_t kMostSize = 0x600000;  // the record must fit a unit, beside some others
    const uint64_t new_size = GetMetadataSize() + size;
    if (new_size > kMostSize) throw Common::Error(Messages::BlockTooBig).With("size", new_size);
    if (found == resident_.end()) found = resident_.insert(found, {id});
    const auto* const bytes = static_cast<const uint8_t*>(data);
    found->data.insert(found->data.end(), bytes, bytes + size);
}

void OutputItemCommon::DeriveNonresidentAttributes(uint64_t source_id) {
    if (OutputItem* source = archive_.GetUsedItem(source_id)) {
        source->FlushNonresident();
        nonresident_.Derive(source->GetNonresidentAttributes());
    } else if (const auto source = archive_.GetUsedInputArchive().FindOpenItem(source_id);
               source && !source->IsItemPartiallyBroken() &&
               archive_.GetKeptItems().Contains(source_id)) {
        CheckData(archive_.GetUsedInputArchive(), source->GetNonresidentAttributes());
        nonresident_.Derive(source->GetNonresidentAttributes());
    } else {
        Refuse();
    }
}

void OutputItemCommon::ResetAttribute(uint32_t id, uint32_t type) {
    if (type == ATTRIBUTE_NONRESIDENT)
        nonresident_.Reset(id);
    else
        std::erase_if(resident_, [id](const ResidentAttribute& a) { return a.id == id; });
}

void OutputItemCommon::AppendAttribute(uint32_t id, uint32_t type) {
    if (type == ATTRIBUTE_NONRESIDENT) nonresident_.Reopen(id);
}

void OutputItemCommon::Close() {
    if (std::exchange(closed_, true) && !nonresident_.IsOpen()) return;
    archive_.CheckIntermediateFlush(this);
}

}  // namespace ArchiveApi
