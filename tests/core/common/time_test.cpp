/*
 * Checks the offset to UTC in several time zones, and the current time against the system's clock.
 */
#include "core/common/time.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <string>

namespace Common {
namespace {

TEST(Time, GivesTheOffsetToUtc) {
    const char* const zone = std::getenv("TZ");
    // A copy, because setenv may invalidate the pointer that getenv gave.
    const std::string previous = zone ? zone : "";
    // POSIX zones count westwards: ABC5 is five hours behind UTC, and 5 * 3600 * 1000 = 18000000
    // is what must be added to local time.
    const struct {
        const char* zone;
        int64_t offset;
    } cases[] = {{"ABC5", 18000000}, {"ABC-2", -7200000}, {"UTC0", 0}};
    for (const auto& c : cases) {
        setenv("TZ", c.zone, 1);
        tzset();
        EXPECT_EQ(GetUtcOffsetMs(), c.offset) << c.zone;
    }
    zone ? setenv("TZ", previous.c_str(), 1) : unsetenv("TZ");
    tzset();

    EXPECT_NEAR(GetCurrentTimeMs() / 1000.0, std::time(nullptr), 5);
}

}  // namespace
}  // namespace Common
