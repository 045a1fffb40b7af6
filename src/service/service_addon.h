#pragma once

#include <memory>
#include <string>

#include "agent/addon.h"

namespace VizOdiziv {

// One run of an application that is a service of the agent.
class ServiceLifeCycleHandler {
public:
    virtual ~ServiceLifeCycleHandler() = default;

    // Runs the application until it is asked to stop. Called once.
    virtual void OnInitialized() = 0;

    // Asks OnInitialized to return soon, without waiting for it. Called by another thread, perhaps
    // before OnInitialized or after it.
    virtual void RequestStop() = 0;
};

class ServiceLifeCycleHandlerFactory {
public:
    virtual ~ServiceLifeCycleHandlerFactory() = default;
    virtual std::unique_ptr<ServiceLifeCycleHandler> Create(
        Core::ComponentContainer& components) = 0;  // which outlive the handler
};

// An add-on that offers Core::ServiceAddOn. Each of its life cycles has a new handler whenever the
// server begins to run; it works on a thread of its own until the server stops. One works at a
// time: that of another life cycle begins when the last has ended.
std::unique_ptr<Core::Addon> CreateServiceAddon(
    std::unique_ptr<ServiceLifeCycleHandlerFactory> factory, const std::string& description);

}  // namespace VizOdiziv
