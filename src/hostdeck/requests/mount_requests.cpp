#include "core/common/tracing.h"
#include "hostdeck/addon.h"
#include "hostdeck/json.h"
#include "hostdeck/requests/messages.h"

// Mounting recovery points and recovering from them.
namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::String;
using Common::TraceErrorAtLevel4;
using Common::TraceTextAtLevel1;
using Common::TraceTextAtLevel2;
using Common::Utf8FromUtf16;

void HostdeckAddon::Mount(const JsonRpcRequest& request, const HostdeckResource& resource,
                          JsonRpcResponse& response) {
    int64_t point = GetRecoveryPoint(request.GetParams());
    const SliceOptions options = ReadSliceOptions(request.GetParams());
    TraceTextAtLevel1(u"Hostdeck: Mount pit={0} id={1} container={2} resource={3} sliceURI={4}",
                      point, request.GetId(), resource.Name, resource.InstanceId,
                      HideSecretsInUris(options.Uri));
    const bool is_by_point = options.Uri.empty();
    String stream, password;
    if (!is_by_point) {
        const auto slice = FindSliceByUri(GetSliceParamsFromUri(resource, options));
        point = slice.Time;
        if (const auto name = slice.MetaInformation.find("slice-stream-name");
            name != slice.MetaInformation.end())
            stream = name->second;
        password = Common::Utf16FromUtf8(options.Password);
    }

    const std::lock_guard lock(mounts_.GetMutex(resource.Name));
    const auto folders = mounts_.GetMountedFoldersForPit(resource.Name, point);
    // Backups of one second share a point: a URI may lead to another one than is mounted.
    const auto mounted = mounts_.FindBackup(resource.Name, point);
    // A container's number, and with it what is mounted, may have been another customer's before.
    const bool is_certain =
        !mounted || (is_by_point && mounted->Uri.empty() && !resource.IsContainer);
    if (is_by_point && (folders.empty() || !is_certain || resource.IsContainer)) {
        const auto slice = FindItemByCreationTime(catalogue_.GetSlicesForResource(resource), point);
        if (!slice.Exists()) {
            const Error error(Messages::SliceAtTimeNotFound, point);
            TraceErrorAtLevel4(error);
            return response.SetError({kSliceNotFound, error});
        }
        stream = GetMetaValue(slice[".Attributes.MetaInformation"], u"slice-stream-name");
        if (folders.empty() &&
            slice[".Attributes.Archive.Settings.ProtectedByPassword"].GetValue<bool>(false))
            password = LoadArchivePassword(resource, slice);
    }
    if (!folders.empty()) {
        TraceTextAtLevel2(u"Hostdeck: founded {0} mount folders", folders.size());
        if (!is_certain && mounted->Stream != stream) throw Error(Messages::OtherBackupMounted);
        return response.SetMountPaths(folders);
    }
    const String shown = HideSecretsInUris(stream);
    if (!IsKnownLocation(stream)) throw Error(Messages::SliceUnsupported, shown);
    TraceTextAtLevel2(u"Hostdeck: try mount slice {0} with creationTime {1}", shown, point);
    UpdateCertificate();
    response.SetMountPaths(mounts_.MountSlice(resource.Name, point, {stream, options.Uri},
                                              MakeMountOptions(resource, stream, point, password)));
}

// Without the server, the certificate that is there may do.
void HostdeckAddon::UpdateCertificate() {
    Common::TraceExceptionOf(
        [&] { transport_.RefreshCloudArchives(GetCurrentMachineId().ToString()); }, 4);
    TraceTextAtLevel2(u"Hostdeck: certificate was updated");
}

Mounts::Options HostdeckAddon::MakeMountOptions(const HostdeckResource& resource,
                                                const String& stream, int64_t point,
                                                const String& password) {
    const String path = LocationToMountPath(stream);
    TraceTextAtLevel2(u"Hostdeck: mount slice '{0}' pit={1} ctid={2}", HideSecretsInUris(path),
                      point, resource.Name);
    Mounts::Options options{{"--pit", std::to_string(point)}, {"--filename", Utf8FromUtf16(path)}};
    const auto add = [&](const char* name, const String& value) {
        options.emplace_back(name, Utf8FromUtf16(value));
    };
    if (!password.empty()) add("--password", password);
    if (IsOnlineLocation(stream)) {
        const FesAddress server = GetFesConfiguration(stream);
        add("--fes-addr", server.Host);
        add("--fes-port", server.Port);
        add("--fes-cert-file", GetCertificatePath(stream));
    }
    if (path.starts_with(u"smb://")) {
        const auto credentials = ResolveCredentialsForSlice(resource, path);
        add("--net-user", credentials.UserName);
        add("--net-password", credentials.Password);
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
        point = FindSliceByUri(GetSliceParamsFromUri(resource, options)).Time;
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
    RecoverRequest recovery;
    recovery.ResourceId = resource.Id;
    recovery.IsContainer = resource.IsContainer;
    Por::ConstUnit row;  // of the recovery point
    String name;
    if (!options.Uri.empty()) {
        const SliceParams slice = GetSliceParamsFromUri(resource, options);
        name = FindSliceByUri(slice).Name;
        recovery.BackupId = Utf8FromUtf16(slice.Uri);
        recovery.ArchivePassword = slice.Password;
    } else {
        row = FindItemByCreationTime(catalogue_.GetSlicesForResource(resource), point);
        if (!row.Exists())
            return response.SetError(
                {kSliceNotFound, Common::Format(Messages::SliceToRecoverNotFound, point)});
        name = row[".Attributes.ID"].GetValue<String>({});
        recovery.BackupId = Utf8FromUtf16(name);
        if (row[".Attributes.Archive.Settings.ProtectedByPassword"].GetValue<bool>(false))
            recovery.ArchivePassword = LoadArchivePassword(resource, row);
    }
    if (NeedsLogon(name)) {
        const auto credentials = ResolveCredentialsForSlice(resource, name);
        recovery.StorageUser = credentials.UserName;
        recovery.StoragePassword = credentials.Password;
    }
    // The server knows no time: an archive's URI may lead it to another backup, or customer.
    if (row.Exists() && IsInArchive(row, name)) {
        SliceParams own{
            name, recovery.ArchivePassword, {recovery.StorageUser, recovery.StoragePassword}};
        SetSliceUri(own, row);
        recovery.BackupId = Utf8FromUtf16(own.Uri);
    }
    response.SetError(transport_.Recover(recovery));
}

}  // namespace VizOdiziv::Hostdeck
