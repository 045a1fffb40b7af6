#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <set>

#include "agent/component.h"
#include "core/threads/event.h"
#include "hostdeck/request_records.h"
#include "hostdeck/resource.h"
#include "hostdeck/resource_locks.h"
#include "hostdeck/server/console.h"

namespace VizOdiziv::Hostdeck {

// The file names of the archives that hold a resource, with the time of its newest backup in each.
using ArchiveTimes = std::map<Common::String, int64_t>;

// The add-on's client of the management server. Its operations give the server's refusals as
// results, and write what they find only when they succeed. They throw where an answer lacks what
// it must have. Any thread may call them once Init has succeeded.
class TransportLayer {
public:
    explicit TransportLayer(Core::ComponentContainer& components);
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

    // Has a plan of the add-on protect the resource as it is asked for: the one that does already,
    // else the one that made its newest backup, else one that a machine is in. Slow: the server
    // lists all plans bit by bit. With kNoPlan the resource needs a plan of its own. `unfit_ids`
    // receives the plans that don't do what is asked; the resource may be in them.
    HostdeckError JoinPlan(const HostdeckResource& resource, const BackupPlanRequest& wanted,
                           const ArchiveTimes& own_archives, const ArchiveTimes& closed_archives,
                           std::set<std::string>& unfit_ids);

    // Takes the resource out of all plans of the add-on, or of those of them that are given. There
    // may be several: a password makes a new one beside that which was there before.
    HostdeckError LeavePlans(const HostdeckResource& resource,
                             const std::set<std::string>* ids = nullptr);

    // ---- Changes of plans (plan_drafts.cpp). The resource may change none that writes one of the
    // closed archives.

    HostdeckError CreateBackupPlan(const HostdeckResource& resource, const BackupPlanRequest& plan,
                                   std::string& plan_id);
    HostdeckError EditBackupPlan(const HostdeckResource& resource, const BackupPlanRequest& plan,
                                 bool search_by_pre_post, const ArchiveTimes& closed_archives);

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
    bool Wait(uint32_t seconds) { return !stop_.Wait(seconds * 1000); }  // false at the stop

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
    HostdeckError UsePlan(const HostdeckResource& resource, const std::string& plan_id,
                          const BackupPlanRequest& wanted, const ArchiveTimes& own_archives,
                          const ArchiveTimes& closed_archives);

    HostdeckError CreateRecoveryPlanDraft(const RecoverRequest& request, std::string& draft_id);
    HostdeckError SetResourceCredentials(const RecoverRequest& request, const Json::Value& context,
                                         const Common::String& password);
    HostdeckError ValidateRecoveryPlanDraft(const std::string& draft);

    std::string GetAccountUserId();
    RestResponse GetUser(const std::string& id);
    HostdeckError GetCloudUserUuid(std::string& uuid);

    Core::ComponentContainer& components_;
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

// The tools that plans run before and after they read the disks.
inline constexpr char kPreCaptureTool[] = "/usr/lib/Quorvan/Tessarine/hostdeckprecapture";
inline constexpr char kPostCaptureTool[] = "/usr/lib/Quorvan/Tessarine/hostdeckpostcapture";

// Plans can hold commands, which run as root on the machine: a container may not choose them.
HostdeckError CheckCommands(const HostdeckResource& resource, const Json::Value& plan);

// What tells the add-on's plans from others: they name a panel, or run the tools before and after
// they read the disks.
bool HasPanelApplication(const Json::Value& plan);
bool RunsCaptureTools(const Json::Value& options);

Common::String GetArchiveName(const Json::Value& plan);  // the file of the archive that it writes

// The plan of the add-on that holds the resource; else the first one of those that could. With
// `search_by_pre_post` only plans that run the tools count.
HostdeckError FindPlanForResource(const Json::Value& plans,
                                  const std::set<std::string>& applicable_ids,
                                  const HostdeckResource& resource, bool search_by_pre_post,
                                  std::string& plan_id);

// The JSON file of that name in the agent's folder, with parameters of new plans. Throws
// ResourceNotLoaded when it can't be read.
Json::Value GetValueFromFile(const char* name);

// Replaces those members of the target that the value has too.
void MergeTemplate(Json::Value& target, const Json::Value& value);

}  // namespace VizOdiziv::Hostdeck
