#pragma once

#include "archive/places/meta/backups_accessor.h"
#include "archive/places/meta/stream_table.h"

namespace VizOdiziv {

// What an archive knows of itself: its streams, backups and properties. It is stored at the end of
// the archive data, and changes there only when it is saved.
class ArchiveMeta {
public:
    // Of a new archive.
    ArchiveMeta(std::shared_ptr<BackupStream> data, OtherStreamsSize other_streams_size);

    // Reads it from the end of the payload. `stream_size` is the length of the whole stream, and
    // the version is that of its description.
    ArchiveMeta(Common::ri_file& payload, uint64_t stream_size, std::shared_ptr<BackupStream> data,
                OtherStreamsSize other_streams_size, uint32_t archive_version);

    const Common::Guid& GetArchiveId() const { return raw_->ArchiveId; }
    uint32_t GetArchiveVersion() const { return archive_version_; }

    const Common::Guid& GetMetadataUpdateId() const { return raw_->MetadataUpdateId; }
    void SetMetadataUpdateId(const Common::Guid& id) { raw_->MetadataUpdateId = id; }

    const std::shared_ptr<BaseBackupsAccessor>& GetBackupsAccessor() const { return backups_; }
    const std::shared_ptr<ArchiveStreamsMeta>& GetStreamsMeta() const { return streams_; }

    const std::shared_ptr<RawArchiveMeta>& GetRecord() const { return raw_; }

    bool HasSessions() const;
    bool HasSessionAt(uint64_t offset) const;
    void AddSession(const ArchiveSessionMetaEntry& backup);
    void UpdateLastSession(uint64_t added_size);  // it goes on; there must be one

    // Through the writer of the archive-data stream, which is then to be flushed.
    void Save(Common::o_file& writer);

private:
    ArchiveMeta(std::shared_ptr<RawArchiveMeta> raw, uint32_t archive_version,
                std::shared_ptr<BackupStream> data, uint64_t stream_size,
                OtherStreamsSize other_streams_size);

    const std::shared_ptr<RawArchiveMeta> raw_;
    const uint32_t archive_version_;
    const std::shared_ptr<BaseBackupsAccessor> backups_;
    const std::shared_ptr<ArchiveStreamsMeta> streams_;
};

}  // namespace VizOdiziv
