/*
 * Turns the metadata file into sessions. `MetadataUnits` hands out the units as streams,
 * `SessionLoader` reads their records into an `InputSession` until one of them ends it, and
 * `SessionPreloader` merges the sessions into a total, keeping the last one apart. A session may
 * span units, and a unit may hold the end of one and the start of the next, so the loaders share
 * one `MetadataUnits`. Damage is noted in the session and reading goes on in the next unit, while
 * errors of the disk or network are passed on.
 */
#include "archive/format/reading/session_loading.h"

#include <algorithm>

#include "archive/format/records/shared_values.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/file/file_checks.h"

namespace ArchiveApi {
namespace {

#pragma pack(push, 1)
// Packed to 12 bytes, as the records stand in the file one right after the other; with the usual
// padding it would take 16, and the second record would be read from the wrong place.
struct StoredRun {
    uint64_t first;
    uint32_t count;
};
#pragma pack(pop)

// Calls the function with each record of an array. An incomplete one at the end does not count.
template <class T, class Function>
void ForEachRecord(InputStream& stream, Function function) {
    std::array<T, 1024> records;
    size_t count;
    // A full buffer may have more behind it, so the loop goes on until a read gives fewer than
    // 1024 records. Exactly 1024 cost one more read, which gives none.
    do {
        count = stream.Read(records.data(), sizeof records) / sizeof(T);
        std::for_each_n(records.begin(), count, function);
    } while (count == records.size());
}

// The records of the metadata, unit by unit.
class MetadataUnits {
public:
    MetadataUnits(InputStreamManager& manager, MetadataEnd& end)
        : manager_(manager), producer_(manager, end) {}

    // Where the next record stands, or null behind the last one. Throws for a damaged unit, and the
    // next call goes on behind it.
    InputStream* GetCurrent() {
        while (!current_ || current_->IsAtEnd()) {
            SkipRest();
            const UnitPosition unit = producer_.GetNextPosition();
            if (!unit.IsValid()) return nullptr;
            // Set before the unit is opened: if that throws, `GetPosition` tells of the damaged
            // unit, and as `current_` is still empty, the next call takes the one behind it.
            position_ = unit;
            current_ = Open(unit);
        }
        return &*current_;
    }
    // Keeps the place reached before the stream goes, so that `GetPosition` has an answer between
    // units and behind the last one.
    void SkipRest() {
        if (current_) position_ = current_->GetPosition();
        current_.reset();
    }

    UnitPosition GetPosition() const { return current_ ? current_->GetPosition() : position_; }
    // Before the current record: bytes that belong to no unit.
    uint64_t GetGap() const {
        // The gap lies before the unit, so it counts for the first record alone. Needs a current
        // stream, which a `GetCurrent` that didn't give null provides.
        return current_->GetPosition() == current_->GetStartPosition() ? producer_.GetGap() : 0;
    }

private:
    InputStream Open(UnitPosition unit) const {
        const uint32_t size = manager_.GetUnpackedSize(unit.unit_offset);
        uint32_t word = 0;  // with the size of all that follows
        manager_.ReadAt(unit, &word, sizeof word);
        uint8_t last;  // throws for a unit that is not whole
        manager_.ReadAt({unit.unit_offset, size - 1}, &last, sizeof last);
        // The word and what it announces must fill the unit exactly: one of 104 bytes has to
        // announce 100.
        if (size != sizeof word + GetPackedSize(word)) throw MakeMetadataReadError(unit);
        return {manager_, {unit.unit_offset, sizeof word}, GetPackedSize(word)};
    }

    InputStreamManager& manager_;
    MetadataStreamProducer producer_;
    std::optional<InputStream> current_;
    UnitPosition position_{0, 0};  // behind the last record, between units
};

// Whether the archive is to blame, and not the disk or the network, which may do better next time.
bool IsDamage(Common::Error error) {
    // The upper half of a code tells its origin: 0x170005 >> 16 is 0x17. The chain of reasons is
    // followed while this holds, so a single error of another origin, however deep, means that it
    // isn't damage.
    constexpr uint32_t kArchiveErrors = 0x17;
    while (error && error.GetCode() >> 16 == kArchiveErrors) error = error.GetReason();
    return !error;
}

}  // namespace

// ---- One session

class SessionLoader {
public:
    explicit SessionLoader(InputSession& session) : session_(session) {}

