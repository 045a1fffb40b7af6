#include <algorithm>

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
using Common::TraceTextAtLevel2;

namespace {

constexpr char kDrafts[] = "api/xqv/backup/plan_drafts";
constexpr char kDraftOperations[] = "api/xqv/backup/plan_drafts_operations/";
constexpr const char* kSections[] = {"scheme", "options", "application_options", "retention"};

std::string GetSectionPath(const std::string& draft, const char* section) {
    return std::string(kDrafts) + '/' + draft + '/' + section;
}

Json::Value Object(const char* name, const Json::Value& value) {
    Json::Value object;
    object[name] = value;
    return object;
}

Json::Value MakeSection(const char* usual, const Json::Value& wanted) {
    Json::Value section = GetValueFromFile(usual);
    MergeTemplate(section, wanted);
    return section;
}

// The sections of a new plan, or those that change in one that is there: as in the usual plan but
// for what is given.
Json::Value MakeSections(const BackupPlanRequest& request, bool is_new) {
    const Json::Value& plan = request.Plan;
    Json::Value sections;
    if (is_new || HasMember(plan, "scheme"))
        sections["scheme"] = MakeSection("hostdeck_scheme.json", GetMember(plan, "scheme"));
    if (HasMember(plan, "retention")) sections["retention"] = GetMember(plan, "retention");
    if (!is_new && !HasMember(plan, "options")) return sections;

    const bool is_for_panel = !request.PanelType.empty();
    const Json::Value& wanted = GetMember(plan, "options");
    Json::Value& options = sections["options"] = MakeSection(
        is_for_panel ? "hostdeck_application_draft_options.json" : "hostdeck_draft_options.json",
        wanted);
    // Who changes another option keeps his password.
    if (!is_new && request.KeepsPassword()) options.removeMember("archiveProtection");
    if (!is_for_panel) return sections;

    if (request.PanelType != "cPanel")
        throw HostdeckError(kInvalidParams, Format(Messages::UnknownPanelType));
    Json::Value& panel_options = sections["application_options"] =
        GetValueFromFile("hostdeck_application_options.json");
    panel_options["cPanelBackupEnabled"] = true;
    MergeTemplate(panel_options, GetMember(plan, "application_options"));
    return sections;
}

}  // namespace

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

HostdeckError TransportLayer::SetSectionsInDraft(const std::string& draft,
                                                 const Json::Value& sections) {
    for (const char* section : kSections) {
        if (!HasMember(sections, section)) continue;
        const HostdeckError result =
            PutJson(GetSectionPath(draft, section), GetMember(sections, section));
        if (result.HasError()) return result;
    }
    return {};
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
    const Json::Value sections = MakeSections(plan, true);
    HostdeckError result = CheckMarks(sections, !plan.PanelType.empty(), plan.PanelType.empty());
    if (result.HasError()) return result;
    std::string draft;
    Json::Value subject;
    subject["resourcesIds"].append(resource.Id);
    result = CreateBackupPlanDraft(subject, draft);
    TraceTextAtLevel1(u"Hostdeck: TransportLayer::CreateBackupPlan: DraftId = {0}", draft);
    if (result.IsOk()) result = SetBackupPlanNameInDraft(draft, plan.Name);
    if (result.IsOk()) result = SetSectionsInDraft(draft, sections);
    if (result.HasError()) return result;

    const RestResponse response =
        PostOnce(std::string(kDraftOperations) + "create_plan", Object("draftId", draft));
    if (response.IsSuccess()) plan_id = ToText(response["PlanID"]);
    TraceTextAtLevel1(u"Hostdeck: TransportLayer::CreateBackupPlan: PlanId = {0}", plan_id);
    return response.GetResult();
}

HostdeckError TransportLayer::ChangeBackupPlan(const std::string& plan_id,
                                               const Json::Value& sections) {
    if (sections.empty()) {
        TraceTextAtLevel2(u"Hostdeck: no property for plan '{0}'", plan_id);
        return {};
    }
    std::string draft;
    HostdeckError result = CreateBackupPlanDraft(Object("planId", plan_id), draft);
    if (result.HasError()) return result;
    TraceTextAtLevel1(u"Hostdeck: TransportLayer::ChangeBackupPlan: DraftId = {0}", draft);
    result = SetSectionsInDraft(draft, sections);
    if (result.IsOk()) result = SaveBackupPlanDraft(draft);
    if (result.IsOk()) TraceTextAtLevel2(u"Hostdeck: plan '{0}' was changed", plan_id);
    return result;
}

