#include "hostdeck/locations.h"

#include <gtest/gtest.h>

namespace VizOdiziv::Hostdeck {
namespace {

TEST(RecoveryPointLocations, DoNotTellCustomersHowToLogOn) {
    const Common::String share = u"smb://anna:secret@nas/backups";
    RecoveryPointLocations locations;
    locations.AddRecoveryPoint(share, 5);
    locations.SetLocation(share, share, share);
    Json::Value result;
    locations.WriteTo(result);
    const Json::Value& location = result["locations"][0];
    EXPECT_EQ(location["id"], "smb://<hidden>@nas/backups");
    EXPECT_EQ(location["name"], location["id"]);
    EXPECT_EQ(location["recoveryPoints"][0], 5);
}

}  // namespace
}  // namespace VizOdiziv::Hostdeck
