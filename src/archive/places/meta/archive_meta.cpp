#include "archive/places/meta/archive_meta.h"

#include <algorithm>

#include "archive/places/meta/archive_streams.h"
#include "archive/places/meta/stream_with_footer.h"
#include "archive/places/stream_names.h"
#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

using Common::MutexGuard;
using Common::String;

constexpr uint32_t kFlags = Serialization::Utf8Strings;

std::shared_ptr<RawArchiveMeta> MakeRecord() {
    const auto meta = std::make_shared<RawArchiveMeta>();
    meta->ArchiveId = NewGuid();
    return meta;
}

std::shared_ptr<RawArchiveMeta> ReadRecord(Common::ri_file& payload) {
    const auto meta = std::make_shared<RawArchiveMeta>();
    const std::vector<uint8_t> bytes = ReadFooter(payload);
    Serialization::FlatDeserializer record(bytes, kFlags);
    Serialization::ReadFields(record, *meta);
    return meta;
}

}  // namespace

ArchiveMeta::ArchiveMeta(std::shared_ptr<RawArchiveMeta> raw, uint32_t archive_version,
                         const std::shared_ptr<AppArchiveData>& data, uint64_t stream_size,
                         OtherStreamsSize other_streams_size)
    : raw_(std::move(raw)),
      archive_version_(archive_version),
      backups_(std::make_shared<BaseBackupsAccessor>(data, stream_size, raw_,
                                                     std::move(other_streams_size))),
      streams_(std::make_shared<ArchiveStreamsMeta>(raw_)) {}

ArchiveMeta::ArchiveMeta(const std::shared_ptr<AppArchiveData>& data,
                         OtherStreamsSize other_streams_size)
    : ArchiveMeta(MakeRecord(), kArchiveVersion, data, 0, std::move(other_streams_size)) {}

ArchiveMeta::ArchiveMeta(Common::ri_file& payload, uint64_t stream_size,
                         const std::shared_ptr<AppArchiveData>& data,
                         OtherStreamsSize other_streams_size, uint32_t archive_version)
    : ArchiveMeta(ReadRecord(payload), archive_version, data, stream_size,
                  std::move(other_streams_size)) {}

void ArchiveMeta::SetStorageProperty(const String& name, const String& value) {
    const MutexGuard guard(&mutex_);
    raw_->StorageProperties[name] = value;
}

std::optional<String> ArchiveMeta::FindStorageProperty(const String& name) const {
    const MutexGuard guard(&mutex_);
    const auto found = raw_->StorageProperties.find(name);
    if (found == raw_->StorageProperties.end()) return {};
    return found->second;
}

void ArchiveMeta::RemoveStorageProperty(const String& name) {
    const MutexGuard guard(&mutex_);
    raw_->StorageProperties.erase(name);
}

bool ArchiveMeta::HasSessionAt(uint64_t offset) const {
    return std::ranges::count(raw_->Sessions, offset, &ArchiveSessionMetaEntry::StartOffset) != 0;
}

void ArchiveMeta::AddSession(const ArchiveSessionMetaEntry& session) {
    std::vector<ArchiveSessionMetaEntry>& sessions = raw_->Sessions;
    if (!sessions.empty() && sessions.back().Extent == 0)
        sessions.back().Extent = session.StartOffset - sessions.back().StartOffset;
    sessions.push_back(session);
}

void ArchiveMeta::UpdateLastSession(uint64_t added_size) {
    Common::CheckExpression(HasSessions(), "!Meta->Sessions.empty()");
    raw_->Sessions.back().DataSize += added_size;
    raw_->Sessions.back().Extent = 0;
}

void ArchiveMeta::Save(Common::o_file& writer) {
    backups_->WriteBackupDependencies(writer);
    SendHdchRequest(writer, kFrames);
    Serialization::FlatSerializer record(3, kFlags);
    Serialization::WriteFields(record, *raw_);
    WriteFooter(writer, record.TakeResult());
}

}  // namespace VizOdiziv
