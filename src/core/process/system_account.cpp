#include "core/process/system_account.h"

#include <pwd.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <map>
#include <mutex>
#include <vector>

namespace Common {
namespace {

using Clock = std::chrono::steady_clock;

constexpr long kDefaultBufferSize = 16 * 1024;
constexpr long kBufferLimit = 1024 * 1024;
constexpr std::chrono::seconds kAnswerLifetime{20};

struct Answer {
    UserInfo user;
    Clock::time_point time;
};

}  // namespace

bool LookupUserInfo(uint32_t user_id, UserInfo& user) {
    user = {};
    long size = sysconf(_SC_GETPW_R_SIZE_MAX);
    if (size < 1 || size > kBufferLimit) size = kDefaultBufferSize;

    std::vector<char> buffer;
    passwd entry;
    passwd* found = nullptr;
    int error;
    do {
        buffer.resize(size);
        error = getpwuid_r(user_id, &entry, buffer.data(), buffer.size(), &found);
        size *= 2;
    } while (error == ERANGE && size <= 2 * kBufferLimit);
    if (error != 0 || !found) return false;

    user = {entry.pw_uid,   entry.pw_gid, entry.pw_name,
            entry.pw_gecos, entry.pw_dir, entry.pw_shell};
    return true;
}

bool GetUserInfo(uint32_t user_id, UserInfo& user, bool refresh) {
    // Never destroyed: other threads may ask until the very end of the process.
    static auto& mutex = *new std::mutex;
    static auto& answers = *new std::map<uint32_t, Answer>;

    const std::lock_guard lock(mutex);
    const auto now = Clock::now();
    auto [answer, is_new] = answers.try_emplace(user_id);
    if (is_new || refresh || answer->second.time < now - kAnswerLifetime) {
        LookupUserInfo(user_id, answer->second.user);
        answer->second.time = now;
    }
    user = answer->second.user;
    return user.user_id != kNoUser;
}

}  // namespace Common
