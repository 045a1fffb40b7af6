#pragma once

#include <initializer_list>
#include <vector>

#include "agent/component.h"
#include "hostdeck/json_rpc_error.h"
#include "hostdeck/request_records.h"
#include "hostdeck/resource.h"
#include "por/access/mutable_unit.h"

namespace VizOdiziv::Hostdeck {

// Asks the agent's catalogue of plans, machines and backups. All throw when it fails, and for a
// value of another kind than expected. Plans have two ids, that of the management server and a
// local one.
class Catalogue {
public:
    using Rows = std::vector<Por::ConstUnit>;

    explicit Catalogue(Core::ComponentContainer& components) : components_(components) {}

    // The objects that match, with no more than the properties at these paths.
    Rows CollectReport(const Por::Unit& pattern, std::initializer_list<const char*> mask) const;

    // The first of them; without one, an accessor that has no unit.
    Por::ConstUnit CollectFirstReportUnit(const Por::Unit& pattern,
                                          std::initializer_list<const char*> mask) const;

    // The backups with data of the resource.
    Rows GetSlicesForResource(const HostdeckResource& resource) const;

    uint64_t GetCloudArchivesTotalSize(const HostdeckResource& resource) const;

    // The location that holds a backup, empty for one in no known location.
    Common::String GetStorageUriForSlice(const Common::String& slice) const;

    bool IsResourceInPlan(const HostdeckResource& resource, const std::string& plan_id) const;
    std::string FindLocalPlanId(const std::string& plan_id) const;  // empty when there is none
    HostdeckError GetOwnerIdByPlan(const std::string& plan_id, Common::Guid& owner) const;

    // What they find they add to the record.
    HostdeckError GetBackupInfoFromInstance(const HostdeckResource& resource,
                                            BackupInfo& info) const;
    HostdeckError GetBackupInfoFromItemProtection(const HostdeckResource& resource,
                                                  const std::string& local_plan_id,
                                                  BackupInfo& info) const;

    // Of the backup that runs, in percent; -1 when none does.
    int32_t GetBackupProgressFromActivity(const HostdeckResource& resource,
                                          const std::string& plan_id) const;

private:
    void GetBackupInfoFromActivity(const Common::Guid& activity, BackupInfo& info) const;

    Core::ComponentContainer& components_;
};

// The texts that lie as "LocalID" anywhere in the unit.
std::vector<std::string> GetResourceIds(const Por::View::Unit& unit);

// ---- Rows

// The backup behind a recovery point: the first row with its time. A copy elsewhere has the same
// time, so one in a known location goes first. None gives a row without a unit.
Por::ConstUnit FindItemByCreationTime(const std::vector<Por::ConstUnit>& rows, int64_t time);

// Lists like "Attributes"."MetaInformation" hold pairs of texts, "first" and "second". The value of
// a key is empty when it isn't there.
Common::String GetMetaValue(const Por::ConstUnit& pairs, const Common::String& key);
bool HasMetaPair(const Por::ConstUnit& pairs, const Common::String& key,
                 const Common::String& value);

// Whether the row's backup lies in the archive with that URI, where others may have backups too.
bool IsInArchive(const Por::ConstUnit& row, const Common::String& uri);

}  // namespace VizOdiziv::Hostdeck
