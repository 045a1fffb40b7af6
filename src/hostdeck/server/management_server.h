#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <set>

#include "agent/component.h"
#include "core/threads/event.h"
#include "hostdeck/request_records.h"
#include "hostdeck/resource.h"
#include "hostdeck/resource_locks.h"
#include "hostdeck/server/console.h"
#include "hostdeck/server/plan_rules.h"

namespace VizOdiziv::Hostdeck {

// Asks the agent's catalogue, which may take long: only where a rule needs it.
using AskBackups = std::function<PlanTimes(const HostdeckResource&, BackupsOf)>;

// The add-on's client of the management server. Its operations give the server's refusals as
// results, and write what they find only when they succeed. They throw where an answer lacks what
// it must have. Any thread may call them once Init has succeeded.
class TransportLayer {
public:
    TransportLayer(Core::ComponentContainer& components, const AskBackups& ask_backups);
    TransportLayer(const TransportLayer&) = delete;
    TransportLayer& operator=(const TransportLayer&) = delete;

    // Finds out where the server is. False, with a trace, when the agent isn't registered.
    bool Init();
    void Stop();  // ends the waits of all operations, for good

    // Logs in (login.cpp) to the backup console, unless that was less than two minutes ago. It
    // throws the errors of the agent's core, and never gives false.
    bool Authorization();

    // ---- The plan of a resource (plan_search.cpp)

    // Finds the plan of the add-on that protects the resource.
    HostdeckError GetBackUpPlanIdByApplicationOption(const HostdeckResource& resource,
                                                     std::string& plan_id);
    HostdeckError GetBackupPlanArchiveNames(const HostdeckResource& resource,
                                            const std::string& plan_id, Common::String& name);

    // Has a plan of the add-on protect the resource as it is asked for, by the rules of
    // plan_rules.h: one that it is in, else the one that it may take up. That is slow: the server
    // lists all plans bit by bit. With kNoPlan the resource needs a plan of its own. `unfit_ids`
    // receives the plans that don't do what is asked; the resource may be in them.
    HostdeckError JoinPlan(const HostdeckResource& resource, const BackupPlanRequest& wanted,
                           std::set<std::string>& unfit_ids);

    // Takes the resource out of all plans of the add-on. There may be several: a password makes a
    // new one beside that which was there before.
    HostdeckError LeavePlans(const HostdeckResource& resource);
    HostdeckError LeavePlan(const HostdeckResource& resource, const std::string& plan_id);

    // ---- Changes of plans (plan_drafts.cpp)

    HostdeckError CreateBackupPlan(const HostdeckResource& resource, const BackupPlanRequest& plan,
                                   std::string& plan_id);
    HostdeckError EditBackupPlan(const HostdeckResource& resource, const BackupPlanRequest& plan,
                                 bool search_by_pre_post);

    // ---- Plans and resources

    HostdeckError RunBackup(const HostdeckResource& resource, const std::string& plan_id);
    HostdeckError AddResources(const HostdeckResource& resource, const std::string& plan_id);
    HostdeckError RemoveResources(const HostdeckResource& resource, const std::string& plan_id);
    HostdeckError GetPlan(BackupPlanInfoRecord& plan);  // that of its id
    HostdeckError GetResource(const HostdeckResource& resource,
                              std::set<std::string>& applications);

    // Makes the server look for new archives in the cloud, once in ten minutes at the most.
    HostdeckError RefreshCloudArchives(const std::string& machine_id);

    // ---- Recovery (recovery.cpp)

    HostdeckError Recover(const RecoverRequest& request);

    // ---- The cloud account (cloud_users.cpp)

    HostdeckError GetBackupConsoleSsoUrl(std::string& url);  // good for one login
    HostdeckError GetCloudGroupInfo(std::string& usage, std::string& privileges);  // JSON each
    HostdeckError GetCloudUserInfo(CloudUserInfo& user);
    HostdeckError SetCloudUserInfo(const CloudUserInfo& user);  // only what is given

private:
    using Clock = std::chrono::steady_clock;

    Http::HttpEndpoint GetAccountServer();
    bool LoginToManagementConsole();

    // Requests to the backup console; a null body is none.
    RestRequest MakeRequest(HttpMethod method, const std::string& path,
                            const Json::Value& body = {});
    RestResponse Get(const std::string& path);
    RestResponse Post(const std::string& path, const Json::Value& body = {});
    HostdeckError PutJson(const std::string& path, const Json::Value& value);

    // For what must not happen twice: never repeated. Where nobody knows whether it has begun, the
    // result is kMayHaveBegun.
    RestResponse PostOnce(const std::string& path, const Json::Value& body);

    HostdeckError GetApplicablePlans(const HostdeckResource& resource, std::set<std::string>& ids);
    // None where the server has no list, as for a resource that was never protected.
    HostdeckError GetProtectedResourcePlans(const HostdeckResource& resource, Json::Value& plans);
    HostdeckError GetBackupPlansBySubscription(Json::Value& plans);
    HostdeckError ReadPlan(const std::string& plan_id, Json::Value& plan);  // kNoPlan: it is gone

    HostdeckError ChangePlanResources(const char* operation, const HostdeckResource& resource,
                                      const std::string& plan_id);
    HostdeckError CreateBackupPlanDraft(const Json::Value& subject, std::string& draft_id);
    HostdeckError SetBackupPlanNameInDraft(const std::string& draft, const std::string& name);
    HostdeckError SetSectionsInDraft(const std::string& draft, const Json::Value& sections);
    HostdeckError SaveBackupPlanDraft(const std::string& draft);
    HostdeckError ChangeBackupPlan(const std::string& plan_id, const Json::Value& sections);
    // Nothing when another plan has to do what is wanted; kNoPlan when this one is gone.
    std::optional<HostdeckError> UsePlan(const HostdeckResource& resource,
                                         const std::string& plan_id,
                                         const BackupPlanRequest& wanted, KnownBackups backups);

    HostdeckError CreateRecoveryPlanDraft(const RecoverRequest& request, std::string& draft_id);
    HostdeckError SetResourceCredentials(const RecoverRequest& request, const Json::Value& refusal,
                                         const Common::String& password);
    HostdeckError ValidateRecoveryPlanDraft(const std::string& path);

    std::string GetAccountUserId();
    RestResponse GetUser(const std::string& id);
    HostdeckError GetCloudUserUuid(std::string& uuid);

    Core::ComponentContainer& components_;
    const AskBackups ask_backups_;
    Common::Event stop_{true, false};
    TransportItem management_console_;  // users and groups
    TransportItem backup_console_;      // plans

    std::mutex authorization_mutex_;
    std::optional<Clock::time_point> authorized_;  // the last login, if it succeeded

    // A draft is saved whole, with the resources that were in the plan when it was made. So a
    // plan's lock is held from there to its end, and by who joins or leaves the plan. Nobody who
    // has one waits for another lock.
    ResourceLocks plan_locks_;

    std::mutex refresh_mutex_;
    std::optional<Clock::time_point> refreshed_;
};

// The JSON file of that name in the agent's folder, with parameters of new plans. Throws
// ResourceNotLoaded when it can't be read.
Json::Value GetValueFromFile(const char* name);

// Replaces those members of the target that the value has too.
void MergeTemplate(Json::Value& target, const Json::Value& value);

}  // namespace VizOdiziv::Hostdeck
