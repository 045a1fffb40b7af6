#include "hostdeck/requests/mounts.h"

#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <thread>

#include "hostdeck/hostdeck_error.h"
#include "support/thrown_error.h"

namespace VizOdiziv::Hostdeck {
namespace {

using testing::ElementsAre;

TEST(Mounts, AreNotKeptOutByEndlessPurges) {
    Common::Event stop(true, false);
    Mounts mounts(stop);
    std::atomic<bool> ends = false;
    const auto purge = [&] {
        while (!ends) ThrownError([&] { mounts.PurgeAllDevices("101"); });  // there is no script
    };
    std::thread first(purge), second(purge);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    const auto mount = std::async(std::launch::async, [&] { Mounts::Hold hold(mounts, "102"); });
    EXPECT_EQ(mount.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    ends = true;
    first.join();
    second.join();
}

TEST(Mounts, ReadWhatTheToolPrints) {
    const MountToolOutput output(
        "MNTDIR:/none\nDEVICE:b\nx DEVICE:a\nMNTDIR:/old\nDM\nMNTDIR:/m n\nDEVICE:c");
    EXPECT_THAT(output.devices, ElementsAre("a", "b", "c"));
    EXPECT_THAT(output.folders, ElementsAre("/m n"));

    const struct {
        std::string output;
        int32_t code;
        Common::String message;
    } failures[] = {
        {"x\n| eRRor 0x29B1396 : Wrong: no\r\ny", -32012, u"Wrong: no"},
        {"Error 0x1: first\nError 40014:last\nError\n", -32009, u"last"},
        {"Error 0xG: x\n Error 1: x", kInternalError, u"Error 0xG: x\n Error 1: x"},
    };
    for (const auto& [text, code, message] : failures) {
        EXPECT_EQ(ParseMountToolError(text).Code, code) << text;
        EXPECT_EQ(ParseMountToolError(text).Message, message) << text;
    }
}

}  // namespace
}  // namespace VizOdiziv::Hostdeck
