#pragma once

#include <set>

#include "agent/service.h"
#include "core/common/dynamic_caster.h"

// Tells the services that are registered with it when to run.
class Server final : public Core::Component,
                     public Common::DynamicCasterImpl,
                     public Core::ServerEnvironment {
public:
    Server() { RegisterInterface<Core::ServerEnvironment>(*this); }

    uint32_t GetVersion() override { return 1; }

    Common::Error RegisterStatusHandler(const Common::SourceLocation&,
                                        Core::ServerStatusHandler& handler) override {
        handlers_.insert(&handler);
        return {};
    }
    Common::Error UnregisterStatusHandler(const Common::SourceLocation&,
                                          Core::ServerStatusHandler& handler) override {
        handlers_.erase(&handler);
        return {};
    }

    void SetStatus(Core::ServerStatus status) {
        for (Core::ServerStatusHandler* handler : handlers_) handler->OnServerStatusChanged(status);
    }

private:
    std::set<Core::ServerStatusHandler*> handlers_;
};

// The components that the module asks for.
class Components final : public Core::ComponentContainer {
public:
    Core::Component* GetComponent(uint32_t id) override {
        return id == Core::kServerEnvironmentId ? &server : nullptr;
    }

    Server server;
};
