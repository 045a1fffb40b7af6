/*
 * Mounts backups by running zelvamnt, and has a script report and undo mounts. MountSlice writes
 * an options file, runs the tool and leaves a record of the folders; FindWhole later compares that
 * record with what the script reports, and purges a mount that doesn't match. Operations on a
 * container are serialized by its mutex: the purging methods that work on one container take it
 * themselves, whereas FindBackup and MountSlice rely on their caller. A stop request, seen through
 * stop_, ends long work early.
 */
#include "hostdeck/requests/mount_tool.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <map>

#include "core/common/exception.h"
#include "core/common/guid.h"
#include "core/common/tracing.h"
#include "core/process/command.h"
#include "core/uri/hide_secrets.h"
#include "hostdeck/containers.h"
#include "hostdeck/messages.h"
#include "hostdeck/requests/messages.h"
#include "hostdeck/settings.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::TraceTextAtLevel1;
using Common::TraceTextAtLevel2;
using namespace std::chrono_literals;

namespace {

// Must not begin like the names of the records, which lie in the same folder: ListMountRecords and
// PurgeBrokenMounts tell the files apart by their prefix.
constexpr char kOptionsFile[] = "mount_params_";
constexpr auto kLongestMount = 1800s;  // that the tool may take
constexpr auto kLongestScript = 30s;   // a stop may wait for two of them

// As one word of a shell line.
std::string Quote(const std::string& text) {
    const bool is_plain = std::ranges::all_of(text, [](unsigned char c) {
        return std::isalnum(c) || std::string_view("_-./:@+=,").find(c) != std::string_view::npos;
    });
    // An empty text needs its quotes, or the word would vanish from the command and the next one
    // would take its place.
    if (is_plain && !text.empty()) return text;
    std::string quoted = "'";
    // A quote can't be escaped inside single quotes, so the text is closed, an escaped quote added
    // and the text opened again: it's becomes 'it'\''s'.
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
    // Only the trace and the error get the masked text. The caller gets the output as printed,
    // because it parses folder names out of it.
    const std::string shown = Common::HideSecretsInUris(output);
    if (code != 0) throw Error(failure, command, code, shown);
    TraceTextAtLevel1(u"HostdeckAddon: '{0}' finished with output={1}", command, shown);
    return output;
}

// For tidying up, where a failure is traced and must not replace the error or the work that
// matters.
void RunScriptAnyway(const std::string& arguments) {
    Common::TraceExceptionOf([&] { RunScript(arguments); }, 4);
}

// The file of one mount, which goes with this object. It begins with the point; its name ends with
// the container.
class OptionsFile {
public:
    OptionsFile(const Mounts::Options& options, const std::string& container) {
        std::filesystem::create_directories(kMountDataFolder);
        Common::Guid name;
        if (!name.Generate())
            throw Error(Messages::CannotCreateOptionsFile, kMountDataFolder, EAGAIN);
        path_ =
            std::string(kMountDataFolder) + '/' + kOptionsFile + name.ToString() + '.' + container;
        std::string text;
        // One line for the name and one for the value: "--pit", then "1700000000". A line break
        // within a value would shift all that follows, which is why MountSlice refuses it.
        for (const auto& [option, value] : options) text += option + '\n' + value + '\n';
        WritePrivateFile(path_, text);
        TraceTextAtLevel1(u"Hostdeck: file '{0}' has been written.", path_);
    }
    // A copy would delete the file when it goes, while the tool may still need it.
    OptionsFile(const OptionsFile&) = delete;
    ~OptionsFile() { unlink(path_.c_str()); }

