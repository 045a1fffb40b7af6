/*
 * Checks creating, flushing and removing directory trees in a temporary folder, mostly by
 * comparing what the shell lists afterwards. Results are Error objects, so EXPECT_FALSE means
 * success. The program has its own readdir, which passes calls on to the C library and lets a test
 * alter entries on their way.
 */
#include "core/file/directory_tree.h"

#include <dirent.h>
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <functional>

#include "core/file/posix_folder.h"

// Empty unless a test sets it, and to be emptied before the variables that it captured go out of
// scope.
static std::function<void(dirent&)> g_change_listed;

// A definition in the program goes before that of the C library, and RTLD_NEXT finds the one
// behind it. The null at the end of a listing is passed on unchanged.
extern "C" dirent* readdir(DIR* listing) {
    static const auto next = reinterpret_cast<decltype(&readdir)>(dlsym(RTLD_NEXT, "readdir"));
    dirent* const entry = next(listing);
    if (entry && g_change_listed) g_change_listed(*entry);
    return entry;
}

namespace Common {
namespace {

class DirectoryTree : public PosixFolder {};

TEST_F(DirectoryTree, CreatesMissingDirectories) {
    Shell("mkdir a; touch file; ln -s a link");
    // Missing parents are made too, and a directory that exists, even behind a link, is a success.
    EXPECT_FALSE(MakeDirectoryTree(*dir_->OpenDir(u"a/b/c/d")));
    EXPECT_FALSE(MakeDirectoryTree(*dir_->OpenDir(u"a/b")));
    EXPECT_FALSE(MakeDirectoryTree(*dir_->OpenDir(u"link")));
    EXPECT_EQ(Shell("find a | sort"), "a\na/b\na/b/c\na/b/c/d\n");

    String too_long;
    // 200,000 characters are far beyond the 4096 that Linux takes in a path, so this must come
    // back as an error.
    for (int i = 0; i < 100'000; ++i) too_long += u"a/";
    EXPECT_TRUE(MakeDirectoryTree(*dir_->OpenDir(too_long)));

    const auto below_file = dir_->OpenDir(u"file/b/c");
    EXPECT_EQ(MakeDirectoryTree(*below_file).GetCode(), Messages::CannotCreateFile.code);
    // The error is returned and not left in the folder object.
    EXPECT_TRUE(below_file->IsOk());
    Shell("ln -s nowhere broken; ln -s file file_link");
    // A link that leads nowhere counts as existing, and its target must not be created through it,
    // as the listing below proves.
    for (const char16_t* path : {u"file", u"broken", u"file_link", u"broken/below"})
        EXPECT_EQ(MakeDirectoryTree(*dir_->OpenDir(path)).GetCode(), Messages::FileExists.code)
            << ToString(String(path));
    EXPECT_EQ(Shell("ls -d nowhere*"), "ls: cannot access 'nowhere*': No such file or directory\n");
}

TEST_F(DirectoryTree, FlushesDirectoriesOnADisk) {
    EXPECT_FALSE(FlushDirectory(*dir_));
    EXPECT_FALSE(FlushDirectory(*dir_->OpenDir(u"/proc"))) << "which has nothing to flush";
    EXPECT_EQ(FlushDirectory(*dir_->OpenDir(u"gone")).GetCode(), Messages::FileNotFound.code);
}

TEST_F(DirectoryTree, RemovesATreeAndNothingBehindItsLinks) {
    // The tree has a hidden file, a name that is not UTF-8 (octal 351 is a lone byte 0xE9), a
    // fifo, and links to a directory outside that must survive.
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

    // Now the tree itself is a link. Emptying it would reach into `kept` and is refused, while
    // removing it takes away just the link.
    Shell("ln -s kept tree");
    EXPECT_EQ(RemoveDirectoryTree(*tree, TreeRemoval::Contents).GetCode(),
              Messages::NotSupported.code);
    EXPECT_FALSE(RemoveDirectoryTree(*tree));
    EXPECT_EQ(Shell("find . | sort"), ".\n./kept\n./kept/file\n");
}

// Some file systems list names only; each entry is then asked what it is, if it is still there.
TEST_F(DirectoryTree, RemovesWhatIsLeftWhenAnEntryVanishes) {
    Shell("mkdir -p tree/a; touch tree/b tree/c tree/d");
    bool has_vanished = false;
    g_change_listed = [&](dirent& entry) {
        // Without a type, the code under test must ask for it by name, and the first name listed
        // is gone by then.
        entry.d_type = DT_UNKNOWN;
        // The dot entries return before the exchange, so the flag is set by the first real name.
        // Whichever it is can be removed, since `a` is an empty directory.
        if (entry.d_name[0] == '.' || std::exchange(has_vanished, true)) return;
        std::filesystem::remove(path_ + "/tree/" + entry.d_name);
    };
    EXPECT_FALSE(RemoveDirectoryTree(*dir_->OpenDir(u"tree")));
    g_change_listed = nullptr;
    EXPECT_TRUE(has_vanished);
    EXPECT_EQ(Shell("ls -A"), "");
}

// In the time that each level takes, not the square of their number.
TEST_F(DirectoryTree, RemovesADeepTree) {
    Shell("mkdir tree");
    // The levels are made relative to a descriptor, because their path would grow to 6000
    // characters, more than one call takes.
    Descriptor inner(open((path_ + "/tree").c_str(), O_PATH));
    for (int i = 0; i < 3000; ++i) {
        ASSERT_EQ(mkdirat(inner.Get(), "d", 0755), 0);
        inner = Descriptor(openat(inner.Get(), "d", O_PATH));
    }
    // With 3000 levels, the removal can't keep a descriptor open for each.
    const FewDescriptors few(100);
    EXPECT_FALSE(RemoveDirectoryTree(*dir_->OpenDir(u"tree")));
    EXPECT_EQ(Shell("ls -A"), "");
}

TEST_F(DirectoryTree, RemovesWhatItCan) {
    Shell("mkdir -p tree/a tree/b; touch tree/a/x tree/a/fixed tree/b/y");
    if (Shell("chattr +i tree/a/fixed") != "") GTEST_SKIP() << "needs immutable files";
    // The immutable file must not stop the rest: `x` and `b` go, and the error is still reported.
    // The flag is cleared right after the listing so that the folder can be cleaned up.
    const Error error = RemoveDirectoryTree(*dir_->OpenDir(u"tree"));
    EXPECT_EQ(Shell("find tree; chattr -i tree/a/fixed"), "tree\ntree/a\ntree/a/fixed\n");
    EXPECT_EQ(error.GetCode(), Messages::FileAccessDenied.code);
}

}  // namespace
}  // namespace Common
