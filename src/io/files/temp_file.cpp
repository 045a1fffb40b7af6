/*
 * Makes temporary directories with unique names and removes them, with all they hold, when their
 * objects go. A new name is opened below the parent and checked to lie inside it before anything
 * is created or handed to an object that will remove it. The removal runs in the destructor, so
 * its errors are traced, not thrown.
 */
#include "io/files/temp_file.h"

#include "core/common/explain.h"
#include "core/common/guid.h"
#include "core/common/tracing.h"
#include "core/file/os_path.h"
#include "core/file/utils.h"
#include "core/process/environment.h"
#include "io/files/create_directory.h"
#include "io/files/does_file_exist.h"
#include "io/files/file_open.h"
#include "io/files/messages.h"
#include "io/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::rio_dir;
using Common::String;

// Creates a directory that only its owner can enter, and those above it where they are missing.
// One that is there already is an error.
Error CreatePrivateDirectory(rio_dir& directory) {
    CreateDirectoryRecursively(directory, u"..");
    const Common::AccessRights owner_only = {.unix_permissions = 0700};
    directory.CreateDir(u".", &owner_only);
    return directory.TakeError();
}

// The prefix is a format string: "job-{0}" gives "job-" and the GUID. One without "{0}" gives the
// same name each time.
String MakeName(const String& prefix) {
    Common::Guid guid;
    if (!guid.Generate()) throw Error(Messages::CannotCreateFile);
    return Common::Format(prefix.empty() ? u"{0}" : prefix, guid);
}

}  // namespace

std::unique_ptr<rio_dir> OpenTempDirectory() {
    String path = Common::GetEnvironmentVariable(u"APP_TEMP_DIR");
    if (path.empty())
        path = Common::JoinPath(
            Common::QueryDirectoryFullPathByID(Common::KnownDirectory::ProductState), u"Temp");
    const auto directory = Common::OpenDirectoryByPath(path);
    // Fails when the directory exists, which is fine here, so the error is dropped.
    CreatePrivateDirectory(*directory);
    return CreateDirectoryRecursively(*directory, u".");  // accepts one that was there already
}

TemporaryFileObject::~TemporaryFileObject() {
    if (is_kept_) return;
    const auto remove = [&] {
        if (DoesDirectoryExist(*directory_))
            Common::ThrowIfError(Common::RemoveDirectoryTree(*directory_));
    };
    // An exception that left the destructor would end the process.
    try {
        Common::Explain(Messages::CannotDeleteTemporaryFile, remove, GetPath());
    } catch (...) {
        Common::TraceErrorAtLevel3(Common::ConvertAnyExceptionToError());
    }
}

String TemporaryFileObject::GetPath() const { return Common::GetFullPath(*directory_); }

std::unique_ptr<TemporaryFileObject> CreateTemporaryDirectory(rio_dir& parent, const String& prefix,
                                                              bool create) {
    const String name = MakeName(prefix);
    auto directory = OpenDir(parent, name);
    // What is removed in the end must not be the parent, or lie outside it.
    if (parent.CompareDir(*directory) != Common::i_dir::Relation::Inside)
        throw Error(Messages::CannotResolveFilePath, name);
    if (create) {
        // This must succeed before the object below exists: otherwise its destructor would remove
        // a directory that was there already and belongs to somebody else.
        if (const Error error = CreatePrivateDirectory(*directory))
            throw Error(Messages::CannotCreateFile).AddReason(error);
    }
    return std::make_unique<TemporaryFileObject>(std::move(directory));
}

}  // namespace VizOdiziv
