#include "io/files/does_file_exist.h"

#include <cerrno>

#include "core/common/error_record.h"
#include "core/common/explain.h"
#include "io/files/file_open.h"
#include "io/files/messages.h"
#include "io/paths/uri_parsing.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

bool IsNotFound(const Error& error) {
    return error.FindByCode(Messages::FileNotFound.code) ||
           error.FindByCode(Messages::EndOfFile.code) ||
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

bool DoesFileExist(Common::i_dir& directory, const String& path, bool follow_links) {
    const auto [parent, name] = OpenDirOfFile(directory, path);
    String full_path = name;
    const auto find = [&] {
        full_path = ConcatUri(Common::GetFullPath(*parent), full_path);
        const auto entry = parent->GetIterator(full_path);
        if (!IsFound(entry.get(), *parent) || Common::IsEndOfFileError(*entry)) return false;
        const Common::EntryType type = entry->GetType();
        if (follow_links && type == Common::EntryType::SymLink) throw Error(Messages::NotSupported);
        return !Common::IsDirectory(type);
    };
    return Common::Explain(Messages::CannotFindFile, find, full_path);
}

bool DoesDirectoryExist(Common::i_dir& directory) {
    return IsFound(directory.GetIterator().get(), directory);
}

bool DoesDirectoryExist(Common::i_dir& directory, const String& path) {
    return DoesDirectoryExist(*OpenDir(directory, path));
}

}  // namespace VizOdiziv
