/*
 * Answers the requests that mount a container's recovery points, unmount them and recover from
 * them. A request names its backup by a point in time or by a slice URI; a URI's time is known
 * only once the backup has been opened. Mount therefore looks among the existing mounts before or
 * after opening, and mounts only if it finds none. Mount holds the container's mutex itself,
 * whereas the unmounting requests leave locking to the methods of mounts_. Recover passes the
 * backup's id and logons to the transport.
 */
#include "core/common/tracing.h"
#include "hostdeck/addon.h"
#include "hostdeck/json.h"
#include "hostdeck/requests/messages.h"

// Mounting recovery points and recovering from them.
namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::String;
using Common::TraceTextAtLevel1;
using Common::TraceTextAtLevel2;
using Common::Utf16FromUtf8;
using Common::Utf8FromUtf16;

namespace {

// Gives the tool's options in the order in which they are written to its file. For a backup with
// time 1700000000 they begin with "--pit", "1700000000". The secrets among them are in plain text,
// so the list must not be traced.
Mounts::Options MakeMountOptions(const HostdeckResource& resource, const OpenedBackup& backup) {
    const String path = LocationToMountPath(backup.Archive);
    TraceTextAtLevel2(u"Hostdeck: mount slice '{0}' pit={1} ctid={2}", HideSecretsInUris(path),
                      backup.Time, resource.Name);
    // The time comes first: PurgeBrokenMounts reads it there.
    Mounts::Options options{{"--pit", std::to_string(backup.Time)},
                            {"--filename", Utf8FromUtf16(path)}};
    const auto add = [&](const char* name, const String& value) {
        options.emplace_back(name, Utf8FromUtf16(value));
    };
    if (!backup.Password.empty()) add("--password", backup.Password);
    // An online archive is reached through its server and a certificate, so it gets no share
    // logon. Other paths get one only if they need it.
    if (IsOnlineLocation(backup.Archive)) {
        const FesAddress server = GetFesConfiguration(backup.Archive);
        add("--fes-addr", server.Host);
        add("--fes-port", server.Port);
        add("--fes-cert-file", GetCertificatePath(backup.Archive));
    } else if (NeedsLogon(path)) {
        add("--net-user", backup.Logon.UserName);
        add("--net-password", backup.Logon.Password);
    }
    return options;
}

// Without the server, the certificate that is there may do.
void UpdateCertificate(TransportLayer& transport) {
    Common::TraceExceptionOf(
        [&] { transport.RefreshCloudArchives(GetCurrentMachineId().ToString()); }, 4);
    TraceTextAtLevel2(u"Hostdeck: certificate was updated");
}

}  // namespace

void HostdeckAddon::Mount(const JsonRpcRequest& request, const HostdeckResource& resource,
                          JsonRpcResponse& response) {
    const int64_t point = GetRecoveryPoint(request.GetParams());
    const String uri = Utf16FromUtf8(ReadSliceOptions(request.GetParams()).Uri);
    TraceTextAtLevel1(u"Hostdeck: Mount pit={0} id={1} container={2} resource={3} sliceURI={4}",
                      point, request.GetId(), resource.Name, resource.InstanceId,
                      HideSecretsInUris(uri));
    // Held until the answer is set, since FindBackup and MountSlice don't lock. Otherwise two
    // requests could both find nothing and mount the same point twice.
    const std::lock_guard lock(mounts_.GetMutex(resource.Name));
    std::optional<Mounts::Backup> mounted;
    if (uri.empty()) mounted = mounts_.FindBackup(resource, point);
    // An empty Uri marks the container's own recovery point, which can be answered without opening
    // a backup. One that was mounted by URI may merely share the second, so the archives are
    // compared below.
    if (mounted && mounted->Uri.empty()) return response.SetMountPaths(mounted->Folders);

    const auto mount = [&](const OpenedBackup& backup) {
        // Records keep the archive in this form, so the comparison with Stream needs it too.
        const String archive = HideLogon(backup.Archive);
        // With a URI the request's point doesn't count; the time of the opened backup is the key.
        if (!uri.empty()) mounted = mounts_.FindBackup(resource, backup.Time);
        if (mounted) {
            // Backups of one second share a point: another one than this may be mounted.
            if (!IsSamePlace(mounted->Stream, archive)) throw Error(Messages::OtherBackupMounted);
            return response.SetMountPaths(mounted->Folders);
        }
        const String shown = HideSecretsInUris(backup.Archive);
        if (!IsKnownLocation(backup.Archive)) throw Error(Messages::SliceUnsupported, shown);
        TraceTextAtLevel2(u"Hostdeck: try mount slice {0} with creationTime {1}", shown,
                          backup.Time);
        // Done before MakeMountOptions, which hands the certificate's path to the tool.
        if (IsOnlineLocation(backup.Archive)) UpdateCertificate(transport_);
        // The record gets the archive and the URI without their logon; the secrets go to the
        // tool's options only.
        response.SetMountPaths(mounts_.MountSlice(resource.Name, backup.Time,
                                                  {resource.InstanceId, archive, HideLogon(uri)},
                                                  MakeMountOptions(resource, backup)));
    };
    backups_.Use(resource, request.GetParams(), BackupUse::Mount, mount);
}

void HostdeckAddon::UMount(const JsonRpcRequest& request, const HostdeckResource& resource,
                           JsonRpcResponse& response) {
    int64_t point = GetRecoveryPoint(request.GetParams());
    const SliceOptions options = ReadSliceOptions(request.GetParams());
    TraceTextAtLevel1(u"Hostdeck: umounting pit={0} sliceURI={1}", point,
                      HideSecretsInUris(options.Uri));
    // The records are tried first, as they need no access to the backup. If they show nothing
    // mounted for this URI, the backup is opened for its time, which replaces the request's point.
    if (!options.Uri.empty()) {
        // Its backup may be gone by now, or the server down.
        if (mounts_.PurgeByUri(options.Uri, resource.Name)) return response.SetEmptyResult();
        point = backups_.GetTime(resource, request.GetParams());
    }
    mounts_.PurgeByPit(point, resource.Name);
    response.SetEmptyResult();
}

void HostdeckAddon::UmountAll(const JsonRpcRequest&, const HostdeckResource& resource,
                              JsonRpcResponse& response) {
    TraceTextAtLevel1(u"Hostdeck: UmountingAll");
    // Takes the container's mutex itself, as do PurgeByUri and PurgeByPit, so these handlers don't
    // lock.
    mounts_.PurgeAllDevices(resource.Name);
    response.SetEmptyResult();
}

void HostdeckAddon::Recover(const JsonRpcRequest& request, const HostdeckResource& resource,
                            JsonRpcResponse& response) {
    const int64_t point = GetRecoveryPoint(request.GetParams());
    const SliceOptions options = ReadSliceOptions(request.GetParams());
    TraceTextAtLevel1(u"Hostdeck: recovering from pit={0} sliceURI={1}", point,
                      HideSecretsInUris(options.Uri));
    RecoverRequest recovery{.Resource = resource};
    // Only copies what is needed; the transport is called after Use has returned, when the opened
    // backup is no longer at hand.
    const auto fill = [&](const OpenedBackup& backup) {
        recovery.BackupId = Utf8FromUtf16(backup.Id);
        recovery.ArchivePassword = backup.Password;
        recovery.StorageUser = backup.Logon.UserName;
        recovery.StoragePassword = backup.Logon.Password;
    };
    backups_.Use(resource, request.GetParams(), BackupUse::Recover, fill);
    response.SetError(transport_.Recover(recovery));
}

}  // namespace VizOdiziv::Hostdeck
