#include "archive/places/locations/location_settings.h"

#include "backup/period_length.h"
#include "backup/speed_config.h"
#include "core/file/file_checks.h"

namespace VizOdiziv {
namespace {

using Backup::BackupOptions;

// As SelectSpeedConfiguration counts them.
enum LocationKind : uint32_t {
    OtherLocation = 0,
    LocalFolder = 1,
    RemoteFolder = 2,
    AgentLocation = 3
};

LocationKind GetLocationKind(Backup::BackupLocation& location) {
    if (location.GetType() == u"bsp") return AgentLocation;
    const auto directory = location.GetFolder()->GetDirectory();
    if (!directory) return OtherLocation;
    const uint32_t kind = directory->GetLocationKind();
    Common::EnsureFileObjectValid(*directory);
    switch (kind) {
        case 131:
            return LocalFolder;
        case 132:
        case 142:
            return RemoteFolder;
        default:
            return OtherLocation;
    }
}

// The agent counts the kinds of backups with gaps.
uint32_t ConvertOptionKind(uint32_t kind) { return kind <= 2 ? kind : kind == 4 ? 5 : 4; }

void ConvertEndpoint(const ConfigurationManagement::ProxyServerConfiguration& from,
                     BackupOptions& to) {
    to.ProxyServer = {};
    if (!from.Enabled) return;
    const auto convert = [](const Common::String& text) {
        return Common::Utf8FromUtf16(text.c_str());
    };
    to.ProxyServer = {convert(from.ServerName), convert(from.Credentials.UserName),
                      convert(from.Credentials.Password), static_cast<uint16_t>(from.ServerPort)};
}

void ConvertCommon(const auto& from, BackupOptions& to) {
    to.ErrorHandling = from.ErrorHandling;
    if (from.FtpConnection) to.FtpConnection = *from.FtpConnection;
    if (from.ProxyServer) ConvertEndpoint(*from.ProxyServer, to);
}

void Convert(const ReadOptions& from, BackupOptions& to) {
    ConvertCommon(from, to);
    to.OpaqueFlags[2] = from.OpaqueFlag1;
    to.OpaqueFlags[5] = from.OpaqueFlag2;
    to.PreloadingPath = from.TapePreloading.PreloadingPathForTapes;
    to.OptionValue = from.SliceOffset;
}

void Convert(const WriteOptions& from, BackupOptions& to) {
    ConvertCommon(from, to);
    std::copy(std::begin(from.OpaqueIds), std::end(from.OpaqueIds), to.OpaqueIds);
    to.BackupKind = ConvertOptionKind(from.BackupType);
    to.OpaqueFlags[1] = from.OpaqueFlags && !from.OpaqueFlags->First;
    to.IsCataloged = from.Cataloging.IsEnabled;
    to.OpaqueNumbers[2] = from.OpaqueNumber;
    to.IsCloudOrTape = from.CopiesReferencedItems;
    to.OptionFlag = from.OpaqueFlag;
    if (!from.TapeOptions) return;
    const TapeOptions& tape = *from.TapeOptions;
    to.OpaqueTexts = tape.OpaqueTexts;
    to.Multistreaming = tape.Multistreaming;
    to.Multiplexing = tape.Multiplexing;
    to.OpaqueNumbers[0] = tape.OpaqueNumber1;
    to.OpaqueNumbers[1] = tape.OpaqueNumber2;
    to.OpaqueFlags[0] = tape.OpaqueFlag2;
    to.OpaqueFlags[3] = tape.OpaqueFlag4;
    to.OpaqueFlags[4] = tape.OpaqueFlag3;
    to.EjectingRules = tape.EjectingRules;
    to.TapeSetName = tape.TapeSetNamePattern;
}

}  // namespace

StreamWriteSettings MakeStreamWriteSettings(const ArchiveOpenParameters& parameters,
                                            Backup::BackupLocation& location) {
    const LocationKind kind = GetLocationKind(location);
    StreamWriteSettings settings;
    if (!parameters.WriteOptions) return settings;
    const WriteOptions& options = *parameters.WriteOptions;
    settings.SpeedLimit = Backup::Utils::GetSpeedLimit(SelectSpeedConfiguration(options, kind));
    settings.SplitSize = options.Splitting.SplitSize;
    settings.Flags[0] = options.TapeOptions && options.TapeOptions->OpaqueFlag1;
    settings.Flags[1] = kind != RemoteFolder || options.ErrorHandling.ReattemptOnError;
    return settings;
}

std::unique_ptr<BackupOptions> ConvertSessionOptions(const ArchiveOpenParameters& parameters,
                                                     bool is_read, bool is_new_format,
                                                     std::unique_ptr<BackupOptions> options) {
    if (is_read && parameters.ReadOptions)
        Convert(*parameters.ReadOptions, *options);
    else if (!is_read && parameters.WriteOptions)
        Convert(*parameters.WriteOptions, *options);
    else
        return nullptr;
    options->IsNewFormat = is_new_format;
    return options;
}

Backup::OperationSettings CreateOperationSettings(const ArchiveOpenParameters& parameters,
                                                  bool is_read) {
    const auto& reading = parameters.ReadOptions;
    const auto& writing = parameters.WriteOptions;
    ConfigurationManagement::ErrorConfiguration errors;
    if (is_read && reading) errors = reading->ErrorHandling;
    if (!is_read && writing) errors = writing->ErrorHandling;

    Backup::OperationSettings settings;
    settings.IsSilent = errors.SilentMode;
    settings.GivesUp = !errors.ReattemptOnError;
    settings.RetryPeriod =
        static_cast<uint32_t>(Backup::Utils::GetPeriodSeconds(errors.ReattemptTimeFrame));
    settings.RetryCount = errors.ReattemptsCount;
    settings.Retries[0] = settings.Retries[1] = errors.ReattemptOnError;
    if (!is_read && writing && writing->OpaqueFlags) {
        settings.OpaqueFlags[0] = writing->OpaqueFlags->Second;
        settings.OpaqueFlags[1] = !writing->OpaqueFlags->First;
    }
    return settings;
}

}  // namespace VizOdiziv
