#include <algorithm>
#include <boost/algorithm/string/case_conv.hpp>

#include "core/common/tracing.h"
#include "hostdeck/json.h"
#include "hostdeck/messages.h"
#include "hostdeck/server/management_server.h"
#include "hostdeck/server/messages.h"

// Which of the server's plans is the add-on's plan for a resource.
namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::Format;
using Common::TraceTextAtLevel1;
using namespace std::chrono_literals;

namespace {

constexpr auto kPollingTime = 180s;

std::string GetPlanId(const Json::Value& plan) {
    return boost::to_upper_copy(ToText(GetMember(plan, "id")));
}

// Whether nobody but containers is in the plan.
bool IsWithoutMachine(const Json::Value& plan) {
    const Json::Value& sources = GetMember(plan, "sources", "data");
    return std::all_of(sources.begin(), sources.end(), [](const Json::Value& source) {
        return WriteJson(source).find(kContainerIdEnd) != std::string::npos;
    });
}

bool IsForTools(const Json::Value& plan) {
    return RunsCaptureTools(GetMember(plan, "options", "backupOptions"));
}

void RemovePlan(Json::Value& plans, const std::string& id) {
    for (Json::Value& plan : plans)
        if (GetPlanId(plan) == id) plan = {};
}

// Leaves of the applicable plans the one that made the resource's newest backup; without it, those
// that a machine is in. What containers have alone, their customers may have made to harm who
// joins.
void KeepJoinablePlans(const Json::Value& plans, const ArchiveTimes& own_archives,
                       std::set<std::string>& applicable_ids) {
    constexpr int64_t kNever = -1;
    const auto get_last_backup = [&](const Json::Value& plan) {
        const auto own = own_archives.find(GetArchiveName(plan));
        const bool is_ours = HasPanelApplication(plan) || IsForTools(plan);
        return is_ours && own != own_archives.end() ? own->second : kNever;
    };
    int64_t newest = kNever;
    for (const Json::Value& plan : plans) newest = std::max(newest, get_last_backup(plan));
    for (const Json::Value& plan : plans)
        if (newest != kNever ? get_last_backup(plan) != newest : IsWithoutMachine(plan))
            applicable_ids.erase(GetPlanId(plan));
}

// The "data" of a document of the server; there must be some.
HostdeckError ExtractPlanListData(const Json::Value& document, Json::Value& plans) {
    if (!HasMember(document, "data"))
        return {kInternalError, Format(Messages::PlanListWithoutData)};
    plans = GetMember(document, "data");
    return {};
}

// The time to the next poll, as the server asks for it.
std::chrono::seconds GetRetryDelay(const RestResponse& response) {
    const int64_t asked = std::strtol(response.GetHeader("retry-after").c_str(), nullptr, 10);
    return std::min(std::chrono::seconds(asked > 0 ? asked : 2), kPollingTime);
}

}  // namespace

bool HasPanelApplication(const Json::Value& plan) {
    const Json::Value& applications =
        GetMember(plan, "options", "specificParameters", "applications");
    return std::any_of(applications.begin(), applications.end(),
                       [](const Json::Value& application) {
                           return ToText(application).find("cPanel") != std::string::npos;
                       });
}

bool RunsCaptureTools(const Json::Value& options) {
    const Json::Value& commands = GetMember(options, "prePostDataCommands");
    const auto runs = [&](const char* is_used, const char* name, const char* tool) {
        return ToBool(GetMember(commands, is_used)) &&
               ToText(GetMember(commands, name, "command")).find(tool) != std::string::npos;
    };
    return runs("usePreCommands", "preCommands", kPreCaptureTool) &&
           runs("usePostCommands", "postCommands", kPostCaptureTool);
}

Common::String GetArchiveName(const Json::Value& plan) {
    const Json::Value& stages = GetMember(plan, "route", "stages");
    return Common::Utf16FromUtf8(ToText(GetMember(GetFirst(stages), "archiveName")) + ".qxfx");
}

