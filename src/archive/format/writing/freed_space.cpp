#include "archive/format/writing/freed_space.h"

#include <boost/icl/interval_set.hpp>
#include <limits>

#include "archive/format/reading/files_input_archive.h"
#include "archive/format/records/item_ids.h"
#include "core/common/tracing.h"
#include "core/file/messages.h"

namespace ArchiveApi {
namespace {

using Common::Error;

constexpr int64_t kLeastPercent = 10, kLeastHole = 0x10000;

InputStreamManager& GetData(InputArchive& input) {
    InputStreamManager* const data = input.GetInputDataStreamManager();
    if (!data) throw Error(Messages::NotSupported);
    return *data;
}

// The units of the data file that items need.
class UsedUnits {
public:
    using Ranges = boost::icl::interval_set<uint64_t>;

    explicit UsedUnits(InputStreamManager& data) : data_(data) {}
    const Ranges& GetRanges() const { return ranges_; }

    void AddPart(const StoredPart& part);
    void AddDigests(const StoredDigests& digests);

private:
    struct Unit {
        uint64_t end;
        uint32_t unpacked_size;
        bool is_added = false;
    };
    Unit& GetUnit(uint64_t offset);
    void Add(uint64_t start, uint64_t end) {
        ranges_ += Ranges::interval_type::right_open(start, end);
    }

    InputStreamManager& data_;
    std::unordered_map<uint64_t, Unit> units_;  // with the beginning of a part: many have the same
    Ranges ranges_;
};

UsedUnits::Unit& UsedUnits::GetUnit(uint64_t offset) {
    const auto [unit, is_new] = units_.try_emplace(offset);
    if (is_new) {
        const uint64_t size = data_.GetUnitSize(offset);
        if (size == 0) throw Error(Messages::DataReadError).With("UnitOffset", offset);
        unit->second = {offset + size, data_.GetUnpackedSize(offset)};
    }
    return unit->second;
}

// The record of a part tells its end too, but that can be too low. So it is found by the way that
// readers take.
void UsedUnits::AddPart(const StoredPart& part) {
    if (part.size == 0) return;  // it has no byte in this unit
    Unit& unit = GetUnit(part.unit_offset);
    if (uint64_t{part.offset_in_unit} + part.size <= unit.unpacked_size) {
        if (!std::exchange(unit.is_added, true)) Add(part.unit_offset, unit.end);
        return;
    }
    SequenceInputStream stream(data_, MakeDefaultPositionProducer(data_, part.GetPosition()),
                               part.size);
    if (stream.Skip(part.size - 1) != part.size - 1)
        throw Error(Messages::DataReadError).AddReason(stream.GetError());
    Add(part.unit_offset, GetUnit(stream.GetPosition().unit_offset).end);
}

// The span of digests leads to their last unit, or to the end of the only one. Readers do without
// those that a crash has taken.
void UsedUnits::AddDigests(const StoredDigests& digests) {
    if (data_.GetUnitSize(digests.unit_offset) == 0) return;
    const uint64_t start = digests.unit_offset, end = start + digests.unit_span;
    const uint64_t unit_end = GetUnit(start).end;
    Add(start, end <= unit_end ? unit_end : end + data_.GetUnitSize(end));
}

// Also the deleted ones.
ItemIdSet FindItemsInTree(const ItemTable& items) {
    ItemIdSet ids;
    std::vector<uint64_t> next{ITEM_ID_ROOT};
    while (!next.empty()) {
        const uint64_t id = next.back();
        next.pop_back();
        for (const ItemTable::Item* const child : items.GetChildren(id))
            if (ids.Insert(child->id)) next.push_back(child->id);
    }
    return ids;
}

}  // namespace

BlockSparser::BlockSparser(InputArchive& input, const ItemTable& items,
                           Common::file_object& data_file, uint64_t data_end,
                           const std::function<bool(uint64_t)>& is_kept)
    : planner_(data_file, data_end, 0, kLeastPercent, kLeastHole) {
    UsedUnits used(GetData(input));
    const ItemIdSet in_tree = FindItemsInTree(items);
    for (const ItemList& list : items.GetLists()) {
        Common::ThrowIfError(list.damage);
        for (const ItemTable::Item& item : list.items) {
            // A backup that was killed can leave items that hang nowhere. The blocks of those with
            // digests are used again; what others had may be lost.
            if (!in_tree.Contains(item.id) && !item.has_digests) continue;
            if (!is_kept(item.id)) {
                const uint32_t state = input.GetInvalidateItemsSupp().IsItemInvalidated(item.id);
                Common::TraceTextMessage(
                    1, 23, 0,
                    Common::FormatNarrow("Item is sparsed: id={0}, itemState={1}", item.id, state)
                        .c_str());
                continue;
            }
            const StoredItem stored(input, item);
            stored.VisitParts([&](const StoredPart& part) { used.AddPart(part); });
            if (stored.GetRecord().HasDigests()) used.AddDigests(stored.GetRecord().GetDigests());
        }
    }
    for (const auto& range : used.GetRanges()) {
        planner_.Exclude(range.lower(), range.upper());
        used_size_ += range.upper() - range.lower();
    }
}

bool BlockSparser::CanFree() {
    return planner_.GetFreeableBytes(0, std::numeric_limits<int64_t>::max()) != 0;
}

void BlockSparser::SparseBlocks() {
    try {
        planner_.Apply();
    } catch (const Error& error) {
        if (!error.FindByCode(Messages::NotSupported.code)) throw;
        Common::TraceCommonError(1, Error(Messages::CannotWriteFile).AddReason(error));
    }
}

}  // namespace ArchiveApi
