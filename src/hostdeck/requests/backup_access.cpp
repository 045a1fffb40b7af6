#include "hostdeck/requests/backup_access.h"

#include <algorithm>

#include "core/common/find_component.h"
#include "core/common/tracing.h"
#include "hostdeck/json.h"
#include "hostdeck/locations.h"
#include "hostdeck/requests/messages.h"
#include "hostdeck/requests/mount_output.h"

namespace VizOdiziv::Hostdeck {

using ArchiveManagement::SliceDescription;
using Common::Error;
using Common::String;
using Common::TraceTextAtLevel1;
using Common::TraceTextAtLevel2;
using Common::Utf16FromUtf8;

namespace {

HostdeckError MakeNotFoundError(const String& uri) {
    return {kSliceNotFound, Error(Messages::NoSlicesFound, HideSecretsInUris(uri))};
}

HostdeckError MakeNotAloneError() { return {kSliceNotFound, Error(Messages::SliceNotAlone)}; }

// The agent failed, which says nothing about the backup.
struct ListingFailed : HostdeckError {
    using HostdeckError::HostdeckError;
};

}  // namespace

struct BackupAccess::Request {
    const HostdeckResource& resource;
    const BackupUse use;
    const int64_t time;
    const SliceOptions options;  // the address counts if both are there, and the password with it

