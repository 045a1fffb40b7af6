#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "agent/archive_browser.h"
#include "agent/backup_location.h"
#include "core/common/guid.h"
#include "core/ref/ref.h"
#include "core/xml/xml_tag.h"

// Through which archives and their backups are found, opened and locked.
namespace ArchiveManagement {

constexpr uint32_t kArchiveManagerId = 161;

// One backup in an archive.
struct SliceDescription {
    Common::String Name;                                    // a path or URI
    int64_t Time;                                           // of its creation, as in the catalogue
    std::map<std::string, Common::String> MetaInformation;  // "slice-stream-name"
};

class ArchiveManager {
public:
    virtual ~ArchiveManager() = default;

    // Lists the backups at the URIs.
    virtual Common::Error ListSlices(const std::vector<Common::String>& uris,
                                     const Common::String& password,
                                     const AccessManagement::ProfileCredentials& credentials,
                                     bool option, std::vector<SliceDescription>& slices) = 0;
};

// ---- The interfaces of the component kArchiveBrowserId. All are there from version 7 on.

constexpr uint32_t kArchiveManagerVersion = 7;

using Common::Credentials;

// Takes the questions and notices that come up while the agent works on an archive.
class Messenger : public Common::RefObject {};

class BackupApiFacade {
public:
    virtual ~BackupApiFacade() = default;
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual void Reserved5() {}
    virtual void Reserved6() {}

    // Throws. Without options the location has its own.
    virtual std::shared_ptr<Backup::BackupLocation> OpenLocation(
        const Common::String& place_uri, const Credentials& credentials,
        std::unique_ptr<Backup::BackupOptions> options, const Backup::OperationSettings& settings,
        const Common::Ref<Messenger>& messenger) = 0;
    virtual std::unique_ptr<Backup::BackupOptions> CreateBackupOptions() = 0;

    virtual void Reserved9() {}
    virtual void Reserved10() {}
    virtual Common::Ref<Messenger> CreateMessenger(uint32_t kind) = 0;  // only 0 is known
};

// Removes backups when a location asks for it.
class RealArchiveDeleter {
public:
    virtual void DeleteSlices(const std::vector<Common::Guid>& slices) = 0;
    virtual ~RealArchiveDeleter() = default;
};

// ---- Archives and their slices

struct ArchiveInfo {
    Common::String Uri;
    uint32_t Kind = 1;  // 2: slices tell which applications they hold
    Common::String Name;
    std::map<Common::String, Common::String> Properties;  // "archive3format"
};

struct SliceInfo {
    Common::String Uri;
    int64_t Time = 0;  // of its creation
    std::map<std::string, Common::String> MetaInformation;
};

// What the agent knows of a slice besides. Whoever wants nothing else leaves the rest alone.
struct SliceDetails {
    Common::String Id;                                    // empty until the record is filled
    Common::String Text;                                  // the fifth text of the agent's record
    std::map<Common::String, Common::String> Properties;  // "resource-type"
};

class ArchiveManagerInternal {
public:
    virtual ~ArchiveManagerInternal() = default;
    virtual void Reserved2() {}
    virtual Common::Error FindArchives(const std::vector<Common::String>& uris,
                                       const Credentials& credentials,
                                       std::vector<ArchiveInfo>& archives) = 0;
    virtual Common::Error GetSliceUris(const Common::String& archive_uri,
                                       const Common::String& password,
                                       const Credentials& credentials, uint8_t option1,
                                       uint8_t option2, std::vector<Common::String>& uris) = 0;
    virtual Common::Error GetSliceInfos(const std::vector<Common::String>& uris,
                                        const Common::String& password,
                                        const Credentials& credentials, uint8_t option,
                                        std::vector<SliceInfo>& slices) = 0;

    // The archive of that name at a place. The first field is enough.
    virtual Common::Error ResolveArchive(const Common::String& place_uri,
                                         const Common::String& name, const Credentials& credentials,
                                         ArchiveInfo& archive) = 0;

