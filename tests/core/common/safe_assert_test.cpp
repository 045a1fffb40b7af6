/*
 * Runs SafeAssertFailed in child processes and checks how they end and where the message goes. Two
 * environment variables choose the actions and the log; they are set in the parent, inherited by
 * the child and removed by the fixture. A handler can receive the message instead of a log.
 */
#include "core/common/safe_assert.h"

#include <gmock/gmock.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "core/common/stack_trace.h"

namespace Common {
namespace {

using testing::Eq;

constexpr char kLine[] = "Assertion failed: x > 0, file a, line 7\n";

class SafeAssertDeathTest : public testing::Test {
protected:
    // The environment counts once a process, so each case needs one of its own.
    SafeAssertDeathTest() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

    ~SafeAssertDeathTest() override {
        unsetenv("QUORVAN_SAFE_ASSERT");
        unsetenv("QUORVAN_SAFE_ASSERT_LOGFILE");
    }
};

TEST_F(SafeAssertDeathTest, DoesWhatTheEnvironmentSays) {
    // Numbers work like words: 4 ends as "log" does and 0x24 as "log abort". A log file that can't
    // be opened gives way to stderr, and one unknown word makes the whole setting do nothing, as
    // in "log other".
    const struct {
        const char* actions;
        const char* log;
        int result;  // or minus the signal that ends the process
        std::string output;
    } cases[] = {
        {"log", "stderr", 1, kLine},         {"4", "/missing/folder/file", 1, kLine},
        {"0x24", "stderr", -SIGABRT, kLine}, {"log abort", "stderr", -SIGABRT, kLine},
        {"break msgbox", "stderr", 1, ""},  // no debugger is attached
        {"log other", "stderr", 0, ""},      {"0", "stderr", 0, ""},
    };
    for (const auto& c : cases) {
        setenv("QUORVAN_SAFE_ASSERT", c.actions, 1);
        setenv("QUORVAN_SAFE_ASSERT_LOGFILE", c.log, 1);
        // The two predicates have different types, so the choice is made inside one function: 1
        // asks for exit code 1, and -SIGABRT for an end by that signal.
        const auto ends_as_wanted = [&c](int status) {
            return c.result < 0 ? testing::KilledBySignal(-c.result)(status)
                                : testing::ExitedWithCode(c.result)(status);
        };
        // The returned value becomes the exit code. Eq compares the whole of stderr, where a plain
        // string would be a pattern that may match just a part.
        EXPECT_EXIT(_exit(SafeAssertFailed("x > 0", "a", 7)), ends_as_wanted, Eq(c.output))
            << c.actions;
    }
}

TEST_F(SafeAssertDeathTest, AppendsToTheLogFileBeforeItAborts) {
    const std::string name = testing::TempDir() + "safe_assert.log";
    // The temporary stream is closed at the end of this statement, so the text is in the file
    // before the child appends to it.
    std::ofstream(name) << "before\n";
    setenv("QUORVAN_SAFE_ASSERT", "log abort", 1);
    setenv("QUORVAN_SAFE_ASSERT_LOGFILE", name.c_str(), 1);
    // Nothing ends the child here but the abort itself, and stderr stays empty because the line
    // goes to the file.
    EXPECT_EXIT(SafeAssertFailed("x > 0", "a", 7), testing::KilledBySignal(SIGABRT), Eq(""));

    std::ifstream file(name);
    const std::string content(std::istreambuf_iterator<char>(file), {});
    EXPECT_EQ(content, std::string("before\n") + kLine);
    std::filesystem::remove(name);
}

TEST_F(SafeAssertDeathTest, HandsTextAndStackToTheHandler) {
    setenv("QUORVAN_SAFE_ASSERT", "event stack", 1);
    // The handler is set within the statement, thus in the child alone. It gets two texts without
    // a final line break, the message and then the whole stack; since no further line may start
    // with 5, a third call would not match.
    EXPECT_EXIT(
        {
            SetSafeAssertHandler([](int32_t level, uint16_t id1, uint16_t id2, const char* text) {
                std::fprintf(stderr, "%d %d %d %s\n", level, id1, id2, text);
            });
            _exit(SafeAssertFailed("x > 0", "a", 7));
        },
        testing::ExitedWithCode(1),
        testing::MatchesRegex(std::string("5 0 27 ") + kLine + "5 0 27 [^\n]+(\n[^5\n][^\n]+)*\n"));
}

}  // namespace
}  // namespace Common
