#include "backup/local_copy.h"

#include <gtest/gtest.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "core/file/messages.h"
#include "core/file/posix_file.h"
#include "core/file/posix_folder.h"
#include "support/file_driver.h"
#include "support/short_reading_file.h"
#include "support/thrown_error.h"

namespace backupmedia {
namespace {

using namespace Common;
using VizOdiziv::RioFileDelegate;

constexpr off_t kOpenLockByte = 0x7FFFFFFFFFFFFFFD;
constexpr off_t kWriterLockByte = 0x7FFFFFFFFFFFFFFE;

class CachedStreams : public PosixFolder {
protected:
    void Save(const std::string& name, const std::string& bytes) {
        std::ofstream(path_ + "/" + name) << bytes;
    }
    std::string Load(const std::string& name) { return ContentsOf(*Open(name)); }

    std::unique_ptr<rio_file> Open(const std::string& name) {
        return std::make_unique<posix_file>(open((path_ + "/" + name).c_str(), O_RDWR), kShared);
    }
    std::unique_ptr<ri_file> OpenToRead() {
        return CreateReadOnlyCachedFile(Open("original"), Open("cache"));
    }
    std::unique_ptr<rio_file> OpenToWrite() {
        return CreateReadWriteCachedFile(Open("original"), Open("cache"));
    }

