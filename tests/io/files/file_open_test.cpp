/*
 * Checks how a path is parted into an opened directory and a file name, and how a file is then
 * opened in it. OpenDirOfFile asks the directory first; FlatDir refuses with a chosen reason,
 * which decides between splitting the path as text and giving up. The last test does the same in a
 * real folder.
 */
#include "io/files/file_open.h"

#include "core/file/posix_folder.h"
#include "support/mock_dir.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace Common;

// A directory that opens others by name, but takes no path apart.
class FlatDir : public MockDir {
public:
    explicit FlatDir(String name = u"", uint32_t failure = 0x4000E)
        : name_(std::move(name)), failure_(failure) {}

    std::unique_ptr<i_dir> OpenDir(const String& name) override {
        // Keeps the name as its path, so GetDirPath shows which directory was asked for.
        return std::make_unique<FlatDir>(name);
    }
    std::unique_ptr<i_dir> OpenDirOfFile(String&) override {
        // The reason counts, not the outer error: 0x4000E leads to the split by text, 0x40001 is
        // reported.
        SetError(Error(Messages::CannotOpenFile).AddReason(Error(ErrorCode(failure_))));
        return nullptr;
    }
    String GetDirPath() override { return name_; }

private:
    const String name_;
    const uint32_t failure_;
};

TEST(FileOpen, TakesThePathApartWhereTheDirectoryCannot) {
    FlatDir root;
    // A slash at the end is dropped, so "a/" is the name "a" in ".", but the root keeps its slash.
    const struct {
        String path, directory, name;
    } cases[] = {
        {u"a/b/c.txt", u"a/b", u"c.txt"},
        {u"c.txt", u".", u"c.txt"},
        {u"a/", u".", u"a"},
        {u"/x", u"/", u"x"},
    };
    for (const auto& [path, directory, name] : cases) {
        const auto [opened, file_name] = OpenDirOfFile<i_dir>(root, path);
        EXPECT_EQ(opened->GetDirPath(), directory);
        EXPECT_EQ(file_name, name);
    }
    EXPECT_EQ(ThrownError([&] { OpenDirOfFile<i_dir>(root, u"/"); }).GetCode(), 0x15D001Fu);
    EXPECT_EQ(ThrownError([&] { OpenDirOfFile<i_dir>(root, u""); }).GetCode(), 0x15D0142u);

    FlatDir broken(u"", 0x40001);
    const Error error = ThrownError([&] { OpenDirOfFile<i_dir>(broken, u"a/b"); });
    EXPECT_EQ(error.GetCode(), 0x15D0130u);
    // The cause stays within the new error and can still be found.
    EXPECT_TRUE(error.FindByCode(0x40001));
}

class FileOpenInFolder : public PosixFolder {};

TEST_F(FileOpenInFolder, OpensWhatIsThere) {
    Shell("mkdir a; echo text > a/b");
    const auto [directory, name] = OpenDirOfFile(*dir_, u"a/b");
    EXPECT_EQ(name, u"b");
    const std::unique_ptr<ri_file> file = OpenFile(*directory, name, kShared);
    // Four letters and the newline of echo.
    EXPECT_EQ(file->GetSize(), 5u);

    const Error error = ThrownError([&] { OpenFile(*dir_, u"missing", kShared); });
    EXPECT_EQ(error.GetCode(), 0x15D0130u);
    EXPECT_EQ(error.GetReason().GetCode(), 0x40011u);
    // The location is that of the caller, here this test.
    EXPECT_STREQ(error.GetLocation().file, "tests/io/files/file_open_test.cpp");
}

}  // namespace
}  // namespace VizOdiziv
