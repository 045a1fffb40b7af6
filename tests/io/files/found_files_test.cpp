/*
 * Checks that a recursive walk that breaks off throws its error and is then at its end, so it
 * can't pass for a complete one, and that a null directory gives an empty walk.
 */
#include "io/files/found_files.h"

#include "core/file/posix_folder.h"
#include "support/thrown_error.h"

namespace FileSystem {
namespace {

class TreeItems : public Common::PosixFolder {};

TEST_F(TreeItems, EndWithTheErrorOfAnIncompleteWalk) {
    Shell("touch a");
    const auto items = CreateRecursiveItemIterator(dir_->OpenDir(u"."));
    items->Next();
    EXPECT_NE(dynamic_cast<RegularFile*>(items->GetCurrent().get()), nullptr);
    Common::BreakListings(path_);
    EXPECT_TRUE(ThrownError([&] { items->Next(); }));
    EXPECT_FALSE(items->IsValid());
}

TEST(Items, AreNoneWithoutADirectory) {
    EXPECT_FALSE(CreateRecursiveItemIterator(nullptr)->IsValid());
}

}  // namespace
}  // namespace FileSystem
