#pragma once

#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "core/common/error.h"
#include "core/common/guid.h"
#include "core/file/dir.h"
#include "dto/agent_settings.h"
#include "dto/credentials.h"
#include "io/data_enumerator.h"

// Where the agent keeps archives, and the archives there as plain bytes. Everything here throws.
namespace VizOdiziv {

// How a file of an archive is written.
struct StreamWriteSettings {
    uint8_t Flags[2] = {0, 1};
    int64_t SplitSize = std::numeric_limits<int64_t>::max();  // of a volume
    int64_t SpeedLimit = 0;  // bytes a second; -p for p percent, 0 for none
    uint64_t Reserved[3] = {};
};
static_assert(sizeof(StreamWriteSettings) == 48);

}  // namespace VizOdiziv

namespace Backup {

class BackupLocation;

namespace Impl {

// What happened during the agent's work on archive data. What is called opaque is the agent's own.
struct ArchiveEvent {
    enum : int32_t { ErrorEvent = 1 };
    enum : uint32_t { GoOn = 0, Stop = 1 };

    int32_t Kind = 0;
    uint32_t OpaqueNumber1 = 1;
    Common::Error Error;
    bool OpaqueFlag = false;
    uint32_t Answer = GoOn;
    uint32_t OpaqueNumber2 = 0;
    uint64_t OpaqueNumber3 = 0;
    Common::String OpaqueTexts[5];
};

// Decides what becomes of an event: the agent fills it in and calls OnEvent, which leaves the
// answer.
class ArchiveCallback : public ArchiveEvent {
public:
    virtual ~ArchiveCallback() = default;
    virtual void OnEvent() = 0;
};

// What the agent was given for its work on archive data.
class ArchiveCallbackHolder {
public:
    virtual ~ArchiveCallbackHolder() = default;
    virtual void SetCallback(std::shared_ptr<ArchiveCallback>) {}
    virtual std::shared_ptr<ArchiveCallback> GetCallback() { return nullptr; }
    virtual std::optional<Common::Credentials> GetCredentials() = 0;  // that open the location
};

// One file of an archive, or several where it is cut into volumes; they read as one.
class ArchiveData {
public:
    virtual ~ArchiveData() = default;

    virtual std::shared_ptr<Common::ri_file> OpenForRead() = 0;
    virtual void Reserved3() {}

    // A new file, empty. One that was there under this name is emptied.
    virtual std::shared_ptr<Common::rio_file> Create(
        const VizOdiziv::StreamWriteSettings& settings) = 0;

    // The file that exists. It stands at its end: what is written is appended.
    virtual std::shared_ptr<Common::rio_file> OpenForWrite(
        const VizOdiziv::StreamWriteSettings& settings) = 0;

    virtual void Delete(uint32_t flags) = 0;
    virtual void DeleteVolumes(const std::vector<uint32_t>& volumes, uint32_t flags) = 0;
    virtual void Reserved8() {}
    virtual Common::String GetName() = 0;  // of the archive, where a location knows it
    virtual std::shared_ptr<ArchiveCallbackHolder> GetCallbackHolder() { return nullptr; }
    virtual std::shared_ptr<BackupLocation> GetLocation() { return nullptr; }
    virtual Common::String GetFileName() = 0;
    virtual void Reserved13() {}
    virtual uint64_t GetSize() = 0;
    virtual uint64_t GetIdentifier() = 0;  // the same for as long as the file exists
    virtual void Reserved16() {}
    virtual void Reserved17() {}
    virtual void Reserved18() {}
    virtual void Reserved19() {}
    virtual void Reserved20() {}
    virtual void Reserved21() {}
    virtual bool IsNewFormatArchive() = 0;
};

}  // namespace Impl

// What governs the next operations of a location. A value: the location gives a copy of it and
// takes one back.
struct BackupOptions {
    bool IsNewFormat = false;  // archive data is created and opened in the new archive format
    uint32_t Enumeration = 0;  // set while the backups of archives are to be listed
    Common::String TapeSetName;

    // Only carried: what an opened archive tells of its location.
    bool IsCloudOrTape = false;
    bool OptionFlag = false;
    uint64_t OptionValue = 0;

