#pragma once

#include <memory>
#include <string>

#include "agent/addon.h"

namespace VizOdiziv {

// An application that runs as a service of the agent.
class ServiceLifeCycleHandler {
public:
    virtual ~ServiceLifeCycleHandler() = default;

    // Runs the application until it is asked to stop. May be called again afterwards.
    virtual void OnInitialized() = 0;

    // Asks a running OnInitialized to return soon, without waiting for it. Called by another
    // thread.
    virtual void RequestStop() = 0;
};

class ServiceLifeCycleHandlerFactory {
public:
    virtual ~ServiceLifeCycleHandlerFactory() = default;
    virtual std::unique_ptr<ServiceLifeCycleHandler> Create(
        Core::ComponentContainer& components) = 0;  // which outlive the handler
};

// An add-on that offers Core::ServiceAddOn. Each of its life cycles has a handler of its own, which
// runs on a thread of its own while the server runs.
std::unique_ptr<Core::Addon> CreateServiceAddon(
    std::unique_ptr<ServiceLifeCycleHandlerFactory> factory, const std::string& description);

}  // namespace VizOdiziv
