/*
 * Carries out the requests that start, switch and edit backups. The handlers check the settings,
 * leave the work to the transport and put the HostdeckError that comes back into the response.
 * ConfigureBackup leads to DisableBackup or, once CheckCommands has no objection, to EnableBackup,
 * which waits for a supported panel and then joins a plan or lets CreatePlan make one. Changes to
 * the plans of one resource run one at a time under its lock in `configuration_locks_`. The
 * counter in `switched_off_` tells an enabling that still waits that the resource has been
 * switched off since.
 */
#include <chrono>

#include "core/common/tracing.h"
#include "hostdeck/addon.h"
#include "hostdeck/detection_script_addon.h"
#include "hostdeck/messages.h"
#include "hostdeck/requests/messages.h"

// Making backups: who may, starting one, switching them on and off. The management server holds the
// plans; which one is a resource's is found anew each time.
namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::Format;
using Common::TraceTextAtLevel1;
using Common::TraceTextAtLevel2;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// Both flags come from the settings alone, so the answer is the same for each resource.
void HostdeckAddon::GetPermissions(const JsonRpcRequest& request, const HostdeckResource&,
                                   JsonRpcResponse& response) {
    TraceTextAtLevel1(u"Hostdeck: GetPermissions: requestId={0}", request.GetId());
    response.SetPermissions(settings_.IsRunBackupForAllEnabled(),
                            settings_.IsBackupForAllEnabled());
}

void HostdeckAddon::RunBackup(const JsonRpcRequest&, const HostdeckResource& resource,
                              JsonRpcResponse& response) {
    if (!settings_.IsRunBackupForAllEnabled())
        return response.SetError({kRefused, Format(Messages::PermissionsDenied)});
    std::string plan_id;
    if (const auto found = GetResourcePlanId(resource, plan_id); found.HasError()) {
        Common::TraceErrorAtLevel4(Error(Messages::StateUnknown, found.Message));
        return response.SetError(found);
    }
    // The server may name a plan while no local plan with that ID has the resource among its
    // sources. The panel then gets kNoPlan, and the transport isn't asked to run anything.
    if (!catalogue_.IsResourceInPlan(resource, plan_id)) {
        const Error error(Messages::PlanWithoutResource, plan_id, resource.InstanceId);
        Common::TraceErrorAtLevel4(error);
        return response.SetError({kNoPlan, error});
    }
    const auto result = transport_.RunBackup(resource, plan_id);
    if (result.HasError())
        Common::TraceErrorAtLevel4(Error(Messages::BackupNotStarted, result.Code, result.Message));
    // An OK result takes this way too; only the trace depends on a failure.
    response.SetError(result);
}

void HostdeckAddon::ConfigureBackup(const JsonRpcRequest& request, const HostdeckResource& resource,
                                    JsonRpcResponse& response) {
    const Json::Value& parameters = request.GetParams();
    const std::string panel = GetPanelType(parameters);
    const bool is_enabled = GetIsEnabled(parameters);
    TraceTextAtLevel1(
        u"Hostdeck: ConfigureBackup resource={0} enabled={1} applicaiton={2} requestId={3}",
        resource.InstanceId, is_enabled, panel, request.GetId());
    // Comes before the two ways part, so switching off needs the permission as well.
    if (!settings_.IsBackupForAllEnabled())
        return response.SetError({kRefused, Format(Messages::PermissionsDenied)});
    // The plan in the parameters is read only after this, as switching off has no use for it.
    if (!is_enabled) return response.SetError(DisableBackup(resource));
    const BackupPlanRequest plan{.Plan = GetPlan(parameters),
                                 .PanelType = resource.IsContainer ? "" : panel};
    const HostdeckError refusal = CheckCommands(resource, plan.Plan);
    // If the commands are refused, EnableBackup isn't called and the resource keeps the plans it
    // has.
    response.SetError(refusal.HasError() ? refusal : EnableBackup(resource, plan));
}

