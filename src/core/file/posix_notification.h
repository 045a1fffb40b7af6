#pragma once

#include <ctime>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "core/file/dir.h"

namespace Common {

// The watch that a posix_dir keeps on its directory. One thread of the process looks at all watched
// directories in turn, each about once a second, and compares their modification times. A change is
// reported once, then the watch rests. A directory that disappears has changed.
//
// The owner may do anything while the sink is called, end the watch too.
class posix_notification {
public:
    // `directory` is what the sink gets; it stands for the same path.
    posix_notification(std::string path, std::shared_ptr<i_dir> directory);
    posix_notification(const posix_notification&) = delete;
    posix_notification& operator=(const posix_notification&) = delete;
    ~posix_notification();

    // Asks for the next change since the last look, in place of an earlier sink. The first look
    // only takes the time. Fails when no thread can be had.
    Error Enable(std::shared_ptr<NotificationSink> sink);
    void Rearm();

private:
    using Time = std::pair<time_t, long>;  // with nanoseconds
    static constexpr Time kMissing{0, -1};
    struct Watcher;

    static Watcher& GetWatcher();

    const std::string path_;
    const std::shared_ptr<i_dir> directory_;
    std::shared_ptr<NotificationSink> sink_;
    std::optional<Time> seen_;
};

}  // namespace Common
