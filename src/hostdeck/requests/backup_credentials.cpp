#include "core/common/tracing.h"
#include "hostdeck/addon.h"
#include "hostdeck/json.h"
#include "hostdeck/requests/messages.h"

// What opens a backup: who logs on to its share, and the archive's password. These secrets are
// never kept, but read from the agent's profiles each time.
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

String HostdeckAddon::LoadArchivePassword(const HostdeckResource& resource,
                                          const Por::ConstUnit& slice) {
    std::string plan_id;
    ThrowIfFailed(GetResourcePlanId(resource, plan_id));
    const PersistentProfile owner = GetOwnerProfile(plan_id);
    const std::string local_plan_id = catalogue_.FindLocalPlanId(plan_id);
    // The resource may have another plan by now than the one that made the backup.
    const String maker = GetMetaValue(slice[".Attributes.Archive.Settings.Attributes"], u"plan-id");
    ProfileCredentials credentials;
    for (const String& plan : {maker, Utf16FromUtf8(local_plan_id)})
        if (owner.AccessUserProfile(kArchivePassword, MakePlanIdKey(Common::ParseGuidOrNull(plan)),
                                    credentials))
            return credentials.Password;

    TraceTextAtLevel2(u"Hostdeck: looking for the encryption password for the entire machine.");
    const AccessManagement::Facade::SystemProfile machine(
        AccessManagement::GetProfileAccess(components_));
    if (machine.AccessUserProfile(kArchivePassword, u"_any_archive_", credentials))
        return credentials.Password;
    throw Error(Messages::CannotResolvePassword, local_plan_id);
}

}  // namespace VizOdiziv::Hostdeck
