/*
 * Closes a bad descriptor in child processes and checks that the environment decides whether this
 * aborts, traps or merely returns an error.
 */
#include "core/common/safe_close.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>

namespace Common {
namespace {

class SafeCloseDeathTest : public testing::Test {
protected:
    // The environment counts once a process, so each case needs one of its own.
    SafeCloseDeathTest() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
    ~SafeCloseDeathTest() override { unsetenv("QUORVAN_SAFE_CLOSE"); }
};

TEST_F(SafeCloseDeathTest, TreatsABadDescriptorAsTheEnvironmentSays) {
    // The variable is not set yet, so this is the default: an abort.
    EXPECT_EXIT(SafeClose(-1), testing::KilledBySignal(SIGABRT), "");
    // In "abort break" the trap comes first, and an empty policy acts like "none". A signal of 0
    // stands for a call that returns.
    const struct {
        const char* policy;
        int signal;
    } cases[] = {{"abort", SIGABRT}, {"abort break", SIGTRAP}, {"none", 0}, {"", 0}};
    for (const auto& c : cases) {
        setenv("QUORVAN_SAFE_CLOSE", c.policy, 1);
        const auto ends_as_wanted = [&c](int status) {
            return c.signal ? testing::KilledBySignal(c.signal)(status)
                            : testing::ExitedWithCode(EBADF)(status);
        };
        // The child hands errno over as its exit code, so EBADF there proves both the result -1
        // and the reason.
        EXPECT_EXIT(_exit(SafeClose(-1) == -1 ? errno : 0), ends_as_wanted, "") << c.policy;
    }
}

}  // namespace
}  // namespace Common
