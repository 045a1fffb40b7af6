#pragma once

#include "archive/places/archive_place.h"
#include "archive/places/backup_stream.h"
#include "archive/places/meta/archive_meta.h"

namespace VizOdiziv {

// Keeps a random version both in the archive's metadata and in a small stream of its own, the
// generation stream, which goes before the first stream is deleted. Whoever finds another version
// there than in his metadata, or none, must ask the location which streams exist. Any thread may
// call it.
class StreamBasedDeletionCoordinator final : public DeletionCoordinator {
public:
    StreamBasedDeletionCoordinator(std::shared_ptr<BackupStreamAccessor> accessor,
                                   const Common::String& stream_name,
                                   std::shared_ptr<ArchiveMeta> meta);

    void CheckStreamVersion() override;
    bool IsMetadataUpdateRequired() override;
    void StartDeletion() override;
    void StartMetadataUpdate() override;

    Common::Guid GetStreamVersion();  // for the metadata that is saved

private:
    bool IsMetadataCertified();

    const std::shared_ptr<BackupStreamAccessor> accessor_;
    const Common::String stream_name_;
    const std::shared_ptr<ArchiveMeta> meta_;
    Common::Guid version_;
    bool is_update_required_ = false;
    Common::Mutex mutex_;
};

}  // namespace VizOdiziv
