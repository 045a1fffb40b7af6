#include "hostdeck/requests/mount_tool.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <boost/algorithm/string/replace.hpp>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>

#include "core/common/guid.h"
#include "core/common/tracing.h"
#include "core/file/posix_descriptor.h"
#include "core/process/command.h"
#include "core/text/number_text.h"
#include "core/text/string_utils.h"
#include "core/uri/hide_secrets.h"
#include "hostdeck/json_rpc_error.h"
#include "hostdeck/messages.h"
#include "hostdeck/requests/messages.h"
#include "hostdeck/settings.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::String;
using Common::TraceTextAtLevel1;
using Common::TraceTextAtLevel2;
using namespace std::chrono_literals;

namespace {

constexpr char kDataFolder[] = "/var/lib/Quorvan/AgentCommData";
constexpr char kOptionsFile[] = "mount_params_";
constexpr auto kLongestMount = 1800s;  // that the tool may take
constexpr auto kLongestScript = 30s;   // a stop may wait for two of them
constexpr uint64_t kWrongPassword = 0x029B1396, kNoAccess = 0x00040014;  // errors of the tool

// As one word of a shell line.
std::string Quote(const std::string& text) {
    const bool is_plain = std::ranges::all_of(text, [](unsigned char c) {
        return std::isalnum(c) || std::string_view("_-./:@+=,").find(c) != std::string_view::npos;
    });
    if (is_plain && !text.empty()) return text;
    std::string quoted = "'";
    for (const char c : text) quoted += c == '\'' ? "'\\''" : std::string(1, c);
    return quoted + "'";
}

std::string GetScript() {
    return Quote(Common::Utf8FromUtf16(GetInstallDirectory()) + "post_mount.py");
}

std::string MakePurge(const std::string& container, int64_t point) {
    return "--purge --cont_id " + Quote(container) + " --pit " + std::to_string(point);
}

// Runs the script and gives what it prints.
std::string RunScript(const std::string& arguments,
                      const Common::ErrorText& failure = Messages::CannotExecute) {
    const std::string command = GetScript() + ' ' + arguments + " 2>&1";
    std::string output;
    const int code = Common::RunLimitedCommand(output, command, kLongestScript);
    const std::string shown = Common::HideSecretsInUris(output);
    if (code != 0) throw Error(failure, command, code, shown);
    TraceTextAtLevel1(u"HostdeckAddon: '{0}' finished with output={1}", command, shown);
    return output;
}

void RunScriptAnyway(const std::string& arguments) {
    Common::TraceExceptionOf([&] { RunScript(arguments); }, 4);
}

// What may be shown of a text that the tool has printed: it may tell the secrets that it was given.
// A customer may have chosen the archive's password, and sees in the answer what that has hidden.
// So the share's secrets go first, in the text and in his password: else this could break up a URI
// or match half a secret.
std::string GetShownText(std::string text, const Mounts::Options& options) {
    constexpr std::string_view kGap("\0", 1);  // no option holds it
    std::map<std::string, std::string> values(options.begin(), options.end());
    const std::string& net_password = values["--net-password"];
    const auto hide = [&](std::string shown) {
        boost::replace_all(shown, net_password, kGap);
        return Common::HideSecretsInUris(shown, std::string::npos);
    };
    const std::string password = hide(values["--password"]);
    text = hide(text);
    boost::replace_all(text, password, kGap);
    // One that holds the share's password also matches what stands beside that, and a gap which is
    // larger than usual would tell him that he has guessed it.
    const bool may_be_guess = !password.empty() && !net_password.empty();
    if (may_be_guess && text.find(kGap) != text.npos) return Common::kHidden;
    boost::replace_all(text, kGap, Common::kHidden);
    return Common::HideSecretsInUris(text);  // cut last, or it might end with half a password
}

// The file of one mount, which goes with this object. It begins with the point; its name ends with
// the container.
class OptionsFile {
public:
    OptionsFile(const Mounts::Options& options, const std::string& container) {
        std::filesystem::create_directories(kDataFolder);
        Common::Guid name;
        if (!name.Generate()) Throw(EAGAIN);
        path_ = std::string(kDataFolder) + '/' + kOptionsFile + name.ToString() + '.' + container;
        file_ = Common::Descriptor(
            open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0200));
        if (!file_) Throw(errno);
        std::string text;
        for (const auto& [option, value] : options) text += option + '\n' + value + '\n';
        if (write(file_.Get(), text.data(), text.size()) != ssize_t(text.size())) {
            const int error = errno;
            unlink(path_.c_str());
            Throw(error);
        }
        TraceTextAtLevel1(u"Hostdeck: file '{0}' has been written.", path_);
    }
    OptionsFile(const OptionsFile&) = delete;
    ~OptionsFile() { unlink(path_.c_str()); }

