#include "core/file/os_path.h"

#include <filesystem>

#include "core/common/exception.h"
#include "core/common/module_path.h"
#include "core/file/directory_tree.h"
#include "core/file/file_name_encoding.h"
#include "core/file/posix_dir.h"

namespace Common {
namespace {

constexpr uint32_t kUnknownDirectory = 0x25E0001;

String GetPathOf(i_dir& directory) {
    String path = directory.GetDirPath();
    ThrowIfError(directory.TakeError());
    return path;
}

}  // namespace

String GetExecutablePath() {
    std::error_code error;
    return FromFileSystemName(std::filesystem::read_symlink("/proc/self/exe", error));
}

String GetModuleDirectory() { return ExtractDirectory(FromFileSystemName(GetModuleFilePath())); }

String ExtractDirectory(const String& path) { return path.substr(0, path.rfind(u'/')); }
String ExtractFileName(const String& path) { return path.substr(path.rfind(u'/') + 1); }

String JoinPath(const String& directory, const String& name) {
    return directory.ends_with(u'/') ? directory + name : directory + u'/' + name;
}

std::unique_ptr<rio_dir> OpenDirectoryByPath(const String& path) {
    const auto current = OpenCurrentDirectory();
    auto directory = current->OpenDir(path);
    ThrowIfError(current->TakeError());
    return directory;
}

std::unique_ptr<i_dir> OpenSpecialDirectoryById(uint32_t id) {
    const auto current = OpenCurrentDirectory();
    auto directory = current->OpenSpecialDir(id);
    ThrowIfError(current->TakeError());
    return directory;
}

String GetDirectoryPath(const String& path) { return GetPathOf(*OpenDirectoryByPath(path)); }
String GetSpecialDirectoryPath(uint32_t id) { return GetPathOf(*OpenSpecialDirectoryById(id)); }

String QueryDirectoryFullPathByID(KnownDirectory id) {
    switch (id) {
        case KnownDirectory::Module:
            return GetModuleDirectory();
        case KnownDirectory::Working:
            return GetDirectoryPath(u".");
        case KnownDirectory::Temporary:
            return GetSpecialDirectoryPath(kTemporaryDirectory);
        case KnownDirectory::State:
            return GetSpecialDirectoryPath(kStateDirectory);
        case KnownDirectory::ProductState:
            return JoinPath(GetSpecialDirectoryPath(kStateDirectory),
                            Format(Messages::ProductFolder));
        case KnownDirectory::Executable:
            return ExtractDirectory(GetExecutablePath());
        case KnownDirectory::Home:
            return GetSpecialDirectoryPath(kHomeDirectory);
        case KnownDirectory::ProductHome:
            return JoinPath(GetSpecialDirectoryPath(kHomeDirectory),
                            Format(Messages::ProductFolder));
    }
    throw Error(kUnknownDirectory);
}

bool DirectoryExist(const String& path) {
    try {
        const auto directory = OpenDirectoryByPath(path);
        if (directory->GetSelfIterator()) return true;
        const Error error = directory->TakeError();
        if (error.GetCode() == Messages::FileNotFound.code ||
            error.GetCode() == Messages::CannotOpenFile.code)
            return false;
        throw error;
    } catch (const Error& error) {
        throw Error(Messages::CannotStatDirectory).With("path", path).AddReason(error);
    }
}

void CreateDirectory(const String& path) {
    try {
        const auto directory = OpenDirectoryByPath(path);
        if (const Error error = MakeDirectoryTree(*directory)) throw error;
        directory->GetSelfIterator();
        ThrowIfError(directory->TakeError());
    } catch (const Error& error) {
        throw Error(Messages::CannotCreateDirectory).With("path", path).AddReason(error);
    }
}

}  // namespace Common
