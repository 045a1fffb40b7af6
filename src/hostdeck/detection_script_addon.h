#pragma once

#include <memory>
#include <set>
#include <string>

#include "agent/addon.h"

namespace VizOdiziv::Hostdeck {

// A hosting panel that can be detected: by a script in resources/, which the agent runs.
struct DetectedPanel {
    const char* description;  // of its add-on
    const char* script;       // the name in resource.xml
    const char* application;  // its name on the management server, to the letter
};

// In the order in which the agent gets them.
inline constexpr DetectedPanel kDetectedPanels[] = {
    {"cPanel detection script add-on", "cpanel_detection_script", "cPanel"},
    {"Plesk detection script add-on", "plesk_detection_script", "Plesk"},
    {"DirectAdmin detection script add-on", "directadmin_detection_script", "DirectAdmin"},
    {"ISPManager detection script add-on", "ispmanager_detection_script", "ISPManager"},
    {"VirtualMin detection script add-on", "virtualmin_detection_script", "VirtualMin"},
};

// Whether one of a machine's applications is such a panel.
bool HasSupportedPanel(const std::set<std::string>& applications);

constexpr uint32_t kScriptMissing = 0x15D0022;  // an error

// An add-on that offers MachineManagement::DetectApplicationScriptProvider. Its GetDetectionScript
// gives the resource as it is stored and throws kScriptMissing when there is none.
std::unique_ptr<Core::Addon> MakeDetectionScriptAddon(const DetectedPanel& panel);

}  // namespace VizOdiziv::Hostdeck
