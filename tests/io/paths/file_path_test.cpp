/*
 * Checks functions that split, join and change file paths as text; the paths needn't exist.
 * Splitting and building undo each other except for repeated and trailing slashes, which are lost.
 * A refused path gives a chain of errors, from the operation that failed to the cause, and
 * GetCodes turns this chain into a list that can be compared at once.
 */
#include "io/paths/file_path.h"

#include <gtest/gtest.h>

#include <functional>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::String;

// The codes of an error and its reasons, the outermost first.
std::vector<uint32_t> GetCodes(Common::Error error) {
    std::vector<uint32_t> codes;
    // An error without a reason returns an empty one, which ends the loop.
    for (; error; error = error.GetReason()) codes.push_back(error.GetCode());
    return codes;
}

TEST(FileNameParsing, SplitsPathsAndBuildsThemAgain) {
    // An empty root marks a relative path. Dots are kept as ordinary components, not resolved, and
    // a backslash is part of a name.
    const struct {
        String path, root;
        std::vector<String> components;
        String rebuilt;
    } cases[] = {
        {u"/", u"/", {}, u"/"},
        {u"//a", u"/", {u"a"}, u"/a"},
        {u"a/b/", u"", {u"a", u"b"}, u"a/b"},
        {u"/a//b//", u"/", {u"a", u"b"}, u"/a/b"},
        {u"./a/../b\\c", u"", {u".", u"a", u"..", u"b\\c"}, u"./a/../b\\c"},
    };
    for (const auto& [path, root, components, rebuilt] : cases) {
        const FilePathParts parts = SplitFilePath(path);
        EXPECT_EQ(parts.root, root);
        EXPECT_EQ(parts.components, components);
        EXPECT_EQ(BuildFilePath(parts), rebuilt);
        EXPECT_EQ(IsRelativePath(path), root.empty());
    }
}

TEST(FileNameParsing, GivesPartsOfAPath) {
    const struct {
        // Default arguments don't work through a function pointer, so the Here parameter is
        // spelled out and passed as {} below.
        String (*operation)(const String&, Common::Here);
        // The extension begins after the last dot of the last component, so the dot in "d.e/x"
        // doesn't count, and ".profile" is all extension with an empty base name. For the parent,
        // "a/b/" is treated like "a/b", whereas ExtractFileName refuses it in a later test.
        String path, result;
    } cases[] = {
        {ExtractFileName, u"/a/b.c", u"b.c"},
        {ExtractFilePath, u"/a/b", u"/a/"},
        {ExtractFilePath, u"/a", u"/"},
        {ExtractFilePath, u"a/b/", u"a/"},
        {ExtractFilePath, u"/a//b", u"/a/"},
        {ExtractFileExtension, u"d.e/x.tar.gz", u"gz"},
        {ExtractFileExtension, u"d.e/x", u""},
        {ExtractFileExtension, u".profile", u"profile"},
        {ExtractBaseFileName, u"/x.tar.gz", u"x.tar"},
        {ExtractBaseFileName, u"x", u"x"},
        {ExtractBaseFileName, u".profile", u""},
        {ExtractRootPath, u"//a", u"/"},
        {ExtractRelativePath, u"//a/b", u"a/b"},
    };
    for (const auto& [operation, path, result] : cases) EXPECT_EQ(operation(path, {}), result);
}

TEST(FileNameParsing, JoinsPaths) {
    // Exactly one slash stands between the parts, whether the first brings its own or not, and a
    // trailing one is dropped.
    EXPECT_EQ(ConcatFilePath(u"/a/", u"b"), u"/a/b");
    EXPECT_EQ(ConcatFilePath(u"/", u"b/c"), u"/b/c");
    EXPECT_EQ(ConcatFilePath(u"a", u"b/"), u"a/b");
    EXPECT_EQ(ReplaceFileExtension(u"/d/x.txt", u"log"), u"/d/x.log");
    EXPECT_EQ(ReplaceFileExtension(u"/x", u"gz"), u"/x.gz");
    // An empty extension takes the dot away too.
    EXPECT_EQ(ReplaceFileExtension(u"x.txt", u""), u"x");
}

TEST(FileNameParsing, SaysWhyAPathIsRefused) {
    const struct {
        std::function<void()> operation;
        // The outermost code comes first. For "a/" the list has three, because
        // ExtractFileExtension passes on the whole error of ExtractFileName, 0x15D013D with its
        // own reason.
        std::vector<uint32_t> codes;
    } cases[] = {
        {[] { SplitFilePath(u""); }, {0x15D0142, 0x15D0134}},
        {[] { SplitFilePath(u"//"); }, {0x15D0142, 0x15D0134}},
        {[] { BuildFilePath({}); }, {0x15D0147, 0x15D0134}},
        {[] {
             // A root may be empty or "/", but not hold a name.
             BuildFilePath({u"/x", {}});
         },
         {0x15D0147, 0x15D014D}},
        {[] {
             // A slash inside a component would make two of it when the path is split again, so it
             // is refused, as is an empty component in the next case.
             BuildFilePath({u"", {u"a/b"}});
         },
         {0x15D0147, 0x15D0149}},
        {[] {
             BuildFilePath({u"", {u"a", u""}});
         },
         {0x15D0147, 0x15D013B}},
        {[] { ExtractFileName(u"/"); }, {0x15D013D, 0x15D013B}},
        {[] { ExtractFileName(u"a/b/"); }, {0x15D013D, 0x15D013B}},
        {[] { ExtractFilePath(u"/"); }, {0x15D013E, 0x15D013B}},
        {[] { ExtractFilePath(u"a"); }, {0x15D013E, 0x15D013B}},
        {[] { ExtractFileExtension(u"a/"); }, {0x15D0143, 0x15D013D, 0x15D013B}},
        {[] { ConcatFilePath(u"a", u"/b"); }, {0x15D0141, 0x15D0148}},
        {[] { ExtractRootPath(u"a"); }, {0x15D0140, 0x15D013B}},
        {[] { IsRelativePath(u""); }, {0x15D0152, 0x15D0134}},
    };
    for (const auto& [operation, codes] : cases) {
        const Common::Error error = ThrownError(operation);
        EXPECT_EQ(GetCodes(error), codes);
        // The error names the file of the caller, not the one where the path functions are
        // written.
        EXPECT_STREQ(error.GetLocation().file, "tests/io/paths/file_path_test.cpp");
    }
    EXPECT_EQ(ThrownError([] {
                  BuildFilePath({u"", {u"a/b"}});
              })
                  .GetReason()
                  .GetMessage(),
              u"File path component 'a/b' contains forbidden symbol '/'.");
}

}  // namespace
}  // namespace VizOdiziv
