#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "agent/component.h"

namespace Core {

class AddonLoaderProvider;  // loads further modules for an add-on; none of ours needs that

struct AddonContext {
    AddonLoaderProvider* loader_provider;  // stays as long as the module
    uint32_t trace_level;
};

// What a module brings. The agent finds out by Cast which services an add-on offers.
class Addon : public virtual Common::DynamicCaster {
public:
    virtual std::string GetDescription() = 0;
    virtual uint32_t GetVersion() = 0;
    virtual void Initialize(const AddonContext& context) = 0;  // before any service is used
};

// Takes a module's add-ons while it is loaded.
class AddonRegistry {
public:
    virtual void RegisterAddon(std::unique_ptr<Addon> addon) = 0;

protected:
    ~AddonRegistry() = default;
};

}  // namespace Core

// The one function that a module exports.
extern "C" void LoadAddons(Core::AddonRegistry& registry);
