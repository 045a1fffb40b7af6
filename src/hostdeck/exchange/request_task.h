#pragma once

#include "hostdeck/exchange/handler.h"
#include "hostdeck/exchange/request_list.h"

namespace VizOdiziv::Hostdeck {

// Reads a request, lets the handler carry it out and writes the answer beside it. Gives the kind of
// the request; when it is another one than `request` has, nothing was carried out. A request that
// can't be answered, for its id is none or the machine has no ids yet, throws and stays.
RequestKind ExecuteRequest(const Request& request, HostdeckHandler& handler);

}  // namespace VizOdiziv::Hostdeck
