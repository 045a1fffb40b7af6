#include <algorithm>
#include <boost/algorithm/string/case_conv.hpp>

#include "core/common/tracing.h"
#include "hostdeck/json.h"
#include "hostdeck/messages.h"
#include "hostdeck/server/management_server.h"
#include "hostdeck/server/messages.h"
#include "hostdeck/settings.h"

// Which of the server's plans is the add-on's plan for a resource.
namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::Format;
using Common::TraceTextAtLevel1;
using namespace std::chrono_literals;

namespace {

constexpr auto kPollingTime = 180s;

void RemovePlan(Json::Value& plans, const std::string& id) {
    for (Json::Value& plan : plans)
        if (GetPlanId(plan) == id) plan = {};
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
    if (!listing.IsSuccess() && !listing.IsMissing()) return listing.GetResult();
    if (listing.IsSuccess() && !listing.GetJson().isObject())  // that is no answer of the server
        return {kInternalError, Format(Messages::PlanListWithoutData)};
    plans = Json::arrayValue;
    for (const Json::Value& protection : GetMember(listing.GetJson(), "data")) {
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
    if (response.IsMissing()) result.Code = kNoPlan;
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
        for (const Json::Value& change : more.GetJson())
            if (HasMember(change, "data")) found["data"].append(GetMember(change, "data"));
        const std::chrono::seconds delay = GetRetryDelay(more);
        // Plans may go on changing all night.
        if (more.GetJson().empty() || Clock::now() + delay >= end)
            return ExtractPlanListData(found, plans);
        if (!backup_console_.Wait(delay.count()))
            throw HostdeckError(kInternalError, Format(Messages::AddonExits));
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
                                       std::set<std::string>& unfit_ids) {
    std::string plan_id;
    Json::Value plans;
    HostdeckError result = GetProtectedResourcePlans(resource, plans);
    if (result.HasError()) return result;
    while (FindPlanForResource(plans, {}, resource, false, plan_id).IsOk()) {
        const auto used = UsePlan(resource, plan_id, wanted, {});
        if (!used)
            unfit_ids.insert(plan_id);
        else if (used->Code != kNoPlan)
            return *used;
        RemovePlan(plans, plan_id);
    }
    if (!unfit_ids.empty()) return kNoPlan;

    std::set<std::string> applicable_ids;
    result = GetApplicablePlans(resource, applicable_ids);
    if (result.IsOk()) result = GetBackupPlansBySubscription(plans);
    if (result.HasError()) return result;
    KnownBackups backups{.Own = ask_backups_(resource, BackupsOf::Resource)};
    try {
        backups.Machine = GetMachineManagerInstanceId().ToString();
    } catch (const Error& error) {
        Common::TraceErrorAtLevel4(error);
    }
    while (!(plan_id = PickPlan(plans, applicable_ids, resource, backups)).empty()) {
        const auto used = UsePlan(resource, plan_id, wanted, backups);
        if (!used) {
            unfit_ids.insert(plan_id);
            break;
        }
        if (used->Code != kNoPlan) return *used;
        RemovePlan(plans, plan_id);  // it is gone, and the server goes on listing it
    }
    return kNoPlan;
}

HostdeckError TransportLayer::GetBackupPlanArchiveNames(const HostdeckResource& resource,
                                                        const std::string& plan_id,
                                                        Common::String& name) {
    Json::Value plans;
    const HostdeckError result = GetProtectedResourcePlans(resource, plans);
    if (result.HasError()) return result;
    std::string found;
    for (const Json::Value& plan : plans)
        if (GetPlanId(plan) == boost::to_upper_copy(plan_id)) found = GetArchiveName(plan);
    if (found.empty()) return {kArchiveNotFound, Format(Messages::PlanArchiveNotFound)};
    name = Common::Utf16FromUtf8(found);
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
        const std::lock_guard lock(plan_locks_[plan_id]);
        const HostdeckError removed = RemoveResources(resource, plan_id);
        if (removed.HasError()) return removed;
        RemovePlan(plans, plan_id);
    }
    return {};
}

HostdeckError TransportLayer::LeavePlan(const HostdeckResource& resource,
                                        const std::string& plan_id) {
    const std::lock_guard lock(plan_locks_[plan_id]);
    Json::Value plan;
    const HostdeckError read = ReadPlan(plan_id, plan);
    if (read.Code == kNoPlan || (read.IsOk() && !HoldsResource(plan, resource))) return {};
    return read.HasError() ? read : RemoveResources(resource, plan_id);
}

}  // namespace VizOdiziv::Hostdeck