    // Reads up to the end of the session or of the unit. Without a result, the session goes on in
    // the next one. Damage costs it the rest of the unit.
    std::optional<PreloadSessionResult> LoadUnit(MetadataUnits& units);

private:
    std::optional<PreloadSessionResult> ReadRecord(uint16_t tag);
    void ReadTree();
    void ReadInvalidatedItems(uint16_t tag);
    void ReadPartialItems();
    void ReadLinks();
    void ReadUnitInfo();
    void ReadValues();

    std::unique_ptr<InputStream> GetRecord();  // the data of a sized one; an empty one fails
    [[noreturn]] void Fail(Common::Here here = {}) {
        throw MakeMetadataReadError(stream_->GetPosition(), here);
    }
    // The damage is placed one byte ahead of the unit: what is missing stood before it, and the
    // unit itself can be read.
    void SetDamageBefore(UnitPosition position) {
        session_.SetDamage(MakeMetadataReadError(position), position.unit_offset - 1);
    }

    InputSession& session_;
    InputStream* stream_ = nullptr;                   // the unit
    UnitPosition gap_end_;                            // of the first gap between units
    // Kept from unit to unit, so that paths in later records are checked against the earlier ones.
    std::unordered_map<uint64_t, uint64_t> parents_;  // of the items that paths lead through
};

std::optional<PreloadSessionResult> SessionLoader::LoadUnit(MetadataUnits& units) {
    constexpr uint64_t kMostHeaders = 256;  // bytes that began sessions, and did not reach the disk
    try {
        stream_ = units.GetCurrent();
        if (!stream_) return session_.IsStarted() ? SF_BROKEN : SF_EMPTY;
        // Some bytes between units are normal, and more are allowed before a session has started.
        // The first larger gap is just remembered here; whether it is damage depends on how the
        // session ends.
        if (units.GetGap() > (session_.IsStarted() ? kMostFiller : kMostHeaders) &&
            !gap_end_.IsValid())
            gap_end_ = stream_->GetPosition();
        // A result may come in the middle of a unit. The stream then stays where it is, and the
        // next session's loader goes on from there.
        while (!stream_->IsAtEnd())
            if (const auto result = ReadRecord(ReadExact<uint16_t>(*stream_))) return result;
    } catch (const Common::Error& error) {
        if (!IsDamage(error)) throw;
        const UnitPosition position = units.GetPosition();
        const bool is_told = error.GetCode() == Messages::MetadataReadError.code ||
                             error.GetCode() == Messages::UnsupportedArchiveVersion.code;
        // The two codes that say enough are kept as they are. Others become the reason of an error
        // that names the position.
        session_.SetDamage(is_told ? error : MakeMetadataReadError(position).AddReason(error),
                           position.unit_offset);
        // After an error the stream may stand inside a record, where the next bytes would be taken
        // for a tag. Units begin with a record, so the next one is the first place to go on.
        units.SkipRest();
    }
    return {};
}

std::optional<PreloadSessionResult> SessionLoader::ReadRecord(uint16_t tag) {
    constexpr MetadataRecordTag kOnlyInSessions[] = {
        MD_SESSION_END, MD_SESSION_END_ERROR, MD_SESSION_ABORT,       MD_SYNCHRO,
        MD_TREE_ROOT,   MD_INVALIDATED_ITEMS, MD_INVALIDATED_ITEMS_2, MD_PARTIALLY_INVALIDATED,
        MD_LINKS};
    // The record is still read after this, so what the rest of the session holds is collected
    // although it counts as damaged.
    if (!session_.IsStarted() &&
        std::ranges::find(kOnlyInSessions, tag) != std::end(kOnlyInSessions))
        SetDamageBefore(stream_->GetPosition());  // what begins the session is lost

    switch (tag) {
        case MD_SESSION_START: {
            if (session_.IsStarted()) Fail();
            const auto start = ReadExact<SessionStart>(*stream_);
            // The major version is the part above the low byte: 0x0205 >> 8 is 2. Checked before
            // `start_` is set, so a session of a newer format doesn't count as begun.
            if (start.version >> 8 > kNewestMajorVersion)
                throw Common::Error(Messages::UnsupportedArchiveVersion);
            session_.start_ = start;
            break;
        }
        case MD_SESSION_END:
            // A session that was killed may have gaps, but no such end.
            if (gap_end_.IsValid()) SetDamageBefore(gap_end_);
            session_.last_item_id_ = ReadExact<uint64_t>(*stream_);
            session_.path_items_.clear();  // each of them is somebody's child by now
            return SF_FINISHED;
        case MD_SESSION_END_ERROR:
        case MD_SYNCHRO:
            session_.last_item_id_ = ReadExact<uint64_t>(*stream_);
            return SF_INTERRUPTED;
        case MD_SESSION_ABORT:
            return SF_ABORTED;
        case MD_CHECKPOINT:
            session_.SetCheckpoint();
            break;
        case MD_TREE_ROOT:
            ReadTree();
            break;
        case MD_SESSION_GUID:
            // Skipped before the decision, so that if this ends the session, the next loader
            // starts right behind the record.
            SkipSizedBlock(*stream_);
            if (!session_.IsStarted()) break;
            // This is the next one's. It would have ended one that was killed.
            if (gap_end_.IsValid()) SetDamageBefore(gap_end_);
            return SF_INTERRUPTED;
        case MD_ARCHIVE_OPTIONS:
            session_.options_ = ReadSizedStruct<StoredArchiveOptions>(*stream_);
            break;
        case MD_INVALIDATED_ITEMS:
        case MD_INVALIDATED_ITEMS_2:
            ReadInvalidatedItems(tag);
            break;
        case MD_PARTIALLY_INVALIDATED:
            ReadPartialItems();
            break;
        case MD_LINKS:
            ReadLinks();
            break;
        case MD_DATA_COUNTERS:
            // The record is a temporary, which lives to the end of the statement, and the counters
            // are copied out of it by then.
            session_.data_counters_ = ReadExact<std::array<uint64_t, 2>>(*GetRecord());
            break;
        case MD_UNIT_INFO:
            ReadUnitInfo();
            break;
        case MD_KEY_VALUE_STORAGE:
            ReadValues();
            break;
        case MD_DATA_END:
            session_.data_end_ = ReadSizedStruct<uint64_t>(*stream_);
            break;
        default:
            // From `kFirstSizedTag` on, records carry their size, so unknown ones can be passed
            // over. Below it, there is no telling where the next record starts.
            if (tag < kFirstSizedTag) Fail();
            SkipSizedBlock(*stream_);
    }
    return {};
}

std::unique_ptr<InputStream> SessionLoader::GetRecord() {
    auto record = stream_->SliceFromCurrent();
    if (!record) Fail();
    return record;
}

void SessionLoader::ReadTree() {
    const auto record = GetRecord();
    const uint64_t anchor_id = ReadExact<uint64_t>(*record);
    if (const RawAccessRecord path = record->RawAccessFromCurrent(); path.size > 0) {
        InputStream items(*path.manager, path.position, path.size);
        uint64_t parent_id = ITEM_ID_ROOT;
        // Each item on the path is the parent of the next: the ids 5 and 9 put 5 below the root
        // and 9 below 5.
        for (uint64_t id; items.Read(&id, sizeof id) == sizeof id; parent_id = id) {
            const auto item = items.SliceFromCurrent();
            // `emplace` leaves a known id as it is, so `known->second` is the parent it was first
            // seen with. Another parent is damage. As a new id hangs below the root or an id that
            // is known already, the paths can't form a loop.
            const auto [known, is_new] = parents_.emplace(id, parent_id);
            if (id == ITEM_ID_ROOT || id == parent_id || known->second != parent_id) Fail();
            if (is_new)
                session_.path_items_[parent_id].emplace(id,
                                                        item ? std::optional(*item) : std::nullopt);
        }
    }
    // What follows the path are the anchor's children. Several records may add to the same anchor,
    // and their blocks stay in the order of reading.
    if (const auto children = record->SliceToEnd())
        session_.children_[anchor_id].push_back(*children);
}

void SessionLoader::ReadInvalidatedItems(uint16_t tag) {
    const auto record = stream_->SliceFromCurrent();
    if (!record) return;
    std::vector<IdRun>& runs = session_.invalidated_;
    const auto add = [&](uint64_t first, uint64_t last) {
        // Joins a run to the last one if it follows directly: 5 to 7 and then 8 to 9 give 5 to 9.
        // The test for 0 comes first because `first - 1` would wrap around to the largest id.
        if (!runs.empty() && first != 0 && runs.back().last == first - 1)
            runs.back().last = last;
        else
            runs.emplace_back(first, last);
    };
    if (tag == MD_INVALIDATED_ITEMS) {
        ForEachRecord<uint64_t>(*record, [&](uint64_t id) { add(id, id); });
    } else {
        ForEachRecord<StoredRun>(*record, [&](const StoredRun& run) {
            // An empty run is left out, as its `count - 1` would wrap. `~run.first` is the
            // distance to the largest id, so a run that claims more ends there instead of going on
            // at 0.
            if (run.count > 0)
                add(run.first, run.first + std::min<uint64_t>(run.count - 1, ~run.first));
        });
    }
}

void SessionLoader::ReadPartialItems() {
    struct PartCount {
        uint32_t attribute, parts;
    };
    const auto record = GetRecord();
    for (uint64_t id; record->Read(&id, sizeof id) == sizeof id;) {
        auto& counts = session_.partial_items_[id];
        // A later record for an item replaces the earlier counts as a whole, so attributes it
        // doesn't name lose theirs.
        counts.clear();
        for (uint32_t left = ReadExact<uint32_t>(*record); left > 0; --left) {
            const auto count = ReadExact<PartCount>(*record);
            counts[count.attribute] = count.parts;
        }
    }
}

void SessionLoader::ReadLinks() {
    const auto record = GetRecord();
    auto& blocks = session_.links_[ReadExact<uint16_t>(*record)];
    const uint64_t offset = record->GetStartPosition().unit_offset;
    // Blocks of a kind must come at rising unit offsets. This also refuses a second one from the
    // same unit.
    if (!blocks.empty() && blocks.back().offset >= offset) Fail();
    const StoredArray<IdPair> by_holder(record->RawAccessFromCurrent());
    SkipSizedBlock(*record);  // the same by the linked items
    // The reads move the record forward, so their order matters. Inside braces they are evaluated
    // from left to right, which plain function arguments would not guarantee.
    blocks.push_back({offset, by_holder, StoredArray<IdAndPosition>(record->RawAccessFromCurrent()),
                      StoredArray<IdAndOffset>(record->RawAccessToEnd())});
}

void SessionLoader::ReadUnitInfo() {
    ReadExact<uint32_t>(*stream_);  // the size; that of the entries stands behind the offsets
    const uint64_t first = ReadExact<uint64_t>(*stream_);
    const uint64_t last = ReadExact<uint64_t>(*stream_);
    if (const auto entries = stream_->SliceFromCurrent())
        session_.unit_info_.push_back({first, last, entries->RawAccessToEnd()});
}

void SessionLoader::ReadValues() {
    const auto record = stream_->SliceFromCurrent();
    if (!record) return;
    SkipSizedBlock(*record);
    session_.values_->Deserialize(*record);
}

// ---- All sessions

namespace {

// One loader for the whole session, as it remembers the parents and the first gap across units.
// The loop ends at the latest when the units do, with `SF_BROKEN` or `SF_EMPTY`.
PreloadSessionResult LoadSession(InputSession& session, MetadataUnits& units) {
    SessionLoader loader(session);
    for (;;)
        if (const auto result = loader.LoadUnit(units)) return *result;
}

}  // namespace

PreloadSessionResult SessionPreloader::PreloadSessions() {
    MetadataUnits units(manager_, end_);
    const auto values = std::make_shared<SharedValues>();
    total_ = std::make_unique<InputSession>(values);
    PreloadSessionResult last_result = SF_EMPTY;
    Common::Error refusal;  // unless a session follows whose beginning can be read
    for (;;) {
        auto session = std::make_unique<InputSession>(values);
        const PreloadSessionResult result = LoadSession(*session, units);
        // It was no crash that took the end.
        if (const Common::Error error = manager_.GetBadSectorError(); error && result == SF_BROKEN)
            session->SetDamage(error, manager_.GetFileEnd());
        if (const Common::Error damage = session->GetDamage()) {
            Common::TraceErrorAtLevel3(damage);
            end_.is_damaged = true;
            if (damage.GetCode() == Messages::UnsupportedArchiveVersion.code) refusal = damage;
        }
        if (session->GetFormatVersion() != 0) refusal = {};

        // Dropped without touching `last_` or the total, though damage found in it has been noted
        // in `end_` above.
        if (result == SF_ABORTED) continue;
        if (result == SF_EMPTY) {
            // No session began here, but records may stand behind the last one, and these go to
            // it.
            if (last_) last_->AddTrailingRecords(*session);
            break;
        }
        // A session is merged once another follows it. So `last_complete_item_id_` covers what
        // came before the new one, which `Complete` needs, and the last session stays separate
        // until `GetTotalSession`.
        if (last_) {
            total_->Merge(*last_);
            last_complete_item_id_ = total_->GetLastItemId();
        }
        session->Complete(last_complete_item_id_);
        last_ = std::move(session);
        last_result = result;
    }
    Common::ThrowIfError(refusal);
    end_.is_damaged |= !!manager_.GetBadSectorError();
    return last_result;
}

// Needs a `PreloadSessions` that found a session. It gives the total away, so it can be called
// once after that.
std::unique_ptr<InputSession> SessionPreloader::GetTotalSession() {
    if (!last_) throw Common::Error(Messages::InvalidApiUsage);
    total_->Merge(*last_);
    return std::move(total_);
}

// ---- The first session

std::shared_ptr<ArchiveOptions> CheckArchiveOptions(Common::ri_file& metadata,
                                                    uint16_t usual_schema) {
    InputStreamManager manager(metadata, true, kMetadataCacheLimit);
    auto options = std::make_shared<ArchiveOptions>();
    const uint64_t first_unit = RoundUp(manager.GetDataStartPosition(), manager.GetPaddingSize());
    if (manager.GetFileEnd() <= first_unit) return options;

    MetadataEnd end;
    MetadataUnits units(manager, end);
    Common::Error damage;  // the first
    for (;;) {
        InputSession session(std::make_shared<SharedValues>());
        // A fresh session for each call, which reads one unit at most. Units that merely continue
        // a session give no start and are passed over below.
        const auto result = SessionLoader(session).LoadUnit(units);
        if (!damage) damage = session.GetDamage();
        if (result == SF_EMPTY) {
            // The end was reached, but a session could be read: its schema differs from the usual
            // one, and the last such session decides.
            if (options->GetArchiveVersion() != 0) return options;
            if (!damage) {
                Common::ThrowIfError(manager.GetBadSectorError());
                throw Common::Error(kNoSessionError);
            }
            if (damage.GetCode() == Messages::UnsupportedArchiveVersion.code) throw damage;
            // Damage is all there was, so the archive passes as one of the usual schema, and the
            // caller can go on to read what is left.
            options->SetSchemaVersion(usual_schema);
            options->SetArchiveVersion(kDefaultFormatVersion);
            return options;
        }
        if (!session.IsStarted() || session.GetDamage()) continue;
        session.GetStoredOptions().ApplyTo(*options);
        options->SetArchiveVersion(session.GetFormatVersion());
        // It has no checksum: a wrong bit would pass for another schema, unless a later one tells.
        if (usual_schema == 0 || options->GetSchemaVersion() == usual_schema) return options;
    }
}

void CheckArchiveSchema(Common::ri_file& metadata, uint16_t expected) {
    const uint64_t size = Common::GetFileSize(metadata);
    if (size == 0) return;
    std::shared_ptr<ArchiveOptions> options;
    try {
        options = CheckArchiveOptions(metadata, expected);
    } catch (const Common::Error& error) {
        // Errors of the disk or network say nothing about the schema and go to the caller
        // unchanged. Damage is accepted if no schema was expected, and otherwise refused with its
        // reason.
        if (!IsDamage(error)) throw;
        if (expected == 0) return;
        throw Common::Error(Messages::UnsupportedArchiveVersion).AddReason(error);
    }
    if (options->GetSchemaVersion() != expected)
        throw Common::Error(Messages::UnsupportedArchiveVersion);
}

}  // namespace ArchiveApi
