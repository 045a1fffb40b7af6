/*
 * Keeps a session's metadata as indexes over stored records and answers questions about items,
 * links, sizes and invalidations from them. Complete settles the last item id and what damage may
 * have cost; Merge then folds later sessions in, and compares those ids. Children come from three
 * sources: the stored lists, the paths of a session without an end, and an error for items that
 * may have lost some. GetInvalidateSupp moves the invalidation data out of the session, so it
 * belongs behind the last Merge.
 */
#include "archive/format/reading/input_session.h"

#include <algorithm>

namespace ArchiveApi {
namespace {

// The vector must be sorted by id. The result points into it, so it must not outlive the vector or
// a change to it.
template <class T>
const T* FindById(const std::vector<T>& sorted, uint64_t id) {
    // By value: the records are packed.
    const auto get_id = [](const T& record) { return record.first; };
    const auto found = std::ranges::lower_bound(sorted, id, {}, get_id);
    return found != sorted.end() && found->first == id ? &*found : nullptr;
}

// Gives a copy, as the record is read from storage. An index equal to the count means that all ids
// are smaller, and there is nothing to read.
template <class T>
std::optional<T> FindById(const StoredArray<T>& records, uint64_t id) {
    const uint32_t index = records.LowerBound(id);
    if (index == records.GetCount()) return {};
    const T record = records.Read(index);
    if (record.first != id) return {};
    return record;
}

template <class T>
void Append(std::vector<T>& to, const std::vector<T>& from) {
    to.insert(to.end(), from.begin(), from.end());
}

}  // namespace

// Everything noted so far moves to the part before the checkpoint, and what follows starts with an
// empty list. A second checkpoint adds the runs noted since the first.
void InputSession::SetCheckpoint() {
    Append(invalidated_before_checkpoint_, std::exchange(invalidated_, {}));
    has_checkpoint_ = true;
}

// The counters are totals over all sessions, so newer ones replace the old instead of being added.
void InputSession::AddTrailingRecords(const InputSession& rest) {
    if (rest.data_counters_) data_counters_ = rest.data_counters_;
    if (rest.has_checkpoint_) SetCheckpoint();
}

void InputSession::Merge(const InputSession& later) {
    // Version 0 means that the later session lacks its start, so its options don't count either.
    // Otherwise the lowest known version stays: 3 and 2 give 2, 0 and 2 give 2.
    if (later.start_.version != 0) {
        start_.version =
            start_.version ? std::min(start_.version, later.start_.version) : later.start_.version;
        options_ = later.options_;
    }
    // ITEM_ID_MAX means unknown and would win the comparison, so it is tested for first.
    if (last_item_id_ == ITEM_ID_MAX || last_item_id_ < later.last_item_id_)
        last_item_id_ = later.last_item_id_;
    if (later.data_counters_) data_counters_ = later.data_counters_;
    // That of a session without data is 0.
    if (data_end_ == kNoOffset || (later.data_end_ != kNoOffset && later.data_end_ > data_end_))
        data_end_ = later.data_end_;
    // These are running totals up to this last item. A session that adds no items has the same
    // key, and emplace then keeps the entry that is there.
    sizes_.emplace(last_item_id_, DataSizes{GetDataCounter(TYPE_DATA_NON_RESIDENT), data_end_});
    Append(unit_info_, later.unit_info_);

    for (const auto& [id, blocks] : later.children_) Append(children_[id], blocks);
    for (const auto& [id, items] : later.path_items_)
        path_items_[id].insert(items.begin(), items.end());

    incomplete_items_.insert(later.incomplete_items_.begin(), later.incomplete_items_.end());

    // The order matters: a checkpoint in the later session lies behind all runs of this one, so
    // they move first. Were the later runs appended before that, those behind the checkpoint would
    // be moved in front of it too.
    if (later.has_checkpoint_) SetCheckpoint();
    Append(invalidated_before_checkpoint_, later.invalidated_before_checkpoint_);
    Append(invalidated_, later.invalidated_);
    for (const auto& [id, counts] : later.partial_items_) {
        for (const auto& [attribute, parts] : counts) {
            // The smallest count wins, whatever the order: 5 and then 3 parts leave 3, and so do 3
            // and then 5.
            uint32_t& count = partial_items_[id].try_emplace(attribute, parts).first->second;
            count = std::min(count, parts);
        }
    }

    // ResolveLink searches these blocks by offset, so sessions must be merged in the order of
    // their offsets.
    for (const auto& [policy, blocks] : later.links_) Append(links_[policy], blocks);
}

void InputSession::SetDamage(const Common::Error& error, uint64_t unit_offset) {
    if (damage_) return;
    damage_ = error;
    damage_offset_ = unit_offset;
}

void InputSession::Complete(uint64_t earlier_item_id) {
    if (!damage_ && last_item_id_ != ITEM_ID_MAX) return;

    ItemIdSet listed;
    std::vector<uint64_t> behind_damage;
    uint64_t largest_id = earlier_item_id;
    // ITEM_ID_MAX stands for no id here; FindLostItems gives it when no backup is lost.
    const auto note = [&](uint64_t id) {
        if (id != ITEM_ID_MAX) largest_id = std::max(largest_id, id);
    };
    for (const auto& [parent_id, blocks] : children_) {
        note(parent_id);
        for (const InputStream& block : blocks) {
            const uint64_t unit_offset = block.GetStartPosition().unit_offset;
            const auto add = [&](uint64_t id) {
                note(id);
                listed.Insert(id);
                // With damage in the unit at 4096, a list at 1024 is just noted, while the items
                // of one at 8192 may be parents of lost ones.
                if (!damage_ || unit_offset < damage_offset_) return;
                behind_damage.push_back(id);
                // In the damaged unit itself, items may have lost their links, and with them the
                // children of earlier versions.
                if (unit_offset == damage_offset_) incomplete_items_.insert(id);
            };
            VisitItemLists(parent_id, block, [&](const ItemList& list) {
                for (const ItemList::Item& item : list.items) add(item.id);
            });
        }
    }
    // Must come before FindLostItems, which clears the paths.
    for (const auto& [parent_id, items] : path_items_)
        for (const auto& [id, record] : items) note(id);

    if (damage_) note(FindLostItems(earlier_item_id + 1, listed, behind_damage));
    // Set last, because FindLostItems has to see that the id is unknown: it then takes all items
    // behind the damage for possible parents, unless they have the highest id themselves.
    if (last_item_id_ == ITEM_ID_MAX) last_item_id_ = largest_id;
}

// For example, with first id 5, last id 9 and 6, 8 and 9 listed behind the damage, the largest
// lost id is 7. So 6 may have lost children, but 8 and 9 have not. The first lost id is 5, and as
// nothing behind the damage is lower, 5 goes below the root without a record.
uint64_t InputSession::FindLostItems(uint64_t first_id, const ItemIdSet& listed,
                                     const std::vector<uint64_t>& behind_damage) {
    // Items get their ids one after the other, and their record once they have all their children.
    // So the parents of those that are lost are among the items behind the damage, and have lower
    // ids.
    uint64_t largest_lost = last_item_id_;
    while (largest_lost != 0 && listed.Contains(largest_lost)) --largest_lost;
    for (const uint64_t id : behind_damage)
        if (id < largest_lost) incomplete_items_.insert(id);

    // So the first one is a backup, unless a lower id stands there.
    path_items_.clear();
    uint64_t first_lost = first_id;
    while (listed.Contains(first_lost)) ++first_lost;
    // Past the last id nothing is missing. When the last id is unknown, this test can't end the
    // search, and the first id that is not listed counts as lost.
    if (first_lost > last_item_id_ ||
        std::ranges::any_of(behind_damage, [&](uint64_t id) { return id < first_lost; }))
        return ITEM_ID_MAX;
    path_items_[ITEM_ID_ROOT].emplace(first_lost, std::nullopt);
    return first_lost;
}

// The end of the data is an offset and no counter, so it is answered before the range check.
// Without counters the sizes are 0.
uint64_t InputSession::GetDataCounter(uint32_t type) const {
    if (type == kDataEnd) return data_end_;
    if (type > TYPE_DATA_SERVICE) throw Common::Error(Messages::InvalidApiUsage);
    return data_counters_ ? (*data_counters_)[type] : 0;
}

void InputSession::SubtractDataCounter(DataType type, uint64_t size) {
    if (data_counters_) (*data_counters_)[type] -= std::min((*data_counters_)[type], size);
}

// Finds the merged session that the item belongs to, the first whose last item is not below it,
// and subtracts the totals of the one before. With 500 bytes up to item 10 and 800 up to item 20,
// slice 15 has a total of 800 and 300 of its own. A total that has shrunk gives 0 instead of
// wrapping around.
SliceSizes InputSession::GetSliceSizes(uint64_t slice_id) const {
    const auto slice = sizes_.lower_bound(slice_id);
    if (slice == sizes_.end()) return {};
    const DataSizes sizes = slice->second;
    const DataSizes before = slice == sizes_.begin() ? DataSizes{} : std::prev(slice)->second;
    return {.total = sizes.nonresident,
            .own = sizes.nonresident - std::min(before.nonresident, sizes.nonresident),
            .own_in_file = sizes.end - std::min(before.end, sizes.end)};
}

// ---- Items

void InputSession::AddLists(uint64_t id, MulitiInputChildren& children) const {
    if (const auto blocks = children_.find(id); blocks != children_.end())
        for (const InputStream& block : blocks->second)
            children.Add(std::make_unique<SingleInputChildren>(block));
}

// The lists go in first, since GetPathItems walks them to leave out what they name. The error goes
// in last, so that a walk gives the known children before it throws.
void InputSession::AddChildren(uint64_t id, MulitiInputChildren& children) const {
    AddLists(id, children);
    if (const PathItems items = GetPathItems(id, children); !items.empty()) {
        auto path_children = std::make_unique<ContainerInputChildren>();
        for (const auto& [child_id, record] : items)
            path_children->Add(child_id, record ? &*record : nullptr);
        children.Add(std::move(path_children));
    }
    if (incomplete_items_.contains(id))
        children.Add(std::make_unique<ContainerInputChildren>(
            Common::Error(Messages::MetadataReadError).With("id", id)));
}

// Works on a copy, from which each child that a list names is erased: paths to 4 and 6 with a list
// that has 4 leave 6. The walk stops once nothing is left, which saves reading the other lists.
InputSession::PathItems InputSession::GetPathItems(uint64_t id, MulitiInputChildren& lists) const {
    const auto found = path_items_.find(id);
    if (found == path_items_.end()) return {};
    PathItems items = found->second;
    try {
        for (ChildCursor cursor; !items.empty() && lists.Next(cursor);)
            items.erase(GetChildId(cursor));
    } catch (const Common::Error&) {
        // Better an item that is listed twice than none.
    }
    return items;
}

std::vector<uint64_t> InputSession::GetPathChildren(uint64_t id) const {
    MulitiInputChildren lists;
    AddLists(id, lists);
    std::vector<uint64_t> ids;
    // A lost backup has no record and is left out.
    for (const auto& [child_id, record] : GetPathItems(id, lists))
        if (record) ids.push_back(child_id);
    return ids;
}

void InputSession::VisitLists(const std::function<void(ItemList list)>& visit) const {
    // First, since the lists may have later records of the same items.
    for (const auto& [id, items] : path_items_) {
        ItemList list{.parent_id = id};
        try {
            for (const auto& [child_id, record] : items) {
                // Added before its record is read: if that fails, the item is still listed,
                // without a record. Those after it are missing from the list, which the damage
                // tells.
                ItemList::Item& item = list.items.emplace_back(child_id);
                if (!record) continue;
                std::vector<uint8_t> bytes(record->GetSize());
                InputStream(*record).Read(bytes.data(), bytes.size());
                UnitPosition position = record->GetStartPosition();
                // The stream begins behind the record's length, but the position has to include
                // it.
                position.offset_in_unit -= sizeof(uint32_t);
                item.SetRecord(position, ItemRecord(bytes));
            }
        } catch (const Common::Error& error) {
            list.damage = error;
        }
        visit(std::move(list));
    }

    std::vector<std::pair<const InputStream*, uint64_t>> all;
    for (const auto& [id, blocks] : children_)
        for (const InputStream& block : blocks) all.emplace_back(&block, id);
    // Each unit is unpacked once.
    std::ranges::sort(all, {}, [](const auto& block) { return block.first->GetStartPosition(); });
    for (const auto& [block, id] : all) VisitItemLists(id, *block, visit);

    // These lists have no items and just carry the error to whoever gathers lists by parent.
    for (const uint64_t id : incomplete_items_)
        visit({.parent_id = id, .damage = Common::Error(Messages::MetadataReadError)});
}

InputSessionInvalidateSupp& InputSession::GetInvalidateSupp() {
    if (!invalidate_supp_) {
        InvalidateHandler before_checkpoint(std::exchange(invalidated_before_checkpoint_, {}));
        InvalidateHandler others(std::exchange(invalidated_, {}));
        // An item that is gone as a whole needs no part counts. Both handlers must exist for this
        // test, and are moved away after it.
        std::erase_if(partial_items_, [&](const auto& item) {
            return before_checkpoint.IsItemInvalidated(item.first) ||
                   others.IsItemInvalidated(item.first);
        });
        invalidate_supp_ = std::make_unique<InputSessionInvalidateSupp>(
            std::move(before_checkpoint), std::move(others), std::exchange(partial_items_, {}));
    }
    return *invalidate_supp_;
}

// ---- Links

std::optional<InputSession::LinkTarget> InputSession::ResolveLink(uint16_t policy,
                                                                  uint64_t block_offset,
                                                                  uint64_t holder_id) const {
    const auto blocks = links_.find(policy);
    if (blocks == links_.end()) return {};
    // Finds the first block not below the offset, so a block that lies further on must still be
    // ruled out.
    const auto block =
        std::ranges::lower_bound(blocks->second, block_offset, {}, &LinkageBlock::offset);
    if (block == blocks->second.end() || block->offset != block_offset) return {};
    const auto link = FindById(block->by_holder, holder_id);
    if (!link) return {};
    if (const auto position = FindById(block->positions, link->second))
        return LinkTarget{link->second, {position->unit_offset, position->offset_in_unit}};
    // Here the record lies in the same unit as the links, and just its offset in there is stored:
    // 200 in the block at 4096 gives {4096, 200}.
    if (const auto position = FindById(block->positions_in_unit, link->second))
        return LinkTarget{link->second, {block->offset, position->offset_in_unit}};
    return {};
}

// Loads each block's tables once and searches them in memory. Unlike in ResolveLink, a link whose
// target has no known position is kept, with an empty one.
void InputSession::CollectLinks(uint16_t policy, std::vector<LinkRecord>& links) const {
    const auto blocks = links_.find(policy);
    if (blocks == links_.end()) return;
    for (const LinkageBlock& block : blocks->second) {
        const auto positions = block.positions.Load();
        const auto positions_in_unit = block.positions_in_unit.Load();
        for (const IdPair& link : block.by_holder.Load()) {
            LinkRecord& record = links.emplace_back(link.first, link.second, UnitPosition());
            if (const auto* position = FindById(positions, link.second))
                record.to_position = {position->unit_offset, position->offset_in_unit};
            else if (const auto* near = FindById(positions_in_unit, link.second))
                record.to_position = {block.offset, near->offset_in_unit};
        }
    }
}

}  // namespace ArchiveApi
