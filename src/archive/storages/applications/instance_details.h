#pragma once

#include "archive/places/slice_accessor.h"

// A backup can hold several instances of an application, each with a snapshot and its document. A
// data set of the backup tells which snapshot is whose:
//
//     <instance-details>
//         <instance instance-id="..." snapshot-id="8F0372E1-..."/>
//     </instance-details>
//
// For the storages of such applications. cPanel isn't one, so nothing in this module calls these
// functions.
namespace VizOdiziv {

// Letter case doesn't count in the id of an instance. Throws for one that is not listed.
Common::Guid GetInstanceSnapshotId(SliceAccessor& slice, const std::string& data_set_name,
                                   const Common::String& instance_id);

// The document of the instance's snapshot. For an instance whose snapshot can't be told, the agent
// is asked for that of the null GUID.
Common::String GetBackupDocument(SliceAccessor& slice, const std::string& data_set_name,
                                 const Common::String& instance_id);

}  // namespace VizOdiziv
