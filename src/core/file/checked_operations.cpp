/*
 * Takes the error that a file object keeps after an operation and wraps it as the reason of a new
 * one. Most forms with an error variable do this through Try; most throwing forms call them with
 * an empty variable and throw what they find in it. The caller's place is handed down through
 * these layers, so that the record names the original call and not a line in here.
 */
#include "core/file/checked_operations.h"

namespace Common {
namespace {

Error MakeFileOperationError(Error reason, Here here) {
    return Error(RaisedText(Messages::FileOperationFailed, here)).AddReason(std::move(reason));
}

// Runs the operation unless there is an error already, and takes over that of the object.
template <class Operation>
bool Try(file_object& object, Error& error, Here here, Operation operation) {
    // The first error of a run stays as it is, and the object isn't touched.
    if (error) return false;
    operation();
    // Looks at the object's state, not at a result, so an error that it kept from before this
    // operation is reported here too.
    if (object.HasError()) error = MakeFileOperationError(object.TakeError(), here);
    return !error;
}

}  // namespace

bool CheckedReadSome(i_file& file, void* buffer, size_t size, size_t& count, Error& error,
                     Here here) {
    // Set before the check, so that a skipped read gives 0 and not the count of the read before.
    count = 0;
    if (error) return false;
    file.Read(buffer, size, count);
    error = file.TakeError();
    // EndOfFile stays unwrapped, so that the caller can test its code. A loop gets true together
    // with the last bytes; its next call finds the error in the variable and gives false with the
    // count 0.
    if (!error || error.GetCode() == Messages::EndOfFile.code) return true;
    error = MakeFileOperationError(error, here);
    return false;
}

bool CheckedRead(i_file& file, void* buffer, size_t size, Error& error, Here here) {
    // No exception for the end of the file here: whatever error Read leaves is a failure.
    return Try(file, error, here, [&] { Read(file, buffer, size); });
}

bool CheckedWrite(o_file& file, const void* buffer, size_t size, Error& error, Here here) {
    size_t count = 0;
    if (!Try(file, error, here, [&] { file.Write(buffer, size, count); })) return false;
    // A short write counts as a full disk even if the file reports no error: 1000 of 4096 bytes
    // written give DiskFull as the reason.
    if (count < size) error = MakeFileOperationError(Error(Messages::DiskFull), here);
    return !error;
}

bool CheckedFlush(o_file& file, Error& error, Here here) {
    return Try(file, error, here, [&] { file.Flush(); });
}

bool CheckedSeek(raccess_file& file, int64_t position, Error& error, Here here) {
    return Try(file, error, here, [&] { file.Seek(position); });
}

bool CheckedSeekRel(raccess_file& file, int64_t distance, uint64_t& position, Error& error,
                    Here here) {
    position = 0;
    return Try(file, error, here, [&] { position = file.SeekRel(distance); });
}

bool CheckedIoctl(file_object& object, IoctlRequest& request, Error& error, Here here) {
    return Try(object, error, here, [&] { object.IOCTL(request); });
}

bool CheckedIoctlIfSupported(file_object& object, IoctlRequest& request, Error& error, Here here) {
    // Without this return, a NotSupported from an earlier call in the run would be erased below.
    if (error) return false;
    CheckedIoctl(object, request, error, here);
    // The outer error is FileOperationFailed, so the code has to be searched for and not compared
    // with GetCode.
    if (error.FindByCode(Messages::NotSupported.code)) error = {};
    return !error;
}

void ThrowReadFailure(i_file& file, Here here) {
    const Error error = file.TakeError();
    // At the end of the file nothing is thrown, and TakeError has already cleared the file, so
    // CheckedReadSome just returns its count.
    if (error.GetCode() != Messages::EndOfFile.code) throw MakeFileOperationError(error, here);
}

void CheckedRead(i_file& file, void* buffer, size_t size, Here here) {
    Error error;
    if (!CheckedRead(file, buffer, size, error, here)) throw error;
}

void CheckedWrite(o_file& file, const void* buffer, size_t size, Here here) {
    Error error;
    if (!CheckedWrite(file, buffer, size, error, here)) throw error;
}

void CheckedFlush(o_file& file, Here here) {
    Error error;
    if (!CheckedFlush(file, error, here)) throw error;
}

void CheckedSeek(raccess_file& file, int64_t position, Here here) {
    Error error;
    if (!CheckedSeek(file, position, error, here)) throw error;
}

uint64_t CheckedSeekRel(raccess_file& file, int64_t distance, Here here) {
    // Needs no start value, since CheckedSeekRel sets it to 0 before anything else.
    uint64_t position;
    Error error;
    if (!CheckedSeekRel(file, distance, position, error, here)) throw error;
    return position;
}

void CheckedIoctl(file_object& object, IoctlRequest& request, Here here) {
    Error error;
    if (!CheckedIoctl(object, request, error, here)) throw error;
}

void CheckedIoctlIfSupported(file_object& object, IoctlRequest& request, Here here) {
    Error error;
    if (!CheckedIoctlIfSupported(object, request, error, here)) throw error;
}

}  // namespace Common
