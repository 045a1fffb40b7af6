/*
 * Fetches detection scripts through the addon's provider interface, as its users would. Each
 * script must have its first line, its line ends and the identifier of its panel, and a resource
 * without a script must give kScriptMissing.
 */
#include "hostdeck/detection_script_addon.h"

#include <gtest/gtest.h>

#include "agent/machine_management.h"
#include "core/common/dynamic_caster.h"
#include "core/common/error.h"

namespace VizOdiziv::Hostdeck {
namespace {

std::string GetScript(const DetectedPanel& panel) {
    const auto addon = MakeDetectionScriptAddon(panel);
    return Common::FindInterface<MachineManagement::DetectApplicationScriptProvider>(*addon)
        ->GetDetectionScript();
}

TEST(DetectionScriptAddon, GivesTheScriptOfEachPanelAsItIsStored) {
    // These stand in the order of kDetectedPanels, since one index is used for both. A panel put
    // in between must get its identifier at the same place.
    const std::string identifiers[] = {
        "8F0372E1-9FED-42C3-8F8D-664FDD223C5E", "7D420DD3-F162-4036-98EC-B56C283A57DB",
        "E260E53C-86C7-4606-8A6D-C0224A7CD842", "D8EA452E-0767-4EC2-93AE-0F2253FFBF89",
        "09D3EDE7-9B90-4AD9-8FBF-09DF159D26EF"};
    for (size_t i = 0; i < std::size(identifiers); ++i) {
        const std::string script = GetScript(kDetectedPanels[i]);
        EXPECT_TRUE(script.starts_with("#!/usr/sbin/quorpsh\r\n"));
        EXPECT_TRUE(script.ends_with("\r\n"));
        EXPECT_NE(script.find(identifiers[i]), script.npos) << kDetectedPanels[i].description;
    }
}

TEST(DetectionScriptAddon, FailsWithoutAScript) {
    for (const char* resource : {"unknown_panel", "QUORVAN_INTERNAL"}) {
        try {
            GetScript({"", resource, ""});
            // This is reached when nothing was thrown; the handler below is then skipped, so the
            // failure has to be recorded here.
            ADD_FAILURE() << resource;
        } catch (const Common::Error& error) {
            EXPECT_EQ(error.GetCode(), kScriptMissing);
        }
    }
}

}  // namespace
}  // namespace VizOdiziv::Hostdeck
