#include "core/common/tracing.h"
#include "hostdeck/addon.h"
#include "hostdeck/requests/messages.h"

// The recovery points of a resource, and the plan that makes them.
namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::String;
using Common::TraceErrorAtLevel4;
using Common::TraceTextAtLevel2;
using Common::Utf16FromUtf8;

void HostdeckAddon::GetRecoveryPoints(const JsonRpcRequest&, const HostdeckResource& resource,
                                      JsonRpcResponse& response) {
    std::string plan_id;
    HostdeckError result = GetResourcePlanId(resource, plan_id);
    String archive;
    if (result.IsOk()) {
        result = transport_.GetBackupPlanArchiveNames(resource, plan_id, archive);
        if (result.Code == kArchiveNotFound) {
            TraceTextAtLevel2(u"Hostdeck: archive for backup plan is not found for resource '{0}'.",
                              resource.InstanceId);
            return response.SetRecoveryPoints({});
        }
    }
    if (result.HasError()) {
        TraceErrorAtLevel4(Error(Messages::StateUnknown, result.Message));
        return response.SetError({result.Code, result.Message});
    }

    const Catalogue::PlanIds ids = catalogue_.GetPlanIds();
    RecoveryPointLocations locations;
    for (const auto& slice : catalogue_.GetSlicesForResource(resource)) {
        const auto attributes = slice["Attributes"];
        const auto information = attributes["MetaInformation"];
        const String stream = GetStream(slice);
        const bool belongs = GetPlanKey(slice, ids) == plan_id ||
                             HasMetaPair(information, u"raw_archive_name", archive);
        const int64_t time = attributes["CreationTime"].GetValue<int64_t>(0);
        if (!belongs || !IsKnownLocation(stream) || !time) continue;
        const String id = attributes[".Location.ID"].GetValue<String>({});
        locations.AddRecoveryPoint(id, time);
        locations.SetLocation(id, attributes[".Location.Name"].GetValue<String>({}), stream);
    }
    response.SetRecoveryPoints(locations);
}

HostdeckError HostdeckAddon::GetResourcePlanId(const HostdeckResource& resource,
                                               std::string& plan_id) {
    return transport_.GetBackUpPlanIdByApplicationOption(resource, plan_id);
}

}  // namespace VizOdiziv::Hostdeck
