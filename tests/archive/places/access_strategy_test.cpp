#include "archive/places/access_strategy.h"

#include <gtest/gtest.h>

namespace VizOdiziv {
namespace {

TEST(ArchivePlaceAccessStrategy, SharesTheNamesThatItRegisters) {
    const auto resolver = std::make_shared<ArchiveNameResolver>();
    ArchivePlaceAccessStrategy strategy(nullptr, nullptr, resolver);
    strategy.RegisterName(u"Web server", u"site");
    strategy.RegisterName(u"Web server (1)", u"site");
    EXPECT_EQ(resolver->ResolveName(u"site"), u"Web server (1)");
    EXPECT_EQ(strategy.ResolveName(u"Site"), u"Site");

    ArchivePlaceAccessStrategy without_names(nullptr, nullptr);
    without_names.RegisterName(u"Web server", u"site");
    EXPECT_EQ(without_names.ResolveName(u"site"), u"site");
}

}  // namespace
}  // namespace VizOdiziv
