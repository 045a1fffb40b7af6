#pragma once

#include "archive/places/backup_stream.h"

namespace VizOdiziv {

// The stream of an archive that ends with the archive's metadata. With its first whole end the
// archive exists.
class AppArchiveData : public BackupStream {
public:
    virtual bool Exists() = 0;
};

// Nothing is created before the first OpenForWrite; until then all but Exists and GetName throw
// FileNotFound.
std::unique_ptr<AppArchiveData> CreateNewArchiveDataOverStreamAccessor(
    std::shared_ptr<BackupStreamAccessor> accessor, const Common::String& name, bool is_new_format);

std::unique_ptr<AppArchiveData> CreateExistingArchiveDataOverStreamAccessor(
    BackupStreamAccessor& accessor, const Common::String& name);
std::unique_ptr<AppArchiveData> CreateExistingArchiveDataOverStream(
    std::shared_ptr<BackupStream> stream);

// Over the agent's own object. One that does not exist is created by the first OpenForWrite.
std::unique_ptr<AppArchiveData> CreateArchiveDataOverBackupArchiveData(
    std::shared_ptr<Backup::Impl::ArchiveData> data, bool exists,
    const StreamWriteSettings& settings);

// Each call of the stream is one of the data.
std::unique_ptr<BackupStream> CreateBackupStreamOverExistingArchiveData(
    std::shared_ptr<Backup::Impl::ArchiveData> data, const StreamWriteSettings& settings);

// That of an archive in a location, whether it exists or not. `name` is without an extension, but
// for URIs that begin with "arl:/".
std::unique_ptr<AppArchiveData> OpenAppArchiveData(const Common::String& name,
                                                   std::shared_ptr<BackupStreamAccessor> accessor,
                                                   bool is_new_format);

// Also for such a URI, of which a location may not know whether it exists before it is opened.
bool DoesArchiveStreamExist(BackupStreamAccessor& accessor, const Common::String& name);

}  // namespace VizOdiziv
