#pragma once

#include <initializer_list>
#include <optional>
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
    bool IsPresent;      // it protects the resource that was named
};

// A backup as the catalogue has it, which may write each address as a path or as a URI. The first
// two are empty where they would only name the archive, but for a URI that has another path to it.
struct FoundBackup {
    Common::String Id = {};       // for the server
    Common::String Uri = {};      // for the agent
    Common::String Archive = {};  // for the mount tool, which finds a backup there by its time
    int64_t Time = 0;             // of its creation
    Common::Guid Plan = {};       // which made it, by its local id; the agent may have forgotten it
    bool HasPassword = false;
    // The archive has another one of that second, or the catalogue doesn't know this one, or has it
    // twice, as where a location is known by two addresses. The agent can tell.
    bool MayHaveTwin = false;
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

    // The resource's own backups: all with its data, but for a container those that have nobody
    // else's.
    Rows GetSlicesForResource(const HostdeckResource& resource) const;

    // Its own of that time, which may lie at several places, or be made by several plans. Those of
    // the add-on's plans come first, its present one before others, and of each those that it can
    // open.
    std::vector<FoundBackup> GetBackupsOfTime(const HostdeckResource& resource, int64_t time) const;

    // The backup with that URI, or the first one in the archive with it: a container's own, but any
    // for the machine. This reads all backups that it may be.
    std::optional<FoundBackup> FindBackupByUri(const HostdeckResource& resource,
                                               const Common::String& uri) const;

    // Whether there is one row alone for that second of the archive.
    bool IsAlone(const Common::String& archive, int64_t time) const;

    uint64_t GetCloudArchivesTotalSize(const HostdeckResource& resource) const;

    // The known locations that hold a backup, the innermost one first.
    std::vector<Common::String> GetStorageUrisForSlice(const Common::String& slice) const;

    bool IsResourceInPlan(const HostdeckResource& resource, const std::string& plan_id) const;

    // The agent may keep several plans for one of the server, all of which may have made backups.
    // That which protects the resource comes first, then those that look like the add-on's.
    std::vector<LocalPlan> FindLocalPlans(const HostdeckResource& resource,
                                          const std::string& plan_id) const;

    // All that the agent has: the one with that local id, then those that protect the resource.
    std::vector<LocalPlan> GetPlans(const HostdeckResource& resource,
                                    const Common::Guid& first) const;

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
    Rows CollectSlicesOfTime(int64_t time) const;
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
