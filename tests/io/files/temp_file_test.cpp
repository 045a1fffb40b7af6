/*
 * Checks where temporary directories are made, that they vanish with their object unless kept, and
 * that nothing else is deleted in their place. The tests work in a real folder and compare what
 * the shell lists there. Failures of a destructor can't be thrown, so AgentLog gathers them from
 * the tracer.
 */
#include "io/files/temp_file.h"

#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>

#include <thread>

#include "agent/tracer.h"
#include "core/file/posix_folder.h"
#include "io/files/create_directory.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace Common;

class AgentLog final : public Logging::Tracer {
public:
    AgentLog() { Logging_SetTracer(this); }
    // Unregisters before the log is destroyed, as later traces would otherwise reach a dead
    // object.
    ~AgentLog() override { Logging_SetTracer(nullptr); }

    void WriteText(void*, int32_t, uint16_t, uint16_t, const char16_t*) override {}
    void WriteError(void*, int32_t level, const Error& error) override {
        errors.emplace_back(level, error.GetCode());
    }

    std::vector<std::pair<int32_t, uint32_t>> errors;
};

class TempFile : public PosixFolder {
protected:
    // The test of the default directory doesn't clear the variable itself and depends on this.
    ~TempFile() override { unsetenv("APP_TEMP_DIR"); }

    AgentLog log_;
};

TEST_F(TempFile, OpensTheConfiguredDirectory) {
    const String folder = Utf16FromUtf8(path_);
    setenv("APP_TEMP_DIR", (path_ + "/a/./b").c_str(), 1);
    // Opening it again must work as well as creating it.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(OpenTempDirectory()->GetDirPath(), folder + u"/a/b/");
    EXPECT_EQ(Shell("stat -c %a a a/b"), "755\n700\n");

    Shell("touch file");
    // A file where the directory should be is an error; it is not replaced.
    setenv("APP_TEMP_DIR", (path_ + "/file").c_str(), 1);
    EXPECT_EQ(ThrownError(OpenTempDirectory).GetCode(), 0x4000Au);
}

TEST_F(TempFile, CreatesTheDefaultDirectory) {
    bool mounted = false;
    // A thread can have mounts of its own, which end with it.
    std::thread([&] {
        // The thread gets its own mounts, made private so that the empty /var/lib shows nowhere
        // else. The real directory stays untouched.
        mounted = unshare(CLONE_NEWNS) == 0 &&
                  mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                  mount("none", "/var/lib", "tmpfs", 0, nullptr) == 0;
        if (!mounted) return;
        EXPECT_EQ(OpenTempDirectory()->GetDirPath(), u"/var/lib/Quorvan/Temp/");
        EXPECT_TRUE(std::filesystem::is_directory("/var/lib/Quorvan/Temp"));
    }).join();
    // Skipped out here, since a return within the thread would end just the lambda.
    if (!mounted) GTEST_SKIP() << "may not mount here";
}

TEST_F(TempFile, RemovesItsDirectoryUnlessItIsKept) {
    {
        const auto removed = CreateTemporaryDirectory(*dir_, u"", true);
        const auto kept = CreateTemporaryDirectory(*dir_, u"kept {0}", true);
        const auto later = CreateTemporaryDirectory(*dir_, u"later", false);
        // The third directory isn't on disk yet, as its last argument is false.
        EXPECT_EQ(Shell("stat -c %a *"), "700\n700\n");
        const String name = removed->GetPath().substr(path_.size() + 1);
        // The GUID has 36 characters.
        EXPECT_EQ(name.size(), 37u) << "a GUID and a slash";
        Shell("mkdir -p '" + Utf8FromUtf16(name) + "/a/b'; touch '" + Utf8FromUtf16(name) + "/c'");
        kept->Keep();
    }
    EXPECT_THAT(Shell("ls"), testing::MatchesRegex("kept .{36}\n"));
    EXPECT_TRUE(log_.errors.empty());
}

TEST_F(TempFile, LeavesAloneWhatIsNotItsOwn) {
    Shell("mkdir others; touch others/file; ln -s others link");
    // An existing directory isn't taken over, nor one reached through a link.
    for (const String name : {u"others", u"link"})
        EXPECT_EQ(ThrownError([&] { CreateTemporaryDirectory(*dir_, name, true); }).GetCode(),
                  0x4000Au);
    const auto inner = dir_->OpenDir(u"others");
    // Names that are no direct child fail even when nothing is to be created yet.
    for (const String name : {u".", u"..", u"../link", u"/tmp"})
        EXPECT_EQ(ThrownError([&] { CreateTemporaryDirectory(*inner, name, false); }).GetCode(),
                  0x15D0133u);

    auto replaced = CreateTemporaryDirectory(*dir_, u"replaced", true);
    // The directory is empty, so rmdir is enough. The destructor then meets a link, removes it and
    // spares the target.
    Shell("rmdir replaced; ln -s others replaced");
    replaced.reset();
    EXPECT_EQ(Shell("find * | sort"), "link\nothers\nothers/file\n");
}

TEST_F(TempFile, TracesWhatItCannotRemove) {
    auto directory = CreateTemporaryDirectory(*dir_, u"directory", true);
    // Puts a file in the directory's place, so that the removal fails and exactly one error is
    // traced.
    Shell("rmdir directory; touch directory");
    directory.reset();
    EXPECT_THAT(log_.errors, testing::ElementsAre(testing::Pair(3, 0x15D0136u)));
}

}  // namespace
}  // namespace VizOdiziv
