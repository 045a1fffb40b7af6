#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

namespace Common {

// Starts one program and waits for its end. For a command's output, and for a time limit, see
// command.h.
//
//     int output;
//     Process process;
//     process.SetArguments({"tar", "-t"});
//     process.AddRedirection(1, &output, true);
//     if (process.Start() == -1) ...
//     // read `output` to its end and close it
//     const int exit_code = process.Wait();
//
// The child gets the redirected descriptors; its other standard streams are /dev/null, and nothing
// else that is open here is open there. One thread at a time uses an object.
class Process {
public:
    Process() = default;
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;
    ~Process();  // waits for a child that nobody waited for, with a safe assertion

    // What to run: a text for /bin/bash, or a program with its arguments. The program is searched
    // along this process's PATH when it has no "/".
    void SetCommandLine(std::string command_line) { command_line_ = std::move(command_line); }
    void SetArguments(std::vector<std::string> arguments) { arguments_ = std::move(arguments); }

    // Edits the child's copy of this process's environment: "NAME=VALUE" sets a variable, "NAME"
    // removes it.
    void SetEnvironmentVariable(const std::string& edit);

    // Connects the child's descriptor `Fd` to a pipe. `NewFd` receives the other end, which the
    // caller closes; it holds -1 until `Start` succeeds. The first redirection of an `Fd` stays.
    void AddRedirection(int Fd, int* NewFd, bool child_writes);

    // Names a file to the child in QUORVAN_ERROR_REPORT_FILE; it lives as long as this object.
    void SetCreateErrorReport(bool create) { create_error_report_ = create; }

    // Leaves the child those standard streams of this process that are not redirected.
    void SetKeepStandardStreams(bool keep) { keep_standard_streams_ = keep; }

    // Without it this object may go while the child runs; `WaitForExit` is then the caller's.
    void SetWaitRequired(bool required) { wait_required_ = required; }

    // Gives the child's process id, or -1 when nothing was started. A child that cannot run the
    // program ends with the exit code 127.
    int Start();

    // Gives the exit code (0 to 255), or -1 when a signal ended the child or none was started.
    int Wait();

private:
    struct Redirection {
        int* NewFd;
        bool child_writes;
    };

    std::vector<std::string> MakeEnvironment();

    std::string command_line_;
    std::vector<std::string> arguments_;
    std::vector<std::string> environment_edits_;
    std::map<int, Redirection> redirections_;  // by `Fd`
    bool create_error_report_ = false;
    bool keep_standard_streams_ = false;
    bool wait_required_ = true;

    int child_ = -1;
    std::string report_file_;
};

// `Process::Wait` for a child known by its process id; -1 gives -1.
int WaitForExit(int process_id);

}  // namespace Common
