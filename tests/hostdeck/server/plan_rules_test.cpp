#include "hostdeck/server/plan_rules.h"

#include <gtest/gtest.h>

#include "hostdeck/json.h"

namespace VizOdiziv::Hostdeck {
namespace {

constexpr char kMachineId[] = "0C0A1B5E-9D2F-4E63-8A77-5F1E2D3C4B5A";
const HostdeckResource kMachine =
    MakeHostResource(Common::ParseGuidOrNull(kMachineId), Common::ParseGuidOrNull(kMachineId));
const HostdeckResource kContainer =
    MakeContainerResource("A1B2C3D4-1010-4101-8101-000000000101", "101");
const HostdeckResource kOther =
    MakeContainerResource("A1B2C3D4-1020-4102-8102-000000000102", "102");
const std::string kOtherMachine = "phm.OTHER@SERVER.disks", kGroup = "a group of machines";

Json::Value Parse(const std::string& text) {
    Json::Value value;
    EXPECT_TRUE(ParseJson(text, value)) << text;
    return value;
}

Json::Value MakePlan(const std::string& id, const std::vector<std::string>& sources,
                     const std::string& backup_options = "{}") {
    Json::Value plan = Parse(R"({"id": ")" + id + R"(", "enabled": true,
        "scheme": {"schedule": {"days": "daily", "time": "01:00"}},
        "route": {"stages": [{"archiveName": "archive-)" +
                             id + R"(", "cleanup": {"keep": 7}}]},
        "options": {"specificParameters": {"applications": ["cPanel"]},
                    "backupOptions": )" +
                             backup_options + "}}");
    for (const std::string& source : sources)
        plan["sources"]["data"].append(Json::objectValue)["id"] = source;
    return plan;
}

TEST(PlanRules, TellWhatMayBeDoneToAPlan) {
    using enum Verdict;
    const std::string kById = "PLAN", kByName = "archive-plan.qxfx", kNone;
    const std::string kKeep7 = R"({"retention": {"keep": 7}})";
    const std::string kKeep1 = R"({"retention": {"keep": 1}})";
    const std::string kNothing = "{}";
    const struct {
        const HostdeckResource& resource;
        std::vector<std::string> sources;
        std::string own, of_others;  // how the agent knows who made backups
        std::string wanted;
        Verdict verdict;
    } cases[] = {
        // A container changes what nobody else uses or has left backups in.
        {kContainer, {kContainer.Id}, kNone, kNone, kKeep1, Change},
        {kContainer, {kContainer.Id}, kById, kById, kKeep1, Forbid},
        {kContainer, {kContainer.Id}, kById, kByName, kKeep1, Forbid},
        {kContainer, {kContainer.Id}, kById, kById, kKeep7, Keep},
        {kContainer, {kContainer.Id, kOther.Id}, kNone, kNone, kKeep1, Forbid},
        {kContainer, {kContainer.Id, kMachine.Id}, kNone, kNone, kKeep1, Forbid},
        {kContainer, {kContainer.Id, kMachine.Id}, kNone, kNone, kKeep7, Keep},
        // It joins its own machine, or a group, where the plan does what it asks.
        {kContainer, {kMachine.Id}, kNone, kNone, kNothing, Keep},
        {kContainer, {kMachine.Id}, kNone, kNone, kKeep1, Leave},
        {kContainer, {kOtherMachine}, kNone, kNone, kNothing, Leave},
        {kContainer, {"vm.OTHER@SERVER"}, kNone, kNone, kNothing, Leave},
        {kContainer, {kOther.Id}, kNone, kNone, kNothing, Leave},
        {kContainer, {kGroup}, kNone, kNone, kNothing, Keep},
        {kContainer, {}, kNone, kNone, kNothing, Leave},
        // It comes back to the plan that made its last backup.
        {kContainer, {}, kById, kNone, kKeep1, Change},
        {kContainer, {}, kByName, kNone, kKeep1, Change},
        {kContainer, {}, kById, kById, kKeep1, Leave},
        {kContainer, {kOther.Id}, kByName, kNone, kNothing, Keep},
        {kContainer, {kOtherMachine}, kById, kNone, kNothing, Keep},

        // The machine changes its plan for its containers, too, but for no other machine.
        {kMachine, {kMachine.Id, kContainer.Id}, kNone, kNone, kKeep1, Change},
        {kMachine, {kMachine.Id, kOtherMachine}, kNone, kNone, kKeep1, Forbid},
        {kMachine, {kMachine.Id, kOtherMachine}, kNone, kNone, kKeep7, Keep},
        {kMachine, {kOtherMachine}, kNone, kNone, kNothing, Keep},
        {kMachine, {kOtherMachine}, kNone, kNone, kKeep1, Leave},
        // It joins containers only where the plan is known to have made its last backup.
        {kMachine, {kContainer.Id}, kNone, kNone, kNothing, Leave},
        {kMachine, {kContainer.Id}, kByName, kNone, kNothing, Leave},
        {kMachine, {kContainer.Id}, kById, kNone, kKeep1, Change},
        {kMachine, {}, kByName, kNone, kKeep1, Change},
        {kMachine, {}, kNone, kNone, kNothing, Leave},
    };
    for (const auto& c : cases)
        EXPECT_EQ(JudgePlan(c.resource, MakePlan("plan", c.sources), {.Plan = Parse(c.wanted)},
                            {{{c.own, 5}}, PlanTimes{{c.of_others, 5}}, kMachineId}),
                  c.verdict)
            << "case " << &c - cases;
}

TEST(PlanRules, LeavePlansThatCannotDoWhatIsAsked) {
    using enum Verdict;
    const std::string kLocked = R"({"archiveProtection": {"value": {"usePassword": true}}})";
    const std::string kOpen = R"({"archiveProtection": {"value": {"usePassword": false}}})";
    const struct {
        std::vector<std::string> sources;
        std::string change, options;  // of the plan
        BackupPlanRequest wanted;
        Verdict verdict;
    } cases[] = {
        {{kMachine.Id}, R"({"enabled": false})", "{}", {}, Leave},
        {{kMachine.Id}, "{}", "{}", {.PanelType = "cPanel"}, Change},
        {{kMachine.Id}, R"({"options": {}})", "{}", {.PanelType = "cPanel"}, Leave},
        // A password counts as known to who may change it.
        {{kMachine.Id}, "{}", kLocked, {}, Change},
        {{kMachine.Id, kOtherMachine}, "{}", kLocked, {}, Leave},
        // Without a new password, the one that the plan has is meant.
        {{kMachine.Id}, "{}", kLocked, {.Plan = Parse("{\"options\": " + kLocked + '}')}, Change},
        {{kMachine.Id}, "{}", kOpen, {.Plan = Parse("{\"options\": " + kLocked + '}')}, Leave},
        {{kMachine.Id, kOtherMachine},
         "{}",
         kLocked,
         {.Plan = Parse("{\"options\": " + kLocked + '}')},
         Keep},
        {{kMachine.Id}, "{}", kLocked, {.Plan = Parse("{\"options\": " + kOpen + '}')}, Change},
    };
    for (const auto& c : cases) {
        Json::Value plan = MakePlan("plan", c.sources, c.options);
        const Json::Value change = Parse(c.change);
        for (const std::string& name : change.getMemberNames()) plan[name] = change[name];
        EXPECT_EQ(JudgePlan(kMachine, plan, c.wanted, {}), c.verdict) << "case " << &c - cases;
    }
}

TEST(PlanRules, LetNobodyEditWhatOthersUse) {
    const PlanTimes kOfOthers{{"PLAN", 5}};
    const struct {
        const HostdeckResource& resource;
        std::vector<std::string> sources;
        std::optional<PlanTimes> of_others;
        bool depends_on_others, is_own;
    } cases[] = {
        {kContainer, {kContainer.Id}, PlanTimes(), true, true},
        {kContainer, {kContainer.Id}, kOfOthers, true, false},
        {kContainer, {kContainer.Id}, std::nullopt, true, false},
        {kContainer, {kContainer.Id, kOther.Id}, PlanTimes(), false, false},
        {kContainer, {kGroup}, PlanTimes(), false, false},
        {kMachine, {kMachine.Id}, std::nullopt, false, true},
        {kMachine, {kMachine.Id, kContainer.Id}, std::nullopt, false, false},
    };
    for (const auto& c : cases) {
        const Json::Value plan = MakePlan("plan", c.sources);
        EXPECT_EQ(DependsOnOthers(c.resource, plan), c.depends_on_others) << &c - cases;
        EXPECT_EQ(IsPlanOwn(c.resource, plan, {.OfOthers = c.of_others}), c.is_own) << &c - cases;
    }
}

// "far" is that of another server, and "foreign" none of the add-on's.
TEST(PlanRules, PickThePlanToTakeUp) {
    const HostdeckResource kNewMachine = MakeHostResource({}, {});
    Json::Value plans(Json::arrayValue);
    plans.append(MakePlan("far", {kOtherMachine}));
    plans.append(MakePlan("old", {}));
    plans.append(MakePlan("new", {kOther.Id}));
    plans.append(MakePlan("home", {kMachine.Id}));
    plans.append(MakePlan("foreign", {kMachine.Id}));
    plans[4].removeMember("options");
    const struct {
        const HostdeckResource& resource;
        PlanTimes own;
        std::set<std::string> applicable_ids;
        std::string picked;
    } cases[] = {
        {kContainer, {}, {"FAR", "OLD", "NEW", "HOME", "FOREIGN"}, "HOME"},
        {kContainer, {}, {"FAR", "OLD", "NEW", "FOREIGN"}, ""},
        {kContainer, {{"OLD", 5}, {"archive-new.qxfx", 6}}, {"OLD", "NEW", "HOME"}, "NEW"},
        {kContainer, {{"OLD", 5}, {"archive-old.qxfx", 7}, {"NEW", 6}}, {"OLD", "NEW"}, "OLD"},
        {kNewMachine, {{"OLD", 5}, {"NEW", 6}}, {"FAR", "OLD", "NEW"}, "NEW"},
        {kNewMachine, {{"OLD", 5}, {"archive-new.qxfx", 6}}, {"FAR", "OLD", "NEW"}, "OLD"},
        {kNewMachine, {}, {"FAR", "OLD", "NEW"}, "FAR"},
        {kMachine, {{"NEW", 6}}, {"NEW"}, "HOME"},  // it is there already
    };
    for (const auto& c : cases)
        EXPECT_EQ(PickPlan(plans, c.applicable_ids, c.resource, {c.own, {}, kMachineId}), c.picked)
            << "case " << &c - cases;
}

}  // namespace
}  // namespace VizOdiziv::Hostdeck
