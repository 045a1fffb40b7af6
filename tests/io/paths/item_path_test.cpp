/*
 * Checks paths built from item names that may contain slashes and backslashes. AddChild escapes
 * the name and GetChild gives it back, so a path can be stored as text and taken apart later by
 * CreatePathBuilder or SplitPath.
 */
#include "io/paths/item_path.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

TEST(PathBuilder, TakesApartWhatItJoined) {
    const auto root = CreatePathBuilder(u"");
    const auto path = root->AddChild(u"home")->AddChild(uR"(a/b\)")->AddChild(u"c");
    EXPECT_EQ(path->GetPath(), uR"(home/a\/b\\/c)");
    EXPECT_EQ(path->GetChild(), u"c");

    const auto parent = CreatePathBuilder(path->GetPath())->GetParentPath();
    EXPECT_EQ(parent->GetChild(), uR"(a/b\)");
    EXPECT_EQ(parent->GetParentPath()->GetChild(), u"home");
    EXPECT_EQ(parent->GetParentPath()->GetParentPath()->GetPath(), u"");

    const auto steps = SplitPath(path->GetPath());
    ASSERT_EQ(steps.size(), 3u);
    EXPECT_EQ(steps[0].Name, u"home");
    EXPECT_EQ(steps[1].Name, uR"(a/b\)");
    // End is the length of the path up to and including this step: 11 for home/a\/b\\, counted
    // with the escape characters. Cutting the text there gives the path of the step.
    EXPECT_EQ(steps[1].End, parent->GetPath().size());
    EXPECT_EQ(steps[2].Name, u"c");
    EXPECT_EQ(steps[2].End, path->GetPath().size());
}

TEST(PathBuilder, RefusesEmptyNamesAndPaths) {
    // The empty path stands for the root, which has neither a name nor a parent.
    const auto root = CreatePathBuilder(u"");
    EXPECT_EQ(ThrownError([&] { root->AddChild(u""); }).GetCode(), 0x15D0515u);
    EXPECT_EQ(ThrownError([&] { root->GetChild(); }).GetCode(), 0x15D0517u);
    EXPECT_EQ(ThrownError([&] { root->GetParentPath(); }).GetCode(), 0x15D0517u);
}

}  // namespace
}  // namespace VizOdiziv
