#include "core/process/command.h"

#include <unistd.h>

#include <cerrno>

#include "core/common/safe_assert.h"
#include "core/common/safe_close.h"
#include "core/process/create_process.h"

namespace Common {

int SpawnCommand(const std::string& command_line, bool clear_loader_variables, int* input,
                 int* output, const std::vector<std::string>& environment_edits) {
    Process process;
    process.SetWaitRequired(false);
    process.SetCommandLine(command_line);
    if (clear_loader_variables) {
        process.SetEnvironmentVariable("LD_LIBRARY_PATH");
        process.SetEnvironmentVariable("LD_PRELOAD");
    }
    for (const std::string& edit : environment_edits) process.SetEnvironmentVariable(edit);

    const bool same_descriptor = input && output && *input == *output;
    if (input) process.AddRedirection(*input, input, false);
    if (output) process.AddRedirection(*output, output, true);
    if (same_descriptor) {
        SAFE_ASSERT(!"fd of input and output should be different");
        return -1;
    }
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

}  // namespace Common
