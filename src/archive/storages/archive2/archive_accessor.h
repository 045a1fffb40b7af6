#pragma once

#include <memory>
#include <mutex>

#include "archive/format/archive.h"
#include "archive/format/units/archive_file.h"
#include "archive/places/archive_place.h"

namespace VizOdiziv {

// One recursive mutex guards all that a storage's reader and writer do with the archive and its
// items; other storages' readers and the link resolver are called without it.
using ArchiveMutex = std::shared_ptr<std::recursive_mutex>;

// The archive behind a storage of this kind, for its reader and its writer. It lies in two streams:
//
//     site.qxf          data
//     site.qxf.meta     metadata
//     site.qxf~.meta    the next metadata, as long as a deletion writes it
//
// A deletion that broke off may leave the last one: beside the metadata it means nothing, but some
// locations delete a file before another takes its name. Then it is all there is: who writes gives
// it the name, who reads opens it as it is.
//
// All calls but DeleteArchiveStreams hold the mutex.
class ArchiveAccessor {
public:
    // The protector, if there is one, has the archive's password, and a new archive gets the rest.
    ArchiveAccessor(const Common::String& archive_name, std::shared_ptr<ArchivePlace> place,
                    uint32_t mode, Crypto::EncryptionParameters encryption);
    ~ArchiveAccessor();

    const ArchiveMutex& GetMutex() const { return mutex_; }

    // The archive is opened when somebody first asks for it. Without one the result is null, unless
    // it is to be created. ArchiveMetadataNotFound when only the data is there. Who writes first
    // frees the space that earlier deletions could not, if nobody else has the archive open.
    std::shared_ptr<ArchiveApi::Archive> GetArchive(bool creates);

    void SaveArchive();
    // In place of saving it. A session that has only deleted something gets its end, without which
    // nobody could free the space.
    void GiveUpArchive(bool has_only_deleted);

    // Takes deleted backups out of the metadata, and gives back their space unless somebody may
    // still read them. Only in MODE_MODIFY, and with the archive open, which is opened anew when it
    // is needed again. They are deleted anyway, so what fails is only traced.
    void ConsolidateMetadata();

    void DeleteArchiveStreams();  // those that are there

private:
    std::shared_ptr<ArchiveApi::Stream> OpenExistingStream(const Common::String& name,
                                                           uint32_t flags);
    std::shared_ptr<ArchiveApi::Stream> OpenMetadata(const Common::String& name);
    std::shared_ptr<ArchiveApi::Stream> CreateMetadata(const Common::String& name);
    void RecoverKey(ArchiveApi::Stream& metadata);
    std::shared_ptr<ArchiveApi::Stream> OpenData(bool is_new);
    std::shared_ptr<ArchiveApi::Stream> FindMetadata();  // null where there is no backup
    std::shared_ptr<ArchiveApi::Archive> OpenArchive(bool creates, uint32_t operation_value = 0);
    bool TryFreeSpace();
    void ReplaceMetadata(bool is_alone);
    void DeleteConsolidated();

    const Common::String data_name_, metadata_name_, consolidated_name_;
    const std::shared_ptr<ArchivePlace> place_;
    const uint32_t mode_;
    const Crypto::EncryptionParameters encryption_;
    const ArchiveMutex mutex_ = std::make_shared<std::recursive_mutex>();
    std::shared_ptr<ArchiveApi::Archive> archive_;
};

}  // namespace VizOdiziv
