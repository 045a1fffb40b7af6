/*
 * Checks file objects, opened through a directory object or wrapped round a raw descriptor,
 * against what shell commands tell of the same file. The fixture gives each test its own temporary
 * folder. A failed call keeps its error in the object until TakeError hands it out, so a test
 * looks at IsOk after calls that should work and at TakeError after one that should not. Two tests
 * skip themselves where the file system or the user's rights don't allow the request.
 */
#include "core/file/posix_file.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <limits>

#include "core/file/posix_folder.h"

namespace Common {
namespace {

class PosixFile : public PosixFolder {};

// The file puts the number of bytes that came into count, so the text is cut to that. It is empty
// at the end of the file and while the object keeps an error.
std::string Read(i_file& file, size_t size) {
    std::string text(size, '\0');
    size_t count = size;
    file.Read(text.data(), size, count);
    return text.substr(0, count);
}

TEST_F(PosixFile, ReadsWritesAndSeeks) {
    const auto file = dir_->Create(u"x", kShared);
    Write(*file, "0123456789", 10);
    EXPECT_EQ(file->GetSize(), 10u);
    // 10 - 3 = 7, so the read of 8 bytes gets only the three that are left, and the one after it
    // gets none. Neither is an error.
    EXPECT_EQ(file->SeekEnd(-3), 7u);
    EXPECT_EQ(Read(*file, 8), "789");
    EXPECT_EQ(Read(*file, 8), "");
    EXPECT_TRUE(file->IsOk());

    // The position was 10, beyond the new end. Rewind brings it to 0, so SeekRel(2) lands on 2 and
    // "23" is what remains.
    file->Truncate(4);
    file->Rewind();
    EXPECT_EQ(file->SeekRel(2), 2u);
    EXPECT_EQ(Read(*file, 8), "23");
    file->Flush();
    EXPECT_TRUE(file->IsOk());

    EXPECT_EQ(file->Seek(-1), 0u);
    EXPECT_EQ(Read(*file, 8), "") << "while an error is kept";
    EXPECT_EQ(file->TakeError().GetCode(), Messages::CannotSeekFile.code);
    EXPECT_EQ(Shell("cat x"), "0123");
}

TEST_F(PosixFile, KeepsTheErrorOfAFailedCall) {
    // Linux opens a directory for reading but fails the read with EISDIR, so the error comes from
    // Read and not from the opening.
    const auto directory = dir_->OpenI(u".", kShared);
    EXPECT_EQ(Read(*directory, 1), "");
    const Error error = directory->TakeError();
    EXPECT_EQ(error.GetCode(), Messages::CannotReadFile.code);
    // The reason is an inner error that carries errno as its parameter.
    EXPECT_EQ(error.GetReason().GetNumberParameter("code"), uint64_t(EISDIR));
}

TEST_F(PosixFile, GoesOnAfterASignal) {
    // Static, because a lambda without captures, as a signal handler must be, can't reach a local
    // variable.
    static int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    posix_file file(ends[0], kShared);
    struct sigaction action = {}, before;
    // The flags stay 0, without SA_RESTART, so the signal makes the waiting read return EINTR. The
    // file object itself has to read again, and then it finds the byte that the handler wrote.
    action.sa_handler = [](int) {
        if (write(ends[1], "x", 1) != 1) abort();
    };
    sigaction(SIGALRM, &action, &before);
    ualarm(50'000, 0);
    EXPECT_EQ(Read(file, 1), "x");
    EXPECT_TRUE(file.IsOk());
    // The old handler must be back before the pipe closes, or a late signal would write to a
    // closed descriptor.
    sigaction(SIGALRM, &before, nullptr);
    close(ends[1]);
}

TEST_F(PosixFile, CountsWhatAFullDiskTook) {
    const auto file = dir_->OpenO(u"/dev/full", kShared);
    // Begins at 1, so the 0 below must come from the call.
    size_t count = 1;
    file->Write("x", 1, count);
    EXPECT_EQ(count, 0u);
    EXPECT_TRUE(file->IsOk());
    // This helper takes no count, so the same short write becomes an error here.
    Write(*file, "x", 1);
    EXPECT_EQ(file->TakeError().GetCode(), Messages::DiskFull.code);
}

TEST_F(PosixFile, LocksRangesOnlyWhenShared) {
    Shell("echo 0123 > x");
    // Record locks of one process never conflict with each other, so another process must hold
    // byte 0.
    const ForeignLock foreign(path_ + "/x");
    const auto file = dir_->OpenIO(u"x", kShared);
    // A range from byte 1 on leaves out the foreign lock, while the one from 0 below meets it.
    file->LockExclusive(1, 0, false);
    file->Unlock(1, 0);
    EXPECT_TRUE(file->IsOk());
    file->LockShared(0, 2, false);
    const Error error = file->TakeError();
    EXPECT_EQ(error.GetCode(), Messages::CannotLockFile.code);
    EXPECT_TRUE(error.GetReason());

    // The foreign lock is still there, yet the call that failed above reports no error on a file
    // opened as exclusive.
    posix_file locked(open((path_ + "/x").c_str(), O_RDWR), kExclusive);
    locked.LockShared(0, 2, false);
    EXPECT_TRUE(locked.IsOk());
}

TEST_F(PosixFile, SetsTimesBefore1970Too) {
    const auto file = dir_->Create(u"x", kShared);
    // Times are milliseconds since 1970. The kernel takes no negative nanoseconds, so -1 must
    // become second -1 plus 999 ms.
    SftmIoctlRequest times(-1, 1500);
    file->IOCTL(times);
    EXPECT_TRUE(file->IsOk());
    EXPECT_EQ(Shell("stat -c '%.3Y %.3X' x"), "-0.001 1.500\n");

    // The conversion must cope with the smallest value. The stored time isn't checked, as it
    // depends on the range of the file system.
    SftmIoctlRequest earliest(std::numeric_limits<int64_t>::min(), 1500);
    file->IOCTL(earliest);
    EXPECT_TRUE(file->IsOk());
}

TEST_F(PosixFile, PunchesHolesAndAppends) {
    Shell("head -c 65536 /dev/zero | tr '\\0' x > x");
    const auto file = dir_->OpenIO(u"x", kShared);
    // Offset and length: 4096 + 61440 = 65536, so all but the first 4096 bytes go. The size stays,
    // and 8 blocks of 512 bytes remain allocated.
    SdatIoctlRequest range(4096, 61440);
    file->IOCTL(range);
    EXPECT_EQ(Shell("tr -d '\\0' < x | wc -c; stat -c '%s %b' x"), "4096\n65536 8\n");

    SamiIoctlRequest append;
    file->IOCTL(append);
    Write(*file, "end", 3);
    EXPECT_EQ(Shell("tail -c 3 x"), "end");
    EXPECT_TRUE(file->IsOk());
}

TEST_F(PosixFile, GivesAndSetsTheInodeFlags) {
    const auto file = dir_->Create(u"x", kShared);
    constexpr uint32_t kNoDump = 0x40;
    GuflIoctlRequest before;
    file->IOCTL(before);
    // The request sets the flags as a whole, so the new one is added to those read before.
    SuflIoctlRequest change(before.flags | kNoDump);
    file->IOCTL(change);
    if (file->HasError()) GTEST_SKIP() << "The file system has no inode flags.";
    EXPECT_NE(Shell("lsattr x").find('d'), std::string::npos);
}

TEST_F(PosixFile, FindsTheDeviceSector) {
    // The sync makes the file system choose real sectors for the data. The part from 8192 to 1M
    // stays a hole.
    Shell("head -c 8192 /dev/urandom > x; truncate -s 1M x; sync x");
    const auto file = dir_->OpenI(u"x", kShared);
    GsecIoctlRequest request;
    file->Seek(4096 + 512);
    file->IOCTL(request);
    if (file->HasError()) GTEST_SKIP() << "Only root may ask, and not every file system answers.";
    // filefrag prints "0: start.. end: first sector.. last sector: ..."
    const std::string first = Shell("filefrag -v -b512 x | awk '$1 == \"0:\" { print $4 + 0 }'");
    // Position 4608 lies in sector 9 of the file, as 4608 / 512 = 9. From there to the end of the
    // data at 8192 are 3584 bytes, or 7 sectors.
    EXPECT_EQ(request.sector, std::stoull(first) + 9);
    EXPECT_EQ(request.sectors_left, 7u);
    // This position, 524288, lies in the hole, which has no sector.
    file->Seek(1 << 19);
    file->IOCTL(request);
    EXPECT_EQ(request.sector, ~uint64_t{0});
}

TEST_F(PosixFile, PassesOnOtherRequestsOrRefusesThem) {
    Shell("echo 0123 > x");
    const auto file = dir_->OpenI(u"x", kShared);
    int left = 0;
    UiocIoctlRequest readable(FIONREAD, reinterpret_cast<uint64_t>(&left));
    file->IOCTL(readable);
    // For a regular file FIONREAD gives the bytes from the position to the end, here "0123" and
    // its newline.
    EXPECT_EQ(left, 5);
    UiocIoctlRequest terminal(TIOCGWINSZ, 0);
    file->IOCTL(terminal);
    // The kernel's refusal is put into the request and leaves the file without an error, unlike
    // the unknown request below.
    EXPECT_EQ(terminal.result, -1);
    EXPECT_EQ(terminal.error_number, ENOTTY);
    EXPECT_TRUE(file->IsOk());

    IoctlRequest unknown("NONE");
    file->IOCTL(unknown);
    EXPECT_EQ(file->TakeError().GetCode(), Messages::NotSupported.code);
}

}  // namespace
}  // namespace Common
