#include "io/files/does_file_exist.h"

#include "core/file/posix_folder.h"
#include "support/mock_dir.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace Common;

class DoesExist : public PosixFolder {};

TEST_F(DoesExist, TellsWhatIsThereFromWhatIsMissing) {
    Shell("mkdir -p d/empty; mkfifo d/fifo; ln -s nowhere d/link");
    Shell("touch d/file 'd/a?b:%20' $(printf 'd/\\377')");
    const struct {
        String path;
        bool is_file, is_directory;
    } cases[] = {
        {u"d/file", true, false},   {u"d/a?b:%20", true, false},  {u"d/fifo", true, false},
        {u"d/link", true, false},   {u"d/empty", false, true},    {u"d/missing", false, false},
        {u"d/\xF8FF", true, false}, {u"missing/x", false, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(DoesFileExist(*dir_, c.path), c.is_file) << Utf8FromUtf16(c.path);
        if (c.is_file) continue;
        EXPECT_EQ(DoesDirectoryExist(*dir_, c.path), c.is_directory) << Utf8FromUtf16(c.path);
    }
    EXPECT_TRUE(dir_->IsOk());

    posix_dir relative(std::filesystem::relative(path_));
    EXPECT_TRUE(DoesFileExist(relative, u"d/file"));
}

TEST_F(DoesExist, ThrowsWhenItCannotTell) {
    Shell("touch file; ln -s file link");
    const Error unreachable = ThrownError([&] { DoesFileExist(*dir_, u"file/x"); });
    EXPECT_EQ(unreachable.GetCode(), 0x15D015Au);
    EXPECT_EQ(unreachable.GetMessage(),
              u"Failed to find file '" + Utf16FromUtf8(path_) + u"/file/x'.");
    EXPECT_EQ(unreachable.GetReason().GetCode(), 0x15D0130u);

    EXPECT_TRUE(DoesFileExist(*dir_, u"file", true));
    const Error link = ThrownError([&] { DoesFileExist(*dir_, u"link", true); });
    EXPECT_EQ(link.GetReason().GetCode(), 0x4000Eu);

    EXPECT_EQ(ThrownError([&] { DoesDirectoryExist(*dir_, u"file"); }).GetCode(), 0x15D0130u);

    CutDir cut;
    EXPECT_EQ(ThrownError([&] { FindFileObject(cut, u"x"); }).GetCode(), 0x15D015Au);
}

}  // namespace
}  // namespace VizOdiziv
