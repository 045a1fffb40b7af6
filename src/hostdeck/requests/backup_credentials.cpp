#include <set>

#include "core/common/tracing.h"
#include "hostdeck/json.h"
#include "hostdeck/locations.h"
#include "hostdeck/requests/backup_access.h"
#include "hostdeck/requests/messages.h"
#include "service/profile.h"

// What opens a backup: who logs on to its share, and the archive's password. What lies on the
// machine does so while the server can't be reached. These secrets are never kept, but read from
// the agent's profiles each time.
namespace VizOdiziv::Hostdeck {

using AccessManagement::kSystemProfileId;
using AccessManagement::ProfileCredentials;
using Common::Error;
using Common::Guid;
using Common::String;

namespace {

// The kinds of entries in profiles.
constexpr uint32_t kStorageCredentials = 5;  // by the URI of the location
constexpr uint32_t kArchivePassword = 6;

String MakePasswordKey(const Guid& plan) {
    return u"plan_id:" + Common::Utf16FromUtf8(plan.ToString());
}

}  // namespace

// The plan's own password comes before that of the whole machine. Where the agent has forgotten the
// plan, one of the others has its owner. Last come the passwords of other plans, for a container
// only of its own.
String BackupAccess::FindPassword(const HostdeckResource& resource, const Guid& plan) const {
    const std::vector<LocalPlan> plans = catalogue_.GetPlans(resource, plan);
    std::vector<ProfileEntry> entries;
    for (const LocalPlan& any : plans) entries.emplace_back(any.Owner, MakePasswordKey(plan));
    entries.emplace_back(kSystemProfileId, u"_any_archive_");
    for (const LocalPlan& any : plans)
        if (any.IsPresent || !resource.IsContainer)
            entries.emplace_back(any.Owner, MakePasswordKey(any.Id));
    const auto found = FindFirst(plan, kArchivePassword, entries);
    if (!found) throw Error(Messages::CannotResolvePassword, plan);
    return found->Password;
}

ProfileCredentials BackupAccess::FindLogon(const HostdeckResource& resource, const Guid& plan,
                                           const String& address) const {
    if (!NeedsLogon(address)) return {};
    const String shown = HideSecretsInUris(address);
    const std::vector<String> locations = catalogue_.GetStorageUrisForSlice(address);
    if (locations.empty()) throw Error(Messages::StorageUriNotFound, shown);
    const std::vector<LocalPlan> plans = catalogue_.GetPlans(resource, plan);
    std::vector<ProfileEntry> entries;
    for (const String& location : locations) {
        for (const LocalPlan& any : plans)
            if (any.Id == plan || any.IsPresent) entries.emplace_back(any.Owner, location);
        entries.emplace_back(kSystemProfileId, location);
    }
    // The owners of other plans may log on as somebody who sees less.
    for (const String& location : locations)
        for (const LocalPlan& any : plans) entries.emplace_back(any.Owner, location);
    const auto found = FindFirst(plan, kStorageCredentials, entries);
    if (!found) throw Error(Messages::CannotResolveCredentials, shown);
    return *found;
}

std::optional<ProfileCredentials> BackupAccess::FindFirst(
    const Guid& plan, uint32_t kind, const std::vector<ProfileEntry>& entries) const {
    using namespace AccessManagement::Facade;
    const auto access = AccessManagement::GetProfileAccess(components_);
    std::set<ProfileEntry> asked;  // most plans have the same owner
    ProfileCredentials secret;
    for (const auto& entry : entries) {
        const auto& [owner, key] = entry;
        if (!Common::IsGuidNotNull(owner) || !asked.insert(entry).second) continue;
        Common::TraceTextAtLevel1(u"Hostdeck: ResolveCredentialsForSlice plan={0} ownerId={1}",
                                  plan, owner);
        if (owner == kSystemProfileId
                ? SystemProfile(access).AccessUserProfile(kind, key, secret)
                : PersistentProfile(owner, access).AccessUserProfile(kind, key, secret))
            return secret;
    }
    return std::nullopt;
}

}  // namespace VizOdiziv::Hostdeck
