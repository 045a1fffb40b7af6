#include "archive/format/reading/session_loading.h"

#include <algorithm>

#include "archive/format/records/key_value_storage.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"

namespace ArchiveApi {
namespace {

#pragma pack(push, 1)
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
    do {
        count = stream.Read(records.data(), sizeof records) / sizeof(T);
        std::for_each_n(records.begin(), count, function);
    } while (count == records.size());
}

}  // namespace

// ---- One session

class SessionLoader {
public:
    SessionLoader(InputSession& session, SequenceInputStream& stream)
        : session_(session), stream_(stream) {}

    PreloadSessionResult Load();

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
        throw MakeMetadataReadError(stream_.GetPosition(), here);
    }

    InputSession& session_;
    SequenceInputStream& stream_;
    std::unordered_map<uint64_t, uint64_t> parents_;  // of the items that paths lead through
};

PreloadSessionResult SessionLoader::Load() {
    uint16_t tag;
    while (const size_t size = stream_.Read(&tag, sizeof tag)) {
        if (size < sizeof tag) Fail();  // what comes next can't be read
        if (const auto result = ReadRecord(tag)) return *result;
    }
    return session_.IsStarted() ? SF_BROKEN : SF_EMPTY;
}

std::optional<PreloadSessionResult> SessionLoader::ReadRecord(uint16_t tag) {
    constexpr MetadataRecordTag kOnlyInSessions[] = {
        MD_SESSION_END, MD_SESSION_END_ERROR, MD_SESSION_ABORT,       MD_SYNCHRO,
        MD_TREE_ROOT,   MD_INVALIDATED_ITEMS, MD_INVALIDATED_ITEMS_2, MD_PARTIALLY_INVALIDATED,
        MD_LINKS};
    if (!session_.IsStarted() &&
        std::ranges::find(kOnlyInSessions, tag) != std::end(kOnlyInSessions))
        Fail();

    switch (tag) {
        case MD_SESSION_START:
            if (session_.IsStarted()) Fail();
            session_.start_ = ReadExact<SessionStart>(stream_);
            if (session_.start_.version >> 8 > kNewestMajorVersion) return SF_UNSUPPORTED;
            break;
        case MD_SESSION_END:
            session_.last_item_id_ = ReadExact<uint64_t>(stream_);
            session_.path_items_.clear();  // each of them is somebody's child by now
            return SF_FINISHED;
        case MD_SESSION_END_ERROR:
        case MD_SYNCHRO:
            session_.last_item_id_ = ReadExact<uint64_t>(stream_);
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
            SkipSizedBlock(stream_);
            if (session_.IsStarted()) return SF_INTERRUPTED;  // this is the next one's
            break;
        case MD_ARCHIVE_OPTIONS:
            session_.options_ = ReadSizedStruct<StoredArchiveOptions>(stream_);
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
            session_.data_counters_ = ReadExact<std::array<uint64_t, 2>>(*GetRecord());
            break;
        case MD_UNIT_INFO:
            ReadUnitInfo();
            break;
        case MD_KEY_VALUE_STORAGE:
            ReadValues();
            break;
        case MD_DATA_END:
            session_.data_end_ = ReadSizedStruct<uint64_t>(stream_);
            break;
        default:
            if (tag < kFirstSizedTag) Fail();
            SkipSizedBlock(stream_);
    }
    return {};
}

std::unique_ptr<InputStream> SessionLoader::GetRecord() {
    auto record = stream_.SliceFromCurrent();
    if (!record) Fail();
    return record;
}

void SessionLoader::ReadTree() {
    const auto record = GetRecord();
    const uint64_t anchor_id = ReadExact<uint64_t>(*record);
    if (const RawAccessRecord path = record->RawAccessFromCurrent(); path.size > 0) {
        InputStream items(*path.manager, path.position, path.size);
        uint64_t parent_id = ITEM_ID_ROOT;
        for (uint64_t id; items.Read(&id, sizeof id) == sizeof id; parent_id = id) {
            const auto item = items.SliceFromCurrent();
            const auto [known, is_new] = parents_.emplace(id, parent_id);
            if (id == ITEM_ID_ROOT || id == parent_id || known->second != parent_id) Fail();
            if (is_new)
                session_.path_items_[parent_id].emplace(id,
                                                        item ? std::optional(*item) : std::nullopt);
        }
    }
    if (const auto children = record->SliceToEnd())
        session_.children_[anchor_id].push_back(*children);
}

