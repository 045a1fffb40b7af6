#pragma once

#include <map>
#include <set>

#include "core/text/utf16.h"

namespace VizOdiziv {

// The applications whose data a backup holds, as the agent's description of the backup lists them.
std::set<std::string> GetApplicationsFromMetaInformation(
    const std::map<std::string, Common::String>& meta_information);

}  // namespace VizOdiziv
