#pragma once

#include <ctime>

#include "core/file/dir.h"

namespace Common {

// Requests that a posix_file answers.

// The device sector below the file position.
struct GsecIoctlRequest : IoctlRequest {
    GsecIoctlRequest() : IoctlRequest("GSEC") {}
    uint64_t sector = 0;        // out; all ones in a hole
    uint64_t sectors_left = 0;  // out; to the end of the file system's block
    uint8_t flag = 0;           // out; always 0
};

// Any ioctl of the system; its failure is reported here and not stored in the file.
struct UiocIoctlRequest : IoctlRequest {
    UiocIoctlRequest(int32_t request_code, uint64_t request_argument)
        : IoctlRequest("UIOC"), code(request_code), argument(request_argument) {}
    int32_t code;
    uint64_t argument;
    int32_t result = 0;        // out
    int32_t error_number = 0;  // out
};

// Lets every write go to the end of the file.
struct SamiIoctlRequest : IoctlRequest {
    SamiIoctlRequest() : IoctlRequest("SAMI") {}
};

// Gets and sets the inode flags, as lsattr and chattr do.
struct GuflIoctlRequest : IoctlRequest {
    GuflIoctlRequest() : IoctlRequest("GUFL") {}
    uint32_t flags = 0;  // out
};
struct SuflIoctlRequest : IoctlRequest {
    explicit SuflIoctlRequest(uint32_t new_flags) : IoctlRequest("SUFL"), flags(new_flags) {}
    uint32_t flags;
};

// Sets the times, in milliseconds since 1970.
struct SftmIoctlRequest : IoctlRequest {
    SftmIoctlRequest(int64_t modification, int64_t access)
        : IoctlRequest("SFTM"), modification_time(modification), access_time(access) {}
    int64_t modification_time;
    int64_t access_time;
};

// Gives the space of a range back to the file system; the range then reads as zeros.
struct SdatIoctlRequest : IoctlRequest {
    SdatIoctlRequest(uint64_t range_offset, uint64_t range_length)
        : IoctlRequest("SDAT"), offset(range_offset), length(range_length) {}
    uint64_t offset;
    uint64_t length;
};

// An open file of the local file system. Out of disk space, Write gives a short count and no error.
class posix_file final : public rio_file {
public:
    // Takes over the descriptor. Ranges can be locked only with the share mode kShared.
    posix_file(int descriptor, uint8_t share_mode)
        : descriptor_(descriptor), share_mode_(share_mode) {}
    ~posix_file() override;

    void Read(void* buffer, size_t size, size_t& count) override;
    void Write(const void* buffer, size_t size, size_t& count) override;
    void Flush() override;
    void Truncate(int64_t size) override;

    // These work while an error is kept, too.
    uint64_t Seek(int64_t position) override;
    uint64_t SeekRel(int64_t distance) override;
    uint64_t SeekEnd(int64_t distance) override;

    void LockShared(uint64_t start, uint64_t length, bool wait) override;
    void LockExclusive(uint64_t start, uint64_t length, bool wait) override;
    void Unlock(uint64_t start, uint64_t length) override;

    void IOCTL(IoctlRequest& request) override;

    int GetDescriptor() const { return descriptor_; }

private:
    uint64_t SeekFrom(int origin, int64_t distance, Here here = {});
    void LockRange(short type, uint64_t start, uint64_t length, bool wait);
    void FindSector(GsecIoctlRequest& request);

    const int descriptor_;
    const uint8_t share_mode_;
};

// Locks or unlocks a range; `type` is F_RDLCK, F_WRLCK or F_UNLCK, the length 0 has no end.
Error DoLockFileHandle(int descriptor, short type, uint64_t start, uint64_t length, bool wait);

// The same for one byte and a lock that belongs to the open file, not to the process. So it keeps
// threads apart as well, and lasts when the process closes the file elsewhere. But a process that
// is just being forked has the open file, too: where nobody may find the lock after its file was
// closed, it must be unlocked before.
Error LockOpenFile(int descriptor, short type, uint64_t byte, bool wait);

// The system's form of a time in milliseconds since 1970, which may lie before.
timespec ToTimespec(int64_t milliseconds);

}  // namespace Common
