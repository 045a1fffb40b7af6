/*
 * Mounts a temporary file system in a thread with its own mounts and checks that it can be
 * detached while a file in it is open.
 */
#include "core/process/unmount.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

namespace Common {
namespace {

TEST(Unmount, DetachesAFileSystemInUse) {
    char folder[] = "/tmp/unmount_test.XXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    bool mounted = false;
    // A thread can have mounts of its own, which end with it.
    std::thread([&] {
        // The mounts are made private first, or the new one could spread to the rest of the
        // system.
        mounted = unshare(CLONE_NEWNS) == 0 &&
                  mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                  mount("none", folder, "tmpfs", 0, nullptr) == 0;
        if (!mounted) return;
        const std::ofstream in_use(std::string(folder) + "/file");
        EXPECT_TRUE(UnmountPath(folder));
        EXPECT_TRUE(std::filesystem::is_empty(folder));
        // Nothing is mounted there any more, so a second call fails.
        EXPECT_FALSE(UnmountPath(folder));
    }).join();
    rmdir(folder);
    if (!mounted) GTEST_SKIP() << "may not mount here";
}

}  // namespace
}  // namespace Common