    const std::string& GetPath() const { return path_; }

private:
    std::string path_;
};

// What is mounted for it, whole or not.
std::vector<std::string> GetMountedFolders(const MountRecord& record) {
    return MountToolOutput(RunScript("--status --cont_id " + Quote(record.container) + " --pit " +
                                     std::to_string(record.point)))
        .folders;
}

void Purge(const MountRecord& record) {
    // The script comes first and throws if it fails, so the record of a backup that is still
    // mounted stays for a later attempt.
    RunScript(MakePurge(record.container, record.point), Messages::CannotUnmount);
    record.Remove();
}

// The backup if all that was given of it is there. What is left of another one goes.
std::optional<Mounts::Backup> FindWhole(const MountRecord& record) {
    const std::vector<std::string> folders = GetMountedFolders(record);
    // Nothing is mounted, for instance after a restart, so the record is stale.
    if (folders.empty()) {
        record.Remove();
        return std::nullopt;
    }
    auto backup = record.Read();
    // The order doesn't matter, but the set does: with /a and /b recorded, finding only /a means a
    // partial mount, which is purged. So is a mount without a readable record, as its owner is
    // unknown.
    if (backup && std::ranges::is_permutation(folders, backup->Folders)) return backup;
    Purge(record);
    return std::nullopt;
}

}  // namespace

void Mounts::ThrowIfStopped() {
    if (stop_.Wait(0)) throw HostdeckError(kInternalError, Format(Messages::AddonExits));
}

void Mounts::PurgeByPit(int64_t point, const std::string& container) {
    const std::lock_guard lock(GetMutex(container));
    Purge({point, container});
}

void Mounts::PurgeAllDevices(const std::string& container) {
    const std::lock_guard lock(GetMutex(container));
    // Without a point the script purges everything of the container. If it throws, the records
    // stay.
    RunScript("--purge --cont_id " + Quote(container));
    for (const MountRecord& record : ListMountRecords(container)) record.Remove();
}

bool Mounts::PurgeByTimeout(uint32_t seconds, const std::string& container) {
    // Waits a second at most, as a mount may hold the mutex for up to half an hour. False tells
    // the caller that nothing was tried.
    const std::unique_lock lock(GetMutex(container), 1s);
    if (!lock) return false;
    TraceTextAtLevel1(u"Check for unmount");
    // Kept until the records are checked: some mounts may have gone even though the script failed.
    // FindWhole then drops the records of those.
    const Error failure = Common::CatchError([&] {
        RunScript("--purge --cont_id " + Quote(container) + " --timeout " +
                  std::to_string(seconds));
    });
    for (const MountRecord& record : ListMountRecords(container))
        if (!stop_.Wait(0)) Common::TraceExceptionOf([&] { FindWhole(record); }, 4);
    Common::ThrowIfError(failure);
    return true;
}

void Mounts::PurgeOfLeftContainers() {
    std::map<std::string, std::set<std::string>> owners;  // of what each container has mounted
    for (const MountRecord& record : ListMountRecords()) {
        if (record.container == kHost) continue;
        const auto add_owner = [&] {
            // The entry is made before the record is read, so a container whose records are
            // unreadable is still purged if it no longer exists.
            auto& of_container = owners[record.container];
            if (const auto backup = record.Read()) of_container.insert(backup->Owner);
        };
        Common::TraceExceptionOf(add_owner, 4);
    }
    if (owners.empty()) return;
    const auto roots = ListContainerRoots(&stop_);
    // Without the list every container would look deleted, and mounts in use would be purged.
    if (!roots) return;
    const auto uuids = ListContainerUuids(&stop_);
    std::set<std::string> containers;
    for (const std::string& root : *roots) containers.insert(GetContainerId(root));
    for (auto& [container, former_owners] : owners) {
        if (stop_.Wait(0)) return;
        const auto purge = [&] {
            if (!containers.contains(container)) return void(PurgeByTimeout(0, container));
            if (!uuids || !uuids->contains(container)) return;
            // What remains are owners other than the present instance. With A and B recorded and B
            // running under this number, only A's mounts go; with B alone nothing is done.
            former_owners.erase(uuids->at(container));
            if (!former_owners.empty()) PurgeOfOwners(former_owners, container);
        };
        Common::TraceExceptionOf(purge, 4);
    }
}

void Mounts::PurgeOfOwners(const std::set<std::string>& owners, const std::string& container) {
    const std::unique_lock lock(GetMutex(container), 1s);
    if (!lock) return;
    // Listed again under the mutex, since the records were first read without it and may have
    // changed.
    for (const MountRecord& record : ListMountRecords(container)) {
        const auto purge = [&] {
            const auto backup = record.Read();
            if (backup && owners.contains(backup->Owner)) Purge(record);
        };
        Common::TraceExceptionOf(purge, 4);  // one may be in use
    }
}

