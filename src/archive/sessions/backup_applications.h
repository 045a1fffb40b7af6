#pragma once

#include <map>
#include <set>

#include "core/text/utf16.h"

namespace VizOdiziv {

// The applications whose data a backup holds, as the agent's description of the backup lists them:
//
//     "aaib_metainfo"   <metainfo><aaib_metainfo><applications>
//                         <application id="8F0372E1-..."/> ...    The outermost tag may be missing.
//     "applications"    ID,ID,...                                 Counts without the other. IDs may
//                                                                 be empty; an empty text is one.
//
// Throws CannotParseXml.
std::set<std::string> GetApplicationsFromMetaInformation(
    const std::map<std::string, Common::String>& meta_information);

}  // namespace VizOdiziv