HostdeckError HostdeckAddon::EnableBackup(const HostdeckResource& resource,
                                          const BackupPlanRequest& plan) {
    const std::string& key = resource.InstanceId;
    TraceTextAtLevel2(u"Hostdeck: enable backup for recource '{0}'", key);
    const std::atomic<uint32_t>& switched_off = switched_off_[key];
    // Read before the wait, which can last minutes. If it is 3 here and DisableBackup makes it 4
    // meanwhile, the check under the lock finds 4 against 3, and this older request gives way to
    // the newer one.
    const uint32_t switched_off_before = switched_off;
    // Done without the lock, or switching off and editing would have to wait just as long.
    if (const auto result = WaitForApplications(resource); result.HasError()) return result;

    const std::lock_guard lock(configuration_locks_[key]);
    if (switched_off != switched_off_before)
        return {kInternalError, Format(Messages::SwitchedOffMeanwhile)};
    // JoinPlan isn't tried here: such a request gets a plan of its own, and the resource leaves
    // none of its others.
    if (plan.UsesPassword() && !plan.KeepsPassword()) {
        TraceTextAtLevel2(
            u"Hostdeck: force to create a new backup plan for resource '{0}'. Create a plan", key);
        return CreatePlan(resource, plan);
    }
    std::set<std::string> unfit_ids;
    // The IDs that come back serve twice: they decide on the name of a new plan, and they are the
    // plans to leave once it stands.
    HostdeckError result = transport_.JoinPlan(resource, plan, unfit_ids);
    if (result.Code == kNoPlan) {
        BackupPlanRequest own = plan;
        if (unfit_ids.empty()) {
            TraceTextAtLevel2(u"Hostdeck: backup plan not found for resource '{0}'. Create a plan",
                              key);
        } else {
            TraceTextAtLevel2(
                u"Hostdeck: backup plan '{0}' already applied to the resource '{1}'. Create a plan",
                *unfit_ids.begin(), key);
            own.AppendNameSuffix(Common::Utf8FromUtf16(
                GetAgentConfiguration(components_).Authentication().UserName));
        }
        result = CreatePlan(resource, own);
    }
    // Only when another one protects the resource. One with a password comes beside them.
    if (plan.UsesPassword()) return result;
    // Reached only when the new protection stands, so a failure before leaves the old plans in
    // force. The first LeavePlan that fails becomes the result and the remaining plans aren't
    // left, while the new one stays.
    for (const std::string& id : unfit_ids)
        if (result.IsOk()) result = transport_.LeavePlan(resource, id);
    return result;
}

HostdeckError HostdeckAddon::DisableBackup(const HostdeckResource& resource) {
    // Has to come before the lock. An enabling that doesn't hold the lock yet sees the change and
    // gives up; one that already holds it finishes first, and LeavePlans runs after it.
    ++switched_off_[resource.InstanceId];
    const std::lock_guard lock(configuration_locks_[resource.InstanceId]);
    return transport_.LeavePlans(resource);
}

// The server learns of a new panel some time after its installation.
HostdeckError HostdeckAddon::WaitForApplications(const HostdeckResource& resource) {
    const auto end = Clock::now() + 180s;  // however long the server takes to answer
    for (;;) {
        std::set<std::string> applications;
        const auto read = transport_.GetResource(resource, applications);
        // An answer without a supported panel isn't final, and neither is a failed read: both are
        // tried again until the time is up.
        if (read.IsOk() && HasSupportedPanel(applications)) return {};
        TraceTextAtLevel2(u"Hostdeck: wait applications software for resource '{0}'",
                          resource.InstanceId);
        if (stop_event_.Wait(5000)) return {kInternalError, Format(Messages::AddonExits)};
        // Looked at only after a read and a pause, so there is at least one read.
        if (Clock::now() < end) continue;
        if (read.HasError()) return read;  // nobody knows
        return {kRefused, Format(Messages::ApplicationsNotFound, resource.InstanceId)};
    }
}

// Takes the plan by value, since the name may be replaced here and the caller's copy must stay as
// it is.
HostdeckError HostdeckAddon::CreatePlan(const HostdeckResource& resource, BackupPlanRequest plan) {
    if (plan.UsesPassword()) plan.Name = "hostdeck_encrypted";
    TraceTextAtLevel2(u"Hostdeck: try create plan for resource '{0}'", resource.InstanceId);
    std::string plan_id;
    const auto result = transport_.CreateBackupPlan(resource, plan, plan_id);
    if (result.IsOk())
        TraceTextAtLevel2(u"Hostdeck: plan '{0}' was created for resource '{1}'", plan_id,
                          resource.InstanceId);
    return result;
}

void HostdeckAddon::EditBackupPlan(const JsonRpcRequest& request, const HostdeckResource& resource,
                                   JsonRpcResponse& response) {
    const Json::Value& parameters = request.GetParams();
    const BackupPlanRequest plan{.Plan = GetPlan(parameters),
                                 .PanelType = GetPanelType(parameters)};
    // The machine's plan is its provider's, whatever he permits to others.
    if (resource.IsContainer && !settings_.IsBackupForAllEnabled())
        return response.SetError({kRefused, Format(Messages::PermissionsDenied)});
    HostdeckError result = CheckCommands(resource, plan.Plan);
    if (result.IsOk()) {
        // The same lock as for switching on and off, so that an edit can't fall between joining
        // one plan and leaving another.
        const std::lock_guard lock(configuration_locks_[resource.InstanceId]);
        result = transport_.EditBackupPlan(resource, plan, GetSearchByPrePost(parameters));
    }
    response.SetError(result);
    TraceTextAtLevel1(u"Hostdeck: EditBackupPlan response='{0}'", response.Serialize());
}

}  // namespace VizOdiziv::Hostdeck
