#pragma once

#include <map>

#include "archive/items/property_tree.h"
#include "dto/agent_settings.h"

namespace AccessManagement {
class CredentialsResolverManager;
}
namespace Vuva::Restore {
struct SliceAccess;
}

// How an archive is opened. All passwords here are secrets: no record is ever traced.
//
// Fields called opaque are only carried: what they mean is between the agent and who sets them.
namespace VizOdiziv {

// Which unfinished backups are meant. A backup can be both.
enum FailedBackups : uint32_t {
    FAILED_DIRTY = 1,         // its writer did not come to an end
    FAILED_WITHOUT_INFO = 2,  // nothing tells how it was made
};

struct ReadOptions {
    Common::String Password;  // of the archive
    ConfigurationManagement::ErrorConfiguration ErrorHandling;
    std::optional<ConfigurationManagement::FtpConnectionConfiguration> FtpConnection;
    std::optional<ConfigurationManagement::ProxyServerConfiguration> ProxyServer;
    bool OpaqueFlag1 = true;
    uint32_t ShownFailedBackups = 0;  // of FailedBackups
    ConfigurationManagement::FileRestoreConfiguration TapePreloading;
    uint64_t SliceOffset = 0;  // where the backup begins in an archive in the cloud
    bool OpaqueFlag2 = false;
};

struct TapeOptions {
    bool OpaqueFlag1 = true;
    bool OpaqueFlag2 = false;
    uint32_t OpaqueNumber1 = 0;
    ConfigurationManagement::EjectingRules EjectingRules;
    uint32_t OpaqueNumber2 = 0;
    bool OpaqueFlag3 = true;
    Common::String TapeSetNamePattern;  // as backup/tape_names.h formats it
    bool OpaqueFlag4 = false;
    std::vector<std::string> OpaqueTexts;
    std::optional<ConfigurationManagement::MultistreamingOptions> Multistreaming;
    std::optional<ConfigurationManagement::MultiplexingOptions> Multiplexing;
};

// What a new backup gets.
struct BackupCreationOptions {
    Common::Guid BackupId;
    bool OpaqueFlag1 = false;
    std::vector<uint8_t> EncryptionKeyInfo;  // gives the key to whoever has the password
    bool OpaqueFlag2 = false;
    Common::String OpaqueText;
    uint32_t RemovedFailedBackups = FAILED_DIRTY;  // that a writer deletes
};

struct OpaqueFlagPair {
    bool First = true;
    bool Second = false;
};

struct WriteOptions {
    BackupCreationOptions Backup;
    ArchiveProtectionConfiguration ArchiveProtection;
    ConfigurationManagement::CompressionLevelConfiguration CompressionLevel;
    ConfigurationManagement::SpeedConfiguration SpeedForKind1;  // see SelectSpeedConfiguration
    ConfigurationManagement::SpeedConfiguration SpeedForKinds2And3;
    ConfigurationManagement::ArchiveSplittingConfiguration Splitting;
    ConfigurationManagement::ErrorConfiguration ErrorHandling;
    std::optional<VizOdiziv::TapeOptions> TapeOptions;
    std::optional<ConfigurationManagement::FtpConnectionConfiguration> FtpConnection;
    std::optional<ConfigurationManagement::ProxyServerConfiguration> ProxyServer;
    ConfigurationManagement::BackupCatalogingConfiguration Cataloging;
    std::optional<OpaqueFlagPair> OpaqueFlags;
    uint32_t BackupType = 0;  // 0 full, 1 incremental, 2 differential
    Common::Guid OpaqueIds[3];
    bool IsUncompressed = false;  // whatever the compression level says
    uint32_t OpaqueNumber = 0;
    bool CopiesReferencedItems = false;  // of earlier backups: a synthetic full backup
    bool OpaqueFlag = false;
};

struct ArchiveOpenParameters {
    std::optional<VizOdiziv::ReadOptions> ReadOptions;
    std::optional<VizOdiziv::WriteOptions> WriteOptions;
    PropertyTree SessionOptions;    // for the functions below, and others
    uint32_t ArchiveVersion = 8;    // the newest that can be opened
    uint32_t AuxiliaryVersion = 8;  // the one that the client was made for

    // The archive is "*.qxfx", which is refused. The modes are those of places/archive_place.h.
    bool OpenFlag = false;
};

// How fast a location is written: 1 is a folder of this machine, 2 another one, 3 another agent.
// All others have no limit.
ConfigurationManagement::SpeedConfiguration SelectSpeedConfiguration(const WriteOptions& options,
                                                                     uint32_t location_kind);

// The level of the data that is written into the archive, from which GetZlibCompressionLevel
// (backup/compression/compressing_stream.h) makes zlib's.
uint32_t GetWriteCompressionLevel(const ArchiveOpenParameters& parameters);

// Whether the client encrypts what it stores. Storages go by `UsePassword` alone.
bool IsArchivePasswordProtected(const ArchiveOpenParameters& parameters);

// Nothing for the id that is all zero, since archives know no such backup.
std::optional<Common::Guid> GetBackupId(const ArchiveOpenParameters& parameters);

// ---- Named options of a session

uint32_t GetRestoreItemsFrameSize(const PropertyTree& options);  // items that are read at once
uint32_t GetBackupBatchQueueLimit(const PropertyTree& options);  // batches that wait to be written
uint64_t GetBackupBatchSizeLimit(const PropertyTree& options);   // in bytes
void SetBackupBatchSizeLimit(PropertyTree& options, uint64_t size);
bool GetOpenRealSlice(const PropertyTree& options);
void SetOpenRealSlice(PropertyTree& options, bool value);
void SetApplicationID(PropertyTree& options, const std::string& id);

// ---- From a backup that is to be read

// Names a backup by its own URI, or by that of its archive and the time when it was made.
struct SliceLocation {
    std::optional<Common::String> ArchiveUri;
    std::optional<Common::String> SliceUri;
    std::optional<uint64_t> SliceTime;
    Common::String Password;  // of the archive
    Common::Credentials LocationCredentials;
};

struct ArchiveAccessSettings {
    ConfigurationManagement::RestoreConfiguration Configuration;
    SliceLocation Location;
};

// Asks the agent for the credentials if the access has some. Throws what that fails with.
SliceLocation MakeArchiveLocation(Vuva::Restore::SliceAccess& access,
                                  AccessManagement::CredentialsResolverManager& resolver);

ArchiveOpenParameters MakeReadParameters(const ArchiveAccessSettings& settings, bool open_flag,
                                         uint64_t slice_offset);

// What the properties of an archive say of its format.
bool IsArchive3Format(const std::map<Common::String, Common::String>& properties);

}  // namespace VizOdiziv
