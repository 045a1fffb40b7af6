#pragma once

#include <list>
#include <memory>

#include "agent/addon.h"
#include "core/common/tracing.h"

namespace Core {

// Is told when the agent loads the module's add-ons, before it gets the first of them.
class AddonLoadingTrigger {
public:
    virtual ~AddonLoadingTrigger() = default;
    virtual void OnAddonsLoading(AddonRegistry& registry) = 0;
};

// Knows who wants to be told. Components register from static initialisers: all this happens on the
// thread that loads the module. The first use connects the module's events with the agent's log.
class AddonController {
public:
    static AddonController& Instance() {
        static auto& controller = *new AddonController;  // threads trace until the very end
        return controller;
    }

    void Register(std::shared_ptr<AddonLoadingTrigger> trigger) {
        triggers_.push_back(std::move(trigger));
    }

    // Tells them in the order in which they registered.
    void NotifyTriggers(AddonRegistry& registry) {
        for (const auto& trigger : triggers_)
            if (trigger) trigger->OnAddonsLoading(registry);
    }

private:
    Logging::Bind bind_;
    std::list<std::shared_ptr<AddonLoadingTrigger>> triggers_;  // a trigger may register another
};

}  // namespace Core
