#pragma once

#include <cstdint>
#include <memory>

#include "agent/component.h"
#include "core/common/error.h"

namespace Core {

// A service that runs inside the agent.
class ServiceAddOnLifeCycle {
public:
    virtual ~ServiceAddOnLifeCycle() = default;
    virtual Common::Error Start() = 0;  // from now on the server's status runs the service
    virtual bool IsStarted() = 0;
    virtual Common::Error Stop() = 0;  // returns when the service has ended
};

class ServiceAddOn {
public:
    virtual ~ServiceAddOn() = default;
    virtual std::shared_ptr<ServiceAddOnLifeCycle> CreateLifeCycle(
        ComponentContainer& components) = 0;
};

enum ServerStatus : uint32_t { ServerStops = 1, ServerRuns = 2 };  // others mean nothing here

class ServerStatusHandler {
public:
    virtual ~ServerStatusHandler() = default;
    virtual void OnServerStatusChanged(uint32_t status) = 0;  // one call at a time
};

constexpr uint32_t kServerEnvironmentId = 185;

class ServerEnvironment {
public:
    virtual ~ServerEnvironment() = default;
    virtual Common::Error RegisterStatusHandler(const Common::SourceLocation& location,
                                                ServerStatusHandler& handler) = 0;
    virtual Common::Error UnregisterStatusHandler(const Common::SourceLocation& location,
                                                  ServerStatusHandler& handler) = 0;
};

}  // namespace Core
