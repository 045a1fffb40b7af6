/*
 * Checks path functions on a real folder. ResolvePath walks an absolute path, refuses symbolic
 * links on the way and returns the path or throws; a strategy may arrange access before another
 * attempt. NormalizeDirectoryPath works on the text alone, and ComparePaths does too unless
 * CPO_RESOLVE makes it resolve both paths first.
 */
#include "io/paths/path_resolving.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/fsuid.h>

#include <atomic>
#include <thread>

#include "core/file/posix_folder.h"
#include "io/paths/path_compare.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace Common;

class PathResolving : public PosixFolder {
protected:
    String At(const String& name) const { return Utf16FromUtf8(path_) + u'/' + name; }
};

TEST_F(PathResolving, ChecksTheTypeOfEachComponent) {
    Shell("mkdir -p a/b; touch a/file; ln -s b a/link");
    constexpr uint32_t kAny = RT_DIRECTORY | RT_FILE;
    const struct {
        String path;
        uint32_t allowed_types;
        // Expected on failure as well: a relative path is refused with RT_NONE, while a/missing/x
        // fails with RT_DIRECTORY.
        ResolvedType type;
        uint32_t reason;  // 0 when the path is given back
    } cases[] = {
        {u"/", RT_DIRECTORY, RT_DIRECTORY, 0},
        {u"/", RT_FILE, RT_NONE, 0x15D0135},
        {At(u"a/b"), RT_DIRECTORY, RT_DIRECTORY, 0},
        {At(u"a/file"), RT_FILE, RT_FILE, 0},
        {At(u"a/file"), RT_DIRECTORY, RT_DIRECTORY, 0x15D0135},
        {At(u"a/file/x"), kAny, RT_DIRECTORY, 0x15D0135},
        {At(u"a/link"), kAny, RT_FILE, 0x15D0001},
        {At(u"a/link/x"), kAny, RT_DIRECTORY, 0x15D0135},
        {At(u"a/missing/x"), kAny, RT_DIRECTORY, 0x15D014C},
        {u"a", kAny, RT_NONE, 0x15D014E},
    };
    for (const auto& c : cases) {
        // Left without a value on purpose of the check below: ResolvePath has to set it even when
        // it throws.
        ResolvedType type;
        String resolved;
        const Error error = ThrownError([&] {
            resolved =
                ResolvePath(c.path, c.allowed_types, CreateDummyAuthenticationStrategy(), &type);
        });
        EXPECT_EQ(type, c.type) << Utf8FromUtf16(c.path);
        EXPECT_EQ(resolved, c.reason ? u"" : c.path);
        EXPECT_EQ(error.GetCode(), c.reason ? 0x15D0154u : 0);
        // The cause lies two levels down, below the error for the whole path and the one in
        // between.
        EXPECT_EQ(error.GetReason().GetReason().GetCode(), c.reason);
    }
    EXPECT_EQ(ThrownError([] { ResolvePath(u"/", RT_DIRECTORY, nullptr); }).GetReason().GetCode(),
              0x15D001Fu);
}

TEST_F(PathResolving, FollowsNoLinkThatTakesTheNameOfADirectory) {
    // Only other/b exists; the real directory a is empty. So a/b can be resolved only by following
    // the link while it bears the name a, and each attempt has to throw, whichever of the two is
    // there.
    Shell("mkdir -p a other/b; ln -s other link");
    const std::string directory = path_ + "/a", link = path_ + "/link";
    std::atomic<bool> done = false;
    std::thread other([&] {
        while (!done)
            renameat2(AT_FDCWD, directory.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
    });
    for (int i = 0; i < 300; ++i)
        EXPECT_TRUE(ThrownError([&] { ResolvePath(At(u"a/b"), RT_DIRECTORY); }));
    // Must come before join, as the thread loops until it sees this.
    done = true;
    other.join();
}

TEST_F(PathResolving, TriesAgainOnceAccessIsArranged) {
    if (geteuid() != 0) GTEST_SKIP() << "needs another user to become";
    struct Strategy : AuthenticationStrategy {
        explicit Strategy(uid_t becomes) : user(becomes) {}
        // Returning true asks for another attempt, now with the file access rights of the other
        // user.
        bool Authenticate() override {
            setfsuid(user);
            return true;
        }
        const uid_t user;
    };
    Shell("mkdir a");
    const auto resolve = [&](uid_t user) {
        // The first attempt is made as a user without access. Becoming 0 then helps, while staying
        // 12345 ends in an error and not in endless attempts, although the strategy returns true
        // each time.
        setfsuid(12345);
        const Error error = ThrownError(
            [&] { ResolvePath(At(u"a"), RT_DIRECTORY, std::make_unique<Strategy>(user)); });
        // The user is set for the whole thread, so it has to be restored before the folder is used
        // again.
        setfsuid(0);
        return error;
    };
    EXPECT_FALSE(resolve(0));
    EXPECT_TRUE(resolve(12345).FindByCode(0x40014));
}

TEST_F(PathResolving, NormalizesDirectoryPaths) {
    // The result is absolute and ends with a slash. Neither a nor b exists here, so ".." just
    // removes the name before it.
    EXPECT_EQ(NormalizeDirectoryPath(*dir_, u"./a//b/../c"), At(u"a/c/"));
    EXPECT_EQ(NormalizeDirectoryPath(*dir_, u"/a/."), u"/a/");
    EXPECT_EQ(NormalizeDirectoryPath(u"/../.."), u"/");
    EXPECT_EQ(NormalizeDirectoryPath(u"x"), OpenCurrentDirectory()->GetDirPath() + u"x/");
}

TEST_F(PathResolving, ComparesPaths) {
    // Both directories must exist, since CPO_RESOLVE looks them up. Ignoring case still makes them
    // equal, though they are two different directories.
    Shell("mkdir a A; ln -s a link");
    const struct {
        String first, second;
        uint32_t options;
        bool are_equal;
    } cases[] = {
        {u"/a/b/../c", u"/a/./c/", 0, true},
        {u"/..", u"/", 0, true},
        {u"x", OpenCurrentDirectory()->GetDirPath() + u"x", 0, true},
        {At(u"link"), At(u"a"), 0, false},
        {u"/A", u"/a", 0, false},
        {u"/A", u"/a", CPO_IGNORE_CASE, true},
        {At(u"a/"), At(u"a"), CPO_RESOLVE, true},
        {At(u"a"), At(u"A"), CPO_RESOLVE, false},
        {At(u"a"), At(u"A"), CPO_RESOLVE | CPO_IGNORE_CASE, true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ComparePaths(c.first, c.second, c.options), c.are_equal)
            << Utf8FromUtf16(c.first) << " and " << Utf8FromUtf16(c.second);

    // Resolving refuses the link, so the comparison throws and doesn't answer false. The message
    // names both paths, and the error of ResolvePath is the reason.
    const Error error = ThrownError([&] { ComparePaths(u"/", At(u"link"), CPO_RESOLVE); });
    EXPECT_EQ(error.GetMessage(), u"Cannot compare file path '/' with '" + At(u"link") + u"'.");
    EXPECT_EQ(error.GetReason().GetCode(), 0x15D0154u);
    EXPECT_STREQ(error.GetLocation().file, "tests/io/paths/path_resolving_test.cpp");
}

}  // namespace
}  // namespace VizOdiziv
