#pragma once

#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "core/common/message_id.h"
#include "core/text/utf16.h"
#include "core/threads/event.h"
#include "core/uri/hide_secrets.h"
#include "hostdeck/resource.h"
#include "hostdeck/resource_locks.h"

// Recovery points are mounted by an outside tool, and a script (post_mount.py) keeps the books:
// which points are mounted for which container, and since when. "0" is the machine itself. What the
// script doesn't know, a file for each mounted backup tells, also after a restart: whose it is, and
// which folders it had. Texts are UTF-8.
namespace VizOdiziv::Hostdeck {

inline constexpr char kHost[] = "0";  // the machine, among the containers

// A URI by which a mounted backup is known.
inline Common::String HideLogon(const Common::String& uri) {
    return Common::HideSecretsInUris(uri, Common::String::npos);
}

// What the tool prints: "DEVICE:" lines, each with a "MNTDIR:" line if its folder was mounted.
struct MountToolOutput {
    explicit MountToolOutput(const std::string& output);

    std::set<std::string> devices;
    std::vector<std::string> folders;  // of the devices, in their order
};

struct HostdeckError;

class Mounts {
public:
    // The tool is ended when the event is set.
    explicit Mounts(Common::Event& stop) : stop_(stop) {}

    // Of the container, whose mounts clean up under one another. Whoever mounts holds it from the
    // question whether the point is mounted to the end; the purges take it themselves.
    std::timed_mutex& GetMutex(const std::string& container) { return locks_[container]; }

    // They throw CannotExecute or CannotUnmount when the script fails, as it does while a volume is
    // in use. Others of that backup may have gone by then.
    void PurgeByPit(int64_t point, const std::string& container);
    void PurgeAllDevices(const std::string& container);

    // The same with what was mounted so long ago, but gives up after a second, with false: a mount
    // may take half an hour. Mounts of the machine itself are purged so, by the add-on (addon.cpp).
    // A backup goes as soon as one of its volumes has gone.
    static constexpr uint32_t kLongestStay = 1800;  // seconds that a mounted backup may stay
    bool PurgeByTimeout(uint32_t seconds, const std::string& container);

    // All mounts of containers that the machine has no more, and of those whose number is another
    // one's by now. Nothing when it can't list them.
    void PurgeOfLeftContainers();

    // A backup that was mounted, as it was asked for and given.
    struct Backup {
        std::string Owner;      // an instance: the container's number may be another's some day
        Common::String Stream;  // its archive; HideLogon gives this and the next one
        Common::String Uri;     // that was asked for; empty for the container's own recovery point
        std::vector<std::string> Folders = {};
    };
    // The one that is mounted for a point. What isn't whole or was another owner's is unmounted,
    // with the errors of PurgeByPit, and counts as none.
    std::optional<Backup> FindBackup(const HostdeckResource& resource, int64_t point);

    // All that was mounted for that URI, wherever it leads by now. False when there is none.
    bool PurgeByUri(const std::string& uri, const std::string& container);

    // Mounts a backup as the options say and gives the folders, which the tool and its script
    // choose. The options reach the tool in a file that nobody else can read. Throws HostdeckError
    // with the tool's error, or once the event is set; what was mounted by then is unmounted.
    using Options = std::vector<std::pair<std::string, std::string>>;
    std::vector<std::string> MountSlice(const std::string& container, int64_t point, Backup backup,
                                        const Options& options);

    // What a killed agent was mounting: the next mount would take some of the volumes for all. Its
    // options files go, too.
    void PurgeBrokenMounts();

private:
    void PurgeOfOwners(const std::set<std::string>& owners, const std::string& container);
    void ThrowIfStopped();

    Common::Event& stop_;
    ResourceLocks locks_;
};

// What the agent and the tool say when an archive's password is wrong, or a share refuses access:
// kPasswordWrong, kAccessDenied. `otherwise` for all other errors.
int32_t GetRefusalCode(uint64_t error, int32_t otherwise);

// The tool's own error, out of what it printed when it failed with these options. Their secrets are
// hidden. Where archive and share both have a password, a text that tells one is hidden whole.
HostdeckError ParseMountToolError(const std::string& output, const Mounts::Options& options = {});

}  // namespace VizOdiziv::Hostdeck
