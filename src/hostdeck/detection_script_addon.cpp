/*
 * Wraps the detection script of one panel in an add-on: the script is looked up by its resource
 * name at each request, so that a missing one fails the request and not the making of the add-on.
 */
#include "hostdeck/detection_script_addon.h"

#include <algorithm>

#include "agent/machine_management.h"
#include "core/common/error.h"
#include "core/resources/module_resources.h"
#include "core/resources/xml_resource.h"
#include "service/addon_impl.h"

namespace VizOdiziv::Hostdeck {
namespace {

using MachineManagement::DetectApplicationScriptProvider;

class DetectionScriptAddon final : public Core::AddonImpl, public DetectApplicationScriptProvider {
public:
    explicit DetectionScriptAddon(const DetectedPanel& panel)
        : AddonImpl(panel.description), resource_(panel.script) {
        RegisterInterface<DetectApplicationScriptProvider>(*this);
    }

    std::string GetDetectionScript() override {
        // Two steps: the XML resource gives the name of the file, and that file holds the script.
        // An empty script counts as missing, like an unknown name.
        const Common::String* const file = Common::FindXmlResource(resource_);
        std::string script;
        if (file) script = Common::LoadModuleResource(Common::WideToAscii(file->c_str()));
        if (script.empty()) throw Common::Error(kScriptMissing);
        return script;
    }

private:
    // Not a copy: the text must outlive the add-on, as the literals in kDetectedPanels do.
    const char* const resource_;
};

}  // namespace

bool HasSupportedPanel(const std::set<std::string>& applications) {
    return std::ranges::any_of(kDetectedPanels, [&](const DetectedPanel& panel) {
        return applications.contains(panel.application);
    });
}

std::unique_ptr<Core::Addon> MakeDetectionScriptAddon(const DetectedPanel& panel) {
    return std::make_unique<DetectionScriptAddon>(panel);
}

}  // namespace VizOdiziv::Hostdeck
