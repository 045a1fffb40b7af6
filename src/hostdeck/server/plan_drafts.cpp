#include <algorithm>
#include <boost/algorithm/string/predicate.hpp>

#include "core/common/tracing.h"
#include "hostdeck/json.h"
#include "hostdeck/server/management_server.h"
#include "hostdeck/server/messages.h"

// Plans are made and changed through drafts, section by section. A draft that isn't finished stays
// on the server, which clears it away.
namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::Format;
using Common::TraceTextAtLevel1;

namespace {

constexpr char kDrafts[] = "api/xqv/backup/plan_drafts";
constexpr char kDraftOperations[] = "api/xqv/backup/plan_drafts_operations/";

std::string GetSectionPath(const std::string& draft, const char* section) {
    return std::string(kDrafts) + '/' + draft + '/' + section;
}

Json::Value Object(const char* name, const Json::Value& value) {
    Json::Value object;
    object[name] = value;
    return object;
}

bool HasAny(const Json::Value& plan, std::initializer_list<const char*> sections) {
    return std::ranges::any_of(sections, [&](const char* name) { return HasMember(plan, name); });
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

// Whether the value is the wanted one, or an object that has its members among others. Null wants
// nothing.
bool Includes(const Json::Value& value, const Json::Value& wanted) {
    if (!wanted.isObject()) return wanted.isNull() || value == wanted;
    const auto names = wanted.getMemberNames();
    return std::ranges::all_of(names, [&](const std::string& name) {
        return Includes(GetMember(value, name.c_str()), wanted[name]);
    });
}

}  // namespace

HostdeckError CheckCommands(const HostdeckResource& resource, const Json::Value& plan) {
    if (!resource.IsContainer || !HoldsCommands(plan)) return {};
    return {kRefused, Format(Messages::CommandsForbidden)};
}

HostdeckError TransportLayer::CreateBackupPlanDraft(const Json::Value& subject,
                                                    std::string& draft_id) {
    Json::Value body = subject;
    body["language"] = "en";
    const RestResponse response = Post(kDrafts, body);
    if (response.IsSuccess()) draft_id = ToText(response["DraftID"]);
    return response.GetResult();
}

HostdeckError TransportLayer::SetBackupPlanNameInDraft(const std::string& draft,
                                                       const std::string& name) {
    TraceTextAtLevel1(
        u"Hostdeck: TransportLayer::SetBackupPlanNameInDraft planName={0} draftId={1}", name,
        draft);
    return PutJson(GetSectionPath(draft, "parameters"), Object("planName", name));
}

HostdeckError TransportLayer::SetBackupPlanSchemeInDraft(const std::string& draft,
                                                         const Json::Value& plan) {
    Json::Value scheme = GetValueFromFile("hostdeck_scheme.json");
    MergeTemplate(scheme, GetMember(plan, "scheme"));
    return PutJson(GetSectionPath(draft, "scheme"), scheme);
}

HostdeckError TransportLayer::SetOptionsInDraft(const std::string& draft,
                                                const BackupPlanRequest& plan, bool is_new) {
    const bool is_for_panel = !plan.PanelType.empty();
    Json::Value options = GetValueFromFile(is_for_panel ? "hostdeck_application_draft_options.json"
                                                        : "hostdeck_draft_options.json");
    const Json::Value& wanted = GetMember(plan.Plan, "options");
    MergeTemplate(options, wanted);
    // Who changes another option keeps his password.
    if (!is_new && !HasMember(wanted, "archiveProtection"))
        options.removeMember("archiveProtection");
    const HostdeckError result = PutJson(GetSectionPath(draft, "options"), options);
    if (result.HasError() || !is_for_panel) return result;

    Json::Value panel_options = GetValueFromFile("hostdeck_application_options.json");
    if (plan.PanelType != "cPanel") return {kInvalidParams, Format(Messages::UnknownPanelType)};
    panel_options["cPanelBackupEnabled"] = true;
    MergeTemplate(panel_options, GetMember(plan.Plan, "application_options"));
    return PutJson(GetSectionPath(draft, "application_options"), panel_options);
}

HostdeckError TransportLayer::SetBackupPlanRetentionInDraft(const std::string& draft,
                                                            const Json::Value& plan) {
    if (!HasMember(plan, "retention")) return {};
    return PutJson(GetSectionPath(draft, "retention"), GetMember(plan, "retention"));
}

HostdeckError TransportLayer::SaveBackupPlanDraft(const std::string& draft) {
    const RestResponse response =
        Post(std::string(kDraftOperations) + "save_plan", Object("draftId", draft));
    if (response.IsNoRightsToModifyPlan()) return {kRefused, Format(Messages::PlanNotModifiable)};
    return response.GetResult();
}

HostdeckError TransportLayer::CreateBackupPlan(const HostdeckResource& resource,
                                               const BackupPlanRequest& plan,
                                               std::string& plan_id) {
    std::string draft;
    Json::Value subject;
    subject["resourcesIds"].append(resource.Id);
    HostdeckError result = CreateBackupPlanDraft(subject, draft);
    TraceTextAtLevel1(u"Hostdeck: TransportLayer::CreateBackupPlan: DraftId = {0}", draft);
    if (result.IsOk()) result = SetBackupPlanNameInDraft(draft, plan.Name);
    if (result.IsOk()) result = SetBackupPlanSchemeInDraft(draft, plan.Plan);
    if (result.IsOk()) result = SetOptionsInDraft(draft, plan, true);
    if (result.IsOk()) result = SetBackupPlanRetentionInDraft(draft, plan.Plan);
    if (result.HasError()) return result;

    const RestResponse response =
        Post(std::string(kDraftOperations) + "create_plan", Object("draftId", draft));
    if (response.IsSuccess()) plan_id = ToText(response["PlanID"]);
    TraceTextAtLevel1(u"Hostdeck: TransportLayer::CreateBackupPlan: PlanId = {0}", plan_id);
    return response.GetResult();
}

HostdeckError TransportLayer::ChangeBackupPlan(const std::string& plan_id,
                                               const BackupPlanRequest& plan) {
    if (!HasAny(plan.Plan, {"scheme", "options", "retention"})) return {};
    std::string draft;
    HostdeckError result = CreateBackupPlanDraft(Object("planId", plan_id), draft);
    if (result.HasError()) return result;
    TraceTextAtLevel1(u"Hostdeck: TransportLayer::ChangeBackupPlan: DraftId = {0}", draft);

    if (HasMember(plan.Plan, "scheme")) result = SetBackupPlanSchemeInDraft(draft, plan.Plan);
    if (result.IsOk() && HasMember(plan.Plan, "options"))
        result = SetOptionsInDraft(draft, plan, false);
    if (result.IsOk()) result = SetBackupPlanRetentionInDraft(draft, plan.Plan);
    return result.IsOk() ? SaveBackupPlanDraft(draft) : result;
}

HostdeckError TransportLayer::GetPlanUse(const HostdeckResource& resource,
                                         const std::string& plan_id, const Json::Value& wanted,
                                         PlanUse& use) {
    const RestResponse response = Get("api/xqv/backup/plans/" + plan_id);
    if (!response.IsSuccess()) return response.GetResult();
    const Json::Value& plan = response["data"];
    for (const Json::Value& source : GetMember(plan, "sources", "data")) {
        const bool is_resource = WriteJson(source).find(resource.Id) != std::string::npos;
        (is_resource ? use.HasResource : use.HasOthers) = true;
    }
    const Json::Value& stage = GetFirst(GetMember(plan, "route", "stages"));
    use.IsAsWanted =
        Includes(GetMember(plan, "scheme"), GetMember(wanted, "scheme")) &&
        Includes(GetMember(plan, "options", "backupOptions"), GetMember(wanted, "options")) &&
        Includes(GetMember(stage, "cleanup"), GetMember(wanted, "retention"));
    return {};
}

HostdeckError TransportLayer::EditBackupPlan(const HostdeckResource& resource,
                                             const BackupPlanRequest& request,
                                             bool search_by_pre_post) {
    const Json::Value& plan = request.Plan;
    std::set<std::string> applicable_ids;
    Json::Value plans;
    std::string plan_id;
    HostdeckError result = GetApplicablePlans(resource, applicable_ids);
    if (result.IsOk()) result = GetProtectedResourcePlans(resource, plans);
    if (result.IsOk())
        result = FindPlanForResource(plans, applicable_ids, resource, search_by_pre_post, plan_id);
    if (result.HasError()) return result;

    // A plan that others share is not for one of them to change.
    PlanUse use;
    result = GetPlanUse(resource, plan_id, {}, use);
    if (result.HasError()) return result;
    if (use.HasOthers) return {kPlanNotEdited, Format(Messages::PlanShared)};

    std::string draft;
    result = CreateBackupPlanDraft(Object("planId", plan_id), draft);
    if (result.HasError()) return result;
    TraceTextAtLevel1(u"Hostdeck: TransportLayer::EditBackupPlan: PlanId = {0}, DraftId = {1}",
                      plan_id, draft);
    if (HasMember(plan, "name")) result = SetBackupPlanNameInDraft(draft, ReadText(plan, "name"));
    if (result.HasError()) return result;
    if (!HasAny(plan, {"scheme", "options", "retention", "application_options"})) {
        Common::TraceTextAtLevel2(
            u"Hostdeck: TransportLayer::EditBackupPlan: No properties passed to change the backup "
            u"plan.");
        return {kPlanNotEdited, Format(Messages::NoPropertiesPassed)};
    }
    for (const char* section : {"scheme", "options", "application_options"}) {
        if (HasMember(plan, section))
            result = PutJson(GetSectionPath(draft, section), GetMember(plan, section));
        if (result.HasError()) return result;
    }
    result = SetBackupPlanRetentionInDraft(draft, plan);
    if (result.HasError()) return result;

    result = SaveBackupPlanDraft(draft);
    if (result.IsOk()) return result;
    Common::TraceErrorAtLevel4(Error(Messages::CannotSaveDraft, draft, result.Message));
    return result.Code == kRefused
               ? result
               : HostdeckError(kPlanNotEdited, Format(Messages::PlanEditFailed));
}

}  // namespace VizOdiziv::Hostdeck