HostdeckError FindPlanForResource(const Json::Value& plans,
                                  const std::set<std::string>& applicable_ids,
                                  const HostdeckResource& resource, bool search_by_pre_post,
                                  std::string& plan_id) {
    std::string candidate;
    for (const auto is_ours : {HasPanelApplication, IsForTools}) {
        if (search_by_pre_post && is_ours == HasPanelApplication) continue;
        for (const Json::Value& plan : plans) {
            if (!is_ours(plan)) continue;
            const std::string id = GetPlanId(plan);
            const std::string sources = WriteStyledJson(GetMember(plan, "sources", "data"));
            if (sources.find(resource.Id) != sources.npos) {
                plan_id = id;
                return {};
            }
            if (candidate.empty() && applicable_ids.contains(id)) candidate = id;
        }
    }
    if (candidate.empty()) return {kNoPlan, Format(Messages::PlanNotFound, resource.Id)};
    plan_id = candidate;
    return {};
}

HostdeckError TransportLayer::GetApplicablePlans(const HostdeckResource& resource,
                                                 std::set<std::string>& ids) {
    Json::Value body;
    body["resourcesIds"].append(resource.Id);
    TraceTextAtLevel1(u"Hostdeck: TransportLayer::GetApplicablePlans resourseId={0}", resource.Id);
    const RestResponse response =
        Post("api/xqv/backup/plan_draft_operations/get_applicable_plans", body);
    if (response.IsSuccess()) {
        for (const Json::Value& plan : response["Plans"])
            ids.insert(boost::to_upper_copy(ToText(GetMember(plan, "ID"))));
    } else {
        Common::TraceErrorAtLevel4(
            Error(Messages::CannotGetPlans, resource.Id, response.GetResult().Message));
    }
    return response.GetResult();
}

HostdeckError TransportLayer::GetProtectedResourcePlans(const HostdeckResource& resource,
                                                        Json::Value& plans) {
    const RestResponse listing =
        MakeRequest(HttpMethod::Get,
                    "api/xqv/protected_resources?resourceId=" + resource.InstanceId)
            .Query();
    if (!listing.IsSuccess()) return listing.GetResult();
    Json::Value protections;
    const HostdeckError result = ExtractPlanListData(listing.GetJson(), protections);
    if (result.HasError()) return result;
    plans = Json::arrayValue;
    for (const Json::Value& protection : protections) {
        const std::string id = ToText(GetMember(protection, "planId"));
        if (id.empty()) continue;
        Json::Value plan;
        const HostdeckError read = ReadPlan(id, plan);
        if (read.Code == kNoPlan) continue;
        if (read.HasError()) return read;
        plans.append(plan);
    }
    return {};
}

HostdeckError TransportLayer::ReadPlan(const std::string& plan_id, Json::Value& plan) {
    const RestResponse response = Get("api/xqv/backup/plans/" + plan_id);
    if (response.IsSuccess()) plan = response["data"];
    HostdeckError result = response.GetResult();
    if (result.StatusCode == 404) result.Code = kNoPlan;
    return result;
}

HostdeckError TransportLayer::GetBackupPlansBySubscription(Json::Value& plans) {
    const RestResponse subscription = MakeRequest(HttpMethod::Post, "api/subscriptions").Query();
    if (!subscription.IsSuccess()) return subscription.GetResult();
    const std::string id = ToText(subscription["id"]);
    const std::string cookie = subscription.GetHeader("Set-Cookie");
    const auto query = [&](RestRequest request) {
        if (!cookie.empty()) request.SetHeader("Cookie", cookie);
        return request.Query();
    };

    const RestResponse first =
        query(MakeRequest(HttpMethod::Get, "api/xqv/backup/plans?subscriptionId=" + id));
    if (!first.IsSuccess()) return first.GetResult();
    Json::Value found = first.GetJson();

    Json::Value body;
    body["timeout"] = 2;
    const auto end = Clock::now() + kPollingTime;
    for (;;) {
        TraceTextAtLevel1(u"Hostdeck: polling subscription");
        const RestResponse more =
            query(MakeRequest(HttpMethod::Post, "api/subscriptions/" + id, body));
        if (!more.IsSuccess()) return more.GetResult();
        if (more.GetJson().empty()) return ExtractPlanListData(found, plans);
        for (const Json::Value& change : more.GetJson())
            if (HasMember(change, "data")) found["data"].append(GetMember(change, "data"));
        const std::chrono::seconds delay = GetRetryDelay(more);
        if (Clock::now() + delay >= end)
            return {kInternalError, Format(Messages::PlanListIncomplete)};
        if (!Wait(delay.count())) throw HostdeckError(kInternalError, Format(Messages::AddonExits));
    }
}

