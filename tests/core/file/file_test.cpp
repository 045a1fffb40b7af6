#include "core/file/file.h"

#include <gtest/gtest.h>

#include "core/file/memory_file.h"
#include "core/file/posix_folder.h"

namespace Common {
namespace {

class FileCopy : public PosixFolder {};

TEST_F(FileCopy, CopiesInBlocks) {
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

TEST_F(FileCopy, CopiesToTheEndHoweverLittleARead) {
    struct ShortReads : i_file {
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

TEST_F(FileCopy, StopsCopyingAtAnError) {
    MemoryFile file;
    Write(file, "0123456789", 10);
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

}  // namespace
}  // namespace Common