    // Whether another process would find the byte of the writer locked.
    bool IsWriterSeenOutside() {
        const pid_t process = fork();
        if (process == 0) {
            struct flock range = {};
            range.l_type = F_WRLCK;
            range.l_start = kWriterLockByte;
            range.l_len = 1;
            fcntl(open((path_ + "/cache").c_str(), O_RDWR), F_GETLK, &range);
            _exit(range.l_type != F_UNLCK);
        }
        int status = 0;
        waitpid(process, &status, 0);
        return WEXITSTATUS(status);
    }
};

TEST_F(CachedStreams, BringsTheTwoIntoStep) {
    const std::string end(0x10000, 'e');
    const struct {
        std::string original, cache, shown;
    } cases[] = {
        {"", "", ""},
        {"0123456789", "", "0123456789"},
        {"0123456789", "0123", "0123456789"},
        {"0123456789", "01x3", "0123456789"},
        {"0123456789", "012345678x", "0123456789"},
        {"0123", "0123456789", "0123"},  // the location was set back
        {"0123", "012x456789", "0123"},
        {"ab" + end, "xy" + end, "xy" + end},  // only the end is compared
        {"ab" + end + "c", "x", "ab" + end + "c"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.original.substr(0, 10) + " with " + c.cache.substr(0, 10));
        Save("original", c.original);
        Save("cache", c.cache);
        EXPECT_EQ(ContentsOf(*OpenToRead()), c.shown);
        Save("cache", c.cache);
        EXPECT_EQ(ContentsOf(*OpenToWrite()), c.shown);
        EXPECT_EQ(Load("cache"), c.shown);
        EXPECT_EQ(Load("original"), c.original);
    }
}

TEST_F(CachedStreams, BehaveAsPlainFiles) {
    const std::string contents(5000, 'c');
    Save("original", contents);
    Save("cache", contents.substr(0, 1000));
    auto piecemeal = std::make_unique<ShortReadingFile>(Open("original"));
    DriveBesidePlainFile(*CreateReadOnlyCachedFile(std::move(piecemeal), Open("cache")), contents);

    Driven driven = DriveBesidePlainFile(*OpenToWrite(), contents);
    EXPECT_EQ(Load("original"), driven.contents);
    EXPECT_EQ(Load("cache"), driven.contents);

    // Whatever fails on the way to the original, the cache must not have what it lacks.
    auto original = std::make_unique<FailingFile>(Open("original"));
    const size_t& failures = original->failures;
    const auto cached = CreateReadWriteCachedFile(std::move(original), Open("cache"));
    driven = DriveBesidePlainFile(*cached, driven.contents);
    EXPECT_EQ(driven.failures, failures);
    EXPECT_GT(failures, 0u);
    EXPECT_EQ(Load("original"), driven.contents);
    EXPECT_EQ(Load("cache"), driven.contents);
}

TEST_F(CachedStreams, AreNotMadeOfAnOriginalThatEndsEarly) {
    class CutFile final : public RioFileDelegate {
    public:
        using RioFileDelegate::RioFileDelegate;
        uint64_t GetSize() override { return RioFileDelegate::GetSize() + 1; }
    };
    Save("original", "0123");
    Save("cache", "");
    auto original = std::make_unique<CutFile>(Open("original"));
    const Error error =
        ThrownError([&] { CreateReadOnlyCachedFile(std::move(original), Open("cache")); });
    EXPECT_EQ(error.GetCode(), Messages::CannotReadFile.code);
}

TEST_F(CachedStreams, ReadAndLockWithinTheirSize) {
    Save("original", "0123");
    Save("cache", "");
    const auto file = OpenToRead();
    char byte;
    size_t count = 1;
    file->Seek(4);
    file->Read(&byte, 1, count);
    EXPECT_EQ(count, 0u);
    EXPECT_TRUE(file->IsOk());
    file->Seek(5);
    file->Read(&byte, 1, count);
    EXPECT_EQ(file->TakeError().GetCode(), Messages::EndOfFile.code);

    const ForeignLock foreign(path_ + "/original");
    file->LockShared(0, 1, false);
    EXPECT_EQ(file->TakeError().GetCode(), Messages::CannotLockFile.code);
}

TEST_F(CachedStreams, LetOneWriteAndOthersRead) {
    Save("original", "0123");
    Save("cache", "");
    auto writer = OpenToWrite();
    EXPECT_TRUE(IsWriterSeenOutside());
    const Error refused = ThrownError([&] { OpenToWrite(); });
    EXPECT_EQ(refused.GetCode(), Messages::CannotOpenFile.code);
    EXPECT_TRUE(refused.FindByCode(Messages::CannotLockFile.code));

    Save("original", "another");  // which would replace the cache
    auto reader = OpenToRead();
    writer->SeekEnd(0);
    Write(*writer, "45", 2);
    EXPECT_EQ(ContentsOf(*reader), "0123") << "as it was when the reader came";
    reader.reset();
    EXPECT_EQ(Load("cache"), "012345");
    EXPECT_TRUE(IsWriterSeenOutside()) << "after others have closed the cache";
    auto broken = Open("original");
    broken->SetError(Error(Messages::Canceled));
    EXPECT_TRUE(ThrownError([&] { CreateReadOnlyCachedFile(std::move(broken), Open("cache")); }));
    EXPECT_TRUE(IsWriterSeenOutside()) << "after others have failed to open it";

    const pid_t forked = fork();  // it has all that is open here
    if (forked == 0) {
        pause();
        _exit(0);
    }
    writer.reset();
    EXPECT_FALSE(IsWriterSeenOutside());
    kill(forked, SIGKILL);
    waitpid(forked, nullptr, 0);
    EXPECT_EQ(Shell("ls -l /proc/" + std::to_string(getpid()) + "/fd | grep -c " + path_), "0\n");
    OpenToWrite();
}

TEST_F(CachedStreams, LeaveTheCacheToThoseWhoReadIt) {
    Save("original", "0123456789");
    Save("cache", "");
    auto reader = OpenToRead();
    for (const char* original : {"0123", "another"}) {
        Save("original", original);
        EXPECT_EQ(ContentsOf(*OpenToRead()), original);
    }
    auto writer = OpenToWrite();
    writer->SeekEnd(0);
    Write(*writer, "!", 1);
    writer.reset();
    EXPECT_EQ(ContentsOf(*reader), "0123456789");
    reader.reset();
    EXPECT_EQ(ContentsOf(*OpenToRead()), "another!");
    EXPECT_EQ(Load("cache"), "another!");
}

TEST_F(CachedStreams, RespectTheWriterOfAnotherProcess) {
    Save("original", "0123");
    Save("cache", "01");
    const ForeignLock writer(path_ + "/cache", kWriterLockByte);
    EXPECT_EQ(ContentsOf(*OpenToRead()), "01");
    const Error error = ThrownError([&] { OpenToWrite(); });
    EXPECT_EQ(error.GetCode(), Messages::CannotOpenFile.code);
    EXPECT_TRUE(error.FindByCode(Messages::CannotLockFile.code));
}

// Each process has one thread that opens a cache, and one that waits for the other's.
TEST_F(CachedStreams, MayBeOpenedCrosswiseByTwoProcesses) {
    Save("original", "0123");
    Save("cache", "");
    Save("other", "");
    const auto other = Open("other");
    other->LockExclusive(kOpenLockByte, 1, false);
    const pid_t process = fork();
    if (process == 0) {
        const auto cache = Open("cache");
        cache->LockExclusive(kOpenLockByte, 1, false);
        Open("other")->LockExclusive(kOpenLockByte, 1, true);
        _exit(0);
    }
    usleep(50'000);  // until it waits
    std::thread opener([this] { EXPECT_FALSE(ThrownError([this] { OpenToRead(); })); });
    usleep(50'000);
    other->Unlock(kOpenLockByte, 1);
    opener.join();
    waitpid(process, nullptr, 0);
}

TEST_F(CachedStreams, MayBeOpenedByManyThreads) {
    Save("original", std::string(200'000, 'x'));
    Save("cache", "");
    std::atomic<int> writers = 0;
    const auto use = [&](int thread) {
        for (int round = 0; round < 50; ++round) {
            if ((thread + round) % 4 != 0) {
                EXPECT_EQ(OpenToRead()->GetSize(), 200'000u);
                continue;
            }
            std::unique_ptr<rio_file> writer;
            const Error error = ThrownError([&] { writer = OpenToWrite(); });
            EXPECT_EQ(bool(writer), !error.FindByCode(Messages::CannotLockFile.code));
            if (!writer) continue;
            EXPECT_EQ(++writers, 1);
            std::this_thread::yield();
            --writers;
        }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back(use, i);
    for (std::thread& thread : threads) thread.join();
}

TEST_F(CachedStreams, NeedBothFiles) {
    Save("cache", "");
    const Error error = ThrownError([&] { CreateReadOnlyCachedFile(nullptr, Open("cache")); });
    EXPECT_EQ(error.GetCode(), Messages::InvalidUsage.code);
}

}  // namespace
}  // namespace backupmedia
