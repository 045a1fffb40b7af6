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

TEST(Locations, NeedALogonUnlessTheirAddressHasAPassword) {
    const std::pair<const char16_t*, bool> cases[] = {
        {u"smb://nas/b", true},
        {u"smb://nas:445/b", true},
        {u"smb://anna@nas:445/b", true},
        {u"smb://anna:secret@nas/b", false},
        {u"smb://CORP\\anna:secret@nas/b", false},
        {u"//nas/a:b@c", true},
        {u"\\\\nas\\a:b@c", true},
        {u"/anna:secret@nas/b", false},  // local folders need none
        {u"nfs://nas/b", false},
    };
    for (const auto& [location, needs_logon] : cases)
        EXPECT_EQ(NeedsLogon(location), needs_logon) << Common::Utf8FromUtf16(location);
}

// Whoever lies in a known location gets the logon to it.
TEST(Locations, HoldWhatTheirServerHas) {
    const struct {
        const char16_t *location, *path;
        bool is_inside;
    } cases[] = {
        {u"//nas/backups", u"smb://NAS/Backups/a.qxfx", true},
        {u"//nas/backups", u"\\\\nas\\backups\\x@y\\a.qxfx", true},
        {u"smb://CORP\\anna@nas/backups", u"smb://corp\\anna@nas\\backups\\a.qxfx", true},
        {u"//nas/backups", u"//nas/backups2/a.qxfx", false},
        {u"//nas/backups", u"//nas.evil/backups/a.qxfx", false},
        {u"//nas/backups", u"smb://nas\\backups\\x@evil/share/a.qxfx", false},
        {u"//nas/backups", u"//nas\\backups\\x@evil/share/a.qxfx", false},
        {u"//nas/backups", u"smb://evil\\a\\x@nas/backups/a.qxfx", false},
    };
    for (const auto& [location, path, is_inside] : cases)
        EXPECT_EQ(IsPathInLocation(location, path), is_inside) << Common::Utf8FromUtf16(path);
}

TEST(Locations, AreTheSameHoweverTheyAreWritten) {
    EXPECT_TRUE(IsSamePlace(u"/backups/a b", u"file:///backups/a%20b"));
    for (const char16_t* address : {u"smb://NAS/back%20ups/", u"smb://anna@nas/back ups",
                                    u"file://nas/back%20ups", u"\\\\nas\\back ups"})
        EXPECT_TRUE(IsSamePlace(u"//nas/back ups", address)) << Common::Utf8FromUtf16(address);
    EXPECT_FALSE(IsSamePlace(u"/nas/backups", u"//nas/backups"));
    EXPECT_FALSE(IsSamePlace(u"", u"/"));
    EXPECT_FALSE(IsSamePlace(u"smb://nas/a.qxfx", u"smb://nas/a.qxfx?slice=1"));
}

}  // namespace
}  // namespace VizOdiziv::Hostdeck
