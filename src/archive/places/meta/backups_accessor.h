#pragma once

#include <functional>
#include <set>

#include "archive/places/meta/archive_data.h"
#include "archive/places/meta/archive_meta_records.h"

namespace VizOdiziv {

// Where a backup lies in the archive-data stream.
struct BackupInfo {
    Common::Guid SessionId;
    uint64_t MetaOffset = 0;
    uint64_t MetaSize = 0;
    std::set<uint32_t> MetaVolumes;
    uint64_t BackupSize = 0;  // with what lies in other streams
};

// The backups of an archive, which it knows by the property "SessionId" of their items.
class BackupsAccessor {
public:
    virtual BackupInfo GetBackupInfo(const Common::Guid& session_id) = 0;  // or BackupNotFound

    // Says which backup is being written, and which one it continues: the null GUID for none.
    virtual void SetBackupDependencies(const Common::Guid& ancestor_id,
                                       const Common::Guid& backup_id) = 0;

    // What they have of their own is deleted when the place is committed.
    virtual void RemoveBackups(const std::set<Common::Guid>& session_ids) = 0;

    // Tells the file about to receive the backup's first bytes of its dependencies. True once they
    // are known and told.
    virtual bool WriteBackupDependencies(Common::o_file& file) = 0;

    virtual ~BackupsAccessor() = default;
};

// How much of a backup lies outside the archive-data stream.
using OtherStreamsSize = std::function<uint64_t(const ArchiveSessionMetaEntry& backup)>;

// Any thread may ask for backups, and remove them.
class BaseBackupsAccessor final : public BackupsAccessor {
public:
    // The size is that of the archive-data stream when the metadata was read.
    BaseBackupsAccessor(std::shared_ptr<BackupStream> data, uint64_t data_size,
                        std::shared_ptr<RawArchiveMeta> meta, OtherStreamsSize other_streams_size);

    BackupInfo GetBackupInfo(const Common::Guid& session_id) override;
    void SetBackupDependencies(const Common::Guid& ancestor_id,
                               const Common::Guid& backup_id) override;
    void RemoveBackups(const std::set<Common::Guid>& session_ids) override;
    bool WriteBackupDependencies(Common::o_file& file) override;

    // Deletes the volumes that only removed backups used. A saving Commit calls this after its
    // flush, when nothing names them any more; the volumes with the newest record stay.
    void DeleteRemovedVolumes();

private:
    using Backups = std::vector<ArchiveSessionMetaEntry>;
    using Volumes = std::shared_ptr<const std::vector<VolumeInfo>>;

    uint64_t GetExtent(const ArchiveSessionMetaEntry& backup) const;
    Volumes GetVolumes();

    const std::shared_ptr<BackupStream> data_;
    const uint64_t data_size_;
    const std::shared_ptr<RawArchiveMeta> meta_;
    const OtherStreamsSize other_streams_size_;
    std::optional<Common::Guid> backup_id_;
    Common::Guid ancestor_id_;
    bool are_dependencies_written_ = false;
    Backups removed_, kept_;  // as RemoveBackups found them
    Volumes volumes_;         // read when first asked for
};

}  // namespace VizOdiziv
