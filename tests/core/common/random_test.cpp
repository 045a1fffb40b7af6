/*
 * Checks that random bytes reach the end of a large buffer, and that without devices a
 * non-blocking request still succeeds while a blocking one fails.
 */
#include "core/common/random.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <set>
#include <vector>

namespace Common {
namespace {

TEST(RandomBytes, FillTheWholeBuffer) {
    for (const bool blocking : {false, true}) {
        std::vector<unsigned char> bytes(100000);
        EXPECT_TRUE(GetRandomBytes(bytes.data(), bytes.size(), blocking));
        // A thousand random bytes take about 251 of the 256 values on average, whereas a tail left
        // as it was would hold nothing but zeros.
        const std::set<unsigned char> end(bytes.end() - 1000, bytes.end());
        EXPECT_GT(end.size(), 200u);
    }
}

// Without a descriptor left, a process can't open the devices.
[[noreturn]] void FillWithoutDevices() {
    const rlimit none{};
    setrlimit(RLIMIT_NOFILE, &none);
    uint64_t numbers[3] = {};
    for (uint64_t& number : numbers)
        if (!GetRandomBytes(&number, sizeof number, false)) _exit(1);
    if (GetRandomBytes(numbers, sizeof numbers, true)) _exit(2);
    // The 0 in the set makes a number that was never filled count as a duplicate. The exit codes 1
    // to 3 tell which step failed.
    _exit(std::set<uint64_t>{0, numbers[0], numbers[1], numbers[2]}.size() == 4 ? 0 : 3);
}

TEST(RandomBytesDeathTest, AreRandomWithoutADeviceToo) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process that has none open yet
    EXPECT_EXIT(FillWithoutDevices(), testing::ExitedWithCode(0), "Can't open random device");
}

}  // namespace
}  // namespace Common
