#include "archive/places/meta/backups_accessor.h"

#include <algorithm>

#include "archive/places/messages.h"
#include "backup/file_requests.h"
#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"

namespace VizOdiziv {

using Common::Guid;

BaseBackupsAccessor::BaseBackupsAccessor(std::shared_ptr<AppArchiveData> data, uint64_t data_size,
                                         std::shared_ptr<RawArchiveMeta> meta,
                                         OtherStreamsSize other_streams_size)
    : data_(std::move(data)),
      data_size_(data_size),
      meta_(std::move(meta)),
      other_streams_size_(std::move(other_streams_size)) {}

uint64_t BaseBackupsAccessor::GetSessionSize(const ArchiveSessionMetaEntry& session) const {
    return session.Extent != 0 ? session.Extent : data_size_ - session.StartOffset;
}

const std::vector<VolumeInfo>& BaseBackupsAccessor::GetVolumes() {
    const Common::MutexGuard guard(&mutex_);
    if (volumes_.empty()) {
        const auto file = data_->OpenForRead();
        const uint64_t size = file->GetSize();
        Common::ThrowIfFileFailed(*file);
        volumes_ = GetVolumesByRange(*file, 0, size);
    }
    return volumes_;
}

BackupInfo BaseBackupsAccessor::GetBackupInfo(const Guid& session_id) {
    const auto found = std::ranges::find(meta_->Sessions, session_id, &ArchiveSessionMetaEntry::Id);
    if (found == meta_->Sessions.end())
        throw Common::Error(Messages::BackupNotFound, session_id.ToString());

    ArchiveSessionMetaEntry session = *found;
    session.Extent = GetSessionSize(session);
    BackupInfo info;
    info.SessionId = session.Id;
    info.MetaOffset = session.StartOffset;
    const std::vector<VolumeInfo>& volumes = GetVolumes();
    for (const VolumeInfo& volume : volumes)
        if (volume.Start + volume.Length > session.StartOffset &&
            volume.Start < session.StartOffset + session.Extent)
            info.MetaVolumes.insert(volume.Index);

    // What stands before the first backup belongs to it.
    if (found == meta_->Sessions.begin() && session.StartOffset != 0) {
        session.Extent += volumes.front().Length;
        info.MetaVolumes.insert(0);
    }
    info.MetaSize = session.Extent;
    info.BackupSize = info.MetaSize + other_streams_size_(session);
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
        are_dependencies_written_ = true;
    }
    return true;
}

void BaseBackupsAccessor::RemoveBackups(const std::set<Guid>& session_ids) {
    const auto file = data_->OpenForRead();
    std::set<uint32_t> removed, kept{0};
    for (const ArchiveSessionMetaEntry& session : meta_->Sessions)
        (session_ids.contains(session.Id) ? removed : kept)
            .merge(GetVolumeIndexesByRange(*file, session.StartOffset, GetSessionSize(session)));
    std::ranges::set_difference(removed, kept,
                                std::inserter(removed_volumes_, removed_volumes_.end()));
    std::erase_if(meta_->Sessions,
                  [&](const auto& session) { return session_ids.contains(session.Id); });
}

void BaseBackupsAccessor::DeleteRemovedVolumes() {
    if (removed_volumes_.empty()) return;
    const auto file = data_->OpenForRead();
    const uint64_t size = file->GetSize();
    Common::ThrowIfFileFailed(*file);
    for (const uint32_t index : GetVolumeIndexesByRange(*file, data_size_, size - data_size_))
        removed_volumes_.erase(index);
    data_->DeleteVolumes(std::exchange(removed_volumes_, {}));
}

}  // namespace VizOdiziv
