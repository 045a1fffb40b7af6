#include "hostdeck/requests/mount_tool.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <boost/algorithm/string/case_conv.hpp>
#include <boost/algorithm/string/replace.hpp>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>

#include "core/common/exception.h"
#include "core/common/guid.h"
#include "core/common/tracing.h"
#include "core/file/messages.h"
#include "core/file/posix_descriptor.h"
#include "core/process/command.h"
#include "core/text/number_text.h"
#include "core/text/string_utils.h"
#include "core/uri/hide_secrets.h"
#include "core/uri/uri_escaping.h"
#include "hostdeck/containers.h"
#include "hostdeck/json.h"
#include "hostdeck/json_rpc_error.h"
#include "hostdeck/locations.h"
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
constexpr char kOptionsFile[] = "mount_params_", kRecord[] = "mounted_";
constexpr auto kLongestMount = 1800s;  // that the tool may take
constexpr auto kLongestScript = 30s;   // a stop may wait for two of them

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
    std::string& net_password = values["--net-password"];
    if (net_password.empty())
        Common::TraceExceptionOf([&] {
            const auto share = Common::Utf16FromUtf8(values["--filename"]);
            net_password = Common::Utf8FromUtf16(Common::UnescapeUri(GetSharePassword(share)));
        });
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

// Makes a file that nobody else can read.
void WriteFile(const std::string& path, const std::string& text) {
    const Common::Descriptor file(
        open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0200));
    if (file && write(file.Get(), text.data(), text.size()) == ssize_t(text.size())) return;
    const int error = errno;
    if (file) unlink(path.c_str());
    throw Error(Messages::CannotCreateOptionsFile, path, error);
}

// The file of one mount, which goes with this object. It begins with the point; its name ends with
// the container.
class OptionsFile {
public:
    OptionsFile(const Mounts::Options& options, const std::string& container) {
        std::filesystem::create_directories(kDataFolder);
        Common::Guid name;
        if (!name.Generate()) throw Error(Messages::CannotCreateOptionsFile, kDataFolder, EAGAIN);
        path_ = std::string(kDataFolder) + '/' + kOptionsFile + name.ToString() + '.' + container;
        std::string text;
        for (const auto& [option, value] : options) text += option + '\n' + value + '\n';
        WriteFile(path_, text);
        TraceTextAtLevel1(u"Hostdeck: file '{0}' has been written.", path_);
    }
    OptionsFile(const OptionsFile&) = delete;
    ~OptionsFile() { unlink(path_.c_str()); }

    const std::string& GetPath() const { return path_; }

private:
    std::string path_;
};

// ---- Records of mounted backups: "mounted_POINT.CONTAINER"

// The file of such a backup, as JSON.
struct Record {
    Record(int64_t point, const std::string& container)
        : point(point),
          container(container),
          path(std::string(kDataFolder) + '/' + kRecord + std::to_string(point) + '.' + container) {
    }

    // Nothing where there is none, or half of one after a power cut.
    std::optional<Mounts::Backup> Read() const {
        std::ifstream file(path);
        if (!file && errno != ENOENT)
            throw Common::AddPosixError(Error(Messages::CannotOpenFile), errno);
        const std::string text(std::istreambuf_iterator<char>(file), {});
        Json::Value value;
        if (!ParseJson(text, value)) return std::nullopt;
        Mounts::Backup backup{ToText(GetMember(value, "owner")),
                              Common::Utf16FromUtf8(ToText(GetMember(value, "stream"))),
                              Common::Utf16FromUtf8(ToText(GetMember(value, "uri")))};
        for (const Json::Value& folder : GetMember(value, "folders"))
            backup.Folders.push_back(ToText(folder));
        return backup;
    }

    void Write(const Mounts::Backup& backup) const {
        Json::Value value;
        value["owner"] = backup.Owner;
        value["stream"] = Common::Utf8FromUtf16(backup.Stream);
        value["uri"] = Common::Utf8FromUtf16(backup.Uri);
        for (const std::string& folder : backup.Folders) value["folders"].append(folder);
        Remove();
        WriteFile(path, WriteJson(value));
    }

    void Remove() const { unlink(path.c_str()); }

    int64_t point;
    std::string container;
    std::string path;
};

// Those of all containers.
std::vector<Record> ListRecords() {
    std::vector<Record> records;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(kDataFolder, error)) {
        const std::string name = entry.path().filename();
        const size_t dot = name.find('.');
        if (!name.starts_with(kRecord) || dot == name.npos) continue;
        records.emplace_back(std::atoll(name.c_str() + std::strlen(kRecord)), name.substr(dot + 1));
    }
    return records;
}

std::vector<Record> ListRecords(const std::string& container) {
    std::vector<Record> records = ListRecords();
    std::erase_if(records, [&](const Record& record) { return record.container != container; });
    return records;
}

// What is mounted for it, whole or not.
std::vector<std::string> GetMountedFolders(const Record& record) {
    return MountToolOutput(RunScript("--status --cont_id " + Quote(record.container) + " --pit " +
                                     std::to_string(record.point)))
        .folders;
}

void Purge(const Record& record) {
    RunScript(MakePurge(record.container, record.point), Messages::CannotUnmount);
    record.Remove();
}

