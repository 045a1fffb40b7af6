/*
 * Takes apart the stored records of items and the lists that nest them. ItemRecord cuts one record
 * into sections without copying, and its Visit methods walk through these on demand.
 * VisitItemLists reads a whole block and hands out its lists one by one, each with the damage
 * found in it. Reader checks lengths throughout, so that damage shows as an Error and not as a
 * read past the end.
 */
#include "archive/format/records/item_records.h"

#include <cstring>

namespace ArchiveApi {
namespace {

using Bytes = ItemRecord::Bytes;

// A cursor over bytes that it does not own. A Take that throws leaves it where it was.
class Reader {
public:
    explicit Reader(Bytes bytes) : rest_(bytes) {}

    Bytes Take(size_t size) {
        if (size > rest_.size()) throw Common::Error(Messages::ArchiveReadError);
        const Bytes taken = rest_.first(size);
        rest_ = rest_.subspan(size);
        return taken;
    }
    template <class T>
    T Read() {
        T value;
        // Copied, since values in a record lie at any offset and need not be aligned.
        std::memcpy(&value, Take(sizeof value).data(), sizeof value);
        return value;
    }
    Bytes TakeBlock() { return Take(Read<uint32_t>()); }
    Bytes GetRest() const { return rest_; }

private:
    Bytes rest_;
};

}  // namespace

ItemRecord::ItemRecord(Bytes record) {
    Reader reader(record);
    const auto get_end = [&] { return record.size() - reader.GetRest().size(); };
    // The section starts with a count and not a size, so its end is found only by walking through
    // it.
    for (uint32_t left = reader.Read<uint32_t>(); left > 0; --left) {
        reader.Take(sizeof(uint32_t));  // its id
        reader.Take(reader.Read<uint16_t>());
    }
    // Still has the count in front, which VisitResident reads again.
    resident_ = record.first(get_end());
    nonresident_ = reader.TakeBlock();
    digests_.offset_in_unit = reader.Read<uint32_t>();
    // Without digests the offset stands alone, and reading on would eat into the children.
    if (HasDigests()) {
        digests_.unit_offset = reader.Read<uint64_t>();
        digests_.unit_span = reader.Read<uint32_t>();
    }
    bytes_ = record.first(get_end());
    children_ = reader.GetRest();
}

void ItemRecord::VisitResident(const std::function<void(uint32_t id, Bytes data)>& visit) const {
    Reader reader(resident_);
    for (uint32_t left = reader.Read<uint32_t>(); left > 0; --left) {
        const auto id = reader.Read<uint32_t>();
        visit(id, reader.Take(reader.Read<uint16_t>()));
    }
}

void ItemRecord::VisitNonresident(
    const std::function<void(uint32_t index, std::span<const StoredPart>)>& visit) const {
    Reader reader(nonresident_);
    // Attributes are told apart by this index, the one that invalidation counts use, and not by
    // their id.
    for (uint32_t index = 0; !reader.GetRest().empty(); ++index) {
        reader.Take(sizeof(uint32_t));  // its id
        const Bytes parts = reader.TakeBlock();
        if (parts.size() % sizeof(StoredPart) != 0) throw Common::Error(Messages::ArchiveReadError);
        // Its fields need no alignment.
        static_assert(alignof(StoredPart) == 1);
        visit(index, {reinterpret_cast<const StoredPart*>(parts.data()),
                      parts.size() / sizeof(StoredPart)});
        reader.TakeBlock();  // where reading can begin
    }
}

void VisitItemLists(uint64_t parent_id, InputStream block,
                    const std::function<void(ItemList list)>& visit) {
    const UnitPosition start = block.GetPosition();
    // All spans below point into this buffer, so it has to live until the last list is visited.
    const auto bytes = std::make_unique_for_overwrite<uint8_t[]>(block.GetSize());
    std::vector<std::pair<uint64_t, Bytes>> blocks;
    try {
        block.Read(bytes.get(), block.GetSize());
        blocks.emplace_back(parent_id, Bytes(bytes.get(), block.GetSize()));
    } catch (const Common::Error& error) {
        // Nothing is queued then, so this one list, without items, is all that is visited.
        visit({.parent_id = parent_id, .damage = error});
    }
    // A stack in place of recursion, so that deep nesting in a damaged archive cannot exhaust the
    // call stack. Parents come before their children.
    while (!blocks.empty()) {
        ItemList list{.parent_id = blocks.back().first};
        Reader reader(blocks.back().second);
        blocks.pop_back();
        try {
            const auto size = reader.Read<uint32_t>();
            // Saves the ids that a cut list still has: with a size of 80 and 20 bytes left, two
            // ids are taken, and the Take of the missing 60 then throws.
            const Bytes there = reader.Take(std::min<size_t>(size, reader.GetRest().size()));
            list.items.reserve(there.size() / sizeof(uint64_t));
            for (Reader ids(there); ids.GetRest().size() >= sizeof(uint64_t);)
                list.items.push_back({.id = ids.Read<uint64_t>()});
            reader.Take(size - there.size());  // throws for a list that is cut
            for (ItemList::Item& item : list.items) {
                // Counted from the start of the whole block, however deep the list is, and taken
                // before the size is read: in an outermost list of two ids the first record is at
                // 4 + 16 = 20.
                const uint32_t offset = reader.GetRest().data() - bytes.get();
                const Bytes stored = reader.TakeBlock();
                // The item stays in the list, just without a record.
                if (stored.empty()) continue;
                const ItemRecord record(stored);
                item.SetRecord({start.unit_offset, start.offset_in_unit + offset}, record);
                if (!record.GetChildren().empty())
                    blocks.emplace_back(item.id, record.GetChildren());
            }
        } catch (const Common::Error& error) {
            // The ids are kept, though items from the damaged record on have no record. Children
            // queued before it are still visited.
            list.damage = error;
        }
        if (!list.items.empty() || list.damage) visit(std::move(list));
    }
}

}  // namespace ArchiveApi
