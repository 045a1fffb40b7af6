/*
 * Fills a HashBlockIndex from those items of the input that have digests and are still kept.
 * Blocks of the attributes 2 and 4 go in with their digest, their mark and their index flag.
 */
#include "archive/format/writing/index_hash_blocks.h"

#include "archive/format/reading/input_item.h"
#include "archive/format/writing/kept_items.h"
#include "core/common/tracing.h"

namespace ArchiveApi {

std::unique_ptr<HashBlockIndex> IndexHashBlocks(InputArchive& input, KeptItems& kept_items) {
    auto index = std::make_unique<HashBlockIndex>();
    const auto add = [&](uint64_t id, UnitPosition position) {
        if (!kept_items.Contains(id)) return;
        const std::shared_ptr<InputItem> item = input.GetItemAt(id, position);
        if (!item->IsHashAvailable()) return;
        for (const uint32_t attribute : {2, 4}) {
            const NonresidentAttributeHash* const hash = item->GetAttributeHash(attribute);
            // Where the attribute has no digests `hash` is null, and the loop doesn't run.
            for (uint32_t i = 0; hash && i != hash->GetCount(); ++i)
                index->Add(hash->GetHashDigest(i), item->GetNonresidentMark(attribute, i),
                           hash->GetIndexFlag(i));
        }
    };
    try {
        input.VisitItemsWithDigests(add);
    } catch (const Common::Error& error) {
        // Blocks that were added before the error stay in the index.
        Common::TraceCommonError(3, error);  // a backup can do without
    }
    return index;
}

}  // namespace ArchiveApi
