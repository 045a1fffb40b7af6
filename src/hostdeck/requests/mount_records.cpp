/*
 * Keeps one JSON file for each mounted backup. The name carries the key, point and container, so
 * listing needs no file to be opened; the content tells owner, archive, URI and folders, and is
 * parsed by Read alone. Write replaces a record by removing the old file and creating a new one
 * through WritePrivateFile.
 */
#include "hostdeck/requests/mount_records.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "core/common/error.h"
#include "core/file/messages.h"
#include "core/file/posix_descriptor.h"
#include "hostdeck/json.h"
#include "hostdeck/requests/messages.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;

namespace {

constexpr char kRecord[] = "mounted_";

}  // namespace

// Point 1700000000 of container 101 gives "mounted_1700000000.101". ListMountRecords takes names
// apart by the same pattern, so both must change together.
MountRecord::MountRecord(int64_t point, const std::string& container)
    : point(point),
      container(container),
      path(std::string(kMountDataFolder) + '/' + kRecord + std::to_string(point) + '.' +
           container) {}

std::optional<MountedBackup> MountRecord::Read() const {
    std::ifstream file(path);
    // A missing file is no error: the text stays empty and gives no record. Other failures to open
    // are thrown.
    if (!file && errno != ENOENT)
        throw Common::AddPosixError(Error(Messages::CannotOpenFile), errno);
    const std::string text(std::istreambuf_iterator<char>(file), {});
    Json::Value value;
    if (!ParseJson(text, value)) return std::nullopt;
    MountedBackup backup{ToText(GetMember(value, "owner")),
                         Common::Utf16FromUtf8(ToText(GetMember(value, "stream"))),
                         Common::Utf16FromUtf8(ToText(GetMember(value, "uri")))};
    for (const Json::Value& folder : GetMember(value, "folders"))
        backup.Folders.push_back(ToText(folder));
    return backup;
}

void MountRecord::Write(const MountedBackup& backup) const {
    Json::Value value;
    value["owner"] = backup.Owner;
    value["stream"] = Common::Utf8FromUtf16(backup.Stream);
    value["uri"] = Common::Utf8FromUtf16(backup.Uri);
    for (const std::string& folder : backup.Folders) value["folders"].append(folder);
    // WritePrivateFile refuses a path that exists, so without this a second mount of the same
    // point would fail.
    Remove();
    WritePrivateFile(path, WriteJson(value));
}

void MountRecord::Remove() const { unlink(path.c_str()); }

std::vector<MountRecord> ListMountRecords() {
    std::vector<MountRecord> records;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(kMountDataFolder, error)) {
        const std::string name = entry.path().filename();
        const size_t dot = name.find('.');
        if (!name.starts_with(kRecord) || dot == name.npos) continue;
        // The first dot ends the point, so a container's name may hold dots itself:
        // "mounted_5.a.b" is point 5 of "a.b".
        records.emplace_back(std::atoll(name.c_str() + std::strlen(kRecord)), name.substr(dot + 1));
    }
    return records;
}

std::vector<MountRecord> ListMountRecords(const std::string& container) {
    std::vector<MountRecord> records = ListMountRecords();
    std::erase_if(records,
                  [&](const MountRecord& record) { return record.container != container; });
    return records;
}

void WritePrivateFile(const std::string& path, const std::string& text) {
    // O_EXCL ensures that the file is new. Mode 0200 has no read bit even for the owner, so
    // reading it back takes a process that bypasses mode bits, such as root.
    const Common::Descriptor file(
        open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0200));
    if (file && write(file.Get(), text.data(), text.size()) == ssize_t(text.size())) return;
    // Saved first, as unlink may change errno. If open failed there is nothing of ours to unlink,
    // and a file that was there before stays.
    const int error = errno;
    if (file) unlink(path.c_str());
    throw Error(Messages::CannotCreateOptionsFile, path, error);
}

}  // namespace VizOdiziv::Hostdeck
