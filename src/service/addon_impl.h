#pragma once

#include <string>

#include "agent/addon.h"
#include "core/common/dynamic_caster.h"

namespace Core {

// What all add-ons of the module have in common. A subclass registers the interface that it offers.
class AddonImpl : public Addon, public Common::DynamicCasterImpl {
public:
    explicit AddonImpl(std::string description) : description_(std::move(description)) {}

    std::string GetDescription() override { return description_; }
    uint32_t GetVersion() override { return 1; }
    void Initialize(const AddonContext& context) override;

private:
    const std::string description_;
};

// Sets the provider for the whole module. To change it is a safe assertion, but is done.
void SetGlobalAddonLoaderProvider(AddonLoaderProvider* provider);

}  // namespace Core
