#include "core/file/memory_file.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

std::string Read(i_file& file, size_t size) {
    std::string text(size, '\0');
    size_t count;
    file.Read(text.data(), size, count);
    return text.substr(0, count);
}

TEST(MemoryFile, FillsGapsWithZeros) {
    MemoryFile file;
    EXPECT_EQ(file.GetData(), nullptr);
    file.Seek(5);
    Write(file, "abc", 3);
    EXPECT_EQ(file.SeekRel(0), 8u);
    file.Truncate(9);
    file.Truncate(7);
    file.Truncate(8);
    EXPECT_EQ(file.GetSize(), 8u);
    EXPECT_EQ(std::string(file.GetData(), 8), std::string("\0\0\0\0\0ab\0", 8));

    file.SeekRel(-2);
    Write(file, "xyz", 3);
    EXPECT_EQ(file.SeekEnd(-4), 5u);
    EXPECT_EQ(Read(file, 9), "axyz");
}

TEST(MemoryFile, EndsAtItsLimit) {
    MemoryFile file;
    size_t count = 1;
    file.Seek(0x40000000);
    file.Write("ab", 2, count);
    EXPECT_EQ(count, 0u);
    file.Seek(-1);
    file.Write("ab", 2, count);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(Read(file, 1), "");
    EXPECT_TRUE(file.IsOk());
    EXPECT_EQ(file.GetSize(), 0u);

    file.Seek(0x3FFFFFFF);
    Write(file, "ab", 2);
    EXPECT_EQ(file.GetSize(), 0x40000000u);
    EXPECT_EQ(file.TakeError().GetCode(), Messages::DiskFull.code);
    for (const int64_t size : {int64_t{-1}, int64_t{0x40000001}}) {
        file.Truncate(size);
        EXPECT_EQ(file.TakeError().GetCode(), Messages::CannotWriteFile.code);
    }
}

TEST(BufIfile, ReadsFromAnyPosition) {
    std::string bytes = "0123456789";
    buf_ifile borrowed(bytes.data(), bytes.size());
    buf_ifile copied(bytes.data(), bytes.size(), true);
    bytes[8] = 'x';
    EXPECT_EQ(borrowed.SeekEnd(-2), 8u);
    EXPECT_EQ(Read(borrowed, 5), "x9");
    EXPECT_EQ(Read(borrowed, 5), "");
    copied.Seek(8);
    EXPECT_EQ(Read(copied, 1), "8");
    EXPECT_EQ(copied.GetSize(), 10u);
    copied.SeekRel(-20);
    EXPECT_EQ(Read(copied, 5), "");
    EXPECT_TRUE(copied.IsOk());
}

}  // namespace
}  // namespace Common
