/*
 * Checks where temporary directories are made, who may use them and how they go away. A directory
 * is removed by its destructor, and one left by a killed process by a later creation, which goes
 * by the lock file inside. Destructors report failures to the tracer, so the fixture installs
 * AgentLog to collect them. Some tests run a child process to get leftovers or to be killed
 * midway.
 */
#include "io/files/temp_directory.h"

#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>

#include <thread>

#include "agent/tracer.h"
#include "core/file/posix_folder.h"
#include "io/files/create_directory.h"
#include "support/disk_faults.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace Common;

class AgentLog final : public Logging::Tracer {
public:
    AgentLog() { Logging_SetTracer(this); }
    // The tracer is shared by the whole process and must not point to a log that is gone.
    ~AgentLog() override { Logging_SetTracer(nullptr); }

    void WriteText(void*, int32_t, uint16_t, uint16_t, const char16_t*) override {}
    void WriteError(void*, int32_t level, const Error& error) override {
        errors.emplace_back(level, error.GetCode());
    }

    std::vector<std::pair<int32_t, uint32_t>> errors;
};

class TempFile : public PosixFolder {
protected:
    // The environment outlives the test and would redirect the next one.
    ~TempFile() override { unsetenv("APP_TEMP_DIR"); }

    AgentLog log_;
};

TEST_F(TempFile, OpensTheConfiguredDirectory) {
    const String folder = Utf16FromUtf8(path_);
    setenv("APP_TEMP_DIR", (path_ + "/a/./b").c_str(), 1);
    // The first round creates the directories, the second finds them there. The "/./" is gone from
    // the path.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(OpenTempDirectory()->GetDirPath(), folder + u"/a/b/");
    // The last directory is closed to other users; the parent made on the way is not.
    EXPECT_EQ(Shell("stat -c %a a a/b"), "755\n700\n");

    // A link that leads nowhere is refused like a file, and its target isn't created.
    Shell("touch file; ln -s nowhere link");
    for (const std::string name : {"/file", "/link"}) {
        setenv("APP_TEMP_DIR", (path_ + name).c_str(), 1);
        EXPECT_EQ(ThrownError(OpenTempDirectory).GetCode(), 0x4000Au) << name;
    }
}

TEST_F(TempFile, CreatesTheDefaultDirectory) {
    unsetenv("APP_TEMP_DIR");
    bool mounted = false;
    // A thread can have mounts of its own, which end with it.
    std::thread([&] {
        // The mounts are made private before tmpfs covers /var/lib; otherwise the new mount could
        // spread to the rest of the system.
        mounted = unshare(CLONE_NEWNS) == 0 &&
                  mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                  mount("none", "/var/lib", "tmpfs", 0, nullptr) == 0;
        if (!mounted) return;
        EXPECT_EQ(OpenTempDirectory()->GetDirPath(), u"/var/lib/Quorvan/Temp/");
        EXPECT_TRUE(std::filesystem::is_directory("/var/lib/Quorvan/Temp"));
    }).join();
    if (!mounted) GTEST_SKIP() << "may not mount here";
}

TEST_F(TempFile, RemovesItsDirectoryUnlessItIsKept) {
    {
        const auto removed = CreateTemporaryDirectory(*dir_, u"", true);
        const auto kept = CreateTemporaryDirectory(*dir_, u"kept {0}", true);
        // With false nothing is made on disk yet, so stat finds two directories and not three.
        const auto later = CreateTemporaryDirectory(*dir_, u"later", false);
        EXPECT_EQ(Shell("stat -c %a *"), "700\n700\n");
        const String name = removed->GetPath().substr(path_.size() + 1);
        EXPECT_EQ(name.size(), 37u) << "a GUID and a slash";
        // Nested contents, so that removal has to go down the tree.
        Shell("mkdir -p '" + Utf8FromUtf16(name) + "/a/b'; touch '" + Utf8FromUtf16(name) + "/c'");
        kept->Keep();
    }
    // The braces above have run the destructors. The {0} in the name was replaced by 36
    // characters.
    EXPECT_THAT(Shell("ls"), testing::MatchesRegex("kept .{36}\n"));
    EXPECT_TRUE(log_.errors.empty());
}

