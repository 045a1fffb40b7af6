/*
 * Checks that a directory reports a change to its sink once until it is rearmed, and that neither
 * a slow look nor a slow sink holds up the caller. The sink runs on another thread, so its
 * counters are atomic and the tests poll them. A replacement of stat lets a test make the looks
 * hang.
 */
#include "core/file/posix_notification.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>
#include <functional>

#include "core/file/posix_folder.h"
#include "core/threads/thread.h"

// Tests set the first flag to make stat hang. stat sets the second while it hangs, which tells a
// test that a look is under way.
static std::atomic<bool> g_is_share_dead, g_is_asked;

// A definition in the program comes before that of the C library, so calls to stat land here.
// RTLD_NEXT finds the library's own.
extern "C" int stat(const char* path, struct stat* status) noexcept {
    static const auto next =
        reinterpret_cast<int (*)(const char*, struct stat*)>(dlsym(RTLD_NEXT, "stat"));
    // Hangs for 1500 * 10 ms = 15 s at most, which is longer than the 10 s that the last test
    // allows.
    for (int i = 0; g_is_share_dead && i < 1500; ++i) {
        g_is_asked = true;
        Common::Sleep(10);
    }
    g_is_asked = false;
    return next(path, status);
}

namespace Common {
namespace {

struct Sink : NotificationSink {
    explicit Sink(std::function<void()> sink_action = [] {}) : action(std::move(sink_action)) {}
    void OnChange(i_dir& directory) override {
        path = directory.GetDirPath();
        action();
        // Counts last: whoever sees the new count can read the path, and an action that throws
        // leaves the count as it was.
        ++changes;
    }

    const std::function<void()> action;
    String path;
    std::atomic<int> changes = 0;
};

class PosixNotification : public PosixFolder {
protected:
    // Changes the folder until that is noticed, which takes up to two looks.
    bool ChangeUntil(const std::atomic<int>& count, int expected) const {
        for (int i = 0; i < 500 && count < expected; ++i) {
            Shell("touch x; rm x");
            Sleep(10);
        }
        // Asks for equality, so one report too many fails as well.
        return count == expected;
    }
};

TEST_F(PosixNotification, ReportsAChangeOnceUntilRearmed) {
    const auto sink = std::make_shared<Sink>();
    const auto second = std::make_shared<Sink>();
    dir_->EnableNotification(sink);
    EXPECT_TRUE(dir_->IsOk());
    EXPECT_TRUE(ChangeUntil(sink->changes, 1));
    EXPECT_EQ(sink->path, dir_->GetDirPath());

    Shell("touch y");
    dir_->RearmNotification();
    EXPECT_TRUE(ChangeUntil(sink->changes, 2));

    dir_->EnableNotification(second);
    // Enabling another sink lets go of the first.
    EXPECT_EQ(sink.use_count(), 1);
    // Removes the watched folder itself. ChangeUntil can't serve here, as its shell could no
    // longer enter the folder.
    Shell("rm -r $PWD");
    for (int i = 0; i < 500 && second->changes == 0; ++i) Sleep(10);
    EXPECT_EQ(second->changes, 1);
    EXPECT_EQ(sink->changes, 2);
    dir_->DisableNotification();
    EXPECT_EQ(second.use_count(), 1);
}

TEST_F(PosixNotification, GoesOnAfterAnExceptionOfItsSink) {
    std::atomic<int> reports = 0;
    dir_->EnableNotification(std::make_shared<Sink>([&] {
        // Counted here because the throw keeps the sink from reaching its own count.
        ++reports;
        throw Error(Messages::Canceled);
    }));
    EXPECT_TRUE(ChangeUntil(reports, 1));
    dir_->RearmNotification();
    EXPECT_TRUE(ChangeUntil(reports, 2));
}

TEST_F(PosixNotification, EndsWithItsDirectoryEvenWhileItReports) {
    std::atomic<int> reports = 0;
    std::atomic<bool> has_ended = false;
    // The action ends only after the directory is destroyed, so a destructor that waited for the
    // report would never return. The test holds the sink too and can read its count afterwards.
    const auto sink = std::make_shared<Sink>([&] {
        ++reports;
        while (!has_ended) Sleep(1);
    });
    dir_->EnableNotification(sink);
    EXPECT_TRUE(ChangeUntil(reports, 1));
    dir_.reset();
    has_ended = true;
    EXPECT_TRUE(ChangeUntil(sink->changes, 1));
}

// A dead share doesn't answer.
TEST_F(PosixNotification, HoldsUpNobodyWhileItLooks) {
    const auto other = dir_->OpenDir(u"..");
    g_is_share_dead = true;
    dir_->EnableNotification(std::make_shared<Sink>());
    while (!g_is_asked) Sleep(1);
    other->EnableNotification(std::make_shared<Sink>());
    other->DisableNotification();
    dir_.reset();
    // stat clears this flag when it goes on, so the look was still hanging while the calls above
    // returned.
    EXPECT_TRUE(g_is_asked);
    g_is_share_dead = false;
}

TEST_F(PosixNotification, LetsTheProcessEndWhileItLooks) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a process that has its own thread
    const auto end = [&] {
        g_is_share_dead = true;
        dir_->EnableNotification(std::make_shared<Sink>());
        while (!g_is_asked) Sleep(1);
        dir_.reset();
        // std::exit doesn't destroy the fixture, so the child removes its folder by hand.
        Shell("rm -r $PWD");
        std::exit(0);
    };
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
    // The child's look hangs for up to 15 s, so ending sooner shows that the exit didn't wait for
    // it.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

}  // namespace
}  // namespace Common
