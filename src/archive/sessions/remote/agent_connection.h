#pragma once

#include "network/browsing/find_agent.h"

namespace VizOdiziv {

// A connection to the service of another agent that serves archives, not started yet. Every step
// ends within the time-out; throws.
std::shared_ptr<Connectivity::Connection> ConnectToAgentServer(
    const Connectivity::AgentConnectionArguments& arguments, std::chrono::milliseconds timeout);

}  // namespace VizOdiziv