    bool IsByTime() const { return options.Uri.empty(); }
};

// What the agent has to say before a backup is used:
//
//     by a container    that it is there; before a mount also that it is its own, and that the
//                       archive has no other one of that second
//     by the machine    that it is there, unless a mount or a recovery names the time
//
// Where the catalogue can't tell a backup from others, the agent has to. It is asked for no more,
// since the mount tool and the server may open what it can't list, and sooner than it does.
void BackupAccess::Use(const HostdeckResource& resource, const Json::Value& parameters,
                       BackupUse use, const std::function<void(const OpenedBackup&)>& call) {
    const Request request{resource, use, GetRecoveryPoint(parameters),
                          ReadSliceOptions(parameters)};
    const std::vector<FoundBackup> found = Find(request);
    HostdeckError failure;
    const FoundBackup* unlisted = nullptr;
    const auto succeeds = [&](const FoundBackup& backup, bool must_ask) {
        HostdeckError error;
        try {
            call(Open(request, backup, must_ask));
            return true;
        } catch (const ListingFailed& caught) {
            error = caught;
            if (!unlisted) unlisted = &backup;
        } catch (const HostdeckError& caught) {
            error = caught;
        } catch (const Error& caught) {
            error = HostdeckError(caught);
        }
        TraceTextAtLevel2(u"Hostdeck: one of {0} slices can't be used: {1}", found.size(),
                          HideSecretsInUris(error.Message));
        if (failure.IsOk()) failure = error;
        return false;
    };
    const bool is_trusted = request.IsByTime() && !resource.IsContainer && use != BackupUse::Read;
    const bool must_ask = !is_trusted || found.size() > 1;
    for (const FoundBackup& backup : found) {
        if (failure.HasError() && stop_.Wait(0)) throw failure;
        if (succeeds(backup, must_ask)) return;
    }
    const bool may_trust = is_trusted && must_ask && unlisted && !stop_.Wait(0);
    if (may_trust && succeeds(*unlisted, false)) return;
    throw failure;
}

int64_t BackupAccess::GetTime(const HostdeckResource& resource, const Json::Value& parameters) {
    const Request request{resource, BackupUse::Read, 0, ReadSliceOptions(parameters)};
    const FoundBackup found = Find(request).front();
    return found.Time ? found.Time : Open(request, found, true).Time;
}

std::vector<FoundBackup> BackupAccess::Find(const Request& request) const {
    const HostdeckResource& resource = request.resource;
    if (request.IsByTime()) {
        std::vector<FoundBackup> found = catalogue_.GetBackupsOfTime(resource, request.time);
        const bool recovers = request.use == BackupUse::Recover;
        if (found.empty())
            throw HostdeckError(kSliceNotFound,
                                Common::Format(recovers ? Messages::SliceToRecoverNotFound
                                                        : Messages::SliceAtTimeNotFound,
                                               request.time));
        // What another plan made in that second may hold other disks. It would overwrite them.
        const auto is_other = [plan = found.front().Plan](const FoundBackup& backup) {
            return !Common::IsGuidNotNull(plan) || backup.Plan != plan;
        };
        if (recovers)
            found.erase(std::remove_if(found.begin() + 1, found.end(), is_other), found.end());
        return found;
    }
    const String uri = Utf16FromUtf8(request.options.Uri);
    if (request.options.Password.find('\0') != std::string::npos)  // conversions would cut it there
        throw MakeNotFoundError(uri);
    // The machine may open all, and needs the row only for the plan that has the logon.
    std::optional<FoundBackup> row;
    if (resource.IsContainer || NeedsLogon(uri)) row = catalogue_.FindBackupByUri(resource, uri);
    if (!resource.IsContainer)
        return {{.Id = uri, .Uri = uri, .Plan = row ? row->Plan : Common::Guid()}};
    if (!row) throw MakeNotFoundError(uri);
    return {*row};
}

OpenedBackup BackupAccess::Open(const Request& request, const FoundBackup& found, bool must_ask) {
    const HostdeckResource& resource = request.resource;
    const bool is_mount = request.use == BackupUse::Mount;
    if (request.IsByTime() && request.use != BackupUse::Recover && !IsKnownLocation(found.Archive))
        throw HostdeckError(is_mount ? kInternalError : kSliceNotFound,
                            Error(Messages::SliceUnsupported, HideSecretsInUris(found.Archive)));

    OpenedBackup backup(found);
    backup.HasOneOwner = resource.IsContainer;
    if (!request.IsByTime())
        backup.Password = Utf16FromUtf8(request.options.Password);
    else if (found.HasPassword)
        backup.Password = FindPassword(resource, found.Plan);

    // The mount tool finds a backup by its archive and second, the others by an address of its own.
    const String own = found.Uri.empty() ? found.Id : found.Uri;
    const String address = own.empty() ? found.Archive : own;
    const String place = is_mount && !found.Archive.empty() ? found.Archive : address;
    const auto log_on = [&](const String& uri) {
        const bool goes_to_tool = is_mount && !IsOnlineLocation(uri);
        return FindLogon(resource, found.Plan, goes_to_tool ? LocationToMountPath(uri) : uri);
    };
    backup.Logon = log_on(place);
    if (must_ask || (own.empty() && !is_mount)) Confirm(request, address, backup);
    // The agent may have told another place than the panel.
    if (is_mount && !IsPathInLocation(backup.Archive, place)) backup.Logon = log_on(backup.Archive);
    if (is_mount && backup.MayHaveTwin && List(request, backup.Archive, backup).size() > 1)
        throw MakeNotAloneError();
    if (backup.Uri.empty()) backup.Uri = address;
    if (backup.Id.empty()) backup.Id = backup.Uri;
    // The server gets the ID, which may name a share where the address doesn't.
    if (request.use == BackupUse::Recover && request.IsByTime() && !IsShare(address))
        backup.Logon = log_on(backup.Id);
    return backup;
}

std::vector<SliceDescription> BackupAccess::List(const Request& request, const String& address,
                                                 const OpenedBackup& backup,
                                                 bool* has_several) const {
    TraceTextAtLevel1(u"Hostdeck: try to read the slice {0} with creationTime {1}",
                      HideSecretsInUris(address), backup.Time);
    std::vector<SliceDescription> slices;
    const Error error = Common::GetComponentByType<ArchiveManagement::ArchiveManager>(
                            components_, ArchiveManagement::kArchiveManagerId)
                            .ListSlices({address}, backup.Password, backup.Logon, true, slices);
    // Secrets that the agent knows are not for the panel to correct.
    if (error)
        throw ListingFailed(
            request.IsByTime() ? GetRefusalCode(error.GetCode(), kSliceNotFound) : kSliceNotFound,
            error);
    if (has_several) *has_several = slices.size() > 1;
    std::erase_if(slices, [&](const SliceDescription& slice) {
        return backup.Time && slice.Time != backup.Time;
    });
    return slices;
}

void BackupAccess::Confirm(const Request& request, const String& address,
                           OpenedBackup& backup) const {
    const bool is_container = request.resource.IsContainer;
    const bool is_mount = request.use == BackupUse::Mount;
    // Without these, nobody can tell it from those of others.
    if (is_container && (!backup.Time || backup.Archive.empty())) throw MakeNotFoundError(address);
    // What a container mounts has to be the only one of its second in the archive, and its own:
    // that may be lost, and another customer's be there.
    const String place = is_container && is_mount ? backup.Archive : address;
    bool is_archive = false;  // for certain
    std::vector<SliceDescription> slices = List(request, place, backup, &is_archive);
    if (slices.size() > 1 && backup.Time) throw MakeNotAloneError();
    const auto is_lost = [&](const String& name) {
        return place != address && name != backup.Id && name != backup.Uri &&
               List(request, address, backup).empty();
    };
    if (slices.empty() || is_lost(slices.front().Name)) throw MakeNotFoundError(address);

    SliceDescription& slice = slices.front();
    backup.Time = slice.Time;
    // Only the agent may know that what the panel names lies on a share.
    if (request.use == BackupUse::Recover && !request.IsByTime() && !IsShare(address))
        backup.Logon = FindLogon(request.resource, backup.Plan, slice.Name);
    if (backup.Archive.empty()) backup.Archive = slice.MetaInformation["slice-stream-name"];
    if (is_archive || IsSamePlace(address, backup.Archive)) backup.Uri = slice.Name;
    if (is_container)
        backup.MayHaveTwin = false;
    else if (is_mount && !request.IsByTime())
        try {
            backup.MayHaveTwin = !catalogue_.IsAlone(backup.Archive, backup.Time);
        } catch (const Error&) {
            if (stop_.Wait(0)) throw;
            backup.MayHaveTwin = true;
        }
}

}  // namespace VizOdiziv::Hostdeck
