#include "core/process/command.h"

#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>

#include "core/common/safe_assert.h"
#include "core/common/safe_close.h"
#include "core/file/posix_descriptor.h"
#include "core/process/create_process.h"
#include "core/threads/thread.h"

namespace Common {
namespace {

constexpr size_t kLargestOutput = 4 << 20;  // of a limited command that works

// Whether WaitForExit would return at once.
bool HasEnded(int child) {
    siginfo_t end{};
    return waitid(P_PID, child, &end, WEXITED | WNOHANG | WNOWAIT) != 0 || end.si_pid == child;
}

// WaitForExit for a child that has ended or was killed. One that the kernel holds, at a dead share
// say, doesn't end all the same: it gives -1, and a later call clears it away.
int TakeExitCode(int child) {
    for (int i = 0; i < 100 && !HasEnded(child); ++i) Sleep(10);

    static std::mutex mutex;
    static auto& held = *new std::vector<int>;  // threads run commands until the very end
    const std::lock_guard lock(mutex);
    std::erase_if(held, [](int other) { return waitpid(other, nullptr, WNOHANG) != 0; });
    if (HasEnded(child)) return WaitForExit(child);
    held.push_back(child);
    return -1;
}

}  // namespace

int SpawnCommand(const std::string& command_line, bool clear_loader_variables, int* input,
                 int* output, const std::vector<std::string>& environment_edits) {
    if (input && output && *input == *output) {
        SAFE_ASSERT(!"fd of input and output should be different");
        *input = *output = -1;
        return -1;
    }
    Process process;
    process.SetWaitRequired(false);
    process.SetCommandLine(command_line);
    if (clear_loader_variables) {
        process.SetEnvironmentVariable("LD_LIBRARY_PATH");
        process.SetEnvironmentVariable("LD_PRELOAD");
    }
    for (const std::string& edit : environment_edits) process.SetEnvironmentVariable(edit);

    if (input) process.AddRedirection(*input, input, false);
    if (output) process.AddRedirection(*output, output, true);
    return process.Start();
}

int RunCommandCaptureOutput(std::string& output, const std::string& command_line,
                            bool clear_loader_variables,
                            const std::vector<std::string>& environment_edits) {
    output.clear();
    int pipe = STDOUT_FILENO;
    const int child =
        SpawnCommand(command_line, clear_loader_variables, nullptr, &pipe, environment_edits);
    if (child == -1) return -1;

    while (true) {
        char buffer[4096];
        const ssize_t count = read(pipe, buffer, sizeof buffer);
        if (count > 0)
            output.append(buffer, count);
        else if (count == 0 || errno != EINTR)
            break;
    }
    SafeClose(pipe);
    return WaitForExit(child);
}

int RunLimitedCommand(std::string& output, const std::string& command_line,
                      std::chrono::seconds limit, Event* stop) {
    using Clock = std::chrono::steady_clock;
    output.clear();
    int pipe = STDOUT_FILENO;
    const int child = SpawnCommand("exec setsid " + command_line, false, nullptr, &pipe);
    if (child == -1) return -1;
    // It leads a group of all that it starts, except at its very beginning.
    const auto send = [child](int signal) {
        if (kill(-child, signal) != 0) kill(child, signal);
    };
    const Descriptor printed(pipe);
    pollfd source = {pipe, POLLIN, 0};
    auto end = Clock::now() + limit;
    bool is_ending = false;
    for (;;) {
        // One that has closed its output should end at any moment. One that has ended may have left
        // others behind, which hold it open.
        const bool has_ended = HasEnded(child);
        const int ready = poll(&source, 1, has_ended ? 0 : source.fd == -1 ? 10 : 500);
        if (ready == 0 && has_ended) break;
        if (ready > 0) {
            char text[4096];
            const ssize_t count = read(pipe, text, sizeof text);
            if (count <= 0)
                source.fd = -1;
            else if (output.size() <= kLargestOutput)
                output.append(text, count);
        }
        const bool is_enough = output.size() > kLargestOutput || (stop && stop->Wait(0));
        if (Clock::now() < end && (is_ending || !is_enough)) continue;
        if (is_ending) break;
        send(SIGTERM);
        is_ending = true;
        end = Clock::now() + std::chrono::seconds(10);  // to end in good order
    }
    if (is_ending) send(SIGKILL);
    const int code = TakeExitCode(child);
    if (output.size() > kLargestOutput) output.resize(4096);
    return is_ending ? -1 : code;  // it may have ended well just then, but not what it has started
}

}  // namespace Common