    // From the options of whoever opens the archive; those called opaque are between him and the
    // agent.
    std::vector<std::string> OpaqueTexts;
    std::optional<ConfigurationManagement::MultistreamingOptions> Multistreaming;
    std::optional<ConfigurationManagement::MultiplexingOptions> Multiplexing;
    Common::Guid OpaqueIds[3];
    ConfigurationManagement::ErrorConfiguration ErrorHandling;
    uint32_t BackupKind = 0;
    ConfigurationManagement::FtpConnectionConfiguration FtpConnection;
    struct {
        std::string Address, UserName, Password;
        uint16_t Port = 80;
    } ProxyServer;
    ConfigurationManagement::EjectingRules EjectingRules;
    bool IsCataloged = false;
    bool OpaqueFlags[6] = {};
    uint32_t OpaqueNumbers[3] = {};
    Common::String PreloadingPath;
};

// How the agent goes on after errors while it works on a location.
struct OperationSettings {
    bool IsSilent = false;
    bool GivesUp = false;
    uint32_t OpaqueNumber = 5;
    uint32_t RetryPeriod = 0;  // in seconds
    uint32_t RetryCount = 0;
    bool Retries[2] = {};  // both say the same
    bool OpaqueFlags[2] = {};
};

class LocationTraits {
public:
    virtual ~LocationTraits() = default;
    virtual bool IsTape() = 0;

    // Whether all that lies there has the format that elsewhere goes with names in ".qxfx". The
    // first is asked of locations that offer folder archives, the second of the others.
    virtual bool IsNewFormatLocation() = 0;
    virtual bool SupportsOnlyNewFormat() = 0;
};

class LocationFolder {
public:
    virtual ~LocationFolder() = default;
    virtual Common::String GetUri() = 0;
    virtual std::shared_ptr<Common::rio_dir> GetDirectory() = 0;  // null where there is none
};

// Archives that are kept as folders.
class FolderArchives {
public:
    static constexpr uint32_t kId = 0x1C001242;

    virtual ~FolderArchives() = default;
    virtual Common::String ResolveStreamName(const Common::String& name) = 0;
    virtual std::unique_ptr<Impl::ArchiveData> OpenFolderArchiveData(
        const Common::String& name) = 0;
};

// An archive as its location lists it, with the ids of its backups.
class ListedArchive {
public:
    virtual ~ListedArchive() = default;
    virtual std::shared_ptr<VizOdiziv::DataEnumerator<Common::Guid>> EnumSlices() = 0;
};

// One on a tape that can hold many, each with streams that have ids in place of names.
class MultiFullArchive : public ListedArchive {
public:
    virtual Common::String GetName() = 0;
    virtual std::map<Common::String, Common::String> GetArchiveInfo() = 0;

    // Null where the archive does not tell its streams.
    virtual std::shared_ptr<VizOdiziv::DataEnumerator<Common::String>>
    EnumMultiFullArchiveStreamIDs() = 0;
};

// The interface of a location that is such a tape.
class MultiFullArchiveFactory {
public:
    static constexpr uint32_t kId = 0x36423E42;

    virtual ~MultiFullArchiveFactory() = default;
    virtual std::shared_ptr<MultiFullArchive> OpenArchive(const Common::String& name) = 0;
};

class BackupLocation {
public:
    virtual ~BackupLocation() = default;

    virtual Common::String GetType() { return {}; }  // "bsp" for those that another agent serves

    virtual void SetBackupOptions(const BackupOptions& options) = 0;
    virtual BackupOptions GetBackupOptions() = 0;
    virtual Common::String GetUri() = 0;
    virtual Common::String GetPath() = 0;  // the address, escaped as in a URI
    virtual std::shared_ptr<LocationTraits> GetTraits() = 0;
    virtual std::shared_ptr<LocationFolder> GetFolder() = 0;
    virtual std::shared_ptr<Common::rio_dir> GetRootDirectory() = 0;  // null where there is none

    // The data exists once it was written to; where nothing is, opening it throws FileNotFound.
    virtual std::unique_ptr<Impl::ArchiveData> CreateArchiveData(const Common::String& name) = 0;
    virtual std::unique_ptr<Impl::ArchiveData> OpenArchiveData(const Common::String& name) = 0;

    // Null when there is none. The password is that of the archive.
    virtual std::shared_ptr<ListedArchive> FindArchive(const Common::String& name,
                                                       const Common::String& password) = 0;

    virtual std::unique_ptr<BackupLocation> Clone() = 0;  // independent, with options of its own

    // A further interface of the location by its number, or null.
    virtual std::shared_ptr<void> GetInterface(uint32_t id) = 0;
};

// The interface of a location that leads to its folder archives.
class FolderArchivesProvider {
public:
    static constexpr uint32_t kId = 0x1C32C642;

    virtual ~FolderArchivesProvider() = default;
    virtual std::shared_ptr<BackupLocation> GetFolderArchives() = 0;
};

template <class Interface>
std::shared_ptr<Interface> GetInterface(BackupLocation& location) {
    return std::static_pointer_cast<Interface>(location.GetInterface(Interface::kId));
}

}  // namespace Backup
