#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/text/utf16.h"
#include "core/uri/hide_secrets.h"

// What the script that keeps the books of mounts doesn't know: whose each backup is, and which
// folders it had. A file for each tells it, also after a restart.
namespace VizOdiziv::Hostdeck {

inline constexpr char kMountDataFolder[] = "/var/lib/Quorvan/AgentCommData";

// A URI by which a mounted backup is known.
inline Common::String HideLogon(const Common::String& uri) {
    return Common::HideSecretsInUris(uri, Common::String::npos);
}

// A backup that was mounted, as it was asked for and given.
struct MountedBackup {
    std::string Owner;      // an instance: the container's number may be another's some day
    Common::String Stream;  // its archive; HideLogon gives this and the next one
    Common::String Uri;     // that was asked for; empty for the container's own recovery point
    std::vector<std::string> Folders = {};
};

// The file of such a backup, "mounted_POINT.CONTAINER", as JSON.
struct MountRecord {
    MountRecord(int64_t point, const std::string& container);

    // Nothing where there is none, or half of one after a power cut.
    std::optional<MountedBackup> Read() const;
    void Write(const MountedBackup& backup) const;
    void Remove() const;

    int64_t point;
    std::string container;
    std::string path;
};

// Those of all containers, and of one.
std::vector<MountRecord> ListMountRecords();
std::vector<MountRecord> ListMountRecords(const std::string& container);

// Makes a file that nobody else can read. Throws CannotCreateOptionsFile.
void WritePrivateFile(const std::string& path, const std::string& text);

}  // namespace VizOdiziv::Hostdeck
