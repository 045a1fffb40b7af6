/*
 * Checks that GetUserInfo remembers both users it has found and numbers without a user, by
 * counting the calls that reach the C library.
 */
#include "core/process/system_account.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <pwd.h>

static int g_lookups = 0;

// Takes the place of the C library's function, to count its calls.
extern "C" int getpwuid_r(uid_t id, passwd* entry, char* buffer, size_t size, passwd** result) {
    ++g_lookups;
    // RTLD_NEXT skips this definition and finds the library's own; a plain call would only come
    // back here.
    static const auto original =
        reinterpret_cast<decltype(&getpwuid_r)>(dlsym(RTLD_NEXT, "getpwuid_r"));
    return original(id, entry, buffer, size, result);
}

namespace Common {
namespace {

TEST(UserInfo, KeepsAnswersOfBothKinds) {
    UserInfo user;
    EXPECT_TRUE(GetUserInfo(0, user));
    EXPECT_EQ(user.name, "root");
    EXPECT_EQ(user.home, "/root");
    EXPECT_FALSE(GetUserInfo(4000000000, user));
    EXPECT_EQ(user.user_id, kNoUser);
    EXPECT_EQ(user.name, "") << "nothing of the user before";

    g_lookups = 0;
    EXPECT_TRUE(GetUserInfo(0, user));
    EXPECT_EQ(user.name, "root");
    EXPECT_FALSE(GetUserInfo(4000000000, user));
    EXPECT_EQ(g_lookups, 0);
    // The last argument asks for a new lookup in spite of the remembered answer.
    EXPECT_TRUE(GetUserInfo(0, user, true));
    EXPECT_EQ(g_lookups, 1);
}

}  // namespace
}  // namespace Common
