#pragma once

#include <memory>

#include "agent/addon.h"

namespace VizOdiziv::Hostdeck {

// A hosting panel that can be detected.
struct DetectedPanel {
    const char* description;  // of its add-on
    const char* script;       // the name in resource.xml
};

// In the order in which the agent gets them.
inline constexpr DetectedPanel kDetectedPanels[] = {
    {"cPanel detection script add-on", "cpanel_detection_script"},
    {"Plesk detection script add-on", "plesk_detection_script"},
    {"DirectAdmin detection script add-on", "directadmin_detection_script"},
    {"ISPManager detection script add-on", "ispmanager_detection_script"},
    {"VirtualMin detection script add-on", "virtualmin_detection_script"},
};

constexpr uint32_t kScriptMissing = 0x15D0022;  // an error

// An add-on that offers MachineManagement::DetectApplicationScriptProvider. Its GetDetectionScript
// gives the resource as it is stored and throws kScriptMissing when there is none.
std::unique_ptr<Core::Addon> MakeDetectionScriptAddon(const DetectedPanel& panel);

}  // namespace VizOdiziv::Hostdeck
