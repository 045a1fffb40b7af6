/*
 * Starts real programs and judges them by what they print and how they exit. A Process is first
 * set up with redirections, environment edits and either arguments or a command line; Start then
 * fills in the descriptors for the pipes, and Wait gives the exit code. Some tests change the
 * state of the whole test process, such as its environment, current folder or signal mask, and put
 * it back at their end.
 */
#include "core/process/create_process.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "core/file/posix_folder.h"
#include "core/text/format.h"

static bool g_kernel_is_old = false;

// Takes the place of the C library's function, to fail as on an old kernel.
extern "C" int close_range(unsigned first, unsigned last, int flags) noexcept {
    return g_kernel_is_old ? -1 : syscall(SYS_close_range, first, last, flags);
}

namespace Common {
namespace {

using namespace std::string_literals;
namespace fs = std::filesystem;

// Takes over the descriptor and closes it. The end comes when the last writer has closed the pipe.
std::string ReadToEnd(int descriptor) {
    std::string text;
    char buffer[256];
    ssize_t count;
    while ((count = read(descriptor, buffer, sizeof buffer)) > 0) text.append(buffer, count);
    close(descriptor);
    return text;
}

// The output and the exit code of a process that is all set up but for its output.
std::string RunProcess(Process& process) {
    int output = 0;
    process.AddRedirection(1, &output, true);
    if (process.Start() == -1) return "not started";
    const std::string text = ReadToEnd(output);
    return text + std::to_string(process.Wait());
}

TEST(Process, ConnectsTheChosenDescriptorsAndNoOthers) {
    const int open_here = dup(0);
    // Among these are the numbers that the pipes have in this process.
    for (int chosen = open_here + 1; chosen < open_here + 9; ++chosen) {
        g_kernel_is_old = !g_kernel_is_old;
        int input, output, dropped = 0;
        Process process;
        process.AddRedirection(chosen, &input, false);
        process.AddRedirection(chosen + 1, &output, true);
        // The first redirection of a number counts. This second one gets no pipe, and its variable
        // ends as -1.
        process.AddRedirection(chosen + 1, &dropped, true);
        process.SetCommandLine(FormatNarrow(
            "(cat <&{0}; readlink /proc/$$/fd/* | sort) >&{1}; exit 0", chosen, chosen + 1));
        EXPECT_EQ(output, -1);
        ASSERT_NE(process.Start(), -1);
        ASSERT_EQ(write(input, "text\n", 5), 5);
        // Without this cat would wait for more input and the output would never end.
        close(input);
        // The three standard streams lead to /dev/null and two more descriptors to the pipes; any
        // other that got through would add a line.
        EXPECT_THAT(ReadToEnd(output), testing::MatchesRegex("text\n(/dev/null\n){3}"
                                                             "(pipe:[^\n]*\n){2}"));
        EXPECT_EQ(process.Wait(), 0);
        EXPECT_EQ(dropped, -1);
    }
    close(open_here);
}

TEST(Process, KeepsEveryDescriptorFromItsChildWithoutTheSystemsHelp) {
    g_kernel_is_old = true;
    // The copy gets a number of at least 200, which a loop up to the limit of 100 would miss. That
    // readlink finds nothing there gives the exit code 1.
    const int high = fcntl(0, F_DUPFD, 200);
    const FewDescriptors few(100);  // does not close what is above
    Process process;
    process.SetCommandLine("readlink /proc/$$/fd/" + std::to_string(high));
    EXPECT_EQ(RunProcess(process), "1");
    close(high);
    g_kernel_is_old = false;
}

TEST(Process, EditsItsCopyOfTheEnvironment) {
    char* own[] = {const_cast<char*>("A=1"),
                   const_cast<char*>("B=2"),
                   const_cast<char*>("QUORVAN_ERROR_REPORT_FILE=mine"),
                   const_cast<char*>("no variable"),
                   const_cast<char*>("C=3"),
                   nullptr};
    char** const saved = std::exchange(environ, own);
    // The last edit of a name wins and its value begins after the first "=", so A becomes "5=6". A
    // name alone removes the variable, as with B, and does nothing if there is none, as with E.
    // Entries without a name or without "=" do not reach the program.
    Process process;
    for (const char* edit : {"D=4", "A=x", "A=5=6", "B", "E", "=F", "G=7"})
        process.SetEnvironmentVariable(edit);
    // The full path is needed, as the environment set above has no PATH to search.
    process.SetArguments({"/usr/bin/env"});
    EXPECT_EQ(RunProcess(process), "A=5=6\nC=3\nD=4\nG=7\n0");
    environ = saved;
}

TEST(Process, SearchesItsProgramAlongThePath) {
    char folder[] = "/tmp/process_test.XXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    const fs::path saved_folder = fs::current_path();
    const std::string saved_path = getenv("PATH");
    fs::current_path(folder);
    // Every folder, the current one included, gets a tool that prints the folder's name. The one
    // in denied may not be executed, and the one in no_program is executable but empty.
    for (const std::string name : {".", "good", "denied", "no_program"}) {
        fs::create_directory(name);
        std::ofstream(name + "/tool") << (name == "no_program" ? "" : "#!/bin/sh\necho " + name);
        fs::permissions(name + "/tool", fs::perms(name == "denied" ? 0600 : 0700));
    }

    // The search passes over missing and denied, but ends with 127 at the empty tool though good
    // comes next. An empty first element or no PATH at all means the current folder.
    const struct {
        const char* path;
        const char* expected;
    } cases[] = {
        {"missing:denied:good", "good\n0"},
        {"no_program:good", "127"},
        {":good", ".\n0"},
        {"good:", "good\n0"},
        {"missing:", "127"},
        {nullptr, ".\n0"},
    };
    for (const auto& c : cases) {
        c.path ? setenv("PATH", c.path, 1) : unsetenv("PATH");
        Process process;
        process.SetEnvironmentVariable("PATH=/bin");  // for the program, not for the search
        process.SetArguments({"tool"});
        EXPECT_EQ(RunProcess(process), c.expected) << (c.path ? c.path : "no PATH");
    }
    setenv("PATH", saved_path.c_str(), 1);
    fs::current_path(saved_folder);
    fs::remove_all(folder);
}

TEST(Process, UnblocksSignalsAndReportsADeathByOneAsFailure) {
    sigset_t term, saved;
    sigemptyset(&term);
    sigaddset(&term, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &term, &saved);
    Process process;
    // A child that inherited the blocked signal would survive its own kill and exit with 3.
    process.SetCommandLine("kill -TERM $$; exit 3");
    EXPECT_EQ(RunProcess(process), "-1");
    pthread_sigmask(SIG_SETMASK, &saved, nullptr);
}

// With the threads of a large server that takes longer than the program.
TEST(Process, StartsWithoutACopyOfThisOne) {
    static int copies = 0;
    // These handlers run at a fork, which copies the process, but not at a vfork. They cannot be
    // removed again, so the counter is static.
    pthread_atfork([] { ++copies; }, nullptr, nullptr);
    Process process;
    process.SetArguments({"true"});
    EXPECT_EQ(RunProcess(process), "0");
    EXPECT_EQ(copies, 0);
}

TEST(Process, KeepsTheStandardStreamsOnRequest) {
    Process process;
    process.SetKeepStandardStreams(true);
    process.SetArguments({"readlink", "/proc/self/fd/2"});
    EXPECT_EQ(RunProcess(process), fs::read_symlink("/proc/self/fd/2").string() + "\n0");
}

TEST(Process, OwnsTheFileForTheReportOfTheChild) {
    std::string file;
    {
        Process process;
        process.SetCreateErrorReport(true);
        process.SetCommandLine("echo -n $QUORVAN_ERROR_REPORT_FILE; exit 5");
        file = RunProcess(process);
        // The last character is the exit code 5, and what remains is the file's name.
        file.pop_back();
        EXPECT_TRUE(fs::exists(file)) << file;
    }
    EXPECT_FALSE(fs::exists(file));
}

TEST(Process, StartsOneWellDefinedChildAtATime) {
    Process empty;
    EXPECT_EQ(empty.Start(), -1);
    EXPECT_EQ(empty.Wait(), -1);
    int child;
    {
        Process process;
        process.SetArguments({"sleep", "0.1"});
        child = process.Start();
        EXPECT_EQ(process.Start(), child);
        process.SetCommandLine("true");
    }
    // The destructor has already collected the child, so there is nothing left to wait for.
    EXPECT_EQ(waitpid(child, nullptr, 0), -1) << "it has been waited for";

    Process both;
    both.SetArguments({"true"});
    // Arguments and a command line together leave open what to run, so Start refuses.
    both.SetCommandLine("true");
    EXPECT_EQ(both.Start(), -1);
}

}  // namespace
}  // namespace Common
