#include "core/file/os_path.h"

#include <gtest/gtest.h>

#include "core/file/posix_folder.h"

namespace Common {
namespace {

class OsPath : public PosixFolder {
protected:
    String At(const String& name) const { return JoinPath(Utf16FromUtf8(path_), name); }
};

TEST_F(OsPath, TakesPathsApart) {
    const struct {
        String path, directory, name;
    } cases[] = {{u"/a/b/c", u"/a/b", u"c"}, {u"/a", u"", u"a"}, {u"a", u"a", u"a"}};
    for (const auto& c : cases) {
        EXPECT_EQ(ExtractDirectory(c.path), c.directory);
        EXPECT_EQ(ExtractFileName(c.path), c.name);
    }
    EXPECT_EQ(JoinPath(u"/var/lib/", u"x"), u"/var/lib/x");
    EXPECT_EQ(JoinPath(u"/var/lib", u"x"), u"/var/lib/x");
    EXPECT_EQ(JoinPath(u"", u"x"), u"/x");
}

TEST_F(OsPath, KnowsTheDirectories) {
    const String program = Utf16FromUtf8(std::filesystem::read_symlink("/proc/self/exe"));
    setenv("HOME", "/root", 0);
    const String home = GetDirectoryPath(Utf16FromUtf8(std::getenv("HOME")));
    const struct {
        KnownDirectory id;
        String path;
    } cases[] = {
        {KnownDirectory::Module, ExtractDirectory(program)},
        {KnownDirectory::Temporary, u"/tmp/"},
        {KnownDirectory::State, u"/var/lib/"},
        {KnownDirectory::ProductState, u"/var/lib/Quorvan"},
        {KnownDirectory::Executable, ExtractDirectory(program)},
        {KnownDirectory::Home, home},
        {KnownDirectory::ProductHome, home + u"Quorvan"},
    };
    for (const auto& c : cases) EXPECT_EQ(QueryDirectoryFullPathByID(c.id), c.path);
    try {
        QueryDirectoryFullPathByID(KnownDirectory(8));
        FAIL();
    } catch (const Error& error) {
        EXPECT_EQ(error.GetCode(), 0x25E0001u);
    }
}

TEST_F(OsPath, CreatesAndFindsDirectories) {
    EXPECT_FALSE(DirectoryExist(At(u"a/b")));
    CreateDirectory(At(u"a/b"));
    CreateDirectory(At(u"a/b"));
    EXPECT_TRUE(DirectoryExist(At(u"a/b")));
    Shell("touch file");
    EXPECT_TRUE(DirectoryExist(At(u"file")));

    const String path = At(u"file/x");
    const auto expect_error = [&](auto call, uint32_t code) {
        try {
            call(path);
            FAIL();
        } catch (const Error& error) {
            EXPECT_EQ(error.GetCode(), code);
            EXPECT_EQ(error.GetWideParameter("path"), path);
            EXPECT_TRUE(error.GetReason());
        }
    };
    expect_error(DirectoryExist, 0x25E0003);
    expect_error(CreateDirectory, 0x25E000F);
}

}  // namespace
}  // namespace Common
