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
using Ranges = boost::icl::interval_set<uint64_t>;

constexpr int64_t kLeastPercent = 10, kLeastHole = 0x10000;

InputStreamManager& GetData(InputArchive& input) {
    InputStreamManager* const data = input.GetInputDataStreamManager();
    if (!data) throw Error(Messages::NotSupported);
    return *data;
}

uint64_t GetUnitEnd(InputStreamManager& data, uint64_t unit_offset) {
    const uint64_t size = data.GetUnitSize(unit_offset);
    if (size == 0) throw Error(Messages::DataReadError).With("UnitOffset", unit_offset);
    return unit_offset + size;
}

// Calls `visit` for each item but the root, also for deleted ones, and after that for those below
// it.
void VisitItems(InputArchive& input, const std::function<void(InputItem& item)>& visit) {
    ItemIdSet ids;  // a damaged tree may lead back to itself
    std::vector<WalkLevel> path{{input.GetItem(ITEM_ID_ROOT)}};
    while (const WalkLevel* const level = MoveToNextItem(path)) {
        if (!ids.Insert(GetChildId(level->cursor))) continue;
        const std::shared_ptr<InputItem> item = level->item->GetChild(level->cursor);
        visit(*item);
        path.push_back({item});
    }
    // A backup that was killed can leave items that hang nowhere. The blocks of those with digests
    // are used again.
    input.VisitItemsWithDigests([&](uint64_t id, UnitPosition position) {
        if (ids.Insert(id)) visit(*input.GetItemAt(id, position));
    });
}

void Keep(Ranges& kept, uint64_t start, uint64_t end) {
    kept += Ranges::interval_type::right_open(start, end);
}

// The record of a part tells its end too, but that can be too low. So it is found by the way that
// readers take.
void KeepPart(Ranges& kept, InputStreamManager& data, const NonresidentPart& part) {
    if (part.size == 0) return;
    const UnitPosition start{part.begin->GetUnitOffset(), part.begin->GetOffsetInUnit()};
    SequenceInputStream stream(data, MakeDefaultPositionProducer(data, start), part.size);
    if (stream.Skip(part.size - 1) != part.size - 1)
        throw Error(Messages::DataReadError).AddReason(stream.GetError());
    Keep(kept, start.unit_offset, GetUnitEnd(data, stream.GetPosition().unit_offset));
}

// The size of a hash record leads to its last unit, or to the end of the only one.
void KeepHash(Ranges& kept, InputStreamManager& data, InputItem& item) {
    const std::shared_ptr<Mark> hash = item.GetHashMark();
    if (!hash) return;
    const uint64_t start = hash->GetUnitOffset(), end = start + item.GetHashRawSize();
    const uint64_t unit_end = GetUnitEnd(data, start);
    Keep(kept, start, end <= unit_end ? unit_end : end + data.GetUnitSize(end));
}

}  // namespace

BlockSparser::BlockSparser(InputArchive& input, Common::file_object& data_file, uint64_t data_end,
                           const std::function<bool(uint64_t)>& is_kept)
    : planner_(data_file, data_end, 0, kLeastPercent, kLeastHole) {
    InputStreamManager& data = GetData(input);
    Ranges kept;
    VisitItems(input, [&](InputItem& item) {
        if (!is_kept(item.GetId())) {
            const uint32_t state = input.GetInvalidateItemsSupp().IsItemInvalidated(item.GetId());
            Common::TraceTextMessage(
                1, 23, 0,
                Common::FormatNarrow("Item is sparsed: id={0}, itemState={1}", item.GetId(), state)
                    .c_str());
            return;
        }
        KeepHash(kept, data, item);
        for (const NonresidentAttribute& attribute : item.GetNonresidentAttributes())
            for (const NonresidentPart& part : attribute.parts) KeepPart(kept, data, part);
    });
    for (const auto& range : kept) {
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
