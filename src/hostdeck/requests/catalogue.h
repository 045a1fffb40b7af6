#pragma once

#include <initializer_list>
#include <vector>

#include "agent/component.h"
#include "hostdeck/json_rpc_error.h"
#include "hostdeck/request_records.h"
#include "hostdeck/resource.h"
#include "hostdeck/server/plan_rules.h"
#include "por/access/mutable_unit.h"
#include "tasks/canceller.h"

namespace VizOdiziv::Hostdeck {

// A plan as this agent knows it.
struct LocalPlan {
    Common::Guid Id;
    Common::Guid Owner;  // whose profile has the passwords of its backups
};

// Asks the agent's catalogue of plans, machines and backups. All throw when it fails or is
// cancelled, and for a value of another kind than expected; what isn't set is missing. Plans have
// two ids, that of the management server and a local one.
class Catalogue {
public:
    using Rows = std::vector<Por::ConstUnit>;

    Catalogue(Core::ComponentContainer& components, Canceller& canceller)
        : components_(components), canceller_(canceller) {}

    // The objects that match, with no more than the properties at these paths.
    Rows CollectReport(const Por::Unit& pattern, std::initializer_list<const char*> mask) const;

    // The first of them; without one, an accessor that has no unit.
    Por::ConstUnit CollectFirstReportUnit(const Por::Unit& pattern,
                                          std::initializer_list<const char*> mask) const;

    // The backups with data of the resource. Those of a container have nobody else's: who opens a
    // backup sees all that is in it.
    Rows GetSlicesForResource(const HostdeckResource& resource) const;

    // Those of that time, which may lie at several places, or be made by several plans. Those of
    // the add-on's plans come first, its present one before others, and of each those that it can
    // open.
    Rows GetSlicesOfTime(const HostdeckResource& resource, int64_t time) const;

    // The backup with that URI, or the first one in the archive with it: a container's own, but any
    // for the machine. None gives an accessor without a unit.
    Por::ConstUnit FindSliceByUri(const HostdeckResource& resource,
                                  const Common::String& uri) const;

    uint64_t GetCloudArchivesTotalSize(const HostdeckResource& resource) const;

    // The innermost location that holds a backup, empty for one in no known location.
    Common::String GetStorageUriForSlice(const Common::String& slice) const;

    bool IsResourceInPlan(const HostdeckResource& resource, const std::string& plan_id) const;

    // The agent may keep several plans for one of the server, all of which may have made backups.
    // That which protects the resource comes first, then those that look like the add-on's.
    std::vector<LocalPlan> FindLocalPlans(const HostdeckResource& resource,
                                          const std::string& plan_id) const;

    // Of the plan with that local id; null when the agent doesn't know it any more.
    Common::Guid FindPlanOwner(const Common::Guid& local_plan_id) const;

    // Which plans made backups of the resource, or backups with data of anybody else. Those of a
    // container have nobody else's.
    PlanTimes GetPlanTimes(const HostdeckResource& resource, BackupsOf whose) const;

    // The server's ids of the agent's plans, by the local ones.
    using PlanIds = std::map<Common::Guid, std::string>;
    PlanIds GetPlanIds() const;

    // What they find they add to the record.
    HostdeckError GetBackupInfoFromInstance(const HostdeckResource& resource,
                                            BackupInfo& info) const;
    HostdeckError GetBackupInfoFromItemProtection(const HostdeckResource& resource,
                                                  const std::string& plan_id,
                                                  BackupInfo& info) const;

    // Of the backup that runs, in percent; -1 when none does, or nobody knows which one it is.
    int32_t GetBackupProgressFromActivity(const HostdeckResource& resource,
                                          const std::string& plan_id) const;

private:
    Rows CollectSlices(Por::Unit pattern) const;
    Por::ConstUnit FindPlan(const Common::Guid& local_plan_id) const;

    // How the plan protects the resource; a row without a unit when it doesn't.
    Por::ConstUnit FindProtection(const HostdeckResource& resource,
                                  const std::string& plan_id) const;
    void GetBackupInfoFromActivity(const Common::Guid& activity, BackupInfo& info) const;

    Core::ComponentContainer& components_;
    Canceller& canceller_;
};

// The texts that lie as "LocalID" anywhere in the unit.
std::vector<std::string> GetResourceIds(const Por::View::Unit& unit);

// ---- Rows

// Lists like "Attributes"."MetaInformation" hold pairs of texts, "first" and "second". The value of
// a key is empty when it isn't there.
Common::String GetMetaValue(const Por::ConstUnit& pairs, const Common::String& key);
bool HasMetaPair(const Por::ConstUnit& pairs, const Common::String& key,
                 const Common::String& value);

// Of a backup: the URI of its archive, where others may have backups too, and the local id of the
// plan that made it.
Common::String GetStream(const Por::ConstUnit& row);
Common::Guid GetMaker(const Por::ConstUnit& row);

// Which plan made the backup, as PlanTimes names it.
std::string GetPlanKey(const Por::ConstUnit& row, const Catalogue::PlanIds& ids);

}  // namespace VizOdiziv::Hostdeck
