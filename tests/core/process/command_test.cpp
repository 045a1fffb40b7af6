#include "core/process/command.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/time.h>

namespace Common {
namespace {

TEST(Command, GivesItsWholeOutputAndExitCode) {
    std::string expected;
    for (int i = 1; i <= 5000; ++i) expected += std::to_string(i) + "\n";
    std::string output = "old";
    EXPECT_EQ(RunCommandCaptureOutput(output, "seq 5000; exit 3"), 3);
    EXPECT_EQ(output, expected);

    EXPECT_EQ(RunCommandCaptureOutput(output, "echo error >&2; exit 1"), 1);
    EXPECT_EQ(output, "");
    EXPECT_EQ(RunCommandCaptureOutput(output, "echo $LD_PRELOAD$X", true, {"LD_PRELOAD=a", "X=b"}),
              0);
    EXPECT_EQ(output, "ab\n") << "the edits come last";
}

TEST(Command, IsReadToItsEndThoughSignalsArrive) {
    struct sigaction action = {}, saved;
    action.sa_handler = [](int) {};  // without SA_RESTART
    sigaction(SIGALRM, &action, &saved);
    const itimerval every_20_ms = {{0, 20000}, {0, 20000}}, never = {};
    setitimer(ITIMER_REAL, &every_20_ms, nullptr);
    std::string output;
    EXPECT_EQ(RunCommandCaptureOutput(output, "echo a; sleep 0.1; echo b; exec >&-; sleep 0.1"), 0);
    setitimer(ITIMER_REAL, &never, nullptr);
    sigaction(SIGALRM, &saved, nullptr);
    EXPECT_EQ(output, "a\nb\n");
}

TEST(Command, EndsWhenItsTimeIsOver) {
    std::string output;
    EXPECT_EQ(RunLimitedCommand(output, "sh -c 'echo a; exit 3'", std::chrono::seconds(60)), 3);
    EXPECT_EQ(output, "a\n");
    for (const char* endless : {"yes", "sleep 600 >&-"}) {
        EXPECT_EQ(RunLimitedCommand(output, endless, std::chrono::seconds(0)), -1);
        Event stop(true, true);
        EXPECT_EQ(RunLimitedCommand(output, endless, std::chrono::seconds(60), &stop), -1);
    }
}

TEST(Command, RefusesOneDescriptorForInputAndOutput) {
    int input = 1, output = 1;
    EXPECT_EQ(SpawnCommand("true", false, &input, &output), -1);
    EXPECT_EQ(input, -1);
    EXPECT_EQ(output, -1);
}

}  // namespace
}  // namespace Common
