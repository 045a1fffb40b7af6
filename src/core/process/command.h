#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "core/threads/event.h"

namespace Common {

// All run a text with /bin/bash, its standard error in /dev/null. `environment_edits` are those of
// Process::SetEnvironmentVariable; `clear_loader_variables` removes LD_LIBRARY_PATH and LD_PRELOAD.

// Starts the command and gives its process id, for WaitForExit, or -1. `input` and `output` may be
// null; they hold the child's descriptor (0 and 1, say) and receive this process's end of a pipe to
// it, or -1 when nothing was started.
int SpawnCommand(const std::string& command_line, bool clear_loader_variables, int* input,
                 int* output, const std::vector<std::string>& environment_edits = {});

// Waits for the command's end; `output` becomes what it wrote. Gives the exit code, or -1 when it
// was not started or a signal ended it.
int RunCommandCaptureOutput(std::string& output, const std::string& command_line,
                            bool clear_loader_variables = false,
                            const std::vector<std::string>& environment_edits = {});

// The same for one program that may hang, or print without end. When its time is over, the event is
// set or its output exceeds 4 MiB, it is asked to end, with all that it has started, and killed
// after ten seconds. A second later this returns, even if the kernel still holds it. That gives -1,
// and of too much output only the beginning.
int RunLimitedCommand(std::string& output, const std::string& command_line,
                      std::chrono::seconds limit, Event* stop = nullptr);

}  // namespace Common
