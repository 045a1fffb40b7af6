#pragma once

#include <map>
#include <mutex>
#include <string>

namespace VizOdiziv::Hostdeck {

// Something for each machine, container or plan, by its id. Any thread may ask for it and keep it.
template <class Value>
class ForEachId {
public:
    Value& operator[](const std::string& id) {
        const std::lock_guard lock(mutex_);
        return values_[id];
    }

private:
    std::mutex mutex_;  // guards the map alone
    std::map<std::string, Value> values_;
};

// So no customer waits for another one's requests.
using ResourceLocks = ForEachId<std::timed_mutex>;

}  // namespace VizOdiziv::Hostdeck