// The caller holds the container's mutex. A whole mount that belongs to another instance is
// purged, not returned, so that its files aren't shown to the present one.
std::optional<Mounts::Backup> Mounts::FindBackup(const HostdeckResource& resource, int64_t point) {
    const MountRecord record(point, resource.Name);
    auto backup = FindWhole(record);
    if (!backup || backup->Owner == resource.InstanceId) return backup;
    Purge(record);
    return std::nullopt;
}

bool Mounts::PurgeByUri(const std::string& uri, const std::string& container) {
    const std::lock_guard lock(GetMutex(container));
    bool is_mounted = false;
    for (const MountRecord& record : ListMountRecords(container)) {
        const auto backup = record.Read();
        if (!backup || backup->Uri != HideLogon(Common::Utf16FromUtf8(uri))) continue;
        // Asked before the purge, which would make the answer empty. A stale record alone doesn't
        // count as mounted, so UMount goes on to search by time.
        is_mounted |= !GetMountedFolders(record).empty();  // it may have gone before
        Purge(record);
    }
    return is_mounted;
}

std::vector<std::string> Mounts::MountSlice(const std::string& container, int64_t point,
                                            Backup backup, const Options& options) {
    // A line break would split a value into further options in the file, and GetShownText uses the
    // zero byte as its own marker, relying on no option holding it.
    for (const auto& [option, value] : options)
        if (value.find_first_of(std::string_view("\n\0", 2)) != value.npos)
            throw Error(Messages::MountOptionForbidden, option);
    RunScriptAnyway("--cleanup --cont_id " + Quote(container));
    ThrowIfStopped();

    // Lives until the method ends, so the file is there while the tool runs and is deleted on each
    // way out, exceptions included.
    const OptionsFile file(options, container);
    const std::string mount_command = GetScript() + " --cont_id " + Quote(container) + ' ';
    // The script's command is itself one argument. If it holds no single quote, Quote found each
    // word plain, and double quotes can enclose it without escapes; otherwise it is quoted a
    // second time.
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
        // A stop is reported as such, not as the failure that it caused in the tool.
        ThrowIfStopped();
        if (output.empty())  // as when its time is over
            throw Error(Messages::CannotExecute, "zelvamnt", code, output);
        // Gets the raw output, as it hides the secrets itself once the error code is found.
        throw ParseMountToolError(output, options);
    }
    TraceTextAtLevel1(u"HostdeckAddon::MountSlice: command finished with output={0}", shown);
    const MountToolOutput mounted(output);
    if (!mounted.folders.empty()) {
        backup.Folders = mounted.folders;
        const Error failure =
            Common::CatchError([&] { MountRecord(point, container).Write(backup); });
        if (!failure) return mounted.folders;
        // Without its record the mount would be taken for a partial one later, so it is undone,
        // and the caller gets the reason why writing failed.
        RunScriptAnyway(MakePurge(container, point));
        throw failure;
    }
    // Devices were attached but no folder came of them, so there is no record to purge by and each
    // device is released by name.
    for (const std::string& device : mounted.devices)
        RunScriptAnyway("--purge --device " + Quote(device));
    throw Error(Messages::NoFoldersMounted, shown);
}

// An options file that is still there belongs to a mount whose process ended before it could tidy
// up. A running mount has such a file too, and no mutex is taken here, so this must not run beside
// MountSlice.
void Mounts::PurgeBrokenMounts() {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(kMountDataFolder, error)) {
        const std::string name = entry.path().filename();
        if (!name.starts_with(kOptionsFile) || stop_.Wait(0)) continue;
        std::string option;
        int64_t point = 0;
        // Reads the first two words, "--pit" and the time, which is why that option has to lead
        // the file.
        std::ifstream(entry.path()) >> option >> point;
        RunScriptAnyway(MakePurge(name.substr(name.find('.') + 1), point));
        std::filesystem::remove(entry.path(), error);
    }
}

}  // namespace VizOdiziv::Hostdeck
