#pragma once

#include <cstdint>
#include <string>

namespace Common {

constexpr uint32_t kNoUser = 0xFFFFFFFF;

// An account of the system's user database; without one the ids are kNoUser, the texts empty.
struct UserInfo {
    uint32_t user_id = kNoUser;
    uint32_t group_id = kNoUser;
    std::string name;
    std::string real_name;  // the whole field, with what follows the commas
    std::string home;
    std::string shell;
};

// Asks the database. False, and an empty record, when there is no such account or no answer.
bool LookupUserInfo(uint32_t user_id, UserInfo& user);

// The same, but an answer holds for 20 seconds unless `refresh` asks for a new one.
bool GetUserInfo(uint32_t user_id, UserInfo& user, bool refresh = false);

}  // namespace Common
