/*
 * Checks that opening is refused with the same failed check whenever something it needs is
 * missing: the place or the archive name in the location, or the component that the opener for
 * application data asks the container for.
 */
#include "archive/sessions/open_application_data.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

struct NoComponents final : Core::ComponentContainer {
    Core::Component* GetComponent(uint32_t) override { return nullptr; }
};

TEST(ArchiveSessionOpener, RefusesWhatItCannotOpen) {
    constexpr uint32_t kCheckFailed = 0x15D001F;
    // Null arguments will do, as the location is refused before they are needed.
    const auto open = [](const ArchiveLocation& location) {
        return ThrownError(
                   [&] { ArchiveSessionOpener(nullptr, nullptr, location, {}, nullptr).Open(0); })
            .GetCode();
    };
    EXPECT_EQ(open({{}, u"a", {}, {}}), kCheckFailed);
    EXPECT_EQ(open({u"/b", {}, {}, {}}), kCheckFailed);

    NoComponents components;
    const auto resolver = CreateUriResolver(components, {u"/b/a.qxfx", {}, {}, {}, {}});
    const auto create = [&] {
        CreateAaibArchiveSessionOpener(nullptr, *resolver, {}, {}, components, nullptr, "",
                                       nullptr);
    };
    EXPECT_EQ(ThrownError(create).GetCode(), kCheckFailed) << "no data of applications";
}

}  // namespace
}  // namespace VizOdiziv