    const std::string& GetPath() const { return path_; }

private:
    [[noreturn]] void Throw(int error) {
        throw Error(Messages::CannotCreateOptionsFile, path_, error);
    }

    std::string path_;
    Common::Descriptor file_;
};

}  // namespace

MountToolOutput::MountToolOutput(const std::string& output) {
    std::map<std::string, std::string> found;
    std::string device;
    for (size_t i = 0; (i = output.find_first_of("DM", i)) != output.npos;) {
        const auto starts_with = [&](const char* prefix) {
            return output.compare(i, 7, prefix) == 0;
        };
        const bool is_device = starts_with("DEVICE:");
        if (!is_device && !starts_with("MNTDIR:")) {
            ++i;
            continue;
        }
        const size_t end = std::min(output.find('\n', i), output.size());
        const std::string value = output.substr(i + 7, end - i - 7);
        if (is_device)
            devices.insert(device = value);
        else if (!device.empty())
            found[device] = value;
        i = end;
    }
    for (const auto& [name, folder] : found) folders.push_back(folder);
}

// The last line "Error 0x29B1396: text" counts, in any case, perhaps behind "| ".
HostdeckError ParseMountToolError(const std::string& output, const Mounts::Options& options) {
    HostdeckError error(kInternalError, GetShownText(output, options));
    std::istringstream lines(output);
    for (std::string line; std::getline(lines, line);) {
        String text = Common::Utf16FromUtf8(line);
        if (text.starts_with(u"| ")) text.erase(0, 2);
        const size_t colon = text.find(u':');
        if (!Common::StartsWithIgnoreCase(text, u"error") || colon == String::npos) continue;
        String number = Common::Trim(text.substr(5, colon - 5));
        if (number.starts_with(u"0x")) number.erase(0, 2);
        uint64_t code = 0;
        if (!Common::ParseNumberText(code, number, 16)) {
            TraceTextAtLevel1(u"Hostdeck: Error code {0} is not a number",
                              GetShownText(line, options));
            continue;
        }
        const std::string message = GetShownText(line.substr(line.find(':') + 1), options);
        error = HostdeckError(code == kWrongPassword ? kPasswordWrong
                              : code == kNoAccess    ? kAccessDenied
                                                     : kInternalError,
                              Common::Trim(Common::Utf16FromUtf8(message)));
    }
    return error;
}

void Mounts::ThrowIfStopped() {
    if (stop_.Wait(0)) throw HostdeckError(kInternalError, Format(Messages::AddonExits));
}

void Mounts::PurgeByPit(int64_t point, const std::string& container) {
    const std::lock_guard lock(GetMutex(container));
    RunScript(MakePurge(container, point), Messages::CannotUnmount);
}

void Mounts::PurgeAllDevices(const std::string& container) {
    const std::lock_guard lock(GetMutex(container));
    RunScript("--purge --cont_id " + Quote(container));
}

bool Mounts::PurgeByTimeout(uint32_t seconds, const std::string& container) {
    const std::unique_lock lock(GetMutex(container), 1s);
    if (!lock) return false;
    TraceTextAtLevel1(u"Check for unmount");
    RunScript("--purge --cont_id " + Quote(container) + " --timeout " + std::to_string(seconds));
    return true;
}

