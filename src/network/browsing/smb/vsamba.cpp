#include "network/browsing/smb/vsamba.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <memory>

#include "core/file/posix_descriptor.h"
#include "core/process/create_process.h"
#include "core/text/format.h"
#include "network/browsing/smb/messages.h"

namespace Network {
namespace {

std::string FindSmbHelper() {
    for (std::string path :
         {std::string("/bin/vsamba"), Common::ToString(Common::Format(Messages::SmbHelperPath))})
        if (!access(path.c_str(), X_OK)) return path;
    return {};
}

// A program that ends without reading must not end this process.
class PipeSignalGuard {
public:
    PipeSignalGuard() {
        sigemptyset(&signal_);
        sigaddset(&signal_, SIGPIPE);
        sigset_t pending;
        sigpending(&pending);
        was_pending_ = sigismember(&pending, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &signal_, &previous_);
    }
    PipeSignalGuard(const PipeSignalGuard&) = delete;
    PipeSignalGuard& operator=(const PipeSignalGuard&) = delete;
    ~PipeSignalGuard() {
        const timespec none{};
        while (!was_pending_ && sigtimedwait(&signal_, nullptr, &none) < 0 && errno == EINTR) {
        }
        pthread_sigmask(SIG_SETMASK, &previous_, nullptr);
    }

private:
    sigset_t signal_, previous_;
    bool was_pending_;
};

void WriteAll(const Common::Descriptor& pipe, std::string_view text) {
    const PipeSignalGuard guard;
    while (!text.empty()) {
        const ssize_t count = write(pipe.Get(), text.data(), text.size());
        if (count < 0 && errno != EINTR) return;
        text.remove_prefix(std::max<ssize_t>(count, 0));
    }
}

void ReadLines(Common::Descriptor pipe, const SmbHelperLineHandler& handler) {
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fdopen(pipe.Release(), "r"), fclose);
    char* line = nullptr;
    size_t capacity = 0;
    ssize_t size;
    while (file && (size = getline(&line, &capacity, file.get())) > 0)
        if (line[size - 1] == '\n') handler({line, line + size - 1});
    free(line);
}

std::string DecodeField(std::string_view field) {
    std::string text;
    while (!field.empty()) {
        uint8_t byte = 0;
        const char* const start = field.data();
        const bool is_code = field.starts_with("\\x") && field.size() >= 4 &&
                             std::from_chars(start + 2, start + 4, byte, 16).ptr == start + 4;
        text += is_code ? static_cast<char>(byte) : field.front();
        field.remove_prefix(is_code ? 4 : 1);
    }
    return text;
}

}  // namespace

int RunSmbHelper(const std::vector<std::string>& arguments,
                 const std::optional<SmbCredentials>& credentials,
                 const SmbHelperLineHandler& handler) {
    static const std::string program = FindSmbHelper();
    return program.empty() ? -1 : RunSmbHelper(program, arguments, credentials, handler);
}

int RunSmbHelper(const std::string& program, std::vector<std::string> arguments,
                 const std::optional<SmbCredentials>& credentials,
                 const SmbHelperLineHandler& handler, std::chrono::seconds limit) {
    // Ends the programs that the helper has started, too: they hold its output open.
    arguments.insert(arguments.begin(),
                     {"timeout", "--kill-after=10", std::to_string(limit.count()), program});
    Common::Process process;
    int input = -1, output = -1;
    const bool logs_on =
        credentials && !credentials->UserName.empty() && !credentials->Password.empty();
    if (logs_on) {
        arguments.push_back(Common::Utf8FromUtf16(credentials->UserName));
        arguments.push_back("-");
        process.SetEnvironmentVariable("VSAMBA_SECPASSWD=1");
        process.AddRedirection(0, &input, false);
    }
    if (handler) process.AddRedirection(1, &output, true);
    process.SetArguments(std::move(arguments));
    if (process.Start() == -1) return -1;

    Common::Descriptor input_pipe(input), output_pipe(output);
    if (logs_on) WriteAll(input_pipe, Common::Utf8FromUtf16(credentials->Password));
    input_pipe = Common::Descriptor();
    if (handler) ReadLines(std::move(output_pipe), handler);
    return process.Wait();
}

std::optional<SmbHostLine> ParseHostLine(const std::string& line) {
    const size_t first = line.find(' '), second = line.find(' ', first + 1),
                 third = line.find(' ', second + 1);
    if (std::ranges::count(line, ' ') != 3 || third + 2 != line.size()) return std::nullopt;
    SmbHostLine host{.Address = DecodeField({&line[0], first}),
                     .Host = DecodeField({&line[first + 1], second - first - 1}),
                     .Workgroup = DecodeField({&line[second + 1], third - second - 1}),
                     .IsMaster = line.back() == 'M'};
    if (host.Host.empty()) host.Host = host.Address;
    return host;
}

std::optional<SmbPairLine> ParseHostListLine(const std::string& line) {
    const size_t first = line.find(' '), second = line.find(' ', first + 1);
    if (first == 0 || std::ranges::count(line, ' ') < 2) return std::nullopt;
    return {{DecodeField({&line[0], first}), DecodeField({&line[first + 1], second - first - 1})}};
}

std::optional<SmbPairLine> ParseShareLine(const std::string& line) {
    const size_t space = line.find(' ');
    if (space == std::string::npos) return std::nullopt;
    return {{DecodeField({&line[0], space}), DecodeField(&line[space + 1])}};
}

}  // namespace Network
