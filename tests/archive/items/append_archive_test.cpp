/*
 * Backs up a changing folder tree several times into one archive and checks that the slices
 * restore the tree as it was at the time of their backup. Backup appends a slice and puts a plain
 * copy of the tree beside it; CheckSlices restores the slices in turn and compares them with these
 * copies.
 */
#include "archive/items/append_archive.h"

#include <gtest/gtest.h>

#include <fstream>

#include "archive/items/input_archive_impl.h"
#include "support/folder_archive.h"
#include "support/temporary_folder.h"

namespace ArchiveApi {
namespace {

using std::filesystem::path;

class FolderArchive : public testing::TestWithParam<const char*> {
protected:
    FolderArchive() { std::filesystem::create_directory(tree_); }

    // Replaces an existing file. Parent folders are made as needed, since the test removes one and
    // writes into it again later.
    void WriteFile(const path& name, const std::string& content) {
        std::filesystem::create_directories((tree_ / name).parent_path());
        std::ofstream(tree_ / name, std::ios::binary) << content;
    }
    // Opens the archive anew for one slice. Links are copied as links, because diff does not
    // follow them and would report a file in their place.
    void Backup() {
        AppendArchiveImpl archive(OpenArchiveFile(folder_.Path() / "meta", GetParam()),
                                  OpenArchiveFile(folder_.Path() / "data", GetParam()), 1);
        archive.GetArchiveOptions().SetDeduplication(true);
        BackupFolder(archive, tree_);
        archive.Save();
        const path copy = folder_.Path() / ("copy" + std::to_string(++count_));
        std::filesystem::copy(tree_, copy,
                              std::filesystem::copy_options::recursive |
                                  std::filesystem::copy_options::copy_symlinks);
    }
    void CheckSlices() {
        InputArchiveImpl archive(OpenArchiveFile(folder_.Path() / "meta", GetParam()),
                                 OpenArchiveFile(folder_.Path() / "data", GetParam()));
        const auto slices = GetSlices(archive);
        ASSERT_EQ(slices.size(), count_);
        for (size_t i = 0; i != slices.size(); ++i) {
            const path back = folder_.Path() / "back";
            // Emptied for each slice, or files that a later slice lacks would remain and show up
            // as differences.
            std::filesystem::remove_all(back);
            std::filesystem::create_directory(back);
            RestoreSlice(*slices[i], back);
            const path copy = folder_.Path() / ("copy" + std::to_string(i + 1));
            EXPECT_EQ(
                system(("diff -r --no-dereference " + copy.string() + " " + back.string()).c_str()),
                0);
        }
    }

    TemporaryFolder folder_;
    const path tree_ = folder_.Path() / "tree";
    size_t count_ = 0;
};

INSTANTIATE_TEST_SUITE_P(Passwords, FolderArchive, testing::Values("", "secret"));

TEST_P(FolderArchive, ATreeThatChangesComesBack) {
    for (int i = 0; i != 10; ++i) {
        // a/0 is empty and a/3 has 300,000 times 'd'. At i = 5 the whole folder goes, a/5
        // included, so the sixth slice lacks it and later ones have only a/6 onwards.
        WriteFile("a/" + std::to_string(i), std::string(100'000 * i, char('a' + i)));
        WriteFile("changing", "now it is " + std::to_string(i));
        if (i == 3) std::filesystem::create_symlink("changing", tree_ / "link");
        if (i == 5) std::filesystem::remove_all(tree_ / "a");
        Backup();
    }
    CheckSlices();
}

}  // namespace
}  // namespace ArchiveApi