std::optional<HostdeckError> TransportLayer::UsePlan(const HostdeckResource& resource,
                                                     const std::string& plan_id,
                                                     const BackupPlanRequest& wanted,
                                                     KnownBackups backups) {
    const std::lock_guard lock(plan_locks_[plan_id]);
    Json::Value plan;
    const HostdeckError read = ReadPlan(plan_id, plan);
    if (read.HasError()) return read;
    if (DependsOnOthers(resource, plan))
        backups.OfOthers = ask_backups_(resource, BackupsOf::Others);

    const Verdict verdict = JudgePlan(resource, plan, wanted, backups);
    if (verdict == Verdict::Leave) return std::nullopt;
    if (verdict == Verdict::Forbid)
        return HostdeckError(kPlanNotEdited, Format(Messages::PlanShared));
    Json::Value sections;
    if (verdict == Verdict::Change) sections = MakeSections(wanted, false);
    if (const auto refusal = CheckMarks(sections, plan); refusal.HasError()) return refusal;
    if (!HoldsResource(plan, resource)) {
        const HostdeckError added = AddResources(resource, plan_id);
        if (added.Code == kInvalidParams) return std::nullopt;
        if (added.HasError()) return added;
    }
    return ChangeBackupPlan(plan_id, sections);
}

HostdeckError TransportLayer::EditBackupPlan(const HostdeckResource& resource,
                                             const BackupPlanRequest& request,
                                             bool search_by_pre_post) {
    std::set<std::string> applicable_ids;
    Json::Value plans;
    std::string plan_id;
    HostdeckError result = GetApplicablePlans(resource, applicable_ids);
    if (result.IsOk()) result = GetProtectedResourcePlans(resource, plans);
    if (result.IsOk())
        result = FindPlanForResource(plans, applicable_ids, resource, search_by_pre_post, plan_id);
    if (result.HasError()) return result;

    const std::lock_guard lock(plan_locks_[plan_id]);
    Json::Value plan;
    result = ReadPlan(plan_id, plan);
    if (result.HasError()) return result;
    KnownBackups backups;
    if (DependsOnOthers(resource, plan))
        backups.OfOthers = ask_backups_(resource, BackupsOf::Others);
    if (!IsPlanOwn(resource, plan, backups)) return {kPlanNotEdited, Format(Messages::PlanShared)};
    Json::Value sections = request.Plan;
    if (HasMember(GetMember(sections, "options"), "archiveProtection") && request.KeepsPassword() &&
        HasPassword(plan))
        sections["options"].removeMember("archiveProtection");
    result = CheckMarks(sections, plan);
    if (result.HasError()) return result;

    std::string draft;
    result = CreateBackupPlanDraft(Object("planId", plan_id), draft);
    if (result.HasError()) return result;
    TraceTextAtLevel1(u"Hostdeck: TransportLayer::EditBackupPlan: PlanId = {0}, DraftId = {1}",
                      plan_id, draft);
    if (HasMember(sections, "name"))
        result = SetBackupPlanNameInDraft(draft, ReadText(sections, "name"));
    if (result.HasError()) return result;
    if (std::ranges::none_of(kSections, [&](auto name) { return HasMember(sections, name); })) {
        TraceTextAtLevel2(
            u"Hostdeck: TransportLayer::EditBackupPlan: No properties passed to change the backup "
            u"plan.");
        return {kPlanNotEdited, Format(Messages::NoPropertiesPassed)};
    }
    result = SetSectionsInDraft(draft, sections);
    if (result.HasError()) return result;

    result = SaveBackupPlanDraft(draft);
    if (result.IsOk()) return result;
    Common::TraceErrorAtLevel4(Error(Messages::CannotSaveDraft, draft, result.Message));
    return result.Code == kRefused
               ? result
               : HostdeckError(kPlanNotEdited, Format(Messages::PlanEditFailed));
}

}  // namespace VizOdiziv::Hostdeck
