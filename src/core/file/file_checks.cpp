/*
 * Turns the errors that file objects keep into exceptions. Most checks take the error out of the
 * object and throw it as the reason of a new one raised at the caller's place; ThrowIfFileFailed
 * throws it unchanged.
 */
#include "core/file/file_checks.h"

#include "core/common/exception.h"

namespace Common {

void EnsureFileObjectValid(file_object& object, Here here) {
    if (object.HasError())
        throw Error(RaisedText(Messages::InvalidFile, here)).AddReason(object.TakeError());
}

void EnsureFileValid(file_object& object, Here here) {
    if (!IsEndOfFileError(object)) EnsureFileObjectValid(object, here);
}

bool IsEndOfFileError(file_object& object) {
    // The error can only be looked at by taking it out, so it is put back at once and the object
    // ends as it was.
    const Error error = object.TakeError();
    object.SetError(error);
    return error.GetCode() == Messages::EndOfFile.code;
}

void ThrowIfFileFailed(file_object& object) { ThrowIfError(object.TakeError()); }

uint64_t GetFileSize(sized_file& file, Here here) {
    const uint64_t size = file.GetSize();
    // The size means nothing if the file failed, so the error is checked before it is returned.
    EnsureFileObjectValid(file, here);
    return size;
}

void EnsureFileObjectNotNull(const file_object* object, Here here) {
    if (!object)
        throw Error(RaisedText(Messages::InvalidFile, here))
            .AddReason(Error(Messages::CannotOpenFile));
}

String EnsurePathIdentified(String path, file_object& owner, Here here) {
    if (path.empty())
        throw Error(RaisedText(Messages::PathNotIdentified, here)).AddReason(owner.TakeError());
    return path;
}

String GetFullPath(i_dir& directory, Here here) {
    return EnsurePathIdentified(directory.GetDirPath(), directory, here);
}

}  // namespace Common
