/*
 * Turns the record of an item into its attributes, its children and the place of its hashes. The
 * constructor reads the resident attributes at once and only notes where the rest lies;
 * non-resident attributes, children and hashes are parsed when somebody first asks. What was
 * invalidated is kept by the archive, not in the record, and is applied while parsing or looked up
 * on each question. Items hold their earlier version once it was asked for, and FindSubitem walks
 * along these links. Most of the state changes on first use, so callers need the archive's mutex.
 */
#include "archive/format/reading/input_item.h"

#include "archive/format/messages.h"
#include "archive/format/reading/files_input_archive.h"
#include "archive/format/records/shared_values.h"
#include "archive/format/units/marks.h"
#include "core/common/safe_assert.h"
#include "core/common/tracing.h"

namespace ArchiveApi {
namespace {

constexpr uint32_t kLengthSize = 4;

// Writers give an item less than 7 MB. But a record of a few bytes could name a value again and
// again, and its copies would fill the memory.
constexpr size_t kMostSharedSize = 16 << 20;

}  // namespace

InputItem::InputItem(InputArchive& archive, uint64_t id, uint64_t parent_id,
                     std::unique_ptr<InputStream> record)
    : archive_(archive), archive_lifetime_(archive.GetLifetime()), id_(id), parent_id_(parent_id) {
    // Without a record there is nothing to parse. The empty list carries the loss, so a walk over
    // the children of such an item throws instead of ending, except for the root.
    if (!record) {
        children_.Add(std::make_unique<ContainerInputChildren>(GetLoss()));
        return;
    }
    raw_position_ = record->GetStartPosition();
    // The stream starts behind the length of the record, while the raw position includes it: a
    // record that starts at offset 100 has the raw position 96.
    raw_position_.offset_in_unit -= kLengthSize;

    // Each read moves the stream on, so these steps have to keep the order of the fields: resident
    // attributes, descriptions, hash position, children.
    LoadResidentAttributes(*record);
    descriptions_ = record->SliceFromCurrent();
    uint32_t offset_in_unit;
    // A record may end here, which gives fewer than four bytes and no hashes. With
    // INVALID_BLOCK_OFFSET there are none either, but children may still follow.
    if (record->Read(&offset_in_unit, sizeof offset_in_unit) == sizeof offset_in_unit &&
        offset_in_unit != INVALID_BLOCK_OFFSET) {
        const auto unit_offset = ReadExact<uint64_t>(*record);
        hash_position_ = {{unit_offset, offset_in_unit}, ReadExact<uint32_t>(*record)};
    }
    if (!record->IsAtEnd()) children_.Add(std::make_unique<SingleInputChildren>(*record));
}

InputItem::~InputItem() {
    // Declared out here so that the lock also lasts while the versions are let go below. For a
    // chain of A, B and C that only A holds, C is first moved out of B, so B's destructor finds no
    // further version to destroy.
    std::unique_lock<std::recursive_mutex> lock;
    // Once the archive is gone, the reference to it must not be touched.
    if (!archive_lifetime_.expired()) {
        lock = std::unique_lock(archive_.GetMutex());  // others may be about to open the versions
        archive_.ReleaseItem(id_);
    }
    // One version after the other, not each within the next: there may be many.
    while (linked_ && linked_.use_count() == 1) linked_ = std::move(linked_->linked_);
}

// ---- Attributes

// Only the root has no record.
Common::Error InputItem::GetLoss() const {
    if (HasRawPosition() || id_ == ITEM_ID_ROOT) return {};
    return Common::Error(Messages::MetadataReadError).With("id", id_);
}

const std::vector<ResidentAttribute>& InputItem::GetResidentAttributes() const {
    // A lost record must not look like an item without attributes.
    Common::ThrowIfError(GetLoss());
    return resident_;
}

void InputItem::LoadResidentAttributes(InputStream& record) {
    // Summed over the whole item, not for each value.
    size_t shared_size = 0;
    for (uint32_t left = ReadExact<uint32_t>(record); left > 0; --left) {
        ResidentAttribute attribute{ReadExact<uint32_t>(record), {}};
        attribute.data.resize(ReadExact<uint16_t>(record));
        if (record.Read(attribute.data.data(), attribute.data.size()) != attribute.data.size())
            throw MakeMetadataReadError(record.GetStartPosition());

        Md5Digest key;
        // With the flag, data of exactly the size of a digest is the key of a shared value. Data
        // of another size is taken as the value itself.
        if ((attribute.id & DEDUBLICATED_RESIDENT) && attribute.data.size() == key.size()) {
            std::ranges::copy(attribute.data, key.begin());
            const auto* value = archive_.GetDeduplicationStorage()->Find(key);
            if (!value) {
                // The attribute is left out and the others are still read; IsItemPartiallyBroken
                // tells of it.
                is_broken_ = true;
                continue;
            }
            shared_size += value->size();
            // Checked before the value is copied. A value of 1 MB may be named 16 times, which
            // just reaches the limit; the 17th throws.
            if (shared_size > kMostSharedSize)
                throw MakeMetadataReadError(record.GetStartPosition());
            attribute.data = *value;
        }
        resident_.push_back(std::move(attribute));
    }
}

const std::vector<NonresidentAttribute>& InputItem::GetNonresidentAttributes() {
    // Null when they have been parsed already or the record has none.
    if (!descriptions_) return nonresident_;
    std::vector<NonresidentAttribute> attributes;
    InputStream descriptions = *descriptions_;
    while (!descriptions.IsAtEnd())
        attributes.push_back(LoadNonresidentAttribute(descriptions, attributes.size()));
    // Only a complete result is stored. If parsing throws, descriptions_ stays, and the next call
    // throws again instead of returning an empty list. LoadNonresidentAttribute also needs
    // descriptions_ for its errors, so it is reset last.
    nonresident_ = std::move(attributes);
    descriptions_.reset();
    return nonresident_;
}

NonresidentAttribute InputItem::LoadNonresidentAttribute(InputStream& descriptions,
                                                         uint32_t index) {
    NonresidentAttribute attribute{ReadExact<uint32_t>(descriptions), {}, {}};
    // A recorded count cuts the attribute: with a count of 2, only the first 2 of 5 parts are
    // read. Without one, the limit is too large to matter. The index must be the attribute's place
    // in the record, as counts are stored by it.
    const uint32_t most_parts =
        archive_.GetInvalidateItemsSupp().GetAttributeCount(id_, index).value_or(~uint32_t{0});

    // Taking the slice moves descriptions behind all parts, so the key points are found even when
    // the loop stops early.
    const auto parts = descriptions.SliceFromCurrent();
    while (parts && !parts->IsAtEnd() && attribute.parts.size() < most_parts) {
        UnitPosition begin{.unit_offset = ReadExact<uint64_t>(*parts)};
        begin.offset_in_unit = ReadExact<uint32_t>(*parts);
        const auto size = ReadExact<uint32_t>(*parts);
        const auto span = ReadExact<uint32_t>(*parts);
        // The end must not wrap round. A part at 0x5000 with a span of 0x2000 gets its end mark at
        // 0x7000.
        if (begin.unit_offset > ~uint64_t{0} - span)
            throw MakeMetadataReadError(parts->GetStartPosition());
        attribute.parts.push_back({MakeInputMark(begin, span),
                                   std::make_shared<EmulateEndMark>(begin.unit_offset + span),
                                   size});
    }

    const auto key_points = descriptions.SliceFromCurrent();
    uint64_t previous = 0;
    while (key_points && !key_points->IsAtEnd()) {
        const auto offset = ReadExact<uint64_t>(*key_points);
        // Offsets have to rise: 4096 behind 8192 is damage. A previous offset of 0 is not
        // compared, as it also stands for the first round.
        if (previous != 0 && offset <= previous)
            throw MakeMetadataReadError(descriptions_->GetStartPosition());
        previous = offset;
        UnitPosition position{.unit_offset = ReadExact<uint64_t>(*key_points)};
        position.offset_in_unit = ReadExact<uint32_t>(*key_points);
        attribute.key_points.emplace(offset, MakeInputMark(position));
    }
    return attribute;
}

void InputItem::SetNonresidentPartCount(size_t attribute, uint32_t count) {
    // Loads the parts first, so that there is something to cut. Then both the parts in memory and
    // the recorded count change, and a later load of this item gives the same parts.
    GetNonresidentAttributes();
    auto& parts = nonresident_.at(attribute).parts;
    SAFE_ASSERT(count <= parts.size());
    if (count < parts.size()) parts.resize(count);
    archive_.GetInvalidateItemsSupp().SetAttributeCount(id_, attribute, count);
}

void InputItem::InvalidateItem() { archive_.GetInvalidateItemsSupp().InvalidateItem(id_); }

bool InputItem::IsItemInvalidated() {
    return archive_.GetInvalidateItemsSupp().IsItemInvalidated(id_);
}

bool InputItem::IsItemPartiallyBroken() {
    const size_t count = GetNonresidentAttributes().size();
    // A recorded count is enough, whatever its number. Parsing comes first because it tells how
    // many attributes there are to ask for, and it throws if the descriptions are damaged.
    for (uint32_t i = 0; i != count; ++i)
        if (archive_.GetInvalidateItemsSupp().GetAttributeCount(id_, i)) return true;
    return is_broken_;
}

UnitPosition InputItem::GetRawPosition() const {
    if (!HasRawPosition()) throw Common::Error(Messages::DataReadError);
    return raw_position_;
}

// ---- Children

void InputItem::AddChildren(const InputSession& session) { session.AddChildren(id_, children_); }

bool InputItem::IsChildInvalidated(const ChildCursor& cursor) {
    return archive_.GetInvalidateItemsSupp().IsItemInvalidated(GetChildId(cursor));
}

std::shared_ptr<InputItem> InputItem::GetChild(const ChildCursor& cursor) {
    return archive_.GetItem(GetChildId(cursor), id_, children_.GetChild(cursor));
}

std::shared_ptr<InputItem> InputItem::LoadChild(const InputSession& session,
                                                const ChildCursor& cursor) {
    const uint64_t id = GetChildId(cursor);
    // Made directly, not through GetItem, so this object is not the one that the archive shares.
    // It gets the children that the session lists besides those in its record.
    auto child = std::make_shared<InputItem>(archive_, id, id_, children_.GetChild(cursor));
    child->AddChildren(session);
    return child;
}

std::shared_ptr<InputItem> InputItem::FindSubitem(uint64_t id) {
    std::shared_ptr<InputItem> version;
    for (InputItem* item = this; item; item = version.get()) {
        // The nearest version with the child wins, and that version becomes its parent. Damage in
        // a nearer version throws here, so an older child is not returned in place of one that may
        // be lost.
        if (item->children_.HasChild(id))
            return archive_.GetItem(id, item->id_, item->children_.GetChildById(id));
        version = item->GetLinkedItem(LINK_VERSION);
    }
    return nullptr;
}

std::shared_ptr<InputItem> InputItem::GetLastChild() {
    ChildCursor cursor;
    // From a cursor without a child, Prev goes to the end of the last list that has children. That
    // need not be the largest id of all lists.
    return children_.Prev(cursor) ? GetChild(cursor) : nullptr;
}

std::shared_ptr<InputItem> InputItem::GetLinkedItem(uint16_t kind) {
    if (kind != LINK_VERSION) return archive_.GetLinkedItem(kind, id_);
    // The version is kept, so asking again costs nothing and it stays open as long as this item. A
    // null result is looked up anew each time.
    if (!linked_) linked_ = archive_.GetLinkedItem(kind, id_);
    return linked_;
}

// ---- Data and digests

std::shared_ptr<Mark> InputItem::GetHashMark() {
    return hash_position_ ? MakeInputMark(hash_position_->position, hash_position_->raw_size)
                          : nullptr;
}

bool InputItem::IsHashAvailable() {
    if (hash_position_ && !is_hash_loaded_) {
        // Set before loading, so a failure is traced once and not tried again. Hashes that were
        // added before the failure stay and count as available.
        is_hash_loaded_ = true;
        try {
            LoadHashes();
        } catch (const Common::Error& error) {
            Common::TraceErrorAtLevel1(Common::Error(Messages::HashReadWarning).AddReason(error));
        }
    }
    return !hashes_.empty();
}

void InputItem::LoadHashes() {
    InputStreamManager* const data = archive_.GetInputDataStreamManager();
    UnitPosition position = hash_position_->position;
    // Without a data file or a valid unit this returns quietly, and there are just no hashes. The
    // check of the offset keeps the subtraction below from wrapping.
    if (!data || position.offset_in_unit < kLengthSize ||
        data->GetUnitState(position.unit_offset, CHECK_ALL) != UNIT_VALID)
        return;
    position.offset_in_unit -= kLengthSize;  // the word with the length of the record's first piece
    SequenceInputStream record(*data, MakeDefaultPositionProducer(*data, position));

    constexpr uint8_t kHashRecord = 0x20;
    if (ReadExact<uint8_t>(record) != kHashRecord) throw Common::Error(Messages::DataReadError);
    ReadExact<uint64_t>(record);  // the item that wrote it
    for (uint32_t left = ReadExact<uint32_t>(record); left > 0; --left) {
        const auto attribute_id = ReadExact<uint32_t>(record);
        // The first entry with an attribute id counts. The parts of a repeated one are still read,
        // as the stream has to reach the next entry.
        bool counts = !hashes_.contains(attribute_id);
        for (uint32_t parts_left = ReadExact<uint32_t>(record); parts_left > 0; --parts_left) {
            UnitPosition begin{.unit_offset = ReadExact<uint64_t>(record)};
            begin.offset_in_unit = ReadExact<uint32_t>(record);
            const auto size = ReadExact<uint32_t>(record);
            ReadExact<uint32_t>(record);  // the span of its units
            const HashDataInfo blocks = ReadHashDataInfo(record);
            counts = counts && blocks.GetCount() > 0;  // behind a gap, blocks would be misplaced
            // With parts of 3, 0 and 2 blocks only the first is added: otherwise block 3 would be
            // looked for in the third part at once.
            if (counts) hashes_[attribute_id].AddPart(blocks, begin, size);
        }
    }
}

NonresidentAttributeHash* InputItem::GetAttributeHash(uint32_t attribute_id) {
    const auto hash = hashes_.find(attribute_id);
    return hash != hashes_.end() ? &hash->second : nullptr;
}

std::shared_ptr<Mark> InputItem::GetNonresidentMark(uint32_t attribute_id, uint32_t block) {
    NonresidentAttributeHash* const hash = GetAttributeHash(attribute_id);
    // Nothing but IsHashAvailable loads the hashes, so it has to be called first. A hash that was
    // found also proves that there is a data file, which the next line relies on.
    if (!hash) throw Common::Error(Messages::InvalidApiUsage);
    return hash->GetMark(*archive_.GetInputDataStreamManager(), block);
}

std::unique_ptr<NonresidentInputStream> InputItem::GetNonresidentStream(
    const NonresidentAttribute& attribute) {
    InputStreamManager* const data = archive_.GetInputDataStreamManager();
    if (!data) throw Common::Error(Messages::DataReadError);
    return std::make_unique<NonresidentInputStream>(*data, attribute);
}

// ---- Walks

WalkLevel* MoveToNextItem(std::vector<WalkLevel>& path) {
    while (!path.empty()) {
        // The level is taken off before it moves. If its children are damaged and this throws, it
        // is gone from the path, and the next call goes on with the level above.
        WalkLevel level = std::move(path.back());
        path.pop_back();
        // Only a level that stands on a child goes back. The pointer is good until the path
        // changes; the caller may add a level for the child to go deeper.
        if (level.item->MoveToNextChild(level.cursor)) return &path.emplace_back(std::move(level));
    }
    return nullptr;
}

}  // namespace ArchiveApi
