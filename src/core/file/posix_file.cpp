/*
 * Does the work of one open file on its descriptor: transfer, position, locks and special
 * requests. Failed system calls become an error stored in the object, and once one is stored,
 * reading, writing, flushing, truncating, locking and IOCTL do nothing, so a caller can run
 * several steps and check once. Seeking is the exception and still runs. The three lock calls meet
 * in LockRange, the three seeks in SeekFrom. The free functions for locks and times need no
 * object, only a descriptor or a number.
 */
#include "core/file/posix_file.h"

#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <climits>

#include "agent/file_access.h"
#include "core/file/file_error.h"

namespace Common {

// The object has owned the descriptor since construction, so a number taken from GetDescriptor
// must not be used after this.
posix_file::~posix_file() { LinuxExClose(descriptor_); }

// One read may give less than was asked, so the loop goes on until the buffer is full or the file
// ends. With 10 bytes asked and 6 left, the first round gives 6, the second 0, and count is 6
// without an error.
void posix_file::Read(void* buffer, size_t size, size_t& count) {
    count = 0;
    while (IsOk() && count < size) {
        const ssize_t read = TEMP_FAILURE_RETRY(
            ::read(descriptor_, static_cast<char*>(buffer) + count, size - count));
        if (read == 0) return;
        if (read < 0)
            SetError(MakeFileError(Messages::CannotReadFile));
        else
            count += read;
    }
}

void posix_file::Write(const void* buffer, size_t size, size_t& count) {
    count = 0;
    while (IsOk() && count < size) {
        const ssize_t written = TEMP_FAILURE_RETRY(
            ::write(descriptor_, static_cast<const char*>(buffer) + count, size - count));
        // A disk that fills up often takes part of the data first; the next round then fails with
        // ENOSPC, and count already holds the part that went in. Leaving on 0 keeps the loop from
        // spinning without progress.
        if (written == 0 || (written < 0 && (errno == EFBIG || errno == ENOSPC))) return;
        if (written < 0)
            SetError(MakeFileError(Messages::CannotWriteFile));
        else
            count += written;
    }
}

// Write only hands data to the system's cache, so a device error may show up only here.
void posix_file::Flush() {
    if (IsOk() && TEMP_FAILURE_RETRY(fsync(descriptor_)) != 0)
        SetError(MakeFileError(Messages::CannotWriteFile));
}

// A larger size extends the file with zeros. The file position stays where it was, even beyond the
// new end.
void posix_file::Truncate(int64_t size) {
    if (IsOk() && TEMP_FAILURE_RETRY(ftruncate(descriptor_, size)) != 0)
        SetError(MakeFileError(Messages::CannotWriteFile));
}

uint64_t posix_file::Seek(int64_t position) { return SeekFrom(SEEK_SET, position); }
uint64_t posix_file::SeekRel(int64_t distance) { return SeekFrom(SEEK_CUR, distance); }
uint64_t posix_file::SeekEnd(int64_t distance) { return SeekFrom(SEEK_END, distance); }

uint64_t posix_file::SeekFrom(int origin, int64_t distance, Here here) {
    const off_t position = lseek(descriptor_, distance, origin);
    if (position != -1) return position;
    // The 0 returned below is a valid position too; only the stored error tells the two apart.
    SetError(MakeFileError({Messages::CannotSeekFile, here}));
    return 0;
}

Error DoLockFileHandle(int descriptor, short type, uint64_t start, uint64_t length, bool wait) {
    struct flock range = {};
    range.l_type = type;
    range.l_whence = SEEK_SET;
    range.l_start = static_cast<off_t>(start);
    range.l_len = static_cast<off_t>(length);
    const int result =
        TEMP_FAILURE_RETRY(LinuxExRangeLock(descriptor, wait ? F_SETLKW : F_SETLK, &range));
    return result == 0 ? Error() : MakeFileError(Messages::CannotLockFile);
}

Error LockOpenFile(int descriptor, short type, uint64_t byte, bool wait) {
    // The zeroed struct matters: l_pid must be 0 for these commands, or they fail with EINVAL, and
    // l_whence 0 is SEEK_SET.
    struct flock range = {};
    range.l_type = type;
    range.l_start = static_cast<off_t>(byte);
    range.l_len = 1;
    const int command = wait ? F_OFD_SETLKW : F_OFD_SETLK;
    const int result = TEMP_FAILURE_RETRY(fcntl(descriptor, command, &range));
    return result == 0 ? Error() : MakeFileError(Messages::CannotLockFile);
}

void posix_file::LockShared(uint64_t start, uint64_t length, bool wait) {
    LockRange(F_RDLCK, start, length, wait);
}

void posix_file::LockExclusive(uint64_t start, uint64_t length, bool wait) {
    LockRange(F_WRLCK, start, length, wait);
}

void posix_file::Unlock(uint64_t start, uint64_t length) {
    LockRange(F_UNLCK, start, length, false);
}

// With another share mode this returns without a lock and without an error.
void posix_file::LockRange(short type, uint64_t start, uint64_t length, bool wait) {
    // Otherwise the whole file has been locked since it was opened.
    if (IsOk() && share_mode_ == kShared)
        SetError(DoLockFileHandle(descriptor_, type, start, length, wait));
}

timespec ToTimespec(int64_t milliseconds) {
    // Division rounds towards zero, so -1500 gives -1 and -500; the correction makes it -2 seconds
    // and 500 ms, that is 500,000,000 ns.
    int64_t seconds = milliseconds / 1000, rest = milliseconds % 1000;
    if (rest < 0) {  // before 1970: nanoseconds always count forwards
        --seconds;
        rest += 1000;
    }
    return {seconds, rest * 1'000'000};
}

// The tag alone decides which type the request is cast to, so each tag must belong to one struct.
// Cases that break leave -1 in result for the check at the end; those that return have dealt with
// failure themselves.
void posix_file::IOCTL(IoctlRequest& request) {
    if (HasError()) return;
    int result = 0;
    switch (request.tag) {
        case IoctlRequest("GSEC").tag:
            return FindSector(static_cast<GsecIoctlRequest&>(request));
        case IoctlRequest("UIOC").tag: {
            auto& call = static_cast<UiocIoctlRequest&>(request);
            call.result = ioctl(descriptor_, call.code, call.argument);
            if (call.result != 0) call.error_number = errno;
            return;
        }
        case IoctlRequest("SAMI").tag:
            // F_SETFL replaces all the status flags it can change, so the present ones are fetched
            // first and kept.
            result = fcntl(descriptor_, F_GETFL);
            if (result != -1) result = fcntl(descriptor_, F_SETFL, result | O_APPEND);
            break;
        case IoctlRequest("GUFL").tag:
            result =
                ioctl(descriptor_, FS_IOC_GETFLAGS, &static_cast<GuflIoctlRequest&>(request).flags);
            break;
        case IoctlRequest("SUFL").tag:
            result =
                ioctl(descriptor_, FS_IOC_SETFLAGS, &static_cast<SuflIoctlRequest&>(request).flags);
            break;
        case IoctlRequest("SFTM").tag: {
            const auto& times = static_cast<SftmIoctlRequest&>(request);
            // futimens wants the access time first, the reverse of the order in the request.
            const timespec access_and_modification[] = {ToTimespec(times.access_time),
                                                        ToTimespec(times.modification_time)};
            result = futimens(descriptor_, access_and_modification);
            break;
        }
        case IoctlRequest("SDAT").tag: {
            const auto& range = static_cast<SdatIoctlRequest&>(request);
            // Punching a hole is allowed only together with KEEP_SIZE, so the file's length stays
            // the same even if the range reaches its end.
            result = TEMP_FAILURE_RETRY(fallocate(descriptor_,
                                                  FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE,
                                                  range.offset, range.length));
            break;
        }
        default:
            return SetNotSupported();
    }
    if (result == -1) SetError(MakeFileError(Messages::CannotWriteFile));
}

// With blocks of 4096 bytes, position 10000 lies in block 2, at byte 1808 of it, which is sector 3
// of 8. If the device block is 500, the result is sector 500 * 8 + 3 = 4003, with 5 sectors left.
void posix_file::FindSector(GsecIoctlRequest& request) {
    constexpr uint64_t kSectorSize = 512;
    int block_size = 0;
    if (ioctl(descriptor_, FIGETBSZ, &block_size) != 0)
        return SetError(MakeFileError(Messages::NotSupported));

    // Moving by 0 only asks for the position.
    const uint64_t position = SeekRel(0);
    const uint64_t block = position / block_size;
    // FIBMAP takes and gives the number of a block in one int.
    if (block > INT_MAX) return SetError(Error(Messages::NotSupported));
    int device_block = static_cast<int>(block);
    if (ioctl(descriptor_, FIBMAP, &device_block) != 0)
        return SetError(MakeFileError(Messages::NotSupported));

    const uint64_t sector_in_block = position % block_size / kSectorSize;
    const uint64_t sectors_per_block = block_size / kSectorSize;
    // FIBMAP answers 0 for a hole. The cast keeps a number with the top bit set from being
    // sign-extended to 64 bits: -1294967296 counts as 3000000000.
    request.sector = device_block == 0
                         ? ~uint64_t{0}
                         : uint32_t(device_block) * sectors_per_block + sector_in_block;
    request.sectors_left = sectors_per_block - sector_in_block;
    request.flag = 0;
}

}  // namespace Common