HostdeckError TransportLayer::GetBackUpPlanIdByApplicationOption(const HostdeckResource& resource,
                                                                 std::string& plan_id) {
    std::set<std::string> applicable_ids;
    GetApplicablePlans(resource, applicable_ids);
    Json::Value plans;
    const HostdeckError listed = GetProtectedResourcePlans(resource, plans);
    return listed.HasError() ? listed
                             : FindPlanForResource(plans, applicable_ids, resource, false, plan_id);
}

HostdeckError TransportLayer::JoinPlan(const HostdeckResource& resource,
                                       const BackupPlanRequest& wanted,
                                       const ArchiveTimes& own_archives,
                                       const ArchiveTimes& closed_archives,
                                       std::set<std::string>& unfit_ids) {
    std::set<std::string> applicable_ids;
    const HostdeckError applicable = GetApplicablePlans(resource, applicable_ids);
    Json::Value plans;
    const HostdeckError listed = GetBackupPlansBySubscription(plans);
    if (listed.HasError()) return listed;
    KeepJoinablePlans(plans, own_archives, applicable_ids);
    for (;;) {
        std::string plan_id;
        const HostdeckError found =
            FindPlanForResource(plans, applicable_ids, resource, false, plan_id);
        // Without the applicable ones, a plan that holds the resource is found all the same.
        // Whether another one could, nobody knows.
        if (found.HasError())
            return unfit_ids.empty() && applicable.HasError() ? applicable : found;
        const HostdeckError used =
            UsePlan(resource, plan_id, wanted, own_archives, closed_archives);
        if (used.Code != kNoPlan) return used;
        RemovePlan(plans, plan_id);
        if (used.StatusCode == 404) continue;  // the server goes on listing it
        unfit_ids.insert(plan_id);
        applicable_ids.clear();  // the resource may be in others, but joins none
    }
}

HostdeckError TransportLayer::GetBackupPlanArchiveNames(const HostdeckResource& resource,
                                                        const std::string& plan_id,
                                                        Common::String& name) {
    Json::Value plans;
    const HostdeckError result = GetProtectedResourcePlans(resource, plans);
    if (result.HasError()) return result;
    Common::String found;
    for (const Json::Value& plan : plans)
        if (GetPlanId(plan) == boost::to_upper_copy(plan_id)) found = GetArchiveName(plan);
    if (found.empty()) return {kArchiveNotFound, Format(Messages::PlanArchiveNotFound)};
    name = found;
    return {};
}

HostdeckError TransportLayer::LeavePlans(const HostdeckResource& resource,
                                         const std::set<std::string>* ids) {
    std::set<std::string> applicable_ids;
    GetApplicablePlans(resource, applicable_ids);
    Json::Value plans;  // asked for once: the server may go on listing one that was left
    const HostdeckError listed = GetProtectedResourcePlans(resource, plans);
    if (listed.HasError()) return listed;
    for (Json::Value& plan : plans)
        if (ids && !ids->contains(GetPlanId(plan))) plan = {};
    std::string plan_id;
    while (FindPlanForResource(plans, applicable_ids, resource, false, plan_id).IsOk()) {
        const std::lock_guard lock(plan_locks_[plan_id]);
        const HostdeckError removed = RemoveResources(resource, plan_id);
        if (removed.HasError()) return removed;
        RemovePlan(plans, plan_id);
    }
    return {};
}

}  // namespace VizOdiziv::Hostdeck
