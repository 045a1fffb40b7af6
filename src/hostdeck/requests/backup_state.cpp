/*
 * Answers what a panel asks about a resource's backups: their state, the progress of a running
 * one, and the plan. Each handler first gets the plan's ID from GetResourcePlanId, then reads the
 * local catalogue, and GetBackupPlanInfo also asks the server for the plan itself. GetBackupInfo
 * alone turns some failures into the answer that backup is disabled; the other two report each
 * failure as an error.
 */
#include "core/common/tracing.h"
#include "hostdeck/addon.h"
#include "hostdeck/requests/messages.h"

// What panels show of backups. Whether one runs, succeeded or failed is read in catalogue.cpp.
namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::Format;
using Common::TraceTextAtLevel1;
using Common::TraceTextAtLevel2;

namespace {

// The management server or the catalogue did not give what a request needs.
void TraceFailure(int32_t level, const Common::String& message) {
    // The callers pass 4 for what the panel gets as an error, and 3 where it is told that backup
    // is disabled.
    TraceError(level, Error(Messages::StateUnknown, message));
}

}  // namespace

void HostdeckAddon::GetBackupInfo(const JsonRpcRequest&, const HostdeckResource& resource,
                                  JsonRpcResponse& response) {
    TraceTextAtLevel1(u"Hostdeck: GetBackupInfo: containerId={0} resource={1}", resource.Name,
                      resource.InstanceId);
    // Here a failure is an ordinary answer: no information, not enabled, and -1 for no progress.
    // The reason goes only to the log.
    const auto answer_disabled = [&](const HostdeckError& reason) {
        TraceFailure(3, reason.Message);
        response.SetBackupInfo({}, false, -1);
    };
    std::string plan_id;
    if (const auto found = GetResourcePlanId(resource, plan_id); found.Code == kNoPlan) {
        return answer_disabled(found);
    } else if (found.HasError()) {  // nobody knows
        TraceFailure(4, found.Message);
        return response.SetError(found);
    }
    BackupInfo info;
    // Comes before the protection is read, which overwrites the times only where it has something
    // to tell. The other order would let the instance's values win.
    if (const auto read = catalogue_.GetBackupInfoFromInstance(resource, info); read.HasError()) {
        TraceFailure(4, read.Message);
        return response.SetError(
            {read.Code, Format(Messages::BackupInfoFailed, read.Message, resource.Name)});
    }
    // The server knows a plan, but no local protection belongs to it, so the resource counts as
    // disabled and not as failed.
    const auto read = catalogue_.GetBackupInfoFromItemProtection(resource, plan_id, info);
    if (read.HasError()) {
        TraceTextAtLevel2(u"Hostdeck: GetBackupinfo: backup disabled");
        return answer_disabled(read);
    }
    TraceTextAtLevel2(u"Hostdeck: GetBackupInfo: backup enabled");
    const bool is_enabled = !plan_id.empty() && catalogue_.IsResourceInPlan(resource, plan_id);
    // Drops the times and status just read, so that the answer doesn't show them beside a plan
    // that doesn't cover the resource.
    if (!is_enabled) info.Reset();
    int32_t progress = -1;
    if (info.IsInProgress()) {
        TraceTextAtLevel2(u"Hostdeck: GetBackupInfo: backup status is in progress");
        // This reads the protection anew, so it may still give -1 if the backup has ended in
        // between.
        progress = catalogue_.GetBackupProgressFromActivity(resource, plan_id);
    }
    TraceTextAtLevel2(u"Hostdeck: GetBackupInfo: backupStatus is {0}, error code is {1}, next {2} ",
                      info.Status, info.LastError.GetCode(), info.NextBackup);
    response.SetBackupInfo(info, is_enabled, progress);
    TraceTextAtLevel1(u"Hostdeck: GetBackupInfo response='{0}'", response.Serialize());
}

void HostdeckAddon::GetBackupProgress(const JsonRpcRequest&, const HostdeckResource& resource,
                                      JsonRpcResponse& response) {
    std::string plan_id;
    if (const auto found = GetResourcePlanId(resource, plan_id); found.HasError()) {
        TraceFailure(4, found.Message);
        return response.SetError(found);
    }
    // Gives -1 when nothing runs, which is no error.
    response.SetBackupProgress(catalogue_.GetBackupProgressFromActivity(resource, plan_id));
    TraceTextAtLevel1(u"Hostdeck: GetProgress response='{0}'", response.Serialize());
}

void HostdeckAddon::GetBackupPlanInfo(const JsonRpcRequest&, const HostdeckResource& resource,
                                      JsonRpcResponse& response) {
    TraceTextAtLevel1(u"Hostdeck: GetBackupPlanInfo containerId={0} resourceId={1}", resource.Name,
                      resource.InstanceId);
    BackupPlanInfoRecord plan;
    // Only the ID is filled in here; GetPlan below takes the record with it and completes it.
    if (const auto found = GetResourcePlanId(resource, plan.Id); found.HasError()) {
        TraceFailure(4, found.Message);
        return response.SetError(found);
    }
    // Checked before the server is asked, so that a plan which doesn't cover the resource locally
    // is answered with kNoPlan, and none of its contents are shown.
    if (!catalogue_.IsResourceInPlan(resource, plan.Id)) {
        const Common::String message = Format(Messages::PlanNotFoundById, plan.Id);
        TraceTextAtLevel2(message);
        return response.SetError({kNoPlan, message});
    }
    if (const auto result = transport_.GetPlan(plan); result.HasError()) {
        Common::TraceErrorAtLevel4(Error(Messages::CannotGetPlanInfo, result.Message));
        return response.SetError(result);
    }
    response.SetBackupPlanInfo(plan);
}

}  // namespace VizOdiziv::Hostdeck
