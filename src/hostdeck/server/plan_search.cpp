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

// The file name of the archive that the plan writes.
Common::String GetArchiveName(const Json::Value& plan) {
    const Json::Value& stages = GetMember(plan, "route", "stages");
    return Common::Utf16FromUtf8(ToText(GetMember(GetFirst(stages), "archiveName")) + ".qxfx");
}

// Whether nobody but containers is in the plan.
bool IsWithoutMachine(const Json::Value& plan) {
    const Json::Value& sources = GetMember(plan, "sources", "data");
    return std::all_of(sources.begin(), sources.end(), [](const Json::Value& source) {
        return WriteJson(source).find(kContainerIdEnd) != std::string::npos;
    });
}

// A plan for a panel's applications.
bool HasPanelApplication(const Json::Value& plan) {
    const Json::Value& applications =
        GetMember(plan, "options", "specificParameters", "applications");
    return std::any_of(applications.begin(), applications.end(),
                       [](const Json::Value& application) {
                           return ToText(application).find("cPanel") != std::string::npos;
                       });
}

// A plan that runs the add-on's tools before and after it reads the disks.
bool RunsCaptureTools(const Json::Value& plan) {
    const Json::Value& commands =
        GetMember(plan, "options", "backupOptions", "prePostDataCommands");
    const auto runs = [&](const char* is_used, const char* name, const char* tool) {
        return ToBool(GetMember(commands, is_used)) &&
               ToText(GetMember(commands, name, "command")).find(tool) != std::string::npos;
    };
    return runs("usePreCommands", "preCommands", kPreCaptureTool) &&
           runs("usePostCommands", "postCommands", kPostCaptureTool);
}

// The "data" of a document of the server; there must be some.
HostdeckError ExtractPlanListData(const Json::Value& document, Json::Value& plans) {
    if (!HasMember(document, "data"))
        return {kInternalError, Format(Messages::PlanListWithoutData)};
    plans = GetMember(document, "data");
    return {};
}

// Seconds to the next poll: as many as the server asks for, and no more than are left.
uint32_t GetRetryDelay(const RestResponse& response, std::chrono::nanoseconds left) {
    const int64_t asked = std::strtol(response.GetHeader("retry-after").c_str(), nullptr, 10);
    const int64_t most = std::max<int64_t>(left / 1s + 1, 0);
    return std::min(asked > 0 ? asked : 2, most);
}

}  // namespace

HostdeckError FindPlanForResource(const Json::Value& plans,
                                  const std::set<std::string>& applicable_ids,
                                  const HostdeckResource& resource, bool search_by_pre_post,
                                  std::string& plan_id) {
    std::string candidate;
    for (const auto is_ours : {HasPanelApplication, RunsCaptureTools}) {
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
    if (protections.empty()) {
        plans = protections;
        return {};
    }

    Json::Value found;
    for (const Json::Value& protection : protections) {
        if (!HasMember(protection, "planId")) continue;
        const std::string id = ToText(GetMember(protection, "planId"));
        const RestResponse plan =
            MakeRequest(HttpMethod::Get, "api/xqv/backup/plans/" + id).Query();
        if (!plan.IsSuccess()) return plan.GetResult();
        if (HasMember(plan.GetJson(), "data"))
            found["data"].append(GetMember(plan.GetJson(), "data"));
    }
    return ExtractPlanListData(found, plans);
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
    while (Clock::now() < end) {
        TraceTextAtLevel1(u"Hostdeck: polling subscription");
        const RestResponse more =
            query(MakeRequest(HttpMethod::Post, "api/subscriptions/" + id, body));
        if (!more.IsSuccess()) return more.GetResult();
        if (more.GetJson().empty()) break;
        for (const Json::Value& change : more.GetJson())
            if (HasMember(change, "data")) found["data"].append(GetMember(change, "data"));
        if (!Wait(GetRetryDelay(more, end - Clock::now())))  // there may be more plans
            throw HostdeckError(kInternalError, Format(Messages::AddonExits));
    }
    return ExtractPlanListData(found, plans);
}

HostdeckError TransportLayer::GetBackUpPlanIdByApplicationOption(
    const HostdeckResource& resource, std::string& plan_id, bool by_protected_resource,
    const std::map<Common::String, int64_t>& own_archives) {
    std::set<std::string> applicable_ids;
    const HostdeckError applicable = GetApplicablePlans(resource, applicable_ids);
    Json::Value plans;
    const HostdeckError result = by_protected_resource ? GetProtectedResourcePlans(resource, plans)
                                                       : GetBackupPlansBySubscription(plans);
    if (result.HasError()) return result;
    constexpr int64_t kNever = -1;
    const auto get_last_backup = [&](const Json::Value& plan) {
        const auto own = own_archives.find(GetArchiveName(plan));
        const bool is_ours = HasPanelApplication(plan) || RunsCaptureTools(plan);
        return is_ours && own != own_archives.end() ? own->second : kNever;
    };
    int64_t newest = kNever;
    for (const Json::Value& plan : plans) newest = std::max(newest, get_last_backup(plan));
    for (const Json::Value& plan : plans)
        if (!by_protected_resource &&
            (newest != kNever ? get_last_backup(plan) != newest : IsWithoutMachine(plan)))
            applicable_ids.erase(GetPlanId(plan));
    const HostdeckError found =
        FindPlanForResource(plans, applicable_ids, resource, false, plan_id);
    // Without the applicable ones, a plan that holds the resource is found all the same. Whether
    // another one could, nobody knows.
    return found.HasError() && applicable.HasError() && !by_protected_resource ? applicable : found;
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

HostdeckError TransportLayer::LeavePlans(const HostdeckResource& resource) {
    std::set<std::string> applicable_ids;
    GetApplicablePlans(resource, applicable_ids);
    Json::Value plans;  // asked for once: the server may go on listing one that was left
    const HostdeckError listed = GetProtectedResourcePlans(resource, plans);
    if (listed.HasError()) return listed;
    std::string plan_id;
    while (FindPlanForResource(plans, applicable_ids, resource, false, plan_id).IsOk()) {
        const HostdeckError removed = RemoveResources(resource, plan_id);
        if (removed.HasError()) return removed;
        for (Json::Value& plan : plans)
            if (GetPlanId(plan) == plan_id) plan = {};
    }
    return {};
}

}  // namespace VizOdiziv::Hostdeck
