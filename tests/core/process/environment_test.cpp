/*
 * Checks that names and values of environment variables are converted between UTF-8 and UTF-16,
 * where the byte FF, never valid in UTF-8, makes the whole value empty.
 */
#include "core/process/environment.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace Common {
namespace {

TEST(Environment, GivesNothingForAMissingOrIllFormedValue) {
    setenv("TEST_\xC3\xA9", "\xC3\xA9", 1);
    EXPECT_EQ(GetEnvironmentVariable(u"TEST_\u00E9"), u"\u00E9");
    setenv("TEST_\xC3\xA9", "a\xFF", 1);
    EXPECT_EQ(GetEnvironmentVariable(u"TEST_\u00E9"), u"");
    unsetenv("TEST_\xC3\xA9");
    EXPECT_EQ(GetEnvironmentVariable(u"TEST_\u00E9"), u"");
}

}  // namespace
}  // namespace Common
