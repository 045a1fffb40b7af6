#include "io/files/cached_ri_file.h"

#include <gtest/gtest.h>

#include "io/files/file_delegate.h"
#include "io/files/file_stub.h"
#include "support/file_driver.h"
#include "support/short_reading_file.h"

namespace VizOdiziv {
namespace {

using namespace Common;

std::string Read(i_file& file, size_t size) {
    std::string bytes(size, '\0');
    file.Read(bytes.data(), size, size);
    return bytes.substr(0, size);
}

// Notes what is read of it.
class WatchedFile final : public RIFileDelegate {
public:
    using RIFileDelegate::RIFileDelegate;
    void Read(void* buffer, size_t size, size_t& count) override {
        count = 0;
        reads += std::to_string(SeekRel(0)) + "+" + std::to_string(size) + " ";
        if (size > longest_read) return SetError(Error(Messages::CannotReadFile));
        RIFileDelegate::Read(buffer, size, count);
    }
    std::string reads;
    size_t longest_read = ~size_t{0};  // longer ones fail
};

TEST(CachedRIFile, ReadsEachBlockOnceAsLongAsTheCacheKeepsIt) {
    const auto file = std::make_shared<WatchedFile>(MakePlainFile("0123456789abcdefghijklm"));
    const std::shared_ptr<BlockCache> cache = CreateLruBlockCache(10, 2);
    const auto cached = CreateCachedRIFile(file, cache);
    cached->Seek(8);
    EXPECT_EQ(Read(*cached, 5), "89abc");
    cached->Rewind();
    EXPECT_EQ(Read(*cached, 20), "0123456789abcdefghij");
    EXPECT_EQ(file->reads, "0+10 10+10 ");
    EXPECT_EQ(Read(*cached, 20), "klm");
    EXPECT_EQ(file->reads, "0+10 10+10 20+3 ");

    const auto other = CreateCachedRIFile(file, cache);
    EXPECT_EQ(Read(*other, 3), "012");
    EXPECT_EQ(file->reads, "0+10 10+10 20+3 0+10 ") << "each has its own blocks";
    EXPECT_EQ(Read(*cached, 1), "") << "each has its own position";
}

TEST(CachedRIFile, KeepsLongRowsOfBlocksOutOfTheCache) {
    std::string content;
    for (int i = 0; i < 405; ++i) content += char('!' + i % 89);
    const auto file = std::make_shared<WatchedFile>(MakePlainFile(content));
    const std::shared_ptr<BlockCache> cache = CreateLruBlockCache(10, 33);
    const auto other = CreateCachedRIFile(file, cache), cached = CreateCachedRIFile(file, cache);
    Read(*other, 10);
    std::string bytes;
    while (bytes.size() < content.size()) bytes += Read(*cached, 7);
    EXPECT_EQ(bytes, content);

    file->reads.clear();
    other->Rewind();
    EXPECT_EQ(Read(*other, 10), content.substr(0, 10));
    cached->Seek(401);
    EXPECT_EQ(Read(*cached, 9), content.substr(401));
    cached->Rewind();
    EXPECT_EQ(Read(*cached, 320), content.substr(0, 320));
    EXPECT_EQ(file->reads, "");
    cached->Seek(385);
    EXPECT_EQ(Read(*cached, 99), content.substr(385));
    EXPECT_EQ(file->reads, "380+10 390+10 400+5 ");
}

// A disk may try for seconds, each time. But a network error passes.
TEST(CachedRIFile, ReadsNoBlockAgainThatFailedTwiceInARow) {
    const auto file = std::make_shared<WatchedFile>(MakePlainFile("0123456789abcdefghij"));
    std::unique_ptr<ri_file> cached;
    const auto open = [&] { cached = CreateCachedRIFile(file, CreateLruBlockCache(10, 1)); };
    const auto read = [&](size_t longest_read) {
        file->longest_read = longest_read;
        file->reads.clear();
        cached->Seek(8);
        EXPECT_EQ(Read(*cached, 5), longest_read == 0 ? "" : "89abc");
        EXPECT_EQ(!!cached->TakeError(), longest_read == 0);
        return file->reads;
    };
    open();
    EXPECT_EQ(read(9), "0+10 8+2 10+10 10+3 ");
    EXPECT_EQ(read(10), "0+10 10+10 ");
    EXPECT_EQ(read(9), "0+10 8+2 ");  // the cache has the other one
    EXPECT_EQ(read(10), "0+10 10+10 ");
    open();
    for (int i = 0; i < 2; ++i) EXPECT_EQ(read(9), "0+10 8+2 10+10 10+3 ");
    EXPECT_EQ(read(9), "8+2 10+3 ");
    open();
    EXPECT_EQ(read(0), "0+10 8+2 ");
    EXPECT_EQ(read(0), "8+2 ");
}

TEST(CachedRIFile, FillsItsBlocksFromAFileThatReadsShort) {
    const std::string content(1000, 'c');
    const auto file = std::make_shared<ShortReadingFile>(MakePlainFile(content));
    DriveBesidePlainFile(*CreateCachedRIFile(file, CreateLruBlockCache(300, 2)), content);
}

TEST(CachedRIFile, FailsWhenTheFileBecameShorter) {
    const std::shared_ptr<rio_file> file = MakePlainFile("0123456789abcdef");
    const auto cached = CreateCachedRIFile(file, CreateLruBlockCache(10, 2));
    file->Truncate(12);
    EXPECT_EQ(Read(*cached, 16), "0123456789");
    EXPECT_EQ(cached->TakeError().GetCode(), Messages::CannotReadFile.code);

    file->SetError(Error(Messages::DriveNotReady));
    EXPECT_EQ(CreateCachedRIFile(file, CreateLruBlockCache(10, 2))->TakeError().GetCode(),
              Messages::DriveNotReady.code)
        << "without its size it would seem empty";
}

TEST(CachedRIFile, TellsWhyTheFileCannotBeRead) {
    class DamagedFile final : public RIFileDelegate {
    public:
        using RIFileDelegate::RIFileDelegate;
        void Read(void*, size_t, size_t& count) override {
            count = 0;
            SetError(Error(Messages::FileCorrupted).AddReason(Error(Messages::EndOfFile)));
        }
    };
    const auto file = std::make_shared<DamagedFile>(MakePlainFile("0123"));
    const auto cached = CreateCachedRIFile(file, CreateLruBlockCache(10, 2));
    EXPECT_EQ(Read(*cached, 4), "");
    EXPECT_TRUE(cached->TakeError().FindByCode(Messages::FileCorrupted.code));
}

TEST(CachedRIFile, TellsFarBlocksFromNearOnes) {
    constexpr int64_t kFar = int64_t{1} << 32;
    const std::shared_ptr<rio_file> file = MakePlainFile("near");
    file->Seek(kFar);
    Write(*file, "far!", 4);
    const auto cached = CreateCachedRIFile(file, CreateLruBlockCache(1, 100));
    EXPECT_EQ(Read(*cached, 4), "near");
    cached->Seek(kFar - 1);
    EXPECT_EQ(Read(*cached, 9), std::string("\0far!", 5));
}

TEST(PredefinedFile, RepeatsItsByte) {
    const auto file = CreatePredefinedFile('x', 10);
    for (const char* expected : {"xxxx", "xxxx", "xx", ""}) EXPECT_EQ(Read(*file, 4), expected);
}

}  // namespace
}  // namespace VizOdiziv
