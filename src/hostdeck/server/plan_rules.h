#pragma once

#include <json/value.h>

#include <map>
#include <optional>
#include <set>
#include <string>

#include "hostdeck/json_rpc_error.h"
#include "hostdeck/request_records.h"
#include "hostdeck/resource.h"

// May a machine or a container do this to a plan? The rules are functions of the plan as the
// management server has it, of the resource, and of what the agent knows of backups. They ask
// nobody and keep nothing: who acts by them (plan_search.cpp, plan_drafts.cpp) locks the plan and
// reads it afresh. docs/panels.md tells them to panels.
namespace VizOdiziv::Hostdeck {

// ---- Joining, changing and leaving

// When each plan made the newest of some backups. The key is the server's id of the plan where the
// agent knows who made a backup; else the name of the archive's file, which the console may change.
using PlanTimes = std::map<std::string, int64_t>;
enum class BackupsOf { Resource, Others };

// What the agent of this machine knows. A container changes nothing while the backups of others
// aren't known, and joins no machine while its own isn't.
struct KnownBackups {
    PlanTimes Own = {};                      // backups of the resource
    std::optional<PlanTimes> OfOthers = {};  // backups with data of anybody else
    std::string Machine = {};                // its instance id, or empty
};

enum class Verdict {
    Change,  // it uses the plan, changed as was asked
    Keep,    // it uses the plan as it is
    Leave,   // another plan has to do what was asked
    Forbid,  // it is in the plan, which does something else, and may not change it
};
Verdict JudgePlan(const HostdeckResource& resource, const Json::Value& plan,
                  const BackupPlanRequest& wanted, const KnownBackups& backups);

// Whether the plan is the resource's alone, to be edited as it likes.
bool IsPlanOwn(const HostdeckResource& resource, const Json::Value& plan,
               const KnownBackups& backups);

// Whether nothing but backups of others can keep the container from changing the plan. They take
// long to read.
bool DependsOnOthers(const HostdeckResource& resource, const Json::Value& plan);

// The plan to take up for a resource of which the server tells none: one that holds it all the
// same; else of the applicable ones that which made its newest backup, or one that a machine is in.
// Empty when there is none.
std::string PickPlan(const Json::Value& plans, const std::set<std::string>& applicable_ids,
                     const HostdeckResource& resource, const KnownBackups& backups);

// Plans can hold commands, which run as root on the machine: a container may not choose them.
HostdeckError CheckCommands(const HostdeckResource& resource, const Json::Value& plan);

// ---- What tells the add-on's plans from others: they name a panel, or run the tools before and
// after they read the disks.

inline constexpr char kPreCaptureTool[] = "/usr/lib/Quorvan/Tessarine/hostdeckprecapture";
inline constexpr char kPostCaptureTool[] = "/usr/lib/Quorvan/Tessarine/hostdeckpostcapture";

// The plan of the add-on that holds the resource; else the first one of those that could. With
// `search_by_pre_post` only plans that run the tools count.
HostdeckError FindPlanForResource(const Json::Value& plans,
                                  const std::set<std::string>& applicable_ids,
                                  const HostdeckResource& resource, bool search_by_pre_post,
                                  std::string& plan_id);

// Refuses sections that would take it away, from a plan that is there or from a new one.
HostdeckError CheckMarks(const Json::Value& sections, const Json::Value& plan);
HostdeckError CheckMarks(const Json::Value& sections, bool names_panel, bool runs_tools);

// ---- Members of plans

std::string GetPlanId(const Json::Value& plan);       // in capitals
std::string GetArchiveName(const Json::Value& plan);  // the file of the archive that it writes
bool HasPassword(const Json::Value& plan);            // for the archive
bool HoldsResource(const Json::Value& plan, const HostdeckResource& resource);

}  // namespace VizOdiziv::Hostdeck
