#include "hostdeck/server/management_server.h"

#include <fstream>
#include <sstream>

#include "core/common/find_component.h"
#include "core/common/tracing.h"
#include "hostdeck/json.h"
#include "hostdeck/server/messages.h"
#include "hostdeck/settings.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::TraceTextAtLevel1;
using Common::TraceTextAtLevel2;
using namespace std::chrono_literals;

namespace {

Json::Value MakePlanResourcesJson(const HostdeckResource& resource, const std::string& plan_id) {
    Json::Value body;
    body["resourcesIds"].append(resource.Id);
    body["planId"] = plan_id;
    return body;
}

}  // namespace

TransportLayer::TransportLayer(Core::ComponentContainer& components, const AskBackups& ask_backups)
    : components_(components),
      ask_backups_(ask_backups),
      management_console_("/", stop_, [this] { return LoginToManagementConsole(); }),
      backup_console_("/bc/", stop_, [this] { return Authorization(); }) {}

void TransportLayer::Stop() {
    TraceTextAtLevel2(u"Hostdeck: Stop transport tasks.");
    stop_.Set();
    management_console_.Stop();
    backup_console_.Stop();
}

RestRequest TransportLayer::MakeRequest(HttpMethod method, const std::string& path,
                                        const Json::Value& body) {
    return {backup_console_, method, path, body.isNull() ? RestContent() : MakeJsonContent(body)};
}

RestResponse TransportLayer::Get(const std::string& path) {
    return MakeRequest(HttpMethod::Get, path).QueryWithRetry();
}

RestResponse TransportLayer::Post(const std::string& path, const Json::Value& body) {
    return MakeRequest(HttpMethod::Post, path, body).QueryWithRetry();
}

RestResponse TransportLayer::PostOnce(const std::string& path, const Json::Value& body) {
    RestResponse response = MakeRequest(HttpMethod::Post, path, body).Query();
    if (!response.MayHaveBegun()) return response;
    return RestResponse({kMayHaveBegun, Common::Format(Messages::PlanMayRun)});
}

HostdeckError TransportLayer::PutJson(const std::string& path, const Json::Value& value) {
    return RestRequest(backup_console_, HttpMethod::Put, path, MakeJsonContent(value))
        .QueryWithRetry()
        .GetResult();
}

HostdeckError TransportLayer::RunBackup(const HostdeckResource& resource,
                                        const std::string& plan_id) {
    TraceTextAtLevel1(u"Hostdeck: TransportLayer::RunBackup: plan={0} resource={1}", plan_id,
                      resource.InstanceId);
    return PostOnce("api/xqv/backup/plan_operations/run", MakePlanResourcesJson(resource, plan_id))
        .GetResult();
}

HostdeckError TransportLayer::AddResources(const HostdeckResource& resource,
                                           const std::string& plan_id) {
    return ChangePlanResources("add_resources", resource, plan_id);
}

HostdeckError TransportLayer::RemoveResources(const HostdeckResource& resource,
                                              const std::string& plan_id) {
    return ChangePlanResources("remove_resources", resource, plan_id);
}

HostdeckError TransportLayer::ChangePlanResources(const char* operation,
                                                  const HostdeckResource& resource,
                                                  const std::string& plan_id) {
    return Post(std::string("api/xqv/backup/plan_operations/") + operation,
                MakePlanResourcesJson(resource, plan_id))
        .GetResult();
}

HostdeckError TransportLayer::GetPlan(BackupPlanInfoRecord& plan) {
    const RestResponse response = Get("api/xqv/backup/plans/" + plan.Id);
    if (!response.IsSuccess()) return response.GetResult();
    plan.Schedule = "";
    const Json::Value& data = GetMember(response.GetJson(), "data");
    if (data.isNull()) return {};
    if (ToBool(GetMember(data, "enabled"))) plan.Schedule = GetMember(data, "scheme", "schedule");
    plan.Encryption = GetMember(data, "options", "backupOptions", "archiveProtection");
    if (HasMember(GetMember(plan.Encryption, "value"), "password"))
        plan.Encryption["value"].removeMember("password");  // others may have chosen it
    plan.Cleanup = GetMember(GetFirst(GetMember(data, "route", "stages")), "cleanup");
    plan.Name = ToText(GetMember(data, "name"));
    return {};
}

HostdeckError TransportLayer::GetResource(const HostdeckResource& resource,
                                          std::set<std::string>& applications) {
    const RestResponse response = Get("api/xqv/resources?resourceId=" + resource.InstanceId);
    if (!response.IsSuccess()) return response.GetResult();
    const Json::Value& found = GetFirst(GetMember(response.GetJson(), "data"));
    for (const Json::Value& application : GetMember(found, "installedApplications"))
        applications.insert(ToText(application));
    return {};
}

HostdeckError TransportLayer::RefreshCloudArchives(const std::string& machine_id) {
    {
        const std::lock_guard lock(refresh_mutex_);
        if (refreshed_ && Clock::now() - *refreshed_ < 600s) return {};
        refreshed_ = Clock::now();
    }
    return Get("api/xqv/locations/cloud/archives?machineId=" + machine_id).GetResult();
}

Json::Value GetValueFromFile(const char* name) {
    const std::string path = Common::Utf8FromUtf16(GetInstallDirectory()) + name;
    TraceTextAtLevel1(u"Hostdeck: Try load resource '{0}'", path);
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    Json::Value value;
    std::string errors;
    if (!ParseJson(text.str(), value, &errors))
        throw Error(Messages::ResourceNotLoaded, path, errors);
    TraceTextAtLevel1(u"Hostdeck: Resource '{0}' loaded success", path);
    return value;
}

void MergeTemplate(Json::Value& target, const Json::Value& value) {
    if (!value.isObject()) return;
    for (const std::string& name : value.getMemberNames())
        if (HasMember(target, name.c_str())) target[name] = value[name];
}

}  // namespace VizOdiziv::Hostdeck
