#pragma once

#include <shared_mutex>
#include <stop_token>

#include "hostdeck/exchange/methods.h"
#include "hostdeck/exchange/request_list.h"

namespace VizOdiziv::Hostdeck {

// The handler may be gone once the add-on has stopped: who uses it has the lock, and looks first.
struct HandlerAccess {
    HostdeckHandler& handler;
    const std::stop_token stop;
    std::shared_mutex mutex;
};

// Reads a request, lets the handler carry it out and writes the answer beside it. Gives the kind of
// the request; when it is another one than `request` has, nothing was carried out.
//
// One that the stop interrupts waits for the next start, but a mount fails. What must not be
// carried out twice is answered with kMayHaveBegun, by the next start if the agent was killed.
//
// A request whose id is none can't be answered and stays. Throws when a request stays that should
// not: it can't be deleted, or the machine has no ids yet.
RequestKind ExecuteRequest(const Request& request, HandlerAccess& access);

}  // namespace VizOdiziv::Hostdeck
