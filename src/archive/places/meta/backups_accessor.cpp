/*
 * Finds where backups lie in the archive-data stream and frees the volumes that removed ones leave
 * behind. Ranges come from the sessions in the shared record, volumes from the stream itself.
 * Deletion takes two steps: RemoveBackups takes sessions out of the record and notes their ranges,
 * and DeleteRemovedVolumes works from these notes once the changed record is saved. In the same
 * way, SetBackupDependencies only notes what WriteBackupDependencies sends later.
 */
#include "archive/places/meta/backups_accessor.h"

#include <algorithm>

#include "archive/places/messages.h"
#include "archive/places/meta/volumes_info.h"
#include "backup/ioctl_requests.h"
#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"

namespace VizOdiziv {

using Common::Guid;
using Common::MutexGuard;

BaseBackupsAccessor::BaseBackupsAccessor(std::shared_ptr<BackupStream> data, uint64_t data_size,
                                         std::shared_ptr<RawArchiveMeta> meta,
                                         OtherStreamsSize other_streams_size)
    : data_(std::move(data)),
      data_size_(data_size),
      meta_(std::move(meta)),
      other_streams_size_(std::move(other_streams_size)) {}

uint64_t BaseBackupsAccessor::GetExtent(const ArchiveSessionMetaEntry& backup) const {
    // An open end reaches to the size as read: a backup that starts at 700 in a stream of 1000
    // bytes has 300.
    return backup.Extent != 0 ? backup.Extent : data_size_ - backup.StartOffset;
}

BaseBackupsAccessor::Volumes BaseBackupsAccessor::GetVolumes() {
    {
        const MutexGuard guard(&meta_->Mutex);
        if (volumes_) return volumes_;
    }
    // Read without the mutex, as a location mustn't be asked under it. Two threads may both get
    // here; the later list replaces the earlier one, which lives on through its user's shared
    // pointer.
    const auto file = data_->OpenForRead();
    const auto volumes = std::make_shared<std::vector<VolumeInfo>>(
        GetVolumesByRange(*file, 0, Common::GetFileSize(*file)));
    const MutexGuard guard(&meta_->Mutex);
    return volumes_ = volumes;
}

BackupInfo BaseBackupsAccessor::GetBackupInfo(const Guid& session_id) {
    ArchiveSessionMetaEntry backup;
    bool is_first;
    {
        const MutexGuard guard(&meta_->Mutex);
        const auto& backups = meta_->Sessions;
        const auto found = std::ranges::find(backups, session_id, &ArchiveSessionMetaEntry::Id);
        if (found == backups.end())
            throw Common::Error(Messages::BackupNotFound, session_id.ToString());
        // Copied, since the entry may move or vanish once the mutex is released.
        backup = *found;
        is_first = found == backups.begin();
    }
    backup.Extent = GetExtent(backup);
    BackupInfo info;
    info.SessionId = backup.Id;
    info.MetaOffset = backup.StartOffset;
    const Volumes volumes = GetVolumes();
    for (const VolumeInfo& volume : *volumes)
        if (volume.Overlaps(backup.StartOffset, backup.Extent))
            info.MetaVolumes.insert(volume.Index);

    // The first volume is never deleted. Once it lies before all backups, the first of them has it.
    if (is_first && backup.StartOffset != 0 && volumes->front().GetEnd() <= backup.StartOffset) {
        // With a first volume of 100 bytes and a backup at 250 with the Extent 300, MetaSize
        // becomes 400. Nothing counts twice, as that volume ends before the backup starts.
        backup.Extent += volumes->front().Length;
        info.MetaVolumes.insert(0);
    }
    info.MetaSize = backup.Extent;
    info.BackupSize = info.MetaSize + other_streams_size_(backup);
    return info;
}

void BaseBackupsAccessor::SetBackupDependencies(const Guid& ancestor_id, const Guid& backup_id) {
    backup_id_ = backup_id;
    ancestor_id_ = ancestor_id;
    are_dependencies_written_ = false;
}

bool BaseBackupsAccessor::WriteBackupDependencies(Common::o_file& file) {
    if (!backup_id_) return false;
    if (!are_dependencies_written_) {
        PtnfIoctlRequest request(*backup_id_, ancestor_id_);
        Common::CheckedIoctlIfSupported(file, request);
        // Set last, so that a request that threw is sent again by the next call.
        are_dependencies_written_ = true;
    }
    return true;
}

void BaseBackupsAccessor::RemoveBackups(const std::set<Guid>& session_ids) {
    const MutexGuard guard(&meta_->Mutex);
    // Each call lists the kept ones anew, while removed_ gathers over several calls: what the
    // first call kept, the second may remove.
    kept_.clear();
    for (ArchiveSessionMetaEntry backup : meta_->Sessions) {
        // Fixes an open end in the copy alone; the record keeps its 0.
        backup.Extent = GetExtent(backup);
        (session_ids.contains(backup.Id) ? removed_ : kept_).push_back(backup);
    }
    std::erase_if(meta_->Sessions,
                  [&](const auto& backup) { return session_ids.contains(backup.Id); });
}

void BaseBackupsAccessor::DeleteRemovedVolumes() {
    Backups removed, kept;
    {
        const MutexGuard guard(&meta_->Mutex);
        // Taken out under the mutex, so that the deletion runs without it and a repeated call
        // finds nothing to do.
        removed.swap(removed_);
        kept.swap(kept_);
    }
    if (removed.empty()) return;
    const auto is_used = [](const Backups& backups, const VolumeInfo& volume) {
        return std::ranges::any_of(backups, [&](const auto& backup) {
            return volume.Overlaps(backup.StartOffset, backup.Extent);
        });
    };
    data_->DeleteVolumes([&](const VolumeInfo& volume) {
        // Say 1000 bytes were read, a backup at 0-300 is kept and one at 300-900 removed. Of the
        // volumes 0-400, 400-800 and 800-1200, the first is still used, the second goes, and the
        // third stays as it ends beyond 1000. That also spares bytes appended since, whose backups
        // kept_ may lack.
        const bool has_newest_record = volume.GetEnd() > data_size_;
        return !has_newest_record && is_used(removed, volume) && !is_used(kept, volume);
    });
}

}  // namespace VizOdiziv
