/*
 * Copies files and creates, flushes and removes directory trees in a real folder, where shell
 * commands prepare the scene and report what is left. The functions return an Error that is true
 * on failure, so EXPECT_FALSE stands for success and GetCode tells failures apart. Paths given to
 * dir_ and to Shell start from the same folder.
 */
#include "core/file/utils.h"

#include <gtest/gtest.h>

#include "core/file/memfile.h"
#include "core/file/posix_folder.h"

namespace Common {
namespace {

class FileUtils : public PosixFolder {};

TEST_F(FileUtils, CopiesInBlocks) {
    // The sizes lie around the block of 8: 17 bytes go as 8, 8 and 1. No size is 99, so the
    // counter must be set even for an empty source.
    for (const size_t size : {0, 1, 8, 16, 17}) {
        const std::string text = std::string("0123456789abcdefg").substr(0, size);
        buf_ifile source(text.data(), size);
        MemoryFile copy;
        uint64_t copied = 99;
        EXPECT_FALSE(SimpleCopyFile(&source, &copy, 8, &copied));
        EXPECT_EQ(copied, size);
        EXPECT_EQ(std::string(copy.GetData(), copy.GetSize()), text);
    }
}

TEST_F(FileUtils, CopiesToTheEndHoweverLittleARead) {
    struct ShortReads : i_file {
        // Ten characters come as 3, 3, 3 and 1, then as a count of 0. A copy that took a short
        // read for the end would stop after "012".
        void Read(void* buffer, size_t, size_t& count) override {
            count = text.copy(static_cast<char*>(buffer), 3);
            text.erase(0, count);
        }
        std::string text = "0123456789";
    } source;
    MemoryFile copy;
    EXPECT_FALSE(SimpleCopyFile(&source, &copy, 8));
    EXPECT_EQ(std::string(copy.GetData(), copy.GetSize()), "0123456789");
}

TEST_F(FileUtils, StopsCopyingAtAnError) {
    MemoryFile file;
    Write(file, "0123456789", 10);
    // Without this the copy would begin behind the last byte, read nothing and never reach the
    // write, which fails on /dev/full.
    file.Rewind();
    const auto full = dir_->OpenO(u"/dev/full", kShared);
    uint64_t copied = 99;
    EXPECT_EQ(SimpleCopyFile(&file, full.get(), 8, &copied).GetCode(), Messages::DiskFull.code);
    EXPECT_EQ(copied, 0u);

    const auto unreadable = dir_->OpenI(u".", kShared);
    const Error read_error = Error(Messages::CannotReadFile);
    EXPECT_EQ(SimpleCopyFile(unreadable.get(), &file, 8).GetCode(), read_error.GetCode());
    EXPECT_EQ(SimpleCopyFile(nullptr, &file, 8).GetCode(), read_error.GetCode());
    EXPECT_EQ(SimpleCopyFile(&file, nullptr, 8).GetCode(), Messages::CannotWriteFile.code);
}

TEST_F(FileUtils, CreatesMissingDirectories) {
    Shell("mkdir a; touch file; ln -s a link");
    EXPECT_FALSE(MakeDirectoryTree(*dir_->OpenDir(u"a/b/c/d")));
    EXPECT_FALSE(MakeDirectoryTree(*dir_->OpenDir(u"a/b")));
    EXPECT_FALSE(MakeDirectoryTree(*dir_->OpenDir(u"link")));
    EXPECT_EQ(Shell("find a | sort"), "a\na/b\na/b/c\na/b/c/d\n");

    String too_long;
    // These 200,000 characters are far more than Linux takes as a path, so the call has to return
    // an error.
    for (int i = 0; i < 100'000; ++i) too_long += u"a/";
    EXPECT_TRUE(MakeDirectoryTree(*dir_->OpenDir(too_long)));

    const auto below_file = dir_->OpenDir(u"file/b/c");
    EXPECT_EQ(MakeDirectoryTree(*below_file).GetCode(), Messages::CannotCreateFile.code);
    EXPECT_TRUE(below_file->IsOk());
    Shell("ln -s nowhere broken; ln -s file file_link");
    for (const char16_t* path : {u"file", u"broken", u"file_link", u"broken/below"})
        EXPECT_EQ(MakeDirectoryTree(*dir_->OpenDir(path)).GetCode(), Messages::FileExists.code)
            << ToString(String(path));
    // The shell leaves a pattern without a match as it is, so this message shows that nothing was
    // created through the broken link.
    EXPECT_EQ(Shell("ls -d nowhere*"), "ls: cannot access 'nowhere*': No such file or directory\n");
}

TEST_F(FileUtils, FlushesDirectoriesOnADisk) {
    EXPECT_FALSE(FlushDirectory(*dir_));
    EXPECT_FALSE(FlushDirectory(*dir_->OpenDir(u"/proc"))) << "which has nothing to flush";
    EXPECT_EQ(FlushDirectory(*dir_->OpenDir(u"gone")).GetCode(), Messages::FileNotFound.code);
}

TEST_F(FileUtils, RemovesATreeAndNothingBehindItsLinks) {
    // Following a link would delete kept/file, opening the fifo could block, and the byte \351
    // makes a name that is not valid UTF-8.
    Shell(
        "mkdir kept; touch kept/file; mkdir -p tree/a/b/c tree/d; cd tree; touch x a/y a/b/.z; "
        "touch $(printf 'a/caf\\351'); mkfifo d/fifo; ln -s ../kept link; ln -s ../../kept a/link");
    const auto tree = dir_->OpenDir(u"tree");
    EXPECT_FALSE(RemoveDirectoryTree(*tree, TreeRemoval::Contents));
    EXPECT_EQ(Shell("find . | sort"), ".\n./kept\n./kept/file\n./tree\n");
    Shell("mkdir -p tree/a/b; touch tree/a/x");
    EXPECT_FALSE(RemoveDirectoryTree(*tree));
    EXPECT_EQ(Shell("find . | sort"), ".\n./kept\n./kept/file\n");
    EXPECT_EQ(RemoveDirectoryTree(*tree).GetCode(), Messages::FileNotFound.code);

    Shell("ln -s kept tree");
    // Emptying the link would empty kept, so that is refused, while the full removal takes away
    // just the link itself.
    EXPECT_EQ(RemoveDirectoryTree(*tree, TreeRemoval::Contents).GetCode(),
              Messages::NotSupported.code);
    EXPECT_FALSE(RemoveDirectoryTree(*tree));
    EXPECT_EQ(Shell("find . | sort"), ".\n./kept\n./kept/file\n");
}

// In the time that each level takes, not the square of their number.
TEST_F(FileUtils, RemovesADeepTree) {
    Shell("mkdir tree");
    // Each level is made relative to the one before, as the whole path of over 6000 characters is
    // longer than Linux accepts.
    Descriptor inner(open((path_ + "/tree").c_str(), O_PATH));
    for (int i = 0; i < 3000; ++i) {
        ASSERT_EQ(mkdirat(inner.Get(), "d", 0755), 0);
        inner = Descriptor(openat(inner.Get(), "d", O_PATH));
    }
    const FewDescriptors few(100);
    EXPECT_FALSE(RemoveDirectoryTree(*dir_->OpenDir(u"tree")));
    EXPECT_EQ(Shell("ls -A"), "");
}

TEST_F(FileUtils, RemovesWhatItCan) {
    Shell("mkdir -p tree/a tree/b; touch tree/a/x tree/a/fixed tree/b/y");
    if (Shell("chattr +i tree/a/fixed") != "") GTEST_SKIP() << "needs immutable files";
    const Error error = RemoveDirectoryTree(*dir_->OpenDir(u"tree"));
    // The fixed file keeps itself and the two directories above it, but x and all of b must go.
    // The flag is cleared after the listing, since nobody can delete the file while it is set.
    EXPECT_EQ(Shell("find tree; chattr -i tree/a/fixed"), "tree\ntree/a\ntree/a/fixed\n");
    EXPECT_EQ(error.GetCode(), Messages::FileAccessDenied.code);
}

}  // namespace
}  // namespace Common
