/*
 * Writes the metadata of a session: its start, trees of items with their links, what it declares
 * invalid, its summary and its end. Records collect in stream_, a unit that GetStream opens on
 * demand and FlushCurrentStream writes after the data they refer to. DoStart or DoStartSynchro
 * must come first, and DoSynchro or DoFinish closes what they opened; started_ enforces that
 * order. Writing item records fills links_ for DoLinks and raises data_end_ for DoSummary.
 */
#include "archive/format/writing/metadata_manager.h"

#include <algorithm>
#include <span>

#include "archive/format/reading/files_input_archive.h"
#include "archive/format/reading/item_table.h"
#include "archive/format/units/marks.h"
#include "archive/format/units/metadata_primitives.h"
#include "archive/format/units/output_stream_manager.h"
#include "core/common/guid.h"
#include "core/common/time.h"

namespace ArchiveApi {
namespace {

using Common::Error;

// What one flush writes takes about 1 MiB. Paths to many open items may make it more.
constexpr uint32_t kLargeUnit = 0x200000;
constexpr uint32_t kLargePath = 0x40000;
constexpr size_t kLongestPath = 1000;
constexpr uint32_t kMostInvalidatedSize = 0x1A0000;                // in the data of a unit
// The three values stand where OutputItemRecord writes the count of resident attributes, the size
// of the block of nonresident ones and the offset of the digests.
constexpr uint32_t kEmptyRecord[] = {0, 0, INVALID_BLOCK_OFFSET};  // of an item

void ThrowIfNotWritten(const Error& error, Common::Here here = {}) {
    if (error) throw Error(Common::RaisedText(Messages::ArchiveWriteError, here)).AddReason(error);
}

template <class T>
void WriteArray(RandomOutputStream& stream, const std::vector<T>& records) {
    const SizedBlockWriter block(stream);
    stream.Write(records.data(), records.size() * sizeof(T));
}

void WriteResidentAttributes(OutputItem& item, SimpleOutputStream& stream) {
    const auto& attributes = item.GetResidentAttributes();
    stream.WriteValue<uint32_t>(attributes.size());
    for (const ResidentAttribute& attribute : attributes) {
        std::span<const uint8_t> data = attribute.data;
        // Declared outside the branch because `data` points into it until the value is written. A
        // shared value goes to the storage of the archive, and the record gets only its 16-byte
        // digest.
        Md5Digest key;
        if (attribute.id & DEDUBLICATED_RESIDENT)
            data = key = item.GetArchive().GetDedublicationStorage().Put(attribute.data);
        stream.WriteValue(attribute.id);
        stream.WriteValue<uint16_t>(data.size());
        stream.Write(data.data(), data.size());
    }
}

// From an item up to the child of the root that it lies below. Empty for the root and its children.
// Users make deep trees, and each folder in one would have a path of its own: very long ones are
// left out, too.
std::vector<OutputItem*> FindPath(const PendingItems& items, OutputItem& anchor) {
    std::vector<OutputItem*> path;
    if (anchor.GetParentId() == ITEM_ID_ROOT) return path;
    for (OutputItem* item = &anchor; item->GetId() != ITEM_ID_ROOT;) {
        // A path of exactly 1000 items is still returned; one more makes the result empty, as for
        // a child of the root.
        if (path.size() == kLongestPath) return {};
        path.push_back(item);
        const auto parent = items.find(item->GetParentId());
        if (parent == items.end())
            throw Error(Messages::InvalidApiUsage).With("ItemId", item->GetParentId());
        item = parent->second.item.get();
    }
    return path;
}

}  // namespace

MetadataManager::MetadataManager(OutputArchive& archive, OutputStreamManager& metadata,
                                 OutputStreamManager& data)
    : archive_(archive), metadata_(metadata), data_(data) {}

MetadataManager::~MetadataManager() = default;

void MetadataManager::CheckStarted(bool expected, Common::Here here) const {
    if (started_ != expected) throw Error(Common::RaisedText(Messages::InvalidApiUsage, here));
}

// ---- Units

RandomOutputStream& MetadataManager::GetStream() {
    CheckStarted(true);
    // After a flush there is no unit, and the next record opens one here.
    if (!stream_) stream_ = metadata_.CreateRandomStream(BLOCK_TYPE_METADATA, false);
    return *stream_;
}

// Since this opens a unit if need be, callers can use stream_ directly once they have written a
// tag.
void MetadataManager::WriteTag(uint16_t tag) { GetStream().WriteValue(tag); }

void MetadataManager::SyncData() { ThrowIfNotWritten(data_.Flush(syncs_)); }
void MetadataManager::SyncMetadata() { ThrowIfNotWritten(metadata_.Flush(syncs_)); }

// Data goes first, so that no metadata reaches the file before the data it describes. If a step
// throws, started_ stays false and later calls fail in CheckStarted.
void MetadataManager::FlushCurrentStream() {
    if (!stream_) return;
    started_ = false;  // nothing may follow a unit that is lost
    SyncData();
    const FlushOffsetHolder unit = std::exchange(stream_, nullptr)->Flush();
    SyncMetadata();
    started_ = true;
    // The place of the unit is known only now. Until here, links to its records could give no more
    // than an offset within it.
    archive_.GetLinkHelper().CloseLinkageBlock(unit.GetOffset());
}

// ---- The session

void MetadataManager::DoRevertLastBlock() {
    // This unit carries no records and is written outside a session, so stream_ isn't involved.
    CheckStarted(false);
    metadata_.CreateRandomStream(BLOCK_TYPE_REVERT, false)->Flush();
    SyncMetadata();
}

void MetadataManager::DoStartSynchro() {
    CheckStarted(false);
    started_ = true;
}

void MetadataManager::DoStart() {
    CheckStarted(false);
    started_ = true;
    ArchiveOptions& options = archive_.GetOptions();
    const uint16_t version = options.GetArchiveVersion();
    // In archives of older versions only packed units count as metadata. One flipped bit makes any
    // archive such a one.
    const bool is_stored = !options.IsCompressedHeader() && version >= kExtendedHeaderVersion;
    // Only this first unit can be a stored one: those that follow come from GetStream, which
    // passes false.
    stream_ = metadata_.CreateRandomStream(BLOCK_TYPE_METADATA, is_stored);

    Common::Guid guid;
    guid.Generate();
    WriteTag(MD_SESSION_GUID);
    WriteArray<Common::Guid>(*stream_, {guid});

    // In minutes: an offset of 7,200,000 ms becomes 120.
    const int16_t bias = Common::GetUtcOffsetMs() / 60000;
    WriteTag(MD_SESSION_START);
    stream_->WriteValue(SessionStart{version ? version : kDefaultFormatVersion,
                                     Common::GetCurrentTimeMs(), bias, 1});

    WriteTag(MD_ARCHIVE_OPTIONS);
    WriteArray<StoredArchiveOptions>(*stream_, {StoreArchiveOptions(options)});
    // The start has a unit to itself, which is flushed before any item follows.
    FlushCurrentStream();
}

void MetadataManager::DoSynchro(uint64_t last_item_id) {
    WriteTag(MD_SYNCHRO);
    stream_->WriteValue(last_item_id);
    FlushCurrentStream();
    // The flush has set started_ to true again, so it has to be cleared after it. More can be
    // written only after another start.
    started_ = false;
}

void MetadataManager::DoFinish(uint64_t last_item_id) {
    WriteTag(MD_SESSION_END);
    stream_->WriteValue(last_item_id);
    // Set before the flush, so that both the data and the metadata of this last one are flushed
    // with it.
    syncs_ = true;
    FlushCurrentStream();
    started_ = false;
}

// ---- Items

void MetadataManager::DoMetadataTree(PendingItems& items) {
    CheckStarted(true);
    if (items.empty()) return;
    uint64_t size = 0;
    // Counts the items that are closed, since just these can leave the pending ones in this call.
    for (const auto& [id, entry] : items)
        if (!entry.is_used) size += entry.item->GetMetadataSize();
    // A very large record is alone in its unit.
    const uint32_t full_size = size > kLargeUnit ? 0 : kLargeUnit;
    try {
        open_items_ = {items.begin()->second.item.get()};
        // A queue: TakeClosedChildren appends the open children of the item at the front, so the
        // open part of the tree is visited level by level, parents before their children.
        for (; !open_items_.empty(); open_items_.pop_front()) {
            OutputMetadataTreeRoot(items, *open_items_.front());
            // With 3 MiB of closed records full_size is 0, and each tree root that has written
            // something is flushed. With 1 MiB, roots share a unit until its position passes 2
            // MiB.
            if (!stream_ || stream_->GetPosition() <= full_size) continue;
            DoLinks();
            FlushCurrentStream();
        }
        // The last records stay in the open unit, without a flush, so that what the caller writes
        // next can join them. Their links have to be there already.
        DoLinks();
    } catch (...) {
        stream_.reset();  // with a piece of a record
        started_ = false;
        throw;
    }
}

// The children whose records can be written with that of their parent. The open ones stay with it,
// and their turn comes later.
std::vector<uint64_t> MetadataManager::TakeClosedChildren(PendingItems& items, OutputItem& parent) {
    // The parent keeps just its open children. The others are erased from `items` once they are
    // written, and an id left behind would fail the lookup at the next flush.
    std::vector<uint64_t> closed, open;
    for (const uint64_t id : parent.GetSubitemIds()) {
        const auto child = items.find(id);
        if (child == items.end()) throw Error(Messages::InvalidApiUsage).With("ItemId", id);
        if (child->second.is_used) open_items_.push_back(child->second.item.get());
        (child->second.is_used ? open : closed).push_back(id);
    }
    // A closed parent is about to be written and erased, and an open child could then no longer
    // find its path to the root.
    if (!open.empty() && !items.at(parent.GetId()).is_used)
        throw Error(Messages::InvalidApiUsage).With("ItemId", open.front());
    parent.GetSubitemIds() = std::move(open);
    return closed;
}

void MetadataManager::OutputMetadataTreeRoot(PendingItems& items, OutputItem& anchor) {
    std::vector<uint64_t> children = TakeClosedChildren(items, anchor);
    // An open item without newly closed children writes nothing; its own record comes when it is
    // closed itself.
    if (children.empty()) return;

    WriteTag(MD_TREE_ROOT);
    const SizedBlockWriter record(*stream_);
    stream_->WriteValue(anchor.GetId());
    OutputPath(FindPath(items, anchor));
    OutputMetadataChildren(items, std::move(children));
}

void MetadataManager::OutputPath(const std::vector<OutputItem*>& path) {
    uint64_t size = 0;
    for (OutputItem* const item : path) size += item->GetMetadataSize();
    const SizedBlockWriter record(*stream_);
    // FindPath starts at the anchor, so the reversed order puts the outermost item first and the
    // anchor last, right before its children.
    for (OutputItem* const item : path | std::views::reverse) {
        stream_->WriteValue(item->GetId());
        const SizedBlockWriter block(*stream_);
        // These records count only after a crash. Large ones would leave no room for others.
        if (size > kLargePath)
            stream_->Write(kEmptyRecord, sizeof kEmptyRecord);
        else
            OutputItemRecord(*item);
    }
}

// The ids of the children, and for each a block with its record and its own children.
void MetadataManager::OutputMetadataChildren(PendingItems& items, std::vector<uint64_t> children) {
    struct Level {
        std::vector<uint64_t> children;
        size_t next = 0;
        std::optional<uint32_t> offset{};  // of the child that is being written
    };
    // The stack replaces recursion, so the depth of the tree doesn't use up the call stack.
    std::vector<Level> levels;
    const auto begin = [&](std::vector<uint64_t> ids) {
        WriteArray(*stream_, ids);
        levels.push_back({std::move(ids)});
    };
    begin(std::move(children));
    while (!levels.empty()) {
        Level& level = levels.back();
        // Control is back at this level, so the child and everything below it are written and its
        // size can be filled in. The size leaves out its own 4 bytes: reserved at 100 with the
        // stream now at 160, it is 56.
        if (level.offset) {
            const uint32_t size = stream_->GetPosition() - *level.offset - sizeof size;
            stream_->WriteTo(*level.offset, &size, sizeof size);
            const uint64_t id = level.children[level.next++];
            // The position that links get is that of the size field, not of the record behind it.
            archive_.GetLinkHelper().AddLink(id, *level.offset);
            // Not earlier: TakeClosedChildren still looks the item up while its own children are
            // being collected.
            items.erase(id);
            level.offset.reset();
        }
        if (level.next == level.children.size()) {
            levels.pop_back();
            continue;
        }
        OutputItem& child = *items.at(level.children[level.next]).item;
        level.offset = stream_->Reserve(sizeof(uint32_t));
        OutputItemRecord(child);
        // This adds to `levels` and may move its elements, so `level` must not be used afterwards.
        // That is why the offset is stored before.
        begin(TakeClosedChildren(items, child));
    }
}

void MetadataManager::OutputItemRecord(OutputItem& item) {
    if (const StoredItem* const stored = item.GetStoredItem()) {
        const ItemRecord::Bytes bytes = stored->GetRecord().GetBytes();
        stream_->Write(bytes.data(), bytes.size());
        // The bytes are copied as they are; the parts are visited just to learn how far into the
        // data file they reach.
        stored->VisitParts([this](const StoredPart& part) {
            data_end_ = std::max(data_end_, part.unit_offset + part.unit_span);
        });
    } else {
        WriteResidentAttributes(item, *stream_);
        {
            const SizedBlockWriter block(*stream_);
            for (const NonresidentAttribute& attribute : item.GetNonresidentAttributes())
                OutputNonresidentAttribute(attribute);
        }
        if (const std::shared_ptr<Mark> hash = item.GetHashMark()) {
            stream_->WriteValue(hash->GetOffsetInUnit());
            stream_->WriteValue(hash->GetUnitOffset());
            stream_->WriteValue(item.GetHashRawSize());
        } else {
            stream_->WriteValue(INVALID_BLOCK_OFFSET);
        }
    }
    // The linked id comes first, the holder second. DoLinks has to run before this unit is
    // flushed, or the links would land in a later one.
    for (const auto& [policy, linked_id] : item.GetLinks())
        links_[policy].emplace_back(linked_id, item.GetId());
}

void MetadataManager::OutputNonresidentAttribute(const NonresidentAttribute& attribute) {
    stream_->WriteValue(attribute.id);
    {
        const SizedBlockWriter parts(*stream_);
        for (const NonresidentPart& part : attribute.parts) {
            WriteNonresidentToStream(*stream_, part);
            // The highest end of all parts so far: a part that begins in the unit at 1000 and
            // spans 300 bytes raises it to at least 1300.
            data_end_ = std::max(data_end_,
                                 part.begin->GetUnitOffset() + GetUnitSpan(*part.begin, *part.end));
        }
    }
    // One for each unit is enough.
    const SizedBlockWriter key_points(*stream_);
    uint64_t last_unit = kNoOffset;
    for (const auto& [offset, mark] : attribute.key_points) {
        const uint64_t unit = mark->GetUnitOffset();
        // Only neighbours are compared. Points in the units 10, 10 and 20 leave the first and the
        // third.
        if (std::exchange(last_unit, unit) == unit) continue;
        stream_->WriteValue(offset);
        stream_->WriteValue(unit);
        stream_->WriteValue(mark->GetOffsetInUnit());
    }
}

// Readers look for an item's links in the unit that has its record.
void MetadataManager::DoLinks() {
    // Taking the links out empties links_, so the next unit begins with none and no link is
    // written again. Each policy gets a record of its own.
    for (const auto& [policy, links] : std::exchange(links_, {})) {
        std::vector<IdPair> by_holder, by_linked;
        std::vector<IdAndPosition> positions;
        std::vector<IdAndOffset> positions_in_unit;
        for (const auto& [linked_id, holder_id] : links) {
            by_holder.push_back({holder_id, linked_id});
            by_linked.push_back({linked_id, holder_id});
        }
        // An item has several records here when it is on the way to others.
        for (std::vector<IdPair>* pairs : {&by_holder, &by_linked}) {
            // unique drops only equal neighbours, so the pairs must be sorted first.
            std::ranges::sort(*pairs);
            pairs->erase(std::ranges::unique(*pairs).begin(), pairs->end());
        }
        for (const IdPair& link : by_linked) {
            // A copy written by this session takes precedence over one in the input. An item found
            // in neither can't be linked to.
            UnitPosition position = archive_.GetLinkHelper().GetItemPosition(link.first);
            if (!position.IsValid())
                position =
                    archive_.GetUsedInputArchive().GetLinkHelper().GetItemPosition(link.first);
            if (!position.IsValid())
                throw Error(Messages::UnknownLinkedPosition).With("ItemId", link.first);
            // The linked record is in the very unit being filled, whose place isn't known yet, so
            // the offset within it has to do.
            if (position.unit_offset == kNoOffset)
                positions_in_unit.push_back({link.first, position.offset_in_unit});
            else
                positions.push_back({link.first, position.unit_offset, position.offset_in_unit});
        }

        WriteTag(MD_LINKS);
        const SizedBlockWriter record(*stream_);
        stream_->WriteValue(policy);
        WriteArray(*stream_, by_holder);
        WriteArray(*stream_, by_linked);
        WriteArray(*stream_, positions);
        // Without a size of its own, unlike the arrays before it: it takes up the rest of the
        // record.
        stream_->Write(positions_in_unit.data(), positions_in_unit.size() * sizeof(IdAndOffset));
    }
}

// ---- What the session declares besides

void MetadataManager::DoInvalidateItems(uint64_t first_id) {
    CheckStarted(true);
    const std::set<uint64_t> items = archive_.GetInvalidateSupp().GetInvalidatedItems(first_id);
    for (auto next = items.begin(); next != items.end();) {
        // An empty unit has room for 1,703,936 / 8 = 212,992 ids. The minimum keeps the
        // subtraction below from wrapping in a fuller one: the room is then 0, no record is
        // written, and the loop goes on in a new unit.
        const uint32_t used = std::min(GetStream().GetPosition(), kMostInvalidatedSize);
        std::vector<uint64_t> ids;
        while (next != items.end() && ids.size() < (kMostInvalidatedSize - used) / sizeof(uint64_t))
            ids.push_back(*next++);
        if (!ids.empty()) {
            WriteTag(MD_INVALIDATED_ITEMS);
            WriteArray(*stream_, ids);
        }
        // What fits stays with the end of the session: it is declared then, or not at all.
        if (next != items.end()) FlushCurrentStream();
    }

    const PartialItems partial = archive_.GetInvalidateSupp().GetPartialItems();
    // Nothing is written for an empty list, not even the tag.
    if (partial.empty()) return;
    WriteTag(MD_PARTIALLY_INVALIDATED);
    const SizedBlockWriter record(*stream_);
    for (const auto& [id, attributes] : partial) {
        stream_->WriteValue(id);
        stream_->WriteValue<uint32_t>(attributes.size());
        for (const auto& [attribute, parts] : attributes) {
            stream_->WriteValue(attribute);
            stream_->WriteValue(parts);
        }
    }
}

// Has to follow the item records, since writing them raises data_end_ and puts shared values into
// the storage.
void MetadataManager::DoSummary() {
    SharedValues& values = archive_.GetDedublicationStorage();
    if (values.Size() != 0) {
        WriteTag(MD_KEY_VALUE_STORAGE);
        const SizedBlockWriter record(*stream_);
        stream_->WriteValue<uint32_t>(0);
        values.Serialize(*stream_);
    }
    WriteTag(MD_DATA_COUNTERS);
    WriteArray<uint64_t>(*stream_, {archive_.GetDataSize(TYPE_DATA_NON_RESIDENT),
                                    archive_.GetDataSize(TYPE_DATA_SERVICE)});
    WriteTag(MD_DATA_END);
    WriteArray<uint64_t>(*stream_, {data_end_});

    // Waiting data is flushed before the unit info is taken.
    SyncData();
    UnitInfoIterator units = data_.TakeUnitInfo();
    DoUnitInfo(units);
}

void MetadataManager::DoUnitInfo(UnitsIterator& units) {
    CheckStarted(true);
    // The records are handed to metadata_ itself, not to stream_. A unit that is open here remains
    // so until a later flush.
    WriteUnitInfoRecords(metadata_, MD_UNIT_INFO, units);
}

// The tag has no content and stays in the open unit until the next flush.
void MetadataManager::WriteCheckpoint() { WriteTag(MD_CHECKPOINT); }

}  // namespace ArchiveApi
