#pragma once

#include <map>
#include <mutex>
#include <string>

namespace VizOdiziv::Hostdeck {

// A lock for each machine or container, so that no customer waits for another one's requests.
class ResourceLocks {
public:
    std::timed_mutex& operator[](const std::string& resource) {
        const std::lock_guard lock(mutex_);
        return locks_[resource];
    }

private:
    std::mutex mutex_;  // guards the map alone
    std::map<std::string, std::timed_mutex> locks_;
};

}  // namespace VizOdiziv::Hostdeck
