/*
 * Opens the cPanel part of a backup for reading and takes one JSON document out of it. Open has to
 * succeed before ReadPanelMetadata, which dereferences the session that Open stores. OpenArchive
 * turns the URI, the archive's password and the location's logon into a location, lets a resolver
 * check that cPanel data is there, and only then builds the session. Open turns a thrown Error
 * into its return value, while ReadPanelMetadata lets errors through to its caller.
 */
#include "hostdeck/requests/cpanel_backup_reader.h"

#include "agent/access_management.h"
#include "archive/places/archive_place.h"
#include "archive/sessions/client/select_item.h"
#include "archive/sessions/open_application_data.h"
#include "archive/storages/applications/cpanel_storage.h"
#include "core/common/find_component.h"
#include "dto/restore_request.h"
#include "hostdeck/requests/messages.h"
#include "serialization/flat_deserializer.h"

namespace HostdeckBackup {

using Common::Error;
using Common::String;

namespace {

constexpr char kCPanelApplicationId[] = "8F0372E1-9FED-42C3-8F8D-664FDD223C5E";
constexpr uint32_t kCPanelItemType = 4;

// It covers all accounts. Whoever can write to a share may have forged it.
constexpr size_t kLongestMetadata = 64 << 20;

}  // namespace

Error CPanelRestoreSession::Open() {
    try {
        // Assigned only after OpenArchive has returned, so a failed call leaves session_ as it
        // was.
        session_ = OpenArchive();
        return {};
    } catch (const Error& error) {
        // This is already the outer error, so it goes out as it is; wrapping it would make
        // NoCPanelData its own reason.
        if (error.GetCode() == Messages::NoCPanelData.code) return error;
        return Error(Messages::NoCPanelData).AddReason(error);
    }
}

std::shared_ptr<VizOdiziv::ArchiveSession> CPanelRestoreSession::OpenArchive() const {
    Vuva::Restore::SliceAccess access;
    access.SetUri(backup_uri_);
    access.SetPassword(archive_password_);
    access.SetLocationCredentials({location_credentials_.UserName, location_credentials_.Password});
    VizOdiziv::ArchiveAccessSettings settings;
    settings.Location = VizOdiziv::MakeArchiveLocation(
        access, Common::GetComponent<AccessManagement::CredentialsResolverManager>(
                    components_, AccessManagement::kProfilesId));
    // The panel waits: where another agent has the backup and can't be reached, it hears so at
    // once.
    settings.Configuration.ErrorHandling.SilentMode = true;
    settings.Configuration.ErrorHandling.ReattemptOnError = false;

    const auto resolver = VizOdiziv::CreateUriResolver(components_, settings.Location);
    // Asked before a session is built, so a backup without cPanel data ends here with the plain
    // error.
    if (!resolver->HasApplication(kCPanelApplicationId)) throw Error(Messages::NoCPanelData);

    VizOdiziv::ArchiveOpenParameters parameters = VizOdiziv::MakeReadParameters(
        settings, resolver->IsArchive3Format(), resolver->GetSliceOffset());
    VizOdiziv::SetOpenRealSlice(parameters.SessionOptions, true);
    VizOdiziv::SetApplicationID(parameters.SessionOptions, kCPanelApplicationId);

    return VizOdiziv::CreateAaibArchiveSessionOpener(
               VizOdiziv::CreateWorkersExecutionContextProvider(&components_), *resolver,
               location_credentials_, parameters, components_, canceller_, kCPanelApplicationId,
               VizOdiziv::CreateCPanelStorageFactory())
        ->Open(VizOdiziv::MODE_READ);
}

String CPanelRestoreSession::ReadPanelMetadata() {
    const auto item = VizOdiziv::GetArchiveItem(*session_, u"Session/cPanel", kCPanelItemType, 0);
    const auto record = VizOdiziv::GetTreeProperty<std::vector<uint8_t>>(
        VizOdiziv::ReadItemProperties(*item.DataReader, 1), "BackupMetadata");
    // A record of exactly 67108864 bytes still passes and one byte more is refused; the shift by
    // 20 makes the message say 64, in MiB. The check precedes the deserializer, so a larger record
    // is not parsed.
    if (record.size() > kLongestMetadata)
        throw Error(Messages::CannotReadMetadata,
                    Error(Messages::MetadataTooLarge, kLongestMetadata >> 20).GetMessage());
    Serialization::FlatDeserializer reader(record, Serialization::Utf8Strings);
    return reader.ReadStringMap()["JSON"];
}

}  // namespace HostdeckBackup