    virtual Common::Error GetSliceDetails(const Common::String& slice_uri,
                                          const Common::String& password,
                                          const Credentials& credentials,
                                          SliceDetails& details) = 0;
};

enum UriType : int32_t {
    URI_UNKNOWN = 0,
    URI_ARCHIVE = 3,
    URI_SLICE = 4,
    URI_IN_SLICE = 5,
};

class BackupURIService {
public:
    virtual ~BackupURIService() = default;
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual Common::Error GetSliceId(const Common::String& slice_uri,
                                     const Credentials& credentials, Common::String& id) = 0;
    virtual Common::Error GetArchiveReference(const Common::String& uri,
                                              const Credentials& credentials,
                                              Common::String& reference) = 0;
    virtual void Reserved6() {}
    virtual bool IsDirectArchiveUri(const Common::String& uri) = 0;
    virtual void Reserved8() {}
    virtual void Reserved9() {}
    virtual void Reserved10() {}
    virtual void Reserved11() {}
    virtual void Reserved12() {}
    virtual Common::Error ResolveArchiveBackupPath(
        const Common::String& uri, const Credentials& credentials, const Common::String& password,
        uint32_t archive_kind, uint8_t option1, uint8_t option2, Common::String& archive_uri) = 0;
    virtual Common::Error ResolveArchive3BackupPath(const Common::String& uri,
                                                    const Credentials& credentials,
                                                    const Common::String& password,
                                                    uint32_t archive_kind, uint8_t option1,
                                                    uint8_t option2, uint8_t option3,
                                                    Common::String& archive_uri) = 0;
    virtual Common::Error ResolveBackupPath(const Common::String& uri,
                                            const Credentials& credentials,
                                            const Common::String& password,
                                            Common::String& archive_uri) = 0;
    virtual int32_t GetUriType(const Common::String& uri) = 0;  // a UriType
};

// ---- Locks

// Held as long as it lives, unless it was refused.
class ArchiveLockHandle {
public:
    virtual ~ArchiveLockHandle() = default;
    virtual bool IsLocked() = 0;
    virtual bool IsCanceled() = 0;
};

class ArchiveLockObject {
public:
    virtual ~ArchiveLockObject() = default;
    virtual std::unique_ptr<ArchiveLockHandle> Lock(const Common::String& archive_uri,
                                                    bool flag) = 0;  // waits
    virtual std::unique_ptr<ArchiveLockHandle> TryLock(const Common::String& archive_uri) = 0;
};

class ArchiveSynchronization {
public:
    virtual ~ArchiveSynchronization() = default;
    virtual std::unique_ptr<ArchiveLockObject> CreateReadLock(const Common::String& archive_uri,
                                                              const Credentials& credentials) = 0;
    virtual std::unique_ptr<ArchiveLockObject> CreateWriteLock(const Common::String& archive_uri,
                                                               const Credentials& credentials) = 0;
    virtual std::unique_ptr<ArchiveLockObject> CreateExclusiveLock(
        const Common::String& archive_uri, const Credentials& credentials) = 0;
};

}  // namespace ArchiveManagement

namespace LocationManagement {

constexpr uint32_t kLocationManagerId = 154;

struct LocationDescriptor {
    uint32_t Type = 0;
};

struct LocationInfo {
    LocationDescriptor Descriptor;
    Common::String Path;
    Common::String Uri;
    bool Flag = false;  // of the access to it
};

class LocationManager {
public:
    virtual ~LocationManager() = default;
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual void Reserved5() {}
    virtual void Reserved6() {}
    virtual void Reserved7() {}
    virtual void Reserved8() {}
    virtual void Reserved9() {}
    virtual void Reserved10() {}
    virtual Common::Error FindLocationByUri(const Common::String& archive_uri,
                                            const Common::Credentials& credentials, uint32_t option,
                                            LocationInfo& location) = 0;
};

}  // namespace LocationManagement
