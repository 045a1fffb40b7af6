#include <algorithm>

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

void HostdeckAddon::Mount(const JsonRpcRequest& request, const HostdeckResource& resource,
                          JsonRpcResponse& response) {
    int64_t point = GetRecoveryPoint(request.GetParams());
    const String uri = Utf16FromUtf8(ReadSliceOptions(request.GetParams()).Uri);
    TraceTextAtLevel1(u"Hostdeck: Mount pit={0} id={1} container={2} resource={3} sliceURI={4}",
                      point, request.GetId(), resource.Name, resource.InstanceId,
                      HideSecretsInUris(uri));
    const std::lock_guard lock(mounts_.GetMutex(resource.Name));
    std::optional<Mounts::Backup> mounted;
    if (uri.empty()) mounted = mounts_.FindBackup(resource, point);
    if (mounted && mounted->Uri.empty()) return response.SetMountPaths(mounted->Folders);

    auto slices = FindSlices(resource, request.GetParams(), Messages::SliceAtTimeNotFound);
    if (!slices.front().Time) OpenSlice(resource, slices.front());
    if (!uri.empty()) {
        point = *slices.front().Time;
        mounted = mounts_.FindBackup(resource, point);
    }
    if (mounted) {
        // Backups of one second share a point: the URI may lead to another one than is mounted.
        if (std::ranges::none_of(slices, [&](const SliceParams& slice) {
                return HideLogon(slice.Stream) == mounted->Stream;
            }))
            throw Error(Messages::OtherBackupMounted);
        return response.SetMountPaths(mounted->Folders);
    }
    UseFirst(slices, [&](SliceParams& slice) {
        const String shown = HideSecretsInUris(slice.Stream);
        if (!IsKnownLocation(slice.Stream)) throw Error(Messages::SliceUnsupported, shown);
        if (IsOnlineLocation(slice.Stream)) UpdateCertificate();
        // The tool finds a backup by its archive and its second. So this one has to be there, and
        // for a container nobody else's.
        if (slice.IsByTime || resource.IsContainer) OpenSlice(resource, slice);
        if (resource.IsContainer) {
            SliceParams archive = slice;
            archive.Uri = slice.Stream;
            OpenSlice(resource, archive);
        }
        TraceTextAtLevel2(u"Hostdeck: try mount slice {0} with creationTime {1}", shown, point);
        response.SetMountPaths(mounts_.MountSlice(
            resource.Name, point, {resource.InstanceId, HideLogon(slice.Stream), HideLogon(uri)},
            MakeMountOptions(resource, slice)));
    });
}

// Without the server, the certificate that is there may do.
void HostdeckAddon::UpdateCertificate() {
    Common::TraceExceptionOf(
        [&] { transport_.RefreshCloudArchives(GetCurrentMachineId().ToString()); }, 4);
    TraceTextAtLevel2(u"Hostdeck: certificate was updated");
}

Mounts::Options HostdeckAddon::MakeMountOptions(const HostdeckResource& resource,
                                                const SliceParams& slice) {
    const String path = LocationToMountPath(slice.Stream);
    TraceTextAtLevel2(u"Hostdeck: mount slice '{0}' pit={1} ctid={2}", HideSecretsInUris(path),
                      *slice.Time, resource.Name);
    Mounts::Options options{{"--pit", std::to_string(*slice.Time)},
                            {"--filename", Utf8FromUtf16(path)}};
    const auto add = [&](const char* name, const String& value) {
        options.emplace_back(name, Utf8FromUtf16(value));
    };
    if (!slice.Password.empty()) add("--password", slice.Password);
    if (IsOnlineLocation(slice.Stream)) {
        const FesAddress server = GetFesConfiguration(slice.Stream);
        add("--fes-addr", server.Host);
        add("--fes-port", server.Port);
        add("--fes-cert-file", GetCertificatePath(slice.Stream));
    }
    if (NeedsLogon(slice.Stream)) {
        const auto logon = ResolveCredentialsForSlice(resource, GetMaker(slice.Row), slice.Stream);
        add("--net-user", logon.UserName);
        add("--net-password", logon.Password);
    }
    return options;
}

void HostdeckAddon::UMount(const JsonRpcRequest& request, const HostdeckResource& resource,
                           JsonRpcResponse& response) {
    int64_t point = GetRecoveryPoint(request.GetParams());
    const SliceOptions options = ReadSliceOptions(request.GetParams());
    TraceTextAtLevel1(u"Hostdeck: umounting pit={0} sliceURI={1}", point,
                      HideSecretsInUris(options.Uri));
    if (!options.Uri.empty()) {
        // Its backup may be gone by now, or the server down.
        if (mounts_.PurgeByUri(options.Uri, resource.Name)) return response.SetEmptyResult();
        SliceParams slice =
            FindSlices(resource, request.GetParams(), Messages::SliceAtTimeNotFound).front();
        if (!slice.Time) OpenSlice(resource, slice);
        point = *slice.Time;
    }
    mounts_.PurgeByPit(point, resource.Name);
    response.SetEmptyResult();
}

void HostdeckAddon::UmountAll(const JsonRpcRequest&, const HostdeckResource& resource,
                              JsonRpcResponse& response) {
    TraceTextAtLevel1(u"Hostdeck: UmountingAll");
    mounts_.PurgeAllDevices(resource.Name);
    response.SetEmptyResult();
}

void HostdeckAddon::Recover(const JsonRpcRequest& request, const HostdeckResource& resource,
                            JsonRpcResponse& response) {
    const int64_t point = GetRecoveryPoint(request.GetParams());
    const SliceOptions options = ReadSliceOptions(request.GetParams());
    TraceTextAtLevel1(u"Hostdeck: recovering from pit={0} sliceURI={1}", point,
                      HideSecretsInUris(options.Uri));
    auto slices = FindSlices(resource, request.GetParams(), Messages::SliceToRecoverNotFound);
    // What another plan made in that second may hold other disks. It would overwrite them.
    const Common::Guid plan = GetMaker(slices.front().Row);
    const auto others =
        std::remove_if(slices.begin() + 1, slices.end(), [&](const SliceParams& slice) {
            return !Common::IsGuidNotNull(plan) || GetMaker(slice.Row) != plan;
        });
    slices.erase(others, slices.end());
    RecoverRequest recovery;
    recovery.ResourceId = resource.Id;
    recovery.IsContainer = resource.IsContainer;
    UseFirst(slices, [&](SliceParams& slice) {
        OpenSlice(resource, slice);
        String backup = slice.IsByTime ? slice.Row[".Attributes.ID"].GetValue<String>({})
                                       : Utf16FromUtf8(options.Uri);
        // The server knows no time: an archive's URI may lead it to another backup, or customer.
        if (resource.IsContainer || (slice.IsByTime && backup == slice.Stream)) backup = slice.Uri;
        recovery.BackupId = Utf8FromUtf16(backup);
        recovery.ArchivePassword = slice.Password;
        recovery.StorageUser = slice.Credentials.UserName;
        recovery.StoragePassword = slice.Credentials.Password;
    });
    response.SetError(transport_.Recover(recovery));
}

}  // namespace VizOdiziv::Hostdeck