void SessionLoader::ReadInvalidatedItems(uint16_t tag) {
    const auto record = stream_.SliceFromCurrent();
    if (!record) return;
    std::vector<IdRun>& runs = session_.invalidated_;
    const auto add = [&](uint64_t first, uint64_t last) {
        if (!runs.empty() && first != 0 && runs.back().last == first - 1)
            runs.back().last = last;
        else
            runs.emplace_back(first, last);
    };
    if (tag == MD_INVALIDATED_ITEMS) {
        ForEachRecord<uint64_t>(*record, [&](uint64_t id) { add(id, id); });
    } else {
        ForEachRecord<StoredRun>(*record, [&](const StoredRun& run) {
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
    if (!blocks.empty() && blocks.back().offset >= offset) Fail();
    const StoredArray<IdPair> by_holder(record->RawAccessFromCurrent());
    SkipSizedBlock(*record);  // the same by the linked items
    blocks.push_back({offset, by_holder, StoredArray<IdAndPosition>(record->RawAccessFromCurrent()),
                      StoredArray<IdAndOffset>(record->RawAccessToEnd())});
}

void SessionLoader::ReadUnitInfo() {
    ReadExact<uint32_t>(stream_);  // the size; that of the entries stands behind the offsets
    const uint64_t first = ReadExact<uint64_t>(stream_);
    const uint64_t last = ReadExact<uint64_t>(stream_);
    if (const auto entries = stream_.SliceFromCurrent())
        session_.unit_info_.push_back({first, last, entries->RawAccessToEnd()});
}

void SessionLoader::ReadValues() {
    const auto record = stream_.SliceFromCurrent();
    if (!record) return;
    SkipSizedBlock(*record);
    session_.values_->Deserialize(*record);
}

PreloadSessionResult LoadSession(InputSession& session, SequenceInputStream& stream) {
    try {
        return SessionLoader(session, stream).Load();
    } catch (const Common::Error& error) {
        if (error.GetCode() == Messages::MetadataReadError.code) throw;
        throw MakeMetadataReadError(stream.GetPosition()).AddReason(error);
    }
}

// ---- All sessions

namespace {

// Whether the archive is to blame, and not the disk or the network, which may do better next time.
bool IsDamage(Common::Error error) {
    constexpr uint32_t kArchiveErrors = 0x17;
    while (error && error.GetCode() >> 16 == kArchiveErrors) error = error.GetReason();
    return !error;
}

}  // namespace

PreloadSessionResult SessionPreloader::PreloadSessions() {
    SequenceInputStream stream(manager_, std::make_unique<MetadataStreamProducer>(manager_, end_));
    const auto values = std::make_shared<KeyValueStorage>();
    total_ = std::make_unique<InputSession>(values);
    PreloadSessionResult last_result = SF_EMPTY;
    for (bool is_damaged = false; !is_damaged;) {
        auto session = std::make_unique<InputSession>(values);
        PreloadSessionResult result;
        try {
            result = LoadSession(*session, stream);
        } catch (const Common::Error& error) {
            if (!IsDamage(error) || (!last_ && !session->IsStarted())) throw;
            Common::TraceErrorAtLevel3(error);
            is_damaged = true;
            end_.tail = METADATA_BROKEN;
            result = session->IsStarted() ? SF_BROKEN : SF_EMPTY;
        }
        if (result == SF_ABORTED) continue;
        if (result == SF_EMPTY) {
            if (last_) last_->AddTrailingRecords(*session);
            break;
        }
        if (result == SF_UNSUPPORTED) throw Common::Error(Messages::UnsupportedArchiveVersion);

        if (last_) {
            total_->Merge(*last_);
            last_complete_item_id_ = total_->GetLastItemId();
        }
        session->CompleteLastItemId(last_complete_item_id_);
        last_ = std::move(session);
        last_result = result;
    }
    // Nothing can follow a unit whose data seems to end before it does.
    const UnitPosition end = stream.GetPosition();
    if (end.IsValid() && end.offset_in_unit < manager_.GetUnpackedSize(end.unit_offset))
        end_.tail = METADATA_BROKEN;
    return last_result;
}

std::unique_ptr<InputSession> SessionPreloader::GetTotalSession() {
    if (!last_) throw Common::Error(Messages::InvalidApiUsage);
    total_->Merge(*last_);
    return std::move(total_);
}

// ---- The first session

std::shared_ptr<ArchiveOptions> CheckArchiveOptions(Common::ri_file& metadata) {
    constexpr uint64_t kCacheLimit = 16 << 20;
    InputStreamManager manager(metadata, true, kCacheLimit);
    auto options = std::make_shared<ArchiveOptions>();
    const uint64_t first_unit = RoundUp(manager.GetDataStartPosition(), manager.GetPaddingSize());
    if (manager.GetFileEnd() <= first_unit) return options;

    SequenceInputStream stream(manager, std::make_unique<HeaderUnitStreamProducer>(manager));
    InputSession session(std::make_shared<KeyValueStorage>());
    if (LoadSession(session, stream) == SF_EMPTY) throw Common::Error(kNoSessionError);
    session.GetStoredOptions().ApplyTo(*options);
    options->SetArchiveVersion(session.GetFormatVersion());
    return options;
}

void CheckArchiveSchema(Common::ri_file& metadata, uint16_t expected) {
    const uint64_t size = metadata.GetSize();
    Common::ThrowIfError(metadata.TakeError());
    if (size == 0) return;
    std::shared_ptr<ArchiveOptions> options;
    try {
        options = CheckArchiveOptions(metadata);
    } catch (const Common::Error& error) {
        if (expected == 0) return;
        throw Common::Error(Messages::UnsupportedArchiveVersion).AddReason(error);
    }
    if (options->GetSchemaVersion() != expected)
        throw Common::Error(Messages::UnsupportedArchiveVersion);
}

}  // namespace ArchiveApi
