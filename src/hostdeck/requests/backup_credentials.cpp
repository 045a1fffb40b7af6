#include "core/common/tracing.h"
#include "hostdeck/addon.h"
#include "hostdeck/json.h"
#include "hostdeck/requests/messages.h"

// What opens a backup: who logs on to its share, and the archive's password. These secrets are
// never kept, but read from the agent's profiles each time.
namespace VizOdiziv::Hostdeck {

using AccessManagement::ProfileCredentials;
using AccessManagement::Facade::PersistentProfile;
using AccessManagement::Facade::SystemProfile;
using Common::Error;
using Common::Guid;
using Common::String;
using Common::TraceTextAtLevel1;
using Common::TraceTextAtLevel2;
using Common::Utf16FromUtf8;

namespace {

// The kinds of entries in profiles.
constexpr uint32_t kStorageCredentials = 5;  // by the URI of the location
constexpr uint32_t kArchivePassword = 6;

}  // namespace

// What lies on the machine opens its backups while the server can't be reached. The resource may
// have another plan by now than the one that made the backup, with another owner.
std::optional<ProfileCredentials> HostdeckAddon::FindSecret(const HostdeckResource& resource,
                                                            const Guid& maker, uint32_t kind,
                                                            const MakeProfileKey& make_key) {
    const auto access = AccessManagement::GetProfileAccess(components_);
    ProfileCredentials secret;
    const auto find = [&](const Guid& owner, const Guid& plan) {
        TraceTextAtLevel1(u"Hostdeck: ResolveCredentialsForSlice plan={0} ownerId={1}", plan,
                          owner);
        return Common::IsGuidNotNull(owner) && Common::IsGuidNotNull(plan) &&
               PersistentProfile(owner, access).AccessUserProfile(kind, make_key(plan), secret);
    };
    if (find(catalogue_.FindPlanOwner(maker), maker)) return secret;
    if (SystemProfile(access).AccessUserProfile(kind, make_key({}), secret)) return secret;

    std::string plan_id;
    if (const auto found = GetResourcePlanId(resource, plan_id); found.HasError()) throw found;
    const auto plans = catalogue_.FindLocalPlans(resource, plan_id);
    if (plans.empty())
        throw HostdeckError(
            Error(Messages::PlanIdNotFound, Common::ParseGuidOrNull(plan_id.c_str())));
    for (const LocalPlan& plan : plans)
        if (find(plan.Owner, maker) || find(plan.Owner, plan.Id)) return secret;
    return std::nullopt;
}

ProfileCredentials HostdeckAddon::ResolveCredentialsForSlice(const HostdeckResource& resource,
                                                             const Guid& maker,
                                                             const String& slice) {
    const String shown = HideSecretsInUris(slice);
    TraceTextAtLevel1(u"Hostdeck: ResolveCredentialsForSlice resourceId={0} sliceName={1}",
                      resource.InstanceId, shown);
    const String storage = catalogue_.GetStorageUriForSlice(slice);
    if (storage.empty()) throw Error(Messages::StorageUriNotFound, shown);
    const auto logon =
        FindSecret(resource, maker, kStorageCredentials, [&](const Guid&) { return storage; });
    if (!logon) throw Error(Messages::CannotResolveCredentials, shown);
    return *logon;
}

void HostdeckAddon::LoadArchivePassword(const HostdeckResource& resource, SliceParams& slice) {
    if (!slice.IsByTime ||
        !slice.Row[".Attributes.Archive.Settings.ProtectedByPassword"].GetValue<bool>(false))
        return;
    const auto make_key = [](const Guid& plan) -> String {
        if (Common::IsGuidNotNull(plan)) return u"plan_id:" + Utf16FromUtf8(plan.ToString());
        TraceTextAtLevel2(u"Hostdeck: looking for the encryption password for the entire machine.");
        return u"_any_archive_";
    };
    const Guid maker = GetMaker(slice.Row);
    const auto found = FindSecret(resource, maker, kArchivePassword, make_key);
    if (!found) throw Error(Messages::CannotResolvePassword, maker);
    slice.Password = found->Password;
}

}  // namespace VizOdiziv::Hostdeck
