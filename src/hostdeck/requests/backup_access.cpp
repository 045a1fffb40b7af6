#include <algorithm>

#include "core/common/find_component.h"
#include "core/common/tracing.h"
#include "hostdeck/addon.h"
#include "hostdeck/json.h"
#include "hostdeck/requests/messages.h"

// Which backup a request may open, and the secrets that open it. These are never kept, but read
// from the agent's profiles each time.
namespace VizOdiziv::Hostdeck {

using AccessManagement::ProfileCredentials;
using AccessManagement::Facade::PersistentProfile;
using Common::Error;
using Common::String;
using Common::TraceTextAtLevel1;
using Common::TraceTextAtLevel2;
using Common::Utf16FromUtf8;

namespace {

// The kinds of entries in profiles.
constexpr uint32_t kStorageCredentials = 5;  // by the URI of the location
constexpr uint32_t kArchivePassword = 6;

// The profile key of the password of a plan's archives.
String MakePlanIdKey(const Common::Guid& plan_id) {
    return u"plan_id:" + Utf16FromUtf8(plan_id.ToString());
}

void ThrowIfFailed(const HostdeckError& result) {
    if (result.HasError()) throw result;
}

HostdeckError MakeNotFoundError(const String& uri) {
    return {kSliceNotFound, Error(Messages::NoSlicesFound, HideSecretsInUris(uri))};
}

}  // namespace

PersistentProfile HostdeckAddon::GetOwnerProfile(const std::string& plan_id) {
    Common::Guid owner;
    ThrowIfFailed(catalogue_.GetOwnerIdByPlan(plan_id, owner));
    return PersistentProfile(owner, AccessManagement::GetProfileAccess(components_));
}

ProfileCredentials HostdeckAddon::ResolveCredentialsForSlice(const HostdeckResource& resource,
                                                             const String& slice) {
    const String shown = HideSecretsInUris(slice);
    TraceTextAtLevel1(u"Hostdeck: ResolveCredentialsForSlice resourceId={0} sliceName={1}",
                      resource.InstanceId, shown);
    std::string plan_id;
    ThrowIfFailed(GetResourcePlanId(resource, plan_id));
    const PersistentProfile owner = GetOwnerProfile(plan_id);
    TraceTextAtLevel1(u"Hostdeck: ResolveCredentialsForSlice plan={0} ownerId={1}", plan_id,
                      owner.GetProfileId());
    const String storage = catalogue_.GetStorageUriForSlice(slice);
    if (storage.empty()) throw Error(Messages::StorageUriNotFound, shown);
    ProfileCredentials credentials;
    if (!owner.AccessUserProfile(kStorageCredentials, storage, credentials))
        throw Error(Messages::CannotResolveCredentials, shown);
    return credentials;
}

String HostdeckAddon::LoadArchivePassword(const HostdeckResource& resource) {
    std::string plan_id;
    ThrowIfFailed(GetResourcePlanId(resource, plan_id));
    const PersistentProfile owner = GetOwnerProfile(plan_id);
    const std::string local_plan_id = catalogue_.FindLocalPlanId(plan_id);
    const String key = MakePlanIdKey(Common::ParseGuidOrNull(local_plan_id.c_str()));
    ProfileCredentials credentials;
    if (owner.AccessUserProfile(kArchivePassword, key, credentials)) return credentials.Password;

    TraceTextAtLevel2(u"Hostdeck: looking for the encryption password for the entire machine.");
    const AccessManagement::Facade::SystemProfile machine(
        AccessManagement::GetProfileAccess(components_));
    if (machine.AccessUserProfile(kArchivePassword, u"_any_archive_", credentials))
        return credentials.Password;
    throw Error(Messages::CannotResolvePassword, local_plan_id);
}

SliceParams HostdeckAddon::GetSliceParamsFromPit(const HostdeckResource& resource, int64_t point) {
    const auto slice = FindItemByCreationTime(catalogue_.GetSlicesForResource(resource), point);
    if (!slice.Exists())
        throw HostdeckError(kSliceNotFound, Error(Messages::SliceAtTimeNotFound, point));
    const auto attributes = slice["Attributes"];
    const String id = attributes["ID"].GetValue<String>({});
    const String shown = HideSecretsInUris(id);
    if (!IsKnownLocation(id))
        throw HostdeckError(kSliceNotFound, Error(Messages::SliceUnsupported, shown));
    TraceTextAtLevel1(u"Hostdeck: try to read the slice {0} with creationTime {1}", shown, point);
    SliceParams params;
    if (IsNetworkPath(id)) params.Credentials = ResolveCredentialsForSlice(resource, id);
    if (attributes[".Archive.Settings.ProtectedByPassword"].GetValue<bool>(false))
        params.Password = LoadArchivePassword(resource);
    SetSliceUri(params, slice);
    return params;
}

SliceParams HostdeckAddon::GetSliceParamsFromUri(const HostdeckResource& resource,
                                                 const SliceOptions& options) {
    SliceParams slice{Utf16FromUtf8(options.Uri), Utf16FromUtf8(options.Password), {}};
    if (options.Password.find('\0') != std::string::npos)  // conversions would cut it there
        throw MakeNotFoundError(slice.Uri);
    Por::ConstUnit own;
    if (resource.IsContainer) {
        const auto is_named = [&](const Por::ConstUnit& row) {
            const auto attributes = row["Attributes"];
            return attributes["ID"].GetValue<String>({}) == slice.Uri ||
                   attributes["SliceUri"].GetValue<String>({}) == slice.Uri ||
                   IsInArchive(row, slice.Uri);
        };
        const auto rows = catalogue_.GetSlicesForResource(resource);
        const auto found = std::ranges::find_if(rows, is_named);
        if (found == rows.end()) throw MakeNotFoundError(slice.Uri);
        own = *found;
        slice.Time = own[".Attributes.CreationTime"].GetValue<int64_t>(0);
    }
    if (IsNetworkPath(slice.Uri))
        slice.Credentials = ResolveCredentialsForSlice(resource, slice.Uri);
    if (resource.IsContainer && IsInArchive(own, slice.Uri)) SetSliceUri(slice, own);
    return slice;
}

void HostdeckAddon::SetSliceUri(SliceParams& slice, const Por::ConstUnit& row) {
    const auto attributes = row["Attributes"];
    slice.Time = attributes["CreationTime"].GetValue<int64_t>(0);
    for (const char* name : {"SliceUri", "ID"}) {
        slice.Uri = attributes[name].GetValue<String>({});
        if (!slice.Uri.empty() && !IsInArchive(row, slice.Uri)) return;
    }
    slice.Uri = FindSliceByUri(slice).Name;
}

ArchiveManagement::SliceDescription HostdeckAddon::FindSliceByUri(const SliceParams& slice) {
    std::vector<ArchiveManagement::SliceDescription> slices;
    const Error error =
        Common::GetComponentByType<ArchiveManagement::ArchiveManager>(
            components_, ArchiveManagement::kArchiveManagerId)
            .ListSlices({slice.Uri}, slice.Password, slice.Credentials, true, slices);
    if (error) throw HostdeckError(kSliceNotFound, error);
    const auto found = std::ranges::find_if(
        slices, [&](const auto& listed) { return !slice.Time || listed.Time == *slice.Time; });
    if (found == slices.end()) throw MakeNotFoundError(slice.Uri);
    return *found;
}

}  // namespace VizOdiziv::Hostdeck
