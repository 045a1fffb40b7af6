#include "core/file/file_checks.h"

#include "core/file/memory_file.h"
#include "core/file/posix_folder.h"
#include "support/thrown_error.h"

namespace Common {
namespace {

TEST(FileChecks, ThrowTheErrorOfAnObjectAndLeaveItWithoutOne) {
    const struct {
        void (*check)(file_object&);
        uint32_t of_end;  // the code thrown for the end of the file
        uint32_t of_other;
    } cases[] = {
        {[](file_object& file) { EnsureFileObjectValid(file); }, 0x15D0130, 0x15D0130},
        {[](file_object& file) { EnsureFileValid(file); }, 0, 0x15D0130},
        {[](file_object& file) { GetFileSize(dynamic_cast<sized_file&>(file)); }, 0x15D0130,
         0x15D0130},
        {ThrowIfFileFailed, 0x40002, 0x40001},
    };
    for (const auto& [check, of_end, of_other] : cases) {
        buf_ifile file("", 0);
        check(file);

        file.SetError(Error(Messages::CannotReadFile));
        const Error other = ThrownError([&] { check(file); });
        EXPECT_EQ(other.GetCode(), of_other);
        EXPECT_TRUE(other.FindByCode(0x40001));
        EXPECT_TRUE(file.IsOk());

        file.SetError(Error(Messages::EndOfFile));
        EXPECT_EQ(ThrownError([&] { check(file); }).GetCode(), of_end);
        EXPECT_EQ(IsEndOfFileError(file), of_end == 0);
    }
}

TEST(FileChecks, KeepTheErrorOfWhatThrows) {
    buf_ifile file("abc", 3);
    KeepErrorOf(file, [&] { EXPECT_EQ(GetFileSize(file), 3u); });
    EXPECT_TRUE(file.IsOk());
    KeepErrorOf(file, [] { throw Error(Messages::CannotReadFile); });
    EXPECT_EQ(file.TakeError().GetCode(), 0x40001u);
}

class FileChecksInFolder : public PosixFolder {};

TEST_F(FileChecksInFolder, SayWhyAnObjectIsMissing) {
    const Error missing =
        ThrownError([&] { EnsureOpenedFileObject(dir_->OpenI(u"missing", kShared), *dir_); });
    EXPECT_EQ(missing.GetCode(), 0x15D0130u);
    EXPECT_EQ(missing.GetReason().GetCode(), 0x40011u);
    EXPECT_STREQ(missing.GetLocation().file, "tests/core/file/file_checks_test.cpp");
    EXPECT_TRUE(dir_->IsOk());

    const Error null = ThrownError([] { EnsureFileObjectNotNull(nullptr); });
    EXPECT_EQ(null.GetCode(), 0x15D0130u);
    EXPECT_EQ(null.GetReason().GetCode(), 0x40007u);
    dir_->SetError(Error(Messages::CannotReadFile));
    EnsureFileObjectNotNull(dir_.get());  // has an error, but is there

    const Error nameless = ThrownError([&] { EnsurePathIdentified({}, *dir_); });
    EXPECT_EQ(nameless.GetCode(), 0x15D0134u);
    EXPECT_EQ(nameless.GetReason().GetCode(), 0x40001u);

    EXPECT_EQ(GetFullPath(*DuplicateDir(*dir_)), Utf16FromUtf8(path_ + "/"));
}

}  // namespace
}  // namespace Common
