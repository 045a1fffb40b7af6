#pragma once

#include "core/file/dir.h"

// Above the file objects errors are thrown. These checks do it: they take the error out of the
// object, which can be used again, and make it the reason of one raised at the caller's place.
//
//     const auto file = EnsureOpenedFileObject(directory.OpenI(name, kShared), directory);
//     directory.Remove(name);
//     EnsureFileObjectValid(directory);
//
// OpenCurrentDirectory, from which paths are opened, needs none: it can't fail. Reads, writes and
// seeks that throw by themselves are in checked_operations.h.
namespace Common {

// Throws InvalidFile if the object keeps an error.
void EnsureFileObjectValid(file_object& object, Here here = {});

// The same, but the end of the file is no failure and stays in the object.
void EnsureFileValid(file_object& object, Here here = {});
bool IsEndOfFileError(file_object& object);

// Throws the object's error as it is.
void ThrowIfFileFailed(file_object& object);

// Throws InvalidFile when the file can't tell it.
uint64_t GetFileSize(sized_file& file, Here here = {});

// The other way round, for file objects that are made with what throws: makes the call, and leaves
// its error in the object.
template <class Call>
void KeepErrorOf(file_object& object, const Call& call) {
    try {
        call();
    } catch (const Error& error) {
        object.SetError(error);
    }
}

// Throws InvalidFile if there is no object.
void EnsureFileObjectNotNull(const file_object* object, Here here = {});

// Hands on what was opened through `parent`, or throws InvalidFile with the parent's error.
template <class Object>
std::unique_ptr<Object> EnsureOpenedFileObject(std::unique_ptr<Object> opened, file_object& parent,
                                               Here here = {}) {
    if (!opened) throw Error(RaisedText(Messages::InvalidFile, here)).AddReason(parent.TakeError());
    return opened;
}

// Hands on a path or name that `owner` gave; an empty one throws PathNotIdentified.
String EnsurePathIdentified(String path, file_object& owner, Here here = {});
String GetFullPath(i_dir& directory, Here here = {});

// A second object on the same directory.
template <class Dir>
std::unique_ptr<Dir> DuplicateDir(Dir& directory, Here here = {}) {
    return EnsureOpenedFileObject(directory.OpenDir(u"."), directory, here);
}

}  // namespace Common
