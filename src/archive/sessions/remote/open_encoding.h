#pragma once

#include "archive/items/open_parameters.h"
#include "serialization/flat_record.h"

namespace VizOdiziv {

// What the remote call that opens an archive carries. Settings of the agent are XML packets, and
// passwords in them are in the clear: no such request is ever traced.
void WriteFields(Serialization::FlatSerializer& to, const ArchiveOpenParameters& parameters);

}  // namespace VizOdiziv
