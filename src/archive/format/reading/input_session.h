#pragma once

#include <array>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "archive/format/archive_options.h"
#include "archive/format/reading/input_archive.h"
#include "archive/format/reading/input_children.h"
#include "archive/format/records/invalidation.h"
#include "archive/format/records/item_ids.h"
#include "archive/format/records/item_records.h"
#include "archive/format/records/metadata_records.h"
#include "archive/format/units/metadata_primitives.h"

namespace ArchiveApi {

// What one session of the metadata says, or several that were merged. It knows where the records
// of items lie; nothing of them is read before somebody asks. LoadSession fills it. After that any
// number of threads may ask it, but for the functions that are not const.
class InputSession {
public:
    // Values that items share go into this storage, which all sessions of an archive have in
    // common.
    explicit InputSession(std::shared_ptr<SharedValues> values) : values_(std::move(values)) {}
    InputSession(const InputSession&) = delete;

    // Adds a later session. What says how things stand at the end is taken over from it.
    void Merge(const InputSession& later);
    // Adds what was read behind the end of the last session: how much data is left after some of it
    // was freed.
    void AddTrailingRecords(const InputSession& rest);
    // Records behind the ones in this unit are lost: maybe also the one that begins the session,
    // and that of a backup.
    void SetDamage(const Common::Error& error, uint64_t unit_offset);
    const Common::Error& GetDamage() const { return damage_; }  // the first
    // To be called once the session is loaded. If it does not tell its last item, that is the
    // largest id in any record, or this one of the sessions before. What follows must not use an id
    // again, nor that of a backup that is lost.
    void Complete(uint64_t earlier_item_id);

    bool IsStarted() const { return start_.time != 0 || damage_; }
    uint16_t GetFormatVersion() const { return start_.version; }  // the lowest one; 0: unknown
    const StoredArchiveOptions& GetStoredOptions() const { return options_; }
    uint64_t GetLastItemId() const { return last_item_id_; }  // ITEM_ID_MAX: unknown
    const std::shared_ptr<SharedValues>& GetKeyValueStorage() const { return values_; }
    const std::vector<UnitInfoSource>& GetUnitInfoSources() const { return unit_info_; }

    // The bytes of a DataType, in this and all earlier sessions. For kDataEnd that offset, all ones
    // when it is unknown. Throws InvalidApiUsage for others.
    uint64_t GetDataCounter(uint32_t type) const;
    void SubtractDataCounter(DataType type, uint64_t size);  // not below 0
    SliceSizes GetSliceSizes(uint64_t slice_id) const;       // of merged sessions

    // ---- Items

    // To those that the item's own record has. Where damage may have cost some, they end with it.
    void AddChildren(uint64_t id, MulitiInputChildren& children) const;
    // Children that a session without an end names only on the way to others: it did not come to
    // writing them as children.
    std::vector<uint64_t> GetPathChildren(uint64_t id) const;
    // All children of all items, in the order of their records. Damage is in the lists of those
    // that may have lost some.
    void VisitLists(const std::function<void(ItemList list)>& visit) const;

    // Made by the first call; sessions that are merged after it don't count.
    InputSessionInvalidateSupp& GetInvalidateSupp();

    // ---- Links of a kind. They lie in blocks, one for the items of each flush of the metadata,
    // which are known by the offset of their unit.

    struct LinkTarget {
        uint64_t id;
        UnitPosition position;  // of its record
    };
    std::optional<LinkTarget> ResolveLink(uint16_t policy, uint64_t block_offset,
                                          uint64_t holder_id) const;
    void CollectLinks(uint16_t policy, std::vector<LinkRecord>& links) const;

private:
    friend class SessionLoader;

    struct LinkageBlock {
        uint64_t offset;
        StoredArray<IdPair> by_holder;
        StoredArray<IdAndPosition> positions;
        StoredArray<IdAndOffset> positions_in_unit;  // of records that lie beside the links
    };
    struct DataSizes {
        uint64_t nonresident, end;
    };

    using PathItems = std::map<uint64_t, std::optional<InputStream>>;  // with their records

    // Notes which items may have lost children. Gives the id of a backup that is lost, which
    // becomes a child of the root, or else ITEM_ID_MAX.
    uint64_t FindLostItems(uint64_t first_id, const ItemIdSet& listed,
                           const std::vector<uint64_t>& behind_damage);
    void SetCheckpoint();
    void AddLists(uint64_t id, MulitiInputChildren& children) const;
    PathItems GetPathItems(uint64_t id, MulitiInputChildren& lists) const;  // that no list has

    SessionStart start_{};
    StoredArchiveOptions options_{};
    uint64_t last_item_id_ = ITEM_ID_MAX;
    std::optional<std::array<uint64_t, 2>> data_counters_;  // by DataType
    uint64_t data_end_ = kNoOffset;
    std::map<uint64_t, DataSizes> sizes_;  // of merged sessions, by their last item
    std::vector<UnitInfoSource> unit_info_;
    std::shared_ptr<SharedValues> values_;

    Common::Error damage_;
    uint64_t damage_offset_ = 0;
    std::unordered_set<uint64_t> incomplete_items_;  // that may have lost children

    std::unordered_map<uint64_t, std::vector<InputStream>> children_;  // by the parent
    // What paths lead through, by the parent. Kept only of sessions without an end. A backup that
    // is lost stands here without a record.
    std::unordered_map<uint64_t, PathItems> path_items_;

    std::vector<IdRun> invalidated_before_checkpoint_, invalidated_;
    bool has_checkpoint_ = false;
    PartialItems partial_items_;
    std::unique_ptr<InputSessionInvalidateSupp> invalidate_supp_;

    std::map<uint16_t, std::vector<LinkageBlock>> links_;  // by policy, then by offset
};

}  // namespace ArchiveApi
