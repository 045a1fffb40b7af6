/*
 * Runs shell commands and checks the output and exit code they give, first without a limit and
 * then with a time limit and an event that can stop them. A result of -1 means that the command
 * was given up or not started. The later tests make sure that giving up neither leaves processes
 * running nor waits forever for one that does not end.
 */
#include "core/process/command.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/ptrace.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <future>

#include "core/threads/thread.h"
#include "support/temporary_folder.h"

namespace Common {
namespace {

TEST(Command, GivesItsWholeOutputAndExitCode) {
    std::string expected;
    for (int i = 1; i <= 5000; ++i) expected += std::to_string(i) + "\n";
    // The old text must be replaced and not extended.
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
    // The timer strikes during both sleeps: in the first the output is still open and being read,
    // in the second it is closed and only the exit is awaited.
    EXPECT_EQ(RunCommandCaptureOutput(output, "echo a; sleep 0.1; echo b; exec >&-; sleep 0.1"), 0);
    // The timer stops before the saved handler returns, since by default SIGALRM ends the process.
    setitimer(ITIMER_REAL, &never, nullptr);
    sigaction(SIGALRM, &saved, nullptr);
    EXPECT_EQ(output, "a\nb\n");
}

TEST(Command, EndsWhenItsTimeIsOver) {
    std::string output;
    EXPECT_EQ(RunLimitedCommand(output, "sh -c 'echo a; exit 3'", std::chrono::seconds(60)), 3);
    EXPECT_EQ(output, "a\n");
    const auto start = std::chrono::steady_clock::now();
    // The sleep in the background holds the output open for 5 seconds, but the call must return
    // soon after the shell has ended.
    EXPECT_EQ(RunLimitedCommand(output, "sh -c 'sleep 5 & echo b'", std::chrono::seconds(60)), 0);
    EXPECT_EQ(output, "b\n");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));
    for (const char* endless : {"yes", "sleep 600 >&-"}) {
        EXPECT_EQ(RunLimitedCommand(output, endless, std::chrono::seconds(0)), -1);
        Event stop(true, true);
        EXPECT_EQ(RunLimitedCommand(output, endless, std::chrono::seconds(60), &stop), -1);
    }
    // Here neither the time nor an event is used up: too much output also ends a command.
    EXPECT_EQ(RunLimitedCommand(output, "yes", std::chrono::seconds(60)), -1);
    EXPECT_LT(output.size(), 5u << 20);

    // What it has started ends with it, or a mount that was given up would still appear.
    const char kParent[] = "sh -c '(trap \"\" TERM; exec sleep 600) & echo $!; exec sleep 600'";
    EXPECT_EQ(RunLimitedCommand(output, kParent, std::chrono::seconds(1)), -1);
    const std::string child = "/proc/" + output.substr(0, output.size() - 1) + "/cmdline";
    // The file is gone or empty once the process is dead, even if nobody has collected it yet.
    const auto is_alive = [&] { return std::ifstream(child).peek() != EOF; };
    for (int i = 0; i < 1000 && is_alive(); ++i) Sleep(10);
    EXPECT_FALSE(is_alive());
}

// To its parent a process lives for as long as another one traces it, so nothing seems to end it.
TEST(Command, GivesUpOneThatTheKernelHolds) {
    if (geteuid() != 0) GTEST_SKIP() << "Only root may trace any process.";
    const TemporaryFolder folder;
    const std::string file = folder.Path() / "process";
    Event stop(true, false);
    std::string output;
    auto code = std::async([&] {
        const std::string command = "sh -c 'echo $$ >" + file + "; exec sleep 600'";
        return RunLimitedCommand(output, command, std::chrono::seconds(60), &stop);
    });
    pid_t process = 0;
    while (!(std::ifstream(file) >> process)) Sleep(10);
    const pid_t tracer = fork();
    if (tracer == 0) {
        if (ptrace(PTRACE_SEIZE, process, nullptr, nullptr) != 0) _exit(1);
        // A stopped tracer never collects the killed process, which therefore does not seem to
        // have ended. The stop also tells the parent that tracing has begun; a failure exits
        // instead.
        raise(SIGSTOP);
    }
    int state;
    waitpid(tracer, &state, WUNTRACED);
    EXPECT_TRUE(WIFSTOPPED(state));
    stop.Set();
    const bool gives_up = code.wait_for(std::chrono::seconds(30)) == std::future_status::ready;
    // This lets the process go before code.get(), which would otherwise block if the command had
    // not been given up.
    kill(tracer, SIGKILL);
    waitpid(tracer, nullptr, 0);
    EXPECT_TRUE(gives_up);
    EXPECT_EQ(code.get(), -1);

    RunLimitedCommand(output, "true", std::chrono::seconds(60));
    EXPECT_EQ(kill(process, 0), -1) << "its remains are cleared away";
}

TEST(Command, RefusesOneDescriptorForInputAndOutput) {
    int input = 1, output = 1;
    EXPECT_EQ(SpawnCommand("true", false, &input, &output), -1);
    EXPECT_EQ(input, -1);
    EXPECT_EQ(output, -1);
}

}  // namespace
}  // namespace Common
