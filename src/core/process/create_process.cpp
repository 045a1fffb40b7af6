#include "core/process/create_process.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <csignal>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "core/common/safe_assert.h"
#include "core/file/posix_descriptor.h"
#include "core/threads/blocked_signals.h"

namespace Common {
namespace {

constexpr char kReportVariable[] = "QUORVAN_ERROR_REPORT_FILE";

// The same file under a free number above the given one.
Descriptor CopyAbove(const Descriptor& file, int number) {
    return Descriptor(fcntl(file.Get(), F_DUPFD_CLOEXEC, number + 1));
}

struct Pipe {
    Descriptor child_end, caller_end;
};

Pipe MakePipe(bool child_writes, int above) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return {Descriptor(), Descriptor()};
    const Descriptor reading(ends[0]), writing(ends[1]);
    return {CopyAbove(child_writes ? writing : reading, above),
            CopyAbove(child_writes ? reading : writing, above)};
}

// ---- The environment: variables are "NAME=VALUE", edits that or a bare "NAME" ----

std::string_view GetName(std::string_view edit) { return edit.substr(0, edit.find('=')); }
bool HasValue(std::string_view edit) { return edit.find('=') != edit.npos; }

auto FindEdit(std::vector<std::string>& edits, std::string_view name) {
    return std::find_if(edits.begin(), edits.end(),
                        [&](const std::string& edit) { return GetName(edit) == name; });
}

void AddEdit(std::vector<std::string>& edits, const std::string& edit) {
    const auto known = FindEdit(edits, GetName(edit));
    if (known != edits.end())
        *known = edit;
    else if (!GetName(edit).empty())
        edits.push_back(edit);
}

std::vector<std::string> EditEnvironment(std::vector<std::string> edits) {
    std::vector<std::string> environment;
    for (char** variable = environ; variable && *variable; ++variable) {
        if (!HasValue(*variable)) continue;
        const auto edit = FindEdit(edits, GetName(*variable));
        if (edit == edits.end())
            environment.emplace_back(*variable);
        else if (HasValue(*edit))
            environment.push_back(*edit);
    }
    for (const std::string& edit : edits) {
        const bool is_used = std::count(environment.begin(), environment.end(), edit) > 0;
        if (HasValue(edit) && !is_used) environment.push_back(edit);
    }
    return environment;
}

// ---- The child ----

// The files that may be the program, in the order of the search.
std::vector<std::string> GetCandidates(const std::string& program) {
    if (program.find('/') != program.npos) return {program};
    char standard_path[256] = "";
    confstr(_CS_PATH, standard_path, sizeof standard_path);
    const char* path = std::getenv("PATH");
    const std::string folders = path ? path : std::string(":") + standard_path;

    std::vector<std::string> candidates;
    for (size_t start = 0; start < folders.size();) {
        const size_t end = std::min(folders.find(':', start), folders.size());
        const std::string folder = folders.substr(start, end - start);
        candidates.push_back(folder.empty() ? program : folder + "/" + program);
        start = end + 1;
    }
    return candidates;
}

// Null-terminated, as execve takes them.
std::vector<char*> GetPointers(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (std::string& text : texts) pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

// Returns when no candidate could be run.
void ExecWithPathSearch(const std::vector<std::string>& candidates, char* const* arguments,
                        char* const* environment) {
    for (const std::string& candidate : candidates) {
        execve(candidate.c_str(), arguments, environment);
        switch (errno) {
            case ENOENT:
            case ENODEV:
            case ENOTDIR:
            case ETIMEDOUT:
            case ESTALE:
            case EACCES:
                break;  // another folder may have it
            default:
                return;
        }
    }
}

// What close_range does, for a kernel before 5.11 or a container that forbids the call. Not all
// numbers up to the limit are tried: there may be a billion.
bool CloseAtExec() {
    const int folder = open("/proc/self/fd", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    alignas(dirent64) char entries[4096];
    ssize_t size;
    while ((size = getdents64(folder, entries, sizeof entries)) > 0) {
        for (ssize_t i = 0; i < size;) {
            const auto* entry = reinterpret_cast<const dirent64*>(entries + i);
            i += entry->d_reclen;
            int descriptor = 0;  // stays so for "." and ".."
            std::from_chars(entry->d_name, std::end(entry->d_name), descriptor);
            if (descriptor > 2) fcntl(descriptor, F_SETFD, FD_CLOEXEC);
        }
    }
    return size == 0;
}

// Gives the child its descriptors; all others close with the exec.
bool Connect(const std::map<int, int>& sources) {
    if (close_range(3, ~0U, CLOSE_RANGE_CLOEXEC) != 0 && !CloseAtExec()) return false;
    for (const auto& [descriptor, source] : sources)
        if (dup2(source, descriptor) == -1) return false;
    return true;
}

// In the child: a handler would run in the memory of its parent.
void ResetSignals() {
    for (int signal = 1; signal < NSIG; ++signal) {
        struct sigaction action;
        if (sigaction(signal, nullptr, &action) != 0 || action.sa_handler == SIG_IGN) continue;
        action = {};
        sigaction(signal, &action, nullptr);
    }
    sigset_t none;
    sigemptyset(&none);
    pthread_sigmask(SIG_SETMASK, &none, nullptr);
}

// The child works in our memory while this thread waits for its exec: a copy of what the agent has
// mapped, for its many threads above all, takes longer than most programs.
pid_t StartChild(const std::map<int, int>& sources, const std::vector<std::string>& candidates,
                 char* const* arguments, char* const* environment) {
    const BlockedSignals no_signals;
    const pid_t child = vfork();
    if (child != 0) return child;
    if (Connect(sources)) {
        ResetSignals();
        ExecWithPathSearch(candidates, arguments, environment);
    }
    _exit(127);
}

}  // namespace

Process::~Process() {
    if (wait_required_ && child_ != -1) {
        SAFE_ASSERT(!"Wait() method is not called");
        Wait();
    }
    if (!report_file_.empty()) unlink(report_file_.c_str());
}

void Process::SetEnvironmentVariable(const std::string& edit) { AddEdit(environment_edits_, edit); }

void Process::AddRedirection(int Fd, int* NewFd, bool child_writes) {
    SAFE_ASSERT(NewFd);
    SAFE_ASSERT(Fd >= 0);
    if (!NewFd) return;
    *NewFd = -1;
    if (Fd >= 0) redirections_.try_emplace(Fd, Redirection{NewFd, child_writes});
}

std::vector<std::string> Process::MakeEnvironment() {
    std::vector<std::string> edits = environment_edits_;
    if (create_error_report_ && report_file_.empty()) {
        std::string name = "/tmp/.quorvan_report.XXXXXX";
        const Descriptor file(mkostemp(name.data(), O_CLOEXEC));
        if (file) report_file_ = name;
    }
    if (!report_file_.empty())
        AddEdit(edits, std::string(kReportVariable) + "=" + report_file_);
    else if (std::getenv(kReportVariable))
        AddEdit(edits, kReportVariable);  // that file is for the report of this process
    return EditEnvironment(std::move(edits));
}

int Process::Start() {
    if (child_ != -1) {
        SAFE_ASSERT(!"process already running");
        return child_;
    }
    if (command_line_.empty() == arguments_.empty()) {
        SAFE_ASSERT(!"both cmdline and args is set or empty");
        return -1;
    }

    // The child works in our memory and can free nothing there. So all that it reads is made before
    // it starts.
    std::vector<std::string> arguments = arguments_;
    if (arguments.empty()) arguments = {"/bin/bash", "-c", command_line_};
    std::vector<std::string> environment = MakeEnvironment();
    const std::vector<std::string> candidates = GetCandidates(arguments[0]);
    const std::vector<char*> argument_pointers = GetPointers(arguments);
    const std::vector<char*> environment_pointers = GetPointers(environment);

    // The child's sources lie above all that it connects, or one would replace another's source.
    const int highest = std::max(2, redirections_.empty() ? 0 : redirections_.rbegin()->first);
    std::map<int, int> sources;  // by the descriptor in the child
    std::map<int, Pipe> pipes;
    for (const auto& [descriptor, redirection] : redirections_) {
        Pipe pipe = MakePipe(redirection.child_writes, highest);
        if (!pipe.child_end || !pipe.caller_end) return -1;
        sources[descriptor] = pipe.child_end.Get();
        pipes.emplace(descriptor, std::move(pipe));
    }
    const Descriptor null = CopyAbove(Descriptor(open("/dev/null", O_RDWR | O_CLOEXEC)), highest);
    if (!keep_standard_streams_)
        for (const int stream : {0, 1, 2}) sources.try_emplace(stream, null.Get());

    const pid_t child =
        StartChild(sources, candidates, argument_pointers.data(), environment_pointers.data());
    if (child == -1) return -1;

    for (auto& [descriptor, pipe] : pipes)
        *redirections_.at(descriptor).NewFd = pipe.caller_end.Release();
    return child_ = child;
}

int Process::Wait() { return WaitForExit(std::exchange(child_, -1)); }

int WaitForExit(int process_id) {
    if (process_id == -1) return -1;  // would wait for any child
    int status;
    int result;
    do {
        result = waitpid(process_id, &status, 0);
    } while (result == -1 && errno == EINTR);
    return result == process_id && WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

}  // namespace Common
