#include "io/files/does_file_exist.h"

#include <cerrno>

#include "core/common/error_record.h"
#include "core/common/explain.h"
#include "io/files/file_open.h"
#include "io/files/messages.h"
#include "io/paths/location_uri.h"

namespace VizOdiziv {

using Common::Error;
using Common::String;

namespace {

// Whether a directory says with this error that it has no such entry. The end of a file beneath is
// why it can't tell.
bool IsNotFound(const Error& error) {
    return error.GetCode() == Messages::EndOfFile.code ||
           error.FindByCode(Messages::FileNotFound.code) ||
           error.FindByCode(Common::kPosixErrorCode).GetNumberParameter("code") == ENOENT;
}

// Judges what the directory gave when it was asked for an iterator.
bool IsFound(Common::i_dir::iterator* entry, Common::i_dir& directory, Common::Here here = {}) {
    if (entry) {
        Common::EnsureFileValid(*entry, here);
        return true;
    }
    const Error error = directory.TakeError();
    if (!error || IsNotFound(error)) return false;
    throw Error(Common::RaisedText(Messages::InvalidFile, here)).AddReason(error);
}

}  // namespace

std::unique_ptr<Common::i_dir::iterator> FindFileObject(Common::i_dir& directory,
                                                        const String& name, bool follow_links) {
    String full_path = name;
    const auto find = [&]() -> std::unique_ptr<Common::i_dir::iterator> {
        full_path = ConcatUri(Common::GetFullPath(directory), name);
        auto entry = directory.GetIterator(name);
        if (!IsFound(entry.get(), directory) || Common::IsEndOfFileError(*entry)) return nullptr;
        if (follow_links && entry->GetType() == Common::EntryType::SymLink)
            throw Error(Messages::NotSupported);
        return entry;
    };
    return Common::Explain(Messages::CannotFindFile, find, full_path);
}

bool DoesFileExist(Common::i_dir& directory, const String& path, bool follow_links) {
    const auto [parent, name] = OpenDirOfFile(directory, path);
    const auto entry = FindFileObject(*parent, name, follow_links);
    return entry && !Common::IsDirectory(entry->GetType());
}

bool DoesDirectoryExist(Common::i_dir& directory) {
    return IsFound(directory.GetIterator().get(), directory);
}

bool DoesDirectoryExist(Common::i_dir& directory, const String& path) {
    return DoesDirectoryExist(*OpenDir(directory, path));
}

}  // namespace VizOdiziv