// The backup if all that was given of it is there. What is left of another one goes.
std::optional<Mounts::Backup> FindWhole(const Record& record) {
    const std::vector<std::string> folders = GetMountedFolders(record);
    if (folders.empty()) {
        record.Remove();
        return std::nullopt;
    }
    auto backup = record.Read();
    if (backup && std::ranges::is_permutation(folders, backup->Folders)) return backup;
    Purge(record);
    return std::nullopt;
}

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
        error = HostdeckError(GetRefusalCode(code, kInternalError),
                              Common::Trim(Common::Utf16FromUtf8(message)));
    }
    return error;
}

int32_t GetRefusalCode(uint64_t error, int32_t otherwise) {
    constexpr uint64_t kWrongPassword = 0x029B1396, kNoAccess = 0x00040014;
    return error == kWrongPassword ? kPasswordWrong
           : error == kNoAccess    ? kAccessDenied
                                   : otherwise;
}

void Mounts::ThrowIfStopped() {
    if (stop_.Wait(0)) throw HostdeckError(kInternalError, Format(Messages::AddonExits));
}

void Mounts::PurgeByPit(int64_t point, const std::string& container) {
    const std::lock_guard lock(GetMutex(container));
    Purge({point, container});
}

void Mounts::PurgeAllDevices(const std::string& container) {
    const std::lock_guard lock(GetMutex(container));
    RunScript("--purge --cont_id " + Quote(container));
    for (const Record& record : ListRecords(container)) record.Remove();
}

bool Mounts::PurgeByTimeout(uint32_t seconds, const std::string& container) {
    const std::unique_lock lock(GetMutex(container), 1s);
    if (!lock) return false;
    TraceTextAtLevel1(u"Check for unmount");
    const Error failure = Common::CatchError([&] {
        RunScript("--purge --cont_id " + Quote(container) + " --timeout " +
                  std::to_string(seconds));
    });
    for (const Record& record : ListRecords(container))
        if (!stop_.Wait(0)) Common::TraceExceptionOf([&] { FindWhole(record); }, 4);
    Common::ThrowIfError(failure);
    return true;
}

void Mounts::PurgeOfLeftContainers() {
    std::map<std::string, std::set<std::string>>
        owners;  // whose backups each container has mounted
    for (const Record& record : ListRecords())
        if (record.container != kHost)
            Common::TraceExceptionOf(
                [&] {
                    auto& of_container = owners[record.container];
                    if (const auto backup = record.Read()) of_container.insert(backup->Owner);
                },
                4);
    if (owners.empty()) return;
    const auto roots = ListContainerRoots(&stop_);
    const auto uuids = roots ? ListContainerUuids(&stop_) : std::nullopt;
    if (!roots) return;
    std::set<std::string> containers;
    for (const std::string& root : *roots) containers.insert(root.substr(root.rfind('/') + 1));
    for (auto& [container, former_owners] : owners) {
        if (stop_.Wait(0)) return;
        const auto purge = [&] {
            if (!containers.contains(container)) return void(PurgeByTimeout(0, container));
            if (!uuids || !uuids->contains(container)) return;
            former_owners.erase(boost::to_upper_copy(uuids->at(container)));
            if (!former_owners.empty()) PurgeOfOwners(former_owners, container);
        };
        Common::TraceExceptionOf(purge, 4);
    }
}

void Mounts::PurgeOfOwners(const std::set<std::string>& owners, const std::string& container) {
    const std::unique_lock lock(GetMutex(container), 1s);
    if (!lock) return;
    for (const Record& record : ListRecords(container)) {
        const auto backup = record.Read();
        if (backup && owners.contains(backup->Owner)) Purge(record);
    }
}

std::optional<Mounts::Backup> Mounts::FindBackup(const HostdeckResource& resource, int64_t point) {
    const Record record(point, resource.Name);
    auto backup = FindWhole(record);
    if (!backup || backup->Owner == resource.InstanceId) return backup;
    Purge(record);
    return std::nullopt;
}

bool Mounts::PurgeByUri(const std::string& uri, const std::string& container) {
    const std::lock_guard lock(GetMutex(container));
    bool is_mounted = false;
    for (const Record& record : ListRecords(container)) {
        const auto backup = record.Read();
        if (!backup || backup->Uri != HideLogon(Common::Utf16FromUtf8(uri))) continue;
        is_mounted |= !GetMountedFolders(record).empty();  // it may have gone before
        Purge(record);
    }
    return is_mounted;
}

std::vector<std::string> Mounts::MountSlice(const std::string& container, int64_t point,
                                            Backup backup, const Options& options) {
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
        backup.Folders = mounted.folders;
        const Error failure = Common::CatchError([&] { Record(point, container).Write(backup); });
        if (!failure) return mounted.folders;
        RunScriptAnyway(MakePurge(container, point));
        throw failure;
    }
    for (const std::string& device : mounted.devices)
        RunScriptAnyway("--purge --device " + Quote(device));
    throw Error(Messages::NoFoldersMounted, shown);
}

void Mounts::PurgeBrokenMounts() {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(kDataFolder, error)) {
        const std::string name = entry.path().filename();
        if (!name.starts_with(kOptionsFile) || stop_.Wait(0)) continue;
        std::string option;
        int64_t point = 0;
        std::ifstream(entry.path()) >> option >> point;
        RunScriptAnyway(MakePurge(name.substr(name.find('.') + 1), point));
        std::filesystem::remove(entry.path(), error);
    }
}

}  // namespace VizOdiziv::Hostdeck
