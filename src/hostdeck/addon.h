#pragma once

#include "core/threads/event.h"
#include "service/service_addon.h"

namespace VizOdiziv::Hostdeck {

// The hosting-panel add-on at work.
class HostdeckAddon final : public ServiceLifeCycleHandler {
public:
    void OnInitialized() override;
    void RequestStop() override { stop_event_.Set(); }

private:
    Common::Event stop_event_{true, false};
};

class HostdeckFactory final : public ServiceLifeCycleHandlerFactory {
public:
    std::unique_ptr<ServiceLifeCycleHandler> Create(Core::ComponentContainer&) override {
        return std::make_unique<HostdeckAddon>();
    }
};

}  // namespace VizOdiziv::Hostdeck
