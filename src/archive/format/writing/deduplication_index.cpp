/*
 * Keeps where blocks lie in the data file, by digest, in two maps: under_way_ holds the marks of
 * blocks that may not have reached the file yet, written_ just the plain offsets of the others.
 * Add fills the first, and SettleWritten moves entries to the second once their marks resolve.
 * IndexHashBlocks builds such an index from the kept items of an archive.
 */
#include "archive/format/writing/deduplication_index.h"

#include "archive/format/reading/files_input_archive.h"
#include "archive/format/units/input_streams.h"
#include "archive/format/writing/kept_items.h"
#include "core/common/tracing.h"

namespace ArchiveApi {

std::optional<HashBlockIndex::Entry> HashBlockIndex::Find(const Md5Digest& digest) const {
    if (const auto entry = under_way_.find(digest); entry != under_way_.end()) return entry->second;
    const auto found = written_.find(digest);
    if (found == written_.end()) return {};
    const Place& place = found->second;
    return Entry{MakeInputMark({place.unit_offset, place.offset_in_unit}, place.unit_size),
                 place.number};
}

void HashBlockIndex::Add(const Md5Digest& digest, std::shared_ptr<Mark> mark, bool follows) {
    // About twice as many as can wait to be written.
    constexpr size_t kMostUnderWay = 8192;
    // Consecutive numbers mean adjacent blocks, so a gap is left where the new one doesn't follow:
    // after 5 comes 6 if it follows, else 7. Blocks that are known or have no mark use up a number
    // too, or the next one would seem to follow the wrong block.
    last_number_ += follows ? 1 : 2;
    if (!mark || written_.contains(digest)) return;
    under_way_.try_emplace(digest, std::move(mark), last_number_);
    if (under_way_.size() >= kMostUnderWay) SettleWritten();
}

void HashBlockIndex::SettleWritten() {
    std::erase_if(under_way_, [this](const auto& block) {
        const auto& [mark, number] = block.second;
        if (!mark->Resolve()) return false;
        written_.emplace(block.first, Place{mark->GetUnitOffset(), number, mark->GetOffsetInUnit(),
                                            mark->GetUnitSize()});
        return true;
    });
}

std::unique_ptr<HashBlockIndex> IndexHashBlocks(InputArchive& input, KeptItems& kept_items) {
    auto index = std::make_unique<HashBlockIndex>();
    const auto add = [&](const ItemList::Item& found) {
        if (!found.has_digests || !kept_items.Contains(found.id)) return;
        const std::shared_ptr<InputItem> item = input.GetItemAt(found.id, found.position);
        if (!item->IsHashAvailable()) return;
        for (const uint32_t attribute : {2, 4}) {
            const NonresidentAttributeHash* const hash = item->GetAttributeHash(attribute);
            for (uint32_t i = 0; hash && i != hash->GetCount(); ++i)
                index->Add(hash->GetHashDigest(i), item->GetNonresidentMark(attribute, i),
                           hash->GetIndexFlag(i));
        }
    };
    // What was added before a failure stays in the index.
    try {
        input.VisitLists([&](const ItemList& list) { std::ranges::for_each(list.items, add); });
    } catch (const Common::Error& error) {
        Common::TraceCommonError(3, error);  // a backup can do without
    }
    return index;
}

}  // namespace ArchiveApi
