/*
 * Checks a walk through a directory tree: that it finds what find does, can skip a directory or go
 * on from a path, and copes with deep trees, moved trees and failing listings. Many tests take one
 * full walk as the measure and expect a later one to give exactly its remaining steps. That works
 * only while the listed folders stay unchanged, since the order is that of the listings.
 */
#include "core/file/tree_walk.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <sstream>

#include "core/file/posix_folder.h"

namespace Common {
namespace {

using testing::ElementsAre;

class FilesIteratorTest : public PosixFolder {
protected:
    // The link to a directory must be reported as an entry and not be entered.
    FilesIteratorTest() { Shell("mkdir -p a/b/c d; touch x a/y a/b/z a/b/c/w; ln -s a link"); }

    // The path of each step below the folder; directories end in "/".
    std::vector<std::string> Walk(FilesIterator& files) const {
        // For a directory itself Next gives an empty name, so its path ends in the "/" of
        // GetDirPath. Cutting off the folder leaves paths such as "/a/y" and "/a/b/".
        std::vector<std::string> paths;
        i_dir* directory;
        String name;
        while (files.Next(directory, name))
            paths.push_back(Utf8FromUtf16(directory->GetDirPath() + name).substr(path_.size()));
        return paths;
    }
    std::vector<std::string> Find(const std::string& options) const {
        std::vector<std::string> paths;
        std::istringstream output(Shell("find . " + options));
        // find begins its paths with ".", so "./a/y" becomes "/a/y", the form that Walk gives.
        for (std::string line; std::getline(output, line);) paths.push_back(line.substr(1));
        return paths;
    }
};

TEST_F(FilesIteratorTest, VisitsWhatFindFinds) {
    const std::string format = " -type d -printf '%p/\\n' -o -printf '%p\\n'";
    const struct {
        FilesIterator::Options options;
        std::string find;
    } cases[] = {
        {{}, "-mindepth 1" + format},
        {{.reports_root = true}, format},
        {{.hides_directories = true, .reports_root = true}, "! -type d"},
    };
    // The last case shows that hiding directories also hides the root, even if that is to be
    // reported.
    for (const auto& c : cases) {
        FilesIterator files(*dir_, c.options);
        const auto paths = Walk(files);
        EXPECT_THAT(paths, testing::UnorderedElementsAreArray(Find(c.find)));
        EXPECT_TRUE(files.IsOk());
        EXPECT_EQ(Walk(files), paths) << "after the end it begins anew";
    }
}

TEST_F(FilesIteratorTest, LeavesADirectoryOut) {
    FilesIterator files(*dir_);
    std::vector<String> names;
    while (files.Advance()) {
        // Without a current iterator the walk has just entered a directory, which is the moment to
        // skip it. This leaves out z, c and w.
        if (files.GetCurrentIterator())
            names.push_back(files.GetCurrentIterator()->GetName());
        else if (files.GetDir()->GetDirPath().ends_with(u"/b/"))
            files.SkipDir();
    }
    EXPECT_THAT(names, testing::UnorderedElementsAre(u"x", u"y", u"link"));
    // After the end there is no directory to give, and the walk is left with an error.
    EXPECT_EQ(files.GetDir(), nullptr);
    EXPECT_EQ(files.TakeError().GetCode(), Messages::InvalidUsage.code);
}

TEST_F(FilesIteratorTest, GoesOnFromAPath) {
    FilesIterator files(*dir_);
    String path;
    EXPECT_FALSE(files.GetRelativePath(path));
    // Names must match exactly, case included, with no empty part. A file or a link can't serve as
    // a directory on the way, though a/y itself exists. A failed call leaves the walk without a
    // position.
    for (const char16_t* missing : {u"", u"/a", u"a//y", u"a/Y", u"x/y", u"link/y", u"a/"}) {
        EXPECT_FALSE(files.SetRelativePath(missing)) << ToString(String(missing));
        EXPECT_FALSE(files.GetRelativePath(path));
    }

    ASSERT_TRUE(files.SetRelativePath(u"a/b/c"));
    // From a directory the next step leads into it, and w is all that c holds.
    EXPECT_TRUE(files.Advance());
    EXPECT_TRUE(files.GetRelativePath(path));
    EXPECT_EQ(path, u"a/b/c/w");

    // From each file on, the walk is the rest of the whole walk.
    files.Reset();
    const auto all = Walk(files);
    for (size_t i = 0; i < all.size(); ++i) {
        if (all[i].ends_with('/')) continue;
        ASSERT_TRUE(files.SetRelativePath(Utf16FromUtf8(all[i].substr(1)))) << all[i];
        EXPECT_EQ(Walk(files), std::vector(all.begin() + i + 1, all.end()));
    }
}

// Users can nest folders without limit.
TEST_F(FilesIteratorTest, HoldsFewDirectoriesOpen) {
    // Each level has files beside the folder n that leads deeper, so the walk must come back to
    // all of them. With 150 levels and 100 descriptors it can't keep each level open.
    Shell("for i in $(seq 150); do mkdir m n; touch a z; cd n; done");
    const std::string format =
        " -mindepth 1 -type d -printf '%p/\\n' -o -mindepth 1 -printf '%p\\n'";
    const auto expected = Find(format);
    const FewDescriptors few(100);
    FilesIterator files(*dir_);
    const auto all = Walk(files);
    EXPECT_THAT(all, testing::UnorderedElementsAreArray(expected));
    EXPECT_TRUE(files.IsOk());

    // Each level adds "/n" to the path, so more than 200 characters means a file at least 100
    // levels down.
    const auto middle = std::ranges::find_if(
        all, [](const std::string& path) { return path.size() > 200 && path.ends_with("/z"); });
    ASSERT_TRUE(files.SetRelativePath(Utf16FromUtf8(middle->substr(1))));
    String path;
    EXPECT_TRUE(files.GetRelativePath(path));
    EXPECT_EQ("/" + Utf8FromUtf16(path), *middle);
    EXPECT_EQ(Walk(files), std::vector(middle + 1, all.end()));
}

TEST_F(FilesIteratorTest, StaysInTheTreeThatItEntered) {
    Shell("for i in $(seq 9); do mkdir -p tree/$i; touch tree/$i/old; done");
    Shell("cd tree; for i in $(seq 50); do mkdir n; cd n; done");
    const auto tree = dir_->OpenDir(u"tree");
    FilesIterator files(*tree, {.reports_root = true});
    const auto all = Walk(files);
    const auto deepest = std::ranges::max_element(all, {}, &std::string::size);
    i_dir* root;
    String name;
    // The first step is the root. One Advance for each path before the deepest then leaves the
    // walk standing on the deepest.
    files.Next(root, name);
    for (auto path = all.begin(); path < deepest; ++path) files.Advance();

    const uint64_t inode = root->GetSelfIterator()->GetInode();
    // Another tree now has the old path. The walk must go on in the directories that it entered,
    // where the files are called old, and still give the paths from before the move.
    Shell("mv tree moved; for i in $(seq 9); do mkdir -p tree/$i; touch tree/$i/new; done");
    EXPECT_EQ(root->OpenDir(u"1")->GetIterator()->GetName(), u"old");
    EXPECT_EQ(root->GetSelfIterator()->GetInode(), inode);
    EXPECT_EQ(Walk(files), std::vector(deepest + 1, all.end()));
}

TEST_F(FilesIteratorTest, TellsWhatItCouldNotList) {
    FilesIterator files(*dir_);
    Walk(files);
    i_dir* directory;
    String name;
    // Goes on to the next directory, which is the step with an empty name.
    do {
        ASSERT_TRUE(files.Next(directory, name));
    } while (!name.empty());
    // The first error of a process needs descriptors, and so do the sanitizer's first checks.
    directory->TakeError();
    files.SetError(Error(Messages::CannotOpenFile));
    files.TakeError();
    // From here on nothing can be opened. The walk must still come to its end and keep the error
    // for the caller.
    const FewDescriptors none(0);
    while (files.Next(directory, name)) continue;
    EXPECT_EQ(files.TakeError().GetCode(), Messages::CannotOpenFile.code);
}

TEST_F(FilesIteratorTest, KeepsTheErrorOfABrokenListingAndGoesOn) {
    FilesIterator files(*dir_);
    const auto all = Walk(files);
    ASSERT_TRUE(files.SetRelativePath(u"a/b/c/w"));
    // The walk stands on w, so the listing of c is open and its next read fails. As w is the only
    // entry there, no step is lost.
    BreakListings(path_ + "/a/b/c");

    const auto last = std::ranges::find(all, "/a/b/c/w");
    EXPECT_EQ(Walk(files), std::vector(last + 1, all.end()));
    // The error has outlasted all the steps after it.
    EXPECT_EQ(files.TakeError().GetCode(), Messages::CannotReadFile.code);
}

}  // namespace
}  // namespace Common
