#include "archive/places/meta/backups_accessor.h"

#include <algorithm>

#include "archive/places/messages.h"
#include "archive/places/meta/volumes_info.h"
#include "backup/file_requests.h"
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

uint64_t BaseBackupsAccessor::GetSessionSize(const ArchiveSessionMetaEntry& session) const {
    return session.Extent != 0 ? session.Extent : data_size_ - session.StartOffset;
}

BaseBackupsAccessor::Volumes BaseBackupsAccessor::GetVolumes() {
    {
        const MutexGuard guard(&meta_->Mutex);
        if (volumes_) return volumes_;
    }
    const auto file = data_->OpenForRead();
    const uint64_t size = file->GetSize();
    Common::ThrowIfFileFailed(*file);
    const auto volumes =
        std::make_shared<std::vector<VolumeInfo>>(GetVolumesByRange(*file, 0, size));
    const MutexGuard guard(&meta_->Mutex);
    return volumes_ = volumes;
}

BackupInfo BaseBackupsAccessor::GetBackupInfo(const Guid& session_id) {
    ArchiveSessionMetaEntry session;
    bool is_first;
    {
        const MutexGuard guard(&meta_->Mutex);
        const auto& sessions = meta_->Sessions;
        const auto found = std::ranges::find(sessions, session_id, &ArchiveSessionMetaEntry::Id);
        if (found == sessions.end())
            throw Common::Error(Messages::BackupNotFound, session_id.ToString());
        session = *found;
        is_first = found == sessions.begin();
    }
    session.Extent = GetSessionSize(session);
    BackupInfo info;
    info.SessionId = session.Id;
    info.MetaOffset = session.StartOffset;
    const Volumes volumes = GetVolumes();
    for (const VolumeInfo& volume : *volumes)
        if (volume.Overlaps(session.StartOffset, session.Extent))
            info.MetaVolumes.insert(volume.Index);

    // What stands before the first backup belongs to it.
    if (is_first && session.StartOffset != 0) {
        session.Extent += volumes->front().Length;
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
    const MutexGuard guard(&meta_->Mutex);
    kept_.clear();
    for (ArchiveSessionMetaEntry session : meta_->Sessions) {
        session.Extent = GetSessionSize(session);
        (session_ids.contains(session.Id) ? removed_ : kept_).push_back(session);
    }
    std::erase_if(meta_->Sessions,
                  [&](const auto& session) { return session_ids.contains(session.Id); });
}

void BaseBackupsAccessor::DeleteRemovedVolumes() {
    Sessions removed, kept;
    {
        const MutexGuard guard(&meta_->Mutex);
        removed.swap(removed_);
        kept.swap(kept_);
    }
    if (removed.empty()) return;
    const auto is_used = [](const Sessions& sessions, const VolumeInfo& volume) {
        return std::ranges::any_of(sessions, [&](const auto& session) {
            return volume.Overlaps(session.StartOffset, session.Extent);
        });
    };
    data_->DeleteVolumes([&](const VolumeInfo& volume) {
        const bool has_newest_record = volume.GetEnd() > data_size_;
        return !has_newest_record && is_used(removed, volume) && !is_used(kept, volume);
    });
}

}  // namespace VizOdiziv
