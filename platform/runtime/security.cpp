#include "agent/security.h"

#include <grp.h>
#include <pwd.h>
#include <sys/fsuid.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <string>
#include <vector>

namespace {

// Enough for a record of the user or group database with its texts and members.
constexpr size_t kRecordSize = 1 << 20;

// A user of the system with the groups of the calling thread. The texts are name and number.
class Token final : public SecurityToken {
public:
    explicit Token(uid_t user)
        : SecurityToken{},
          name_(FindName(user)),
          number_(std::filesystem::path(std::to_string(user)).u16string()),
          groups_(getgroups(0, nullptr)) {
        first_text = name_.c_str();
        second_text = number_.c_str();
        flags = user == 0 ? 8 : 0;
        groups_.resize(std::max(0, getgroups(groups_.size(), groups_.data())));
        groups_.push_back(setfsgid(-1));  // changes nothing and tells the present one
    }

    bool IsIn(gid_t group) const {
        return std::find(groups_.begin(), groups_.end(), group) != groups_.end();
    }

    std::atomic<int> references = 1;

private:
    static std::u16string FindName(uid_t user) {
        std::vector<char> texts(kRecordSize);
        passwd record, *found = nullptr;
        getpwuid_r(user, &record, texts.data(), texts.size(), &found);
        return found ? std::filesystem::path(found->pw_name).u16string() : std::u16string();
    }

    const std::u16string name_;
    const std::u16string number_;
    std::vector<gid_t> groups_;
};

}  // namespace

// A thread impersonates the user as whom it opens files.
uint32_t Security_QueryImpersonationToken(uint64_t, SecurityToken** token) {
    const uid_t user = setfsuid(-1);
    *token = user == geteuid() ? nullptr : new Token(user);
    return 0;
}

uint32_t Security_QueryProcessToken(uint64_t, SecurityToken** token) {
    *token = new Token(geteuid());
    return 0;
}

uint32_t Security_CheckGroupMembership(SecurityToken* token, const char16_t* group,
                                       uint32_t* result) {
    std::vector<char> texts(kRecordSize);
    struct group record, *found = nullptr;
    const int error = getgrnam_r(std::filesystem::path(group).c_str(), &record, texts.data(),
                                 texts.size(), &found);
    *result = found && static_cast<Token*>(token)->IsIn(found->gr_gid);
    return error;
}

void Security_IncRefCount(SecurityToken* token) { ++static_cast<Token*>(token)->references; }

void Security_DecRefCount(SecurityToken* token) {
    if (--static_cast<Token*>(token)->references == 0) delete static_cast<Token*>(token);
}

void Security_GetLastError(char** image, uint32_t* size) {
    *image = nullptr;
    *size = 0;
}
