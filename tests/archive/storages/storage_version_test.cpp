/*
 * Checks how a store's version is kept as a text property of the place, and what is read when it
 * is absent or damaged.
 */
#include "archive/storages/storage_version.h"

#include <gtest/gtest.h>

#include "support/memory_place.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

TEST(StorageVersion, IsThatOfTheArchiveOrTheCurrentOne) {
    const auto place = OpenMemoryPlace(std::make_shared<MemoryStreams>(), MODE_APPEND);
    const StorageVersion version{u"Kept", 2};
    // Nothing is written yet, so the version given to the constructor is the answer.
    EXPECT_EQ(version.Read(*place), 2);
    version.Write(*place);
    EXPECT_EQ(place->FindStorageProperty(u"Kept.version"), u"2");

    place->SetStorageProperty(u"Kept.version", u"255");
    EXPECT_EQ(version.Read(*place), 255);
    EXPECT_EQ(version.MakeUnsupportedError(255).GetMessage(),
              u"Data store 'Kept' of version 255 is not supported.");
    // One above the highest accepted value, no number, and no text: a damaged property is an error
    // and does not fall back to 2.
    for (const char16_t* const damaged : {u"256", u"new", u""}) {
        place->SetStorageProperty(u"Kept.version", damaged);
        EXPECT_EQ(ThrownError([&] { version.Read(*place); }).GetCode(), 0x15D001Fu);
    }
}

}  // namespace
}  // namespace VizOdiziv
