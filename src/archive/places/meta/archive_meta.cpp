/*
 * Keeps an archive's metadata record in memory and converts it to and from the bytes at the end of
 * the archive data. Both public constructors obtain a record, new or read, and hand it to the
 * private one, which shares it with the backups accessor and the stream table. A change made
 * through one of them is thus seen by the others and stored by the next Save.
 */
#include "archive/places/meta/archive_meta.h"

#include <algorithm>

#include "archive/places/meta/stream_format.h"
#include "archive/places/meta/trailing_record.h"
#include "archive/places/stream_names.h"
#include "core/common/exception.h"
#include "core/common/explain.h"

namespace VizOdiziv {
namespace {

using Common::MutexGuard;

// Reading and writing must use the same flags, or records would be decoded otherwise than they
// were written.
constexpr uint32_t kFlags = Serialization::Utf8Strings;

std::shared_ptr<RawArchiveMeta> MakeRecord() {
    const auto meta = std::make_shared<RawArchiveMeta>();
    meta->ArchiveId = NewGuid();
    return meta;
}

std::shared_ptr<RawArchiveMeta> ReadRecord(Common::ri_file& payload) {
    const auto meta = std::make_shared<RawArchiveMeta>();
    const std::vector<uint8_t> bytes = ReadFooter(payload);
    // Only the decoding is explained as a corrupted file; an error of ReadFooter goes out as it
    // is.
    Common::Explain(Messages::FileCorrupted, [&] {
        Serialization::FlatDeserializer record(bytes, kFlags);
        Serialization::ReadFields(record, *meta);
    });
    return meta;
}

}  // namespace

ArchiveMeta::ArchiveMeta(std::shared_ptr<RawArchiveMeta> raw, uint32_t archive_version,
                         std::shared_ptr<BackupStream> data, uint64_t stream_size,
                         OtherStreamsSize other_streams_size)
    : raw_(std::move(raw)),
      archive_version_(archive_version),
      backups_(std::make_shared<BaseBackupsAccessor>(std::move(data), stream_size, raw_,
                                                     std::move(other_streams_size))),
      streams_(std::make_shared<ArchiveStreamsMeta>(raw_)) {}

// With the size 0, every volume that isn't empty ends beyond the size as read, so
// DeleteRemovedVolumes deletes none of a new archive.
ArchiveMeta::ArchiveMeta(std::shared_ptr<BackupStream> data, OtherStreamsSize other_streams_size)
    : ArchiveMeta(MakeRecord(), kArchiveVersion, std::move(data), 0,
                  std::move(other_streams_size)) {}

ArchiveMeta::ArchiveMeta(Common::ri_file& payload, uint64_t stream_size,
                         std::shared_ptr<BackupStream> data, OtherStreamsSize other_streams_size,
                         uint32_t archive_version)
    : ArchiveMeta(ReadRecord(payload), archive_version, std::move(data), stream_size,
                  std::move(other_streams_size)) {}

bool ArchiveMeta::HasSessions() const {
    const MutexGuard guard(&raw_->Mutex);
    return !raw_->Sessions.empty();
}

bool ArchiveMeta::HasSessionAt(uint64_t offset) const {
    const MutexGuard guard(&raw_->Mutex);
    return std::ranges::count(raw_->Sessions, offset, &ArchiveSessionMetaEntry::StartOffset) != 0;
}

void ArchiveMeta::AddSession(const ArchiveSessionMetaEntry& backup) {
    const MutexGuard guard(&raw_->Mutex);
    std::vector<ArchiveSessionMetaEntry>& backups = raw_->Sessions;
    // Closes the backup before: one that starts at 100 gets the Extent 350 when the next starts at
    // 450. An Extent that is already set stays, as when a later backup was removed, whose bytes
    // don't belong to this one. Starts must ascend, or the unsigned difference wraps.
    if (!backups.empty() && backups.back().Extent == 0)
        backups.back().Extent = backup.StartOffset - backups.back().StartOffset;
    backups.push_back(backup);
}

void ArchiveMeta::UpdateLastSession(uint64_t added_size) {
    const MutexGuard guard(&raw_->Mutex);
    // HasSessions locks the mutex that is already held here, so the mutex must allow that.
    Common::CheckExpression(HasSessions(), "!Meta->Sessions.empty()");
    raw_->Sessions.back().DataSize += added_size;
    // The backup grows, so its end is open again until AddSession closes it.
    raw_->Sessions.back().Extent = 0;
}

void ArchiveMeta::Save(Common::o_file& writer) {
    // Comes before anything is written here, as the file must know the dependencies before the
    // backup's first bytes. If they were already told, this does nothing.
    backups_->WriteBackupDependencies(writer);
    SendHdchRequest(writer, kFrames);
    Serialization::FlatSerializer record(3, kFlags);
    {
        // Held just while the fields are copied into the record. WriteFooter may reach a location,
        // which mustn't happen under this mutex.
        const MutexGuard guard(&raw_->Mutex);
        Serialization::WriteFields(record, *raw_);
    }
    WriteFooter(writer, record.TakeResult());
}

}  // namespace VizOdiziv
