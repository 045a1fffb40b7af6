#pragma once

#include "core/file/file.h"

// Operations of file objects that report their failure: FileOperationFailed at the caller's place,
// with the object's error as the reason. The object is left without one and can be used again.
//
// Each is there twice. One throws:
//
//     CheckedSeek(file, offset);
//     CheckedRead(file, header, sizeof header);
//
// The other keeps the failure in a variable and gives false. It does nothing once the variable
// holds an error, so one check after a run of calls is enough:
//
//     Error error;
//     CheckedWrite(file, header, sizeof header, error);
//     CheckedWrite(file, data, size, error);
//     if (!CheckedFlush(file, error)) return error;
namespace Common {

// Throws what a read has left in the file, unless that is the end of the file.
void ThrowReadFailure(i_file& file, Here here);

// Reads once and gives the number of bytes, 0 at the end of the file. With a variable the end is a
// success too, but a file that reports it by an error leaves EndOfFile there: it ends the run.
inline size_t CheckedReadSome(i_file& file, void* buffer, size_t size, Here here = {}) {
    size_t count = 0;
    file.Read(buffer, size, count);
    if (file.HasError()) ThrowReadFailure(file, here);
    return count;
}
bool CheckedReadSome(i_file& file, void* buffer, size_t size, size_t& count, Error& error,
                     Here here = {});

// Reads or writes exactly `size` bytes.
void CheckedRead(i_file& file, void* buffer, size_t size, Here here = {});
bool CheckedRead(i_file& file, void* buffer, size_t size, Error& error, Here here = {});
void CheckedWrite(o_file& file, const void* buffer, size_t size, Here here = {});
bool CheckedWrite(o_file& file, const void* buffer, size_t size, Error& error, Here here = {});

void CheckedFlush(o_file& file, Here here = {});
bool CheckedFlush(o_file& file, Error& error, Here here = {});

void CheckedSeek(raccess_file& file, int64_t position, Here here = {});
bool CheckedSeek(raccess_file& file, int64_t position, Error& error, Here here = {});

// Gives the new position; with the distance 0 the current one.
uint64_t CheckedSeekRel(raccess_file& file, int64_t distance, Here here = {});
bool CheckedSeekRel(raccess_file& file, int64_t distance, uint64_t& position, Error& error,
                    Here here = {});

void CheckedIoctl(file_object& object, IoctlRequest& request, Here here = {});
bool CheckedIoctl(file_object& object, IoctlRequest& request, Error& error, Here here = {});

// The same, but an object that doesn't know the request is no failure.
void CheckedIoctlIfSupported(file_object& object, IoctlRequest& request, Here here = {});
bool CheckedIoctlIfSupported(file_object& object, IoctlRequest& request, Error& error,
                             Here here = {});

}  // namespace Common