TEST_F(TempFile, LeavesAloneWhatIsNotItsOwn) {
    Shell("mkdir others; touch others/file; ln -s others link");
    // A name already taken is an error, even if it is a directory: its contents would be deleted
    // later.
    for (const String name : {u"others", u"link"})
        EXPECT_EQ(ThrownError([&] { CreateTemporaryDirectory(*dir_, name, true); }).GetCode(),
                  0x4000Au);
    const auto inner = dir_->OpenDir(u"others");
    // The name must be that of a direct child. It is checked at once, even with false, where
    // nothing is created yet.
    for (const String name : {u".", u"..", u"../link", u"/tmp"})
        EXPECT_EQ(ThrownError([&] { CreateTemporaryDirectory(*inner, name, false); }).GetCode(),
                  0x15D0133u);

    auto replaced = CreateTemporaryDirectory(*dir_, u"replaced", true);
    // A link now stands in place of the directory. Removal takes the link away but leaves what it
    // points to.
    Shell("rm -r replaced; ln -s others replaced");
    replaced.reset();
    EXPECT_EQ(Shell("find * | sort"), "link\nothers\nothers/file\n");
}

#ifndef __SANITIZE_THREAD__  // it allows no threads in a child
TEST_F(TempFile, RemovesOnlyWhatKilledProcessesLeft) {
    const auto in_use = CreateTemporaryDirectory(*dir_, u"in use", true);
    // Lookalikes that must stay: a marked directory one level too deep, a link to it, one without
    // a marker, and one whose marker is itself a link.
    Shell(R"sh(
        mkdir others others/left unmarked; touch others/left/.remove-when-unlocked unmarked/file
        ln -s others/left link; mkdir marked; ln -s ../unmarked/file marked/.remove-when-unlocked
    )sh");
    // After release() no destructor runs in the child. Its end drops the lock on "left" but not
    // the lock file, which marks the directory as a leftover; Keep has taken the file from "kept".
    EXPECT_TRUE(RunInChild([&] {
        CreateTemporaryDirectory(*dir_, u"kept", true).release()->Keep();
        CreateTemporaryDirectory(*dir_, u"left", true).release();
        Shell("mkdir left/a; touch left/b left/a/c");
    }));
    // On a busy machine one may run out of time.
    for (int i = 0; i < 10; ++i) CreateTemporaryDirectory(*dir_, u"", true);
    // Of the directories above just "left" is gone. The one in use still has its lock held by this
    // process.
    EXPECT_EQ(Shell("find . -mindepth 1 | sort"),
              "./in use\n./in use/.remove-when-unlocked\n./kept\n./link\n./marked\n"
              "./marked/.remove-when-unlocked\n./others\n./others/left\n"
              "./others/left/.remove-when-unlocked\n./unmarked\n./unmarked/file\n");
}

// At worst an empty directory stays, without its lock file.
TEST_F(TempFile, LeavesNoDataWheneverItIsKilled) {
    const auto create_and_remove = [&] {
        const auto directory = CreateTemporaryDirectory(*dir_, u"", true);
        Shell("cd " + Utf8FromUtf16(directory->GetPath()) +
              "; mkdir sub; touch sub/data data1 data2 data3 data4");
    };
    // Kills the child at a later point in each round, until a run ends before its point is
    // reached.
    for (size_t point = 0;; point += 2) {
        const bool was_killed = RunWithFault(DiskFault::KILL, point, create_and_remove).was_reached;
        // This creation has to clear what the killed child left; any data file still found is
        // printed and fails the round.
        CreateTemporaryDirectory(*dir_, u"", true);
        ASSERT_EQ(Shell("find . -name '*data*'; rm -rf *"), "") << point;
        if (!was_killed) break;
    }
}
#endif

TEST_F(TempFile, TracesWhatItCannotRemove) {
    auto directory = CreateTemporaryDirectory(*dir_, u"directory", true);
    // A plain file now has the directory's name, so removing it as a directory fails. The
    // destructor traces this once, at level 3.
    Shell("rm -r directory; touch directory");
    directory.reset();
    EXPECT_THAT(log_.errors, testing::ElementsAre(testing::Pair(3, 0x15D0136u)));
}

}  // namespace
}  // namespace VizOdiziv