std::vector<std::string> Mounts::GetMountedFoldersForPit(const std::string& container,
                                                         int64_t point) {
    return MountToolOutput(RunScript("--status --cont_id " + Quote(container) + " --pit " +
                                     std::to_string(point)))
        .folders;
}

std::optional<Mounts::Backup> Mounts::FindBackup(const std::string& container, int64_t point) {
    const std::lock_guard lock(backups_mutex_);
    const auto found = backups_.find({container, point});
    return found == backups_.end() ? std::nullopt : std::optional(found->second);
}

bool Mounts::PurgeByUri(const std::string& uri, const std::string& container) {
    const std::lock_guard lock(GetMutex(container));
    std::vector<int64_t> points;
    {
        const std::lock_guard backups_lock(backups_mutex_);
        for (const auto& [mount, backup] : backups_)
            if (mount.first == container && backup.Uri == uri) points.push_back(mount.second);
    }
    bool is_mounted = false;
    for (const int64_t point : points) {
        if (!GetMountedFoldersForPit(container, point).empty()) {  // it may have gone before
            RunScript(MakePurge(container, point), Messages::CannotUnmount);
            is_mounted = true;
        }
        const std::lock_guard backups_lock(backups_mutex_);
        backups_.erase({container, point});
    }
    return is_mounted;
}

std::vector<std::string> Mounts::MountSlice(const std::string& container, int64_t point,
                                            const Backup& backup, const Options& options) {
    for (const auto& [option, value] : options)
        if (value.find_first_of(std::string_view("\n\0", 2)) != value.npos)
            throw Error(Messages::MountOptionForbidden, option);
    RunScriptAnyway("--cleanup --cont_id " + Quote(container));
    ThrowIfStopped();

    const OptionsFile file(options, container);
    const std::string mount_command = GetScript() + " --cont_id " + Quote(container) + ' ';
    const bool has_quotes = mount_command.find('\'') != mount_command.npos;
    const std::string command = "zelvamnt --mount-cmd " +
                                (has_quotes ? Quote(mount_command) : '"' + mount_command + '"') +
                                " --options-file " + Quote(file.GetPath()) + " 2>&1";
    TraceTextAtLevel2(u"Hostdeck: mountcmd={0}", command);
    std::string output;
    const int code = Common::RunLimitedCommand(output, command, kLongestMount, &stop_);
    // One that was ended may leave half a line, with half a password.
    if (code == -1) output.erase(output.rfind('\n') + 1);
    const std::string shown = GetShownText(output, options);
    if (code != 0) {
        TraceTextAtLevel2(u"Cannot execute mount command, retcode {0}, err: '{1}'", code, shown);
        // Else the next mount would find some of the volumes, and take them for all.
        RunScriptAnyway(MakePurge(container, point));
        ThrowIfStopped();
        if (output.empty())  // as when its time is over
            throw Error(Messages::CannotExecute, "zelvamnt", code, output);
        throw ParseMountToolError(output, options);
    }
    TraceTextAtLevel1(u"HostdeckAddon::MountSlice: command finished with output={0}", shown);
    const MountToolOutput mounted(output);
    if (!mounted.folders.empty()) {
        const std::lock_guard lock(backups_mutex_);
        backups_.insert_or_assign({container, point}, backup);
        return mounted.folders;
    }
    for (const std::string& device : mounted.devices)
        RunScriptAnyway("--purge --device " + Quote(device));
    throw Error(Messages::NoFoldersMounted, shown);
}

void Mounts::PurgeBrokenMounts() {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(kDataFolder, error)) {
        const std::string name = entry.path().filename();
        if (!name.starts_with(kOptionsFile)) continue;
        std::string option;
        int64_t point = 0;
        std::ifstream(entry.path()) >> option >> point;
        RunScriptAnyway(MakePurge(name.substr(name.find('.') + 1), point));
        std::filesystem::remove(entry.path(), error);
    }
}

}  // namespace VizOdiziv::Hostdeck
