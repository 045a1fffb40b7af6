#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "core/common/message_id.h"
#include "core/threads/event.h"

// Recovery points are mounted by an outside tool, and a script keeps the books: which points are
// mounted for which container, and since when. "0" is the machine itself. Texts are UTF-8.
namespace VizOdiziv::Hostdeck {

// What the tool prints: "DEVICE:" lines, each with a "MNTDIR:" line if its folder was mounted.
struct MountToolOutput {
    explicit MountToolOutput(const std::string& output);

    std::set<std::string> devices;
    std::vector<std::string> folders;  // of the devices, in their order
};

// The tool's own error, out of what it printed when it failed.
struct HostdeckError;
HostdeckError ParseMountToolError(const std::string& output);

class Mounts {
public:
    // The tool is ended when the event is set.
    explicit Mounts(Common::Event& stop) : stop_(stop) {}

    // Mounts of one container wait for one another, and all for a purge that came before. Held
    // from the question whether a point is mounted to the end of its mounting. Once the event is
    // set there is none: its constructor throws HostdeckError.
    class Hold {
    public:
        Hold(Mounts& mounts, const std::string& container);
        ~Hold();
        Hold(const Hold&) = delete;
        Hold& operator=(const Hold&) = delete;

    private:
        Mounts& mounts_;
        const std::string container_;
    };

    // They throw 0x02BF000D when the script fails, the purges after all mounts that run.
    void PurgeByPit(int64_t point, const std::string& container);
    void PurgeByTimeout(uint32_t seconds, const std::string& container);
    void PurgeAllDevices(const std::string& container);
    std::vector<std::string> GetMountedFoldersForPit(const std::string& container, int64_t point);

    // Mounts what the options say, under a Hold, and gives the folders. They reach the tool in a
    // file that nobody else can read. Throws HostdeckError with the tool's error.
    using Options = std::vector<std::pair<std::string, std::string>>;
    std::vector<std::string> MountSlice(const std::string& container, const Options& options);

    // Options files that a killed agent has left.
    static void DeleteOptionsFiles();

private:
    void ThrowIfStopped();
    void Purge(const std::string& container, const std::string& what,
               const Common::ErrorText& failure);

    Common::Event& stop_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::set<std::string> mounting_;    // containers
    std::map<uint64_t, bool> waiting_;  // by their turns; true for purges
    uint64_t next_turn_ = 0;
    bool is_purging_ = false;
};

}  // namespace VizOdiziv::Hostdeck
