/*
 * Checks that Optional tells a missing value from a held one that is itself false or null, and
 * that reading a missing value throws an Error with the place of the reader.
 */
#include "core/common/optional.h"

#include <gtest/gtest.h>

#include <memory>

namespace Core {
namespace {

TEST(Optional, ThrowsWhenAMissingValueIsRead) {
    const Optional<Common::String> missing;
    EXPECT_TRUE(missing.IsNull());
    // Get() is called two lines below, so these lines must keep their distance.
    const uint32_t line = __LINE__ + 2;
    try {
        missing.Get();
        FAIL();
    } catch (const Common::Error& error) {
        EXPECT_EQ(error.GetCode(), 0xAC0001u);
        EXPECT_EQ(error.GetLocation().line, line);
    }
}

TEST(Optional, HoldsValuesThatAreFalseOrMissingThemselves) {
    Optional<bool> no = false;
    Optional<bool> copy = no;
    EXPECT_FALSE(copy.Get());
    EXPECT_TRUE(copy == no);
    EXPECT_FALSE(copy == Optional<bool>());

    const Optional<Optional<bool>> nested = Optional<bool>();
    EXPECT_FALSE(nested.IsNull());
    EXPECT_TRUE(nested.Get().IsNull());

    // A unique_ptr can't be copied, so this compiles only while values can be moved in and out.
    Optional<std::unique_ptr<int>> owner = std::make_unique<int>(5);
    EXPECT_EQ(*std::move(owner.Get()), 5);
}

}  // namespace
}  // namespace Core
