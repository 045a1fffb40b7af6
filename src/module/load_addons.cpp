#include "agent/addon.h"
#include "hostdeck/addon.h"
#include "hostdeck/detection_script_addon.h"
#include "service/loading_triggers.h"

// What fails here is thrown to the agent, which then gets no further add-ons.
extern "C" __attribute__((visibility("default"))) void LoadAddons(Core::AddonRegistry& registry) {
    using namespace VizOdiziv;

    Core::AddonController::Instance().NotifyTriggers(registry);
    for (const auto& panel : Hostdeck::kDetectedPanels)
        registry.RegisterAddon(Hostdeck::MakeDetectionScriptAddon(panel));
    registry.RegisterAddon(
        CreateServiceAddon(std::make_unique<Hostdeck::HostdeckFactory>(), "Hostdeck panel add-on"));
}
