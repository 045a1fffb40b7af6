#include "hostdeck/locations.h"

#include <gtest/gtest.h>

namespace VizOdiziv::Hostdeck {
namespace {

TEST(RecoveryPointLocations, DoNotTellCustomersHowToLogOn) {
    const std::string folder(2000, 'x');
    const Common::String share = u"smb://anna:secret@nas/" + Common::Utf16FromUtf8(folder);
    RecoveryPointLocations locations;
    locations.AddRecoveryPoint(share, 5);
    locations.SetLocation(share, share, share);
    Json::Value result;
    locations.WriteTo(result);
    const Json::Value& location = result["locations"][0];
    EXPECT_EQ(location["id"], "smb://<hidden>@nas/" + folder);
    EXPECT_EQ(location["name"], location["id"]);
    EXPECT_EQ(location["recoveryPoints"][0], 5);
}

}  // namespace
}  // namespace VizOdiziv::Hostdeck
