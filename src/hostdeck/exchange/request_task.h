#pragma once

#include <map>

#include "hostdeck/exchange/handler.h"
#include "hostdeck/exchange/request_list.h"

namespace VizOdiziv::Hostdeck {

// Reads a request, lets the handler carry it out and writes the answer beside it. A request that
// can't be answered, for its id is none or the machine has no ids yet, throws and stays.
void ExecuteRequest(const Request& request, HostdeckHandler& handler);

// The containers of "prlctl list -o envid,uuid": their UUIDs by their ids.
std::map<std::string, std::string> ParseContainerUuids(const std::string& output);

}  // namespace VizOdiziv::Hostdeck
