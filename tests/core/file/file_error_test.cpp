#include "core/file/file_error.h"

#include <gmock/gmock.h>

#include "core/file/messages.h"

namespace Common {
namespace {

using testing::StrEq;

TEST(FileError, TellsWhatTheSystemSaidOrElseWhatFailed) {
    const struct {
        int error_number;
        ErrorText failure;
        ErrorText expected;
    } cases[] = {
        {ENOENT, Messages::CannotOpenFile, Messages::FileNotFound},
        {EACCES, Messages::CannotOpenFile, Messages::FileAccessDenied},
        {EACCES, Messages::CannotLockFile, Messages::CannotLockFile},
        {ENOSPC, Messages::CannotCreateFile, Messages::DiskFull},
        {EDQUOT, Messages::CannotWriteFile, Messages::DiskFull},
        {EROFS, Messages::CannotDeleteFile, Messages::FileReadOnly},
        {EIO, Messages::CannotReadFile, Messages::CannotReadFile},
        {0, Messages::EndOfFile, Messages::EndOfFile},
    };
    for (const auto& c : cases) {
        errno = c.error_number;
        const Error error = MakeFileError(c.failure);
        EXPECT_EQ(error.GetCode(), c.expected.code) << c.error_number;
        EXPECT_EQ(error.GetReason().GetCode(), 0xFFF1u);
        EXPECT_EQ(error.GetReason().GetNumberParameter("code"), uint64_t(c.error_number));
        EXPECT_THAT(error.GetLocation().function, StrEq("TestBody"));
    }
}

TEST(FileError, NamesItsPaths) {
    const Error one = MakeFileError(Messages::CannotOpenFile, "/a");
    EXPECT_THAT(one.GetParameterNames(), StrEq("path,$module"));
    EXPECT_THAT(one.GetAnsiParameter("path"), StrEq("/a"));
    const Error two = MakeFileError(Messages::CannotRenameFile, "/a", "/b");
    EXPECT_THAT(two.GetParameterNames(), StrEq("path1,path2,$module"));
    EXPECT_THAT(two.GetAnsiParameter("path2"), StrEq("/b"));
}

}  // namespace
}  // namespace Common
