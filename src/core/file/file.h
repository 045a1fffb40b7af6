#pragma once

#include <cstddef>
#include <cstdint>

#include "core/common/error.h"
#include "core/file/messages.h"

// Files do not throw: each object keeps the error of its last failed operation, and most
// operations do nothing while one is kept. One check after a run of calls is enough.
//
//     file.Seek(offset);
//     Read(file, header, sizeof header);
//     if (file.HasError()) return file.TakeError();
//
// One thread at a time uses a file object.
namespace Common {

// A request beyond the common operations, told apart by its tag: four letters whose bytes in
// memory spell its name. Its fields stand in a record derived from this one.
struct IoctlRequest {
    constexpr explicit IoctlRequest(const char (&name)[5]) {
        for (int i = 3; i >= 0; --i) tag = tag << 8 | static_cast<unsigned char>(name[i]);
    }

    uint64_t tag = 0;
};

class file_object {
public:
    virtual ~file_object() = default;

    // Carries out a request and fills its output fields. An unknown one stores "not supported",
    // but leaves an earlier error.
    virtual void IOCTL(IoctlRequest& request);

    bool IsOk() const { return !error_; }
    bool HasError() const { return !IsOk(); }
    Error TakeError() { return std::exchange(error_, Error()); }

    // Keeps the error in place of an earlier one; success leaves the object without one.
    void SetError(Error error) { error_ = std::move(error); }

protected:
    // The answer of operations that an implementation lacks; keeps an earlier error.
    void SetNotSupported(Here here = {});

private:
    Error error_;
};

class i_file : public virtual file_object {
public:
    // Gives the number of bytes read; 0 without an error is the end of the data.
    virtual void Read(void* buffer, size_t size, size_t& count) = 0;
};

class o_file : public virtual file_object {
public:
    virtual void Write(const void* buffer, size_t size, size_t& count) = 0;

    // What was written is on the disk then. It also completes what is compressed or encrypted, and
    // some such files take nothing more.
    virtual void Flush() {}
};

class sized_file : public virtual file_object {
public:
    virtual void Rewind() = 0;
    virtual uint64_t GetSize() = 0;
};

class si_file : public i_file, public virtual sized_file {};

class raccess_file : public virtual sized_file {
public:
    void Rewind() override { Seek(0); }
    uint64_t GetSize() override;  // leaves the position where it was

    // Each gives the new position.
    virtual uint64_t Seek(int64_t position) = 0;
    virtual uint64_t SeekRel(int64_t distance) = 0;
    virtual uint64_t SeekEnd(int64_t distance) = 0;

    virtual void Unlock(uint64_t start, uint64_t length);
};

class ri_file : public si_file, public virtual raccess_file {
public:
    // Locks a range of bytes; `wait` asks to wait for a lock in the way instead of failing.
    virtual void LockShared(uint64_t start, uint64_t length, bool wait);
};

class ro_file : public o_file, public virtual raccess_file {
public:
    virtual void Truncate(int64_t size) = 0;
    virtual void LockExclusive(uint64_t start, uint64_t length, bool wait);
};

class rio_file : public ri_file, public ro_file {};

// Reads exactly `size` bytes; fewer store "end of file" in the file.
void Read(i_file& file, void* buffer, size_t size);

// Writes exactly `size` bytes; fewer store "disk is full" in the file.
void Write(o_file& file, const void* buffer, size_t size);

// Copies from the position of the source to its end, without a flush. A null file is an error. A
// block that fails does not count as copied.
Error SimpleCopyFile(i_file* source, o_file* destination, size_t block_size,
                     uint64_t* copied = nullptr);

}  // namespace Common
