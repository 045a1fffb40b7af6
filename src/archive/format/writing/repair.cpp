/*
 * Walks the input archive from the root, with the path vector as the stack, to see whether it
 * holds a recognizable item. The set of ids keeps an item from being entered twice, and
 * HasIdentity decides whether the walk goes below one. Both outcomes come back as an Error:
 * NotSupported when something was recognized, MetadataReadError when nothing was.
 */
#include "archive/format/writing/repair.h"

#include <cstring>
#include <unordered_set>

#include "archive/format/reading/files_input_archive.h"
#include "archive/format/writing/output_archive.h"
#include "core/common/tracing.h"
#include "core/file/messages.h"

namespace ArchiveApi {
namespace {

using Common::Error;

// An item is a slice or has a name. The name stands behind a header, which begins with its length.
bool HasIdentity(InputItem& item) {
    constexpr uint32_t kName = 0x10, kStamp = 0x50, kSlice = 0x80;
    constexpr size_t kNameHeader = 44, kStampSize = 8;
    bool is_known = false, is_damaged = false;
    for (const auto& [id, data] : item.GetResidentAttributes()) {
        switch (ClearDedublicatedFlag(id)) {
            case kSlice:
                is_known = true;
                break;
            case kStamp:
                is_damaged = data.size() < kStampSize;
                break;
            case kName: {
                uint16_t length = 0;
                if (data.size() >= kNameHeader) std::memcpy(&length, data.data(), sizeof length);
                // The length counts UTF-16 units, not bytes: a name of 5 needs exactly 44 + 5 * 2
                // = 54 bytes. Data shorter than the header leaves the length at 0 and can't match
                // 44 either.
                is_damaged = data.size() != kNameHeader + length * sizeof(char16_t);
                is_known |= length != 0;
                break;
            }
        }
    }
    return is_known && !is_damaged;
}

}  // namespace

Error RepairImpl(OutputArchive& archive) {
    // The root's id is taken from the start, so a record further down that claims it counts as a
    // duplicate.
    std::unordered_set<uint64_t> ids{ITEM_ID_ROOT};
    std::vector<WalkLevel> path{{archive.GetUsedInputArchive().GetItem(ITEM_ID_ROOT)}};
    bool has_items = false;
    while (const WalkLevel* const level = MoveToNextItem(path)) {
        const uint64_t id = GetChildId(level->cursor);
        if (!ids.insert(id).second) {
            // path[0] is the root and path[1] the slice being walked. A duplicate directly under
            // the root has no slice above it, so ITEM_ID_MAX is traced instead.
            const uint64_t slice = path.size() > 1 ? path[1].item->GetId() : ITEM_ID_MAX;
            Common::TraceCommonError(
                3, Error(Messages::MetadataReadError.code, "Item ID is duplicated")
                       .With("itemID", id)
                       .With("slice", slice));
            continue;
        }
        // What lies below an item that can't be told is not looked at.
        const std::shared_ptr<InputItem> child = level->item->GetChild(level->cursor);
        if (!HasIdentity(*child)) continue;
        has_items = true;
        // Growing the vector can move its levels, so level must not be used after this.
        path.push_back({child});
    }
    return Error(has_items ? Messages::NotSupported : Messages::MetadataReadError);
}

}  // namespace ArchiveApi
