#include "hostdeck/server/plan_rules.h"

#include <algorithm>
#include <boost/algorithm/string/case_conv.hpp>
#include <boost/algorithm/string/predicate.hpp>

#include "hostdeck/json.h"
#include "hostdeck/server/messages.h"

namespace VizOdiziv::Hostdeck {

using Common::Format;

namespace {

// Who is in a plan besides the resource. Ids without an "@" are those of groups.
struct Others {
    bool HasContainers = false;
    bool HasMachines = false;
    bool HasHome = false;  // the container's own machine, or a group that may hold it
};

Others GetOthers(const HostdeckResource& resource, const Json::Value& plan,
                 const std::string& machine = {}) {
    Others others;
    for (const Json::Value& source : GetMember(plan, "sources", "data")) {
        const std::string text = WriteJson(source);
        const auto names = [&](const std::string& id) { return text.find(id) != text.npos; };
        if (names(resource.Id)) continue;
        if (names(kContainerIdEnd)) {
            others.HasContainers = true;
        } else {
            others.HasMachines = true;
            others.HasHome |= !names("@") || names(kMachineIdStart + machine + '@');
        }
    }
    return others;
}

// Nothing when the plan has made none of these backups.
std::optional<int64_t> GetNewest(const PlanTimes& times, const Json::Value& plan) {
    std::optional<int64_t> newest;
    for (const std::string& key : {GetPlanId(plan), GetArchiveName(plan)})
        if (const auto made = times.find(key); made != times.end())
            newest = std::max(newest, std::optional(made->second));
    return newest;
}

// What a plan does for others is not for one of them to change. The machine may, where they are
// containers. No container may change what others have left backups in, not even alone: everybody
// takes up the plan that made his last backup.
bool MayChange(const HostdeckResource& resource, const Json::Value& plan,
               const KnownBackups& backups) {
    const Others others = GetOthers(resource, plan);
    if (others.HasMachines) return false;
    if (resource.IsContainer)
        return !others.HasContainers && backups.OfOthers && !GetNewest(*backups.OfOthers, plan);
    return !others.HasContainers || HoldsResource(plan, resource) ||
           backups.Own.contains(GetPlanId(plan));
}

// What containers have alone, their customers may have made to harm who joins. So a container
// follows its own machine, or its backups. The machine follows its backups where no customer is in,
// or where the agent knows that this plan made them.
bool MayJoin(const HostdeckResource& resource, const Json::Value& plan,
             const KnownBackups& backups) {
    if (HoldsResource(plan, resource)) return true;
    const Others others = GetOthers(resource, plan, backups.Machine);
    const bool has_backups = GetNewest(backups.Own, plan).has_value();
    if (resource.IsContainer) return others.HasHome || has_backups;
    return others.HasMachines || (has_backups && MayChange(resource, plan, backups));
}

bool NamesPanel(const Json::Value& plan) {
    const Json::Value& applications =
        GetMember(plan, "options", "specificParameters", "applications");
    return std::any_of(applications.begin(), applications.end(),
                       [](const Json::Value& application) {
                           return ToText(application).find("cPanel") != std::string::npos;
                       });
}

// Whether a plan with these options runs both tools.
bool AreToolsOn(const Json::Value& options) {
    const Json::Value& commands = GetMember(options, "prePostDataCommands");
    const auto runs = [&](const char* is_used, const char* name, const char* tool) {
        return ToBool(GetMember(commands, is_used)) &&
               ToText(GetMember(commands, name, "command")).find(tool) != std::string::npos;
    };
    return runs("usePreCommands", "preCommands", kPreCaptureTool) &&
           runs("usePostCommands", "postCommands", kPostCaptureTool);
}

bool RunsTools(const Json::Value& plan) {
    return AreToolsOn(GetMember(plan, "options", "backupOptions"));
}

// Whether the plan makes backups of what was asked for, which whoever asked can open. Who asks for
// a password without giving one means that of the plan.
bool IsUsable(const Json::Value& plan, const BackupPlanRequest& wanted, bool knows_password) {
    const Json::Value& enabled = GetMember(plan, "enabled");
    return (enabled.isNull() || ToBool(enabled)) &&
           (wanted.PanelType != "cPanel" || NamesPanel(plan)) &&
           (HasPassword(plan) ? knows_password : !wanted.UsesPassword());
}

// Whether the value is the wanted one, or an object that has its members among others. Null wants
// nothing.
bool Includes(const Json::Value& value, const Json::Value& wanted) {
    if (!wanted.isObject()) return wanted.isNull() || value == wanted;
    const auto names = wanted.getMemberNames();
    return std::ranges::all_of(names, [&](const std::string& name) {
        return Includes(GetMember(value, name.c_str()), wanted[name]);
    });
}

bool IsAsWanted(const Json::Value& plan, const Json::Value& wanted) {
    const Json::Value& stage = GetFirst(GetMember(plan, "route", "stages"));
    return Includes(GetMember(plan, "scheme"), GetMember(wanted, "scheme")) &&
           Includes(GetMember(plan, "options", "backupOptions"), GetMember(wanted, "options")) &&
           Includes(GetMember(stage, "cleanup"), GetMember(wanted, "retention"));
}

// Whether the value holds a command other than the add-on's own tools. `is_command` is true below a
// member that is named like one.
bool HoldsCommands(const Json::Value& value, bool is_command = false) {
    if (value.isString())
        return is_command && value != "" && value != kPreCaptureTool && value != kPostCaptureTool;
    for (auto member = value.begin(); member != value.end(); ++member) {
        const bool is_named_command = boost::icontains(member.name(), "command");
        if (HoldsCommands(*member, is_command || is_named_command)) return true;
    }
    return false;
}

}  // namespace

Verdict JudgePlan(const HostdeckResource& resource, const Json::Value& plan,
                  const BackupPlanRequest& wanted, const KnownBackups& backups) {
    const bool may_change = MayChange(resource, plan, backups);
    const bool is_inside = HoldsResource(plan, resource);
    // Panels send back what they were shown, also of a password that others have chosen.
    const bool knows_password = may_change || (is_inside && wanted.UsesPassword());
    if (!MayJoin(resource, plan, backups) || !IsUsable(plan, wanted, knows_password))
        return Verdict::Leave;
    if (may_change) return Verdict::Change;
    if (IsAsWanted(plan, wanted.Plan)) return Verdict::Keep;
    return is_inside ? Verdict::Forbid : Verdict::Leave;
}

bool IsPlanOwn(const HostdeckResource& resource, const Json::Value& plan,
               const KnownBackups& backups) {
    return !GetOthers(resource, plan).HasContainers && MayChange(resource, plan, backups);
}

bool DependsOnOthers(const HostdeckResource& resource, const Json::Value& plan) {
    return resource.IsContainer && MayChange(resource, plan, {.OfOthers = PlanTimes()});
}

std::string PickPlan(const Json::Value& plans, const std::set<std::string>& applicable_ids,
                     const HostdeckResource& resource, const KnownBackups& backups) {
    std::string picked;
    std::tuple<bool, std::optional<int64_t>, bool> best;
    for (const Json::Value& plan : plans) {
        const std::string id = GetPlanId(plan);
        const bool is_inside = HoldsResource(plan, resource);
        const std::tuple rank(is_inside, GetNewest(backups.Own, plan), NamesPanel(plan));
        const bool is_ours = NamesPanel(plan) || RunsTools(plan);
        if (!is_ours || !(is_inside || applicable_ids.contains(id)) ||
            !MayJoin(resource, plan, backups) || (!picked.empty() && rank <= best))
            continue;
        picked = id;
        best = rank;
    }
    return picked;
}

HostdeckError CheckCommands(const HostdeckResource& resource, const Json::Value& plan) {
    if (!resource.IsContainer || !HoldsCommands(plan)) return {};
    return {kRefused, Format(Messages::CommandsForbidden)};
}

HostdeckError FindPlanForResource(const Json::Value& plans,
                                  const std::set<std::string>& applicable_ids,
                                  const HostdeckResource& resource, bool search_by_pre_post,
                                  std::string& plan_id) {
    std::string candidate;
    for (const auto is_ours : {NamesPanel, RunsTools}) {
        if (search_by_pre_post && is_ours == NamesPanel) continue;
        for (const Json::Value& plan : plans) {
            if (!is_ours(plan)) continue;
            const std::string id = GetPlanId(plan);
            if (HoldsResource(plan, resource)) {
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

HostdeckError CheckMarks(const Json::Value& sections, const Json::Value& plan) {
    return CheckMarks(sections, NamesPanel(plan), RunsTools(plan));
}

HostdeckError CheckMarks(const Json::Value& sections, bool names_panel, bool runs_tools) {
    const Json::Value& options = GetMember(sections, "options");
    const Json::Value& panel_options = GetMember(sections, "application_options");
    const char* lost = nullptr;
    if (runs_tools && HasMember(options, "prePostDataCommands") && !AreToolsOn(options))
        lost = "prePostDataCommands";
    if (names_panel && !panel_options.isNull() &&
        !ToBool(GetMember(panel_options, "cPanelBackupEnabled")))
        lost = "cPanelBackupEnabled";
    return lost ? HostdeckError(kPlanNotEdited, Format(Messages::PlanMarkNeeded, lost))
                : HostdeckError();
}

std::string GetPlanId(const Json::Value& plan) {
    return boost::to_upper_copy(ToText(GetMember(plan, "id")));
}

std::string GetArchiveName(const Json::Value& plan) {
    const Json::Value& stages = GetMember(plan, "route", "stages");
    return ToText(GetMember(GetFirst(stages), "archiveName")) + ".qxfx";
}

bool HasPassword(const Json::Value& plan) {
    return ToBool(
        GetMember(plan, "options", "backupOptions", "archiveProtection", "value", "usePassword"));
}

bool HoldsResource(const Json::Value& plan, const HostdeckResource& resource) {
    return WriteJson(GetMember(plan, "sources", "data")).find(resource.Id) != std::string::npos;
}

}  // namespace VizOdiziv::Hostdeck
