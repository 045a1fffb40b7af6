/*
 * Interprets the parameters with which an archive is opened. One group of functions derives speed,
 * compression, protection and the backup's id from the write options, another reads and sets named
 * options in a property tree, and the last prepares the reading of an existing backup. Where write
 * options or a named option are missing, the functions that read them fall back to a default or an
 * empty result.
 */
#include "archive/items/open_parameters.h"

#include "agent/access_management.h"
#include "core/common/exception.h"
#include "core/text/number_text.h"
#include "dto/restore_request.h"

namespace VizOdiziv {
namespace {

using Common::String;

// Shared by the getter and the setter, which must use the same name to find each other's value.
constexpr char kBackupBatchSizeLimit[] = "BackupBatchSizeLimit";
constexpr char kOpenRealSlice[] = "OpenRealSlice";

}  // namespace

// Kinds 2 and 3 share one configuration. A kind outside 1 to 3 gets a default-constructed one.
ConfigurationManagement::SpeedConfiguration SelectSpeedConfiguration(const WriteOptions& options,
                                                                     uint32_t location_kind) {
    switch (location_kind) {
        case 1:
            return options.SpeedForKind1;
        case 2:
        case 3:
            return options.SpeedForKinds2And3;
        default:
            return {};
    }
}

// IsUncompressed overrides the chosen level. Otherwise 2 becomes 4, 3 becomes 10, and 1 or an
// unlisted level becomes 2. Level 0 depends on the archive: with ArchiveVersion 2 it gives 1, with
// ArchiveVersion 1 it gives 0.
uint32_t GetWriteCompressionLevel(const ArchiveOpenParameters& parameters) {
    const WriteOptions options = parameters.WriteOptions.value_or(WriteOptions());
    if (options.IsUncompressed) return 0;
    switch (options.CompressionLevel.Level) {
        case 0:
            return parameters.ArchiveVersion >= 2 ? 1 : 0;
        case 2:
            return 4;
        case 3:
            return 10;
        default:
            return 2;
    }
}

bool IsArchivePasswordProtected(const ArchiveOpenParameters& parameters) {
    if (!parameters.WriteOptions) return false;
    const ArchiveProtectionConfiguration& protection = parameters.WriteOptions->ArchiveProtection;
    // Both are needed: a password with algorithm 0 doesn't count as protection.
    return protection.UsePassword && protection.Algorithm != 0;
}

// A null GUID counts as no id, so callers needn't test for it.
std::optional<Common::Guid> GetBackupId(const ArchiveOpenParameters& parameters) {
    if (!parameters.WriteOptions || !IsGuidNotNull(parameters.WriteOptions->Backup.BackupId))
        return {};
    return parameters.WriteOptions->Backup.BackupId;
}

// ---- Named options of a session

uint32_t GetRestoreItemsFrameSize(const PropertyTree& options) {
    return FindTreeProperty<uint32_t>(options, "RestoreItemsFrameSize").value_or(1000);
}

uint32_t GetBackupBatchQueueLimit(const PropertyTree& options) {
    return FindTreeProperty<uint32_t>(options, "BackupBatchQueueLimit").value_or(16);
}

uint64_t GetBackupBatchSizeLimit(const PropertyTree& options) {
    // The default is 8 * 1,048,576 = 8,388,608.
    return FindTreeProperty<uint64_t>(options, kBackupBatchSizeLimit).value_or(8 << 20);
}

void SetBackupBatchSizeLimit(PropertyTree& options, uint64_t size) {
    options[kBackupBatchSizeLimit] = size;
}

bool GetOpenRealSlice(const PropertyTree& options) {
    return FindTreeProperty<bool>(options, kOpenRealSlice).value_or(false);
}

void SetOpenRealSlice(PropertyTree& options, bool value) { options[kOpenRealSlice] = value; }

void SetApplicationID(PropertyTree& options, const std::string& id) {
    // Stored as UTF-16, so the tree holds it as a wide text.
    options["ApplicationID"] = Common::Utf16FromUtf8(id);
}

// ---- From a backup that is to be read

SliceLocation MakeArchiveLocation(Vuva::Restore::SliceAccess& access,
                                  AccessManagement::CredentialsResolverManager& resolver) {
    SliceLocation location;
    location.SliceUri = access.Uri();
    location.Password = access.Password();
    // Without credentials of its own the location keeps the default-constructed ones. If resolving
    // them fails this throws, and no half-filled location is returned.
    if (access.HasLocationCredentials())
        Common::ThrowIfError(
            resolver.Resolve(access.LocationCredentials(), location.LocationCredentials));
    return location;
}

ArchiveOpenParameters MakeReadParameters(const ArchiveAccessSettings& settings, bool open_flag,
                                         uint64_t slice_offset) {
    ReadOptions options;
    options.Password = settings.Location.Password;
    options.ErrorHandling = settings.Configuration.ErrorHandling;
    options.FtpConnection = settings.Configuration.Additional.FtpConfiguration;
    options.OpaqueFlag1 = false;
    options.SliceOffset = slice_offset;

    // Only the read options and the flag are set here; WriteOptions is left as constructed.
    ArchiveOpenParameters parameters;
    parameters.ReadOptions = std::move(options);
    parameters.OpenFlag = open_flag;
    return parameters;
}

bool IsArchive3Format(const std::map<String, String>& properties) {
    const auto found = properties.find(u"archive3format");
    uint64_t value = 0;
    // The order matters: the entry is used only once it is known to exist, and the value only once
    // it has parsed. "1" gives true; "0", a text that doesn't parse and a missing entry give
    // false.
    return found != properties.end() && Common::ParseNumberText(value, found->second, 10) &&
           value != 0;
}

}  // namespace VizOdiziv
