/*
 * Finds how much of the data the last session's items refer to can still be used, and adapts the
 * items to it. A first walk over the session's tree gathers the units where parts begin. With
 * `use_data_`, these are verified from the highest offset down, which may lower `data_size_`. A
 * second walk follows if something is missing, and trims or invalidates items by that limit, so it
 * has to come after the verification.
 */
#include "archive/format/reading/lost_data_check.h"

#include <algorithm>
#include <unordered_set>

#include "archive/format/messages.h"
#include "archive/format/reading/files_input_archive.h"
#include "core/common/tracing.h"

namespace ArchiveApi {
namespace {

// The end of a part's last unit.
uint64_t GetEnd(const NonresidentPart& part) { return part.end->GetUnitOffset(); }

bool HasContent(InputItem& item) {
    return !item.GetResidentAttributes().empty() || !item.GetNonresidentAttributes().empty() ||
           item.HasChildren();
}

}  // namespace

CheckLastSessionOperation::CheckLastSessionOperation(InputArchive& archive,
                                                     const InputSession& last, InputSession& total,
                                                     bool use_data)
    : archive_(archive),
      last_(last),
      total_(total),
      data_(archive.GetInputDataStreamManager()),
      use_data_(use_data),
      data_size_(data_ ? data_->GetFileEnd() : 0) {}

void CheckLastSessionOperation::Execute() {
    // Without reading the data, the sizes must do: a session that counted no further than the file
    // reaches has lost nothing.
    if (!use_data_ && last_.GetDataCounter(kDataEnd) <= data_size_) return;

    const uint64_t initial_size = data_size_;
    bool is_cut = false;
    // Sorted, so that the units can be taken from the end, and without duplicates: a unit that
    // several parts begin in is verified once.
    std::set<uint64_t> units;
    ForEachItem([&](InputItem& item) {
        if (!HasContent(item)) item.InvalidateItem();
        for (const NonresidentAttribute& attribute : item.GetNonresidentAttributes()) {
            for (const NonresidentPart& part : attribute.parts) {
                if (GetEnd(part) <= data_size_)
                    units.insert(part.begin->GetUnitOffset());
                else
                    is_cut = true;
            }
        }
    });
    // From the end back to the first unit that is sound.
    if (use_data_ && data_)
        for (auto unit = units.rbegin(); unit != units.rend(); ++unit) {
            // With units at 100, 200 and 300, of which the last fails and the one at 200 passes,
            // the limit becomes 300. The unit at 100 is not read.
            if (data_->VerifyUnit(*unit, CHECK_ALL)) break;
            data_size_ = *unit;
        }
    if (!is_cut && data_size_ == initial_size) return;

    ForEachItem([this](InputItem& item) {
        if (IsDataInside(item))
            TrimItem(item);
        else
            item.InvalidateItem();
    });
    Common::TraceErrorAtLevel3(Common::Error(Messages::PartlyRecovered, data_size_, initial_size));
}

// All items of the session but the root, a parent before its children, as far as damage lets them
// be found. What was invalidated before is left out, with all that is below it. A function that
// fails invalidates the item.
template <class Function>
void CheckLastSessionOperation::ForEachItem(Function function) {
    std::unordered_set<uint64_t> ids{ITEM_ID_ROOT};  // a damaged tree may lead back to itself
    std::vector<WalkLevel> path{
        {std::make_shared<InputItem>(archive_, ITEM_ID_ROOT, ITEM_ID_MAX, nullptr)}};
    path.back().item->AddChildren(last_);

    while (!path.empty()) {
        // Reset in each round: if the move throws, this stays null and the round ends before the
        // cursor is used.
        const WalkLevel* level = nullptr;
        Common::TraceExceptionOf([&] { level = MoveToNextItem(path); });
        if (!level) continue;
        const uint64_t id = GetChildId(level->cursor);
        if (!ids.insert(id).second || level->item->IsChildInvalidated(level->cursor)) continue;
        try {
            const std::shared_ptr<InputItem> item = level->item->LoadChild(last_, level->cursor);
            function(*item);
            // Comes after the function, so a child is met after its parent was handled. An item
            // that the function invalidated without an error is still entered, and its children
            // are judged by their own data.
            path.push_back({item});
        } catch (const Common::Error& error) {
            archive_.GetInvalidateItemsSupp().InvalidateItem(id);
            Common::TraceErrorAtLevel2(
                Common::Error(Messages::ArchiveReadError.code,
                              ("Item is invalidated: id=" + std::to_string(id)).c_str())
                    .AddReason(error));
        }
    }
}

// Some of it, or there is none.
bool CheckLastSessionOperation::IsDataInside(InputItem& item) const {
    bool has_parts = false;
    for (const NonresidentAttribute& attribute : item.GetNonresidentAttributes()) {
        for (const NonresidentPart& part : attribute.parts) {
            if (part.begin->GetUnitOffset() < data_size_) return true;
            has_parts = true;
        }
    }
    return !has_parts;
}

void CheckLastSessionOperation::TrimItem(InputItem& item) {
    // Attributes keep their leading parts. If parts end at 100, 250 and 180 and the limit is 200,
    // one is left: the third goes too, as a count can't leave out the second alone. The sizes of
    // both are taken off the total.
    for (size_t i = 0; i != item.GetNonresidentAttributes().size(); ++i) {
        const auto& parts = item.GetNonresidentAttributes()[i].parts;
        const auto first_bad = std::ranges::find_if(
            parts, [this](const NonresidentPart& part) { return GetEnd(part) > data_size_; });
        if (first_bad == parts.end()) continue;
        for (auto part = first_bad; part != parts.end(); ++part)
            total_.SubtractDataCounter(TYPE_DATA_NON_RESIDENT, part->size);
        item.SetNonresidentPartCount(i, first_bad - parts.begin());
    }
}

}  // namespace ArchiveApi
