#include "agent/addon.h"
#include "core/common/tracing.h"
#include "hostdeck/addon.h"
#include "hostdeck/detection_script_addon.h"

extern "C" __attribute__((visibility("default"))) void LoadAddons(Core::AddonRegistry& registry) {
    using namespace VizOdiziv;

    // Connects the module's events with the agent's log, for good: threads trace until the end.
    [[maybe_unused]] static const auto& tracing = *new Logging::Bind;

    for (const auto& panel : Hostdeck::kDetectedPanels)
        registry.RegisterAddon(Hostdeck::MakeDetectionScriptAddon(panel));
    registry.RegisterAddon(
        CreateServiceAddon(std::make_unique<Hostdeck::HostdeckFactory>(), "Hostdeck panel add-on"));
}
