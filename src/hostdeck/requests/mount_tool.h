#pragma once

#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "core/threads/event.h"
#include "hostdeck/requests/mount_output.h"
#include "hostdeck/requests/mount_records.h"
#include "hostdeck/resource.h"
#include "hostdeck/resource_locks.h"

// Recovery points are mounted by an outside tool, and a script (post_mount.py) keeps the books:
// which points are mounted for which container, and since when. "0" is the machine itself. What the
// script doesn't know, mount_records.h tells. Texts are UTF-8.
namespace VizOdiziv::Hostdeck {

class Mounts {
public:
    // The tool is ended when the event is set.
    explicit Mounts(Common::Event& stop) : stop_(stop) {}

    // Of the container, whose mounts clean up under one another. Whoever mounts holds it from the
    // question whether the point is mounted to the end; the purges take it themselves, but for that
    // of broken mounts, which comes before any request.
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

    using Backup = MountedBackup;

    // The one that is mounted for a point. What isn't whole or was another owner's is unmounted,
    // with the errors of PurgeByPit, and counts as none.
    std::optional<Backup> FindBackup(const HostdeckResource& resource, int64_t point);

    // All that was mounted for that URI, wherever it leads by now. False when there is none.
    bool PurgeByUri(const std::string& uri, const std::string& container);

    // Mounts a backup as the options say and gives the folders, which the tool and its script
    // choose. The options reach the tool in a file that nobody else can read. Throws HostdeckError
    // with the tool's error, or once the event is set; what was mounted by then is unmounted.
    using Options = MountOptions;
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

}  // namespace VizOdiziv::Hostdeck
