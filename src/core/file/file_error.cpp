/*
 * Turns the errno of a failed call into an error with a common text, and later judges from such an
 * error whether a read hit bad media. The errno picks the text, the paths become parameters, and
 * the C library's error is attached last, where MayBeBadSector looks for it.
 */
#include "core/file/file_error.h"

#include <cerrno>

#include "core/common/error_record.h"
#include "core/file/messages.h"

namespace Common {
namespace {

RaisedText TextOf(int error_number, const RaisedText& failure) {
    const Here& here = failure.code.here;
    switch (error_number) {
        case EPERM:
        case EACCES:
        case ETXTBSY:
            // This is how a lock held by another process is refused.
            if (failure.code.value == Messages::CannotLockFile.code) return failure;
            return {Messages::FileAccessDenied, here};
        case ENOENT:
            return {Messages::FileNotFound, here};
        case ENOMEM:
            return {Messages::OutOfMemory, here};
        case EBUSY:
        case ENODEV:
        case ENOMEDIUM:
            return {Messages::DriveNotReady, here};
        case EEXIST:
            return {Messages::FileExists, here};
        case ENOSPC:
        case EDQUOT:
            return {Messages::DiskFull, here};
        case EROFS:
            return {Messages::FileReadOnly, here};
        case EOPNOTSUPP:
            return {Messages::NotSupported, here};
        default:
            // EIO, for example, keeps the caller's text, so CannotReadFile stays CannotReadFile.
            return failure;
    }
}

}  // namespace

Error MakeFileError(const RaisedText& failure, const std::string& path,
                    const std::string& second_path) {
    // Saved first, because building the error may call functions that change errno.
    const int error_number = errno;
    Error error(TextOf(error_number, failure));
    // A second path without a first is dropped.
    if (!second_path.empty() && !path.empty())
        error.With("path1", path).With("path2", second_path);
    else if (!path.empty())
        error.With("path", path);
    return AddPosixError(error, error_number, failure.code.here);
}

bool MayBeBadSector(const Error& error) {
    const Error system_error = error.FindByCode(kPosixErrorCode);
    // Only without a system error does the text decide; with one, ENOENT gives false even under
    // CannotReadFile.
    if (!system_error) return !!error.FindByCode(Messages::CannotReadFile.code);
    const int64_t code = system_error.GetNumberParameter("code");
    return code == EIO || code == EBADMSG || code == EUCLEAN;
}

}  // namespace Common
