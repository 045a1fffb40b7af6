#pragma once

#include "archive/places/backup_stream.h"

namespace VizOdiziv {

// The stream of an archive that ends with the archive's metadata. With its first whole end the
// archive exists.
class AppArchiveData : public BackupStream {
public:
    virtual bool Exists() = 0;

    // A new stream, or the old one emptied. OpenForWrite calls it where there is none.
    virtual std::shared_ptr<Common::rio_file> Create() = 0;

    virtual void Delete() = 0;  // for one that exists, and the last call
};

// Until it is created, all but Exists and GetName throw FileNotFound.
std::unique_ptr<AppArchiveData> CreateNewArchiveDataOverStreamAccessor(
    std::shared_ptr<BackupStreamAccessor> accessor, const Common::String& name, bool is_new_format);

// The mode is that of OpenStream.
std::unique_ptr<AppArchiveData> CreateExistingArchiveDataOverStreamAccessor(
    std::shared_ptr<BackupStreamAccessor> accessor, const Common::String& name, uint32_t mode = 0);

// Over the agent's own object.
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
