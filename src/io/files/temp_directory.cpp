#include "io/files/temp_directory.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <random>

#include "core/common/explain.h"
#include "core/common/guid.h"
#include "core/common/tracing.h"
#include "core/file/directory_tree.h"
#include "core/file/os_path.h"
#include "core/file/posix_file.h"
#include "core/process/environment.h"
#include "io/files/create_directory.h"
#include "io/files/does_file_exist.h"
#include "io/files/file_open.h"
#include "io/files/messages.h"
#include "io/paths/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::rio_dir;
using Common::rio_file;
using Common::String;

constexpr char16_t kLockName[] = u".remove-when-unlocked";
constexpr auto kLongestSweep = std::chrono::milliseconds(20);

// Creates a directory that only its owner can enter, and those above it where they are missing.
// One that is there already is an error.
Error CreatePrivateDirectory(rio_dir& directory) {
    CreateDirectoryRecursively(directory, u"..");
    const Common::AccessRights owner_only = {.unix_permissions = 0700};
    directory.CreateDir(u".", &owner_only);
    return directory.TakeError();
}

String MakeName(const String& prefix) {
    Common::Guid guid;
    if (!guid.Generate()) throw Error(Messages::CannotCreateFile);
    return Common::Format(prefix.empty() ? u"{0}" : prefix, guid);
}

// Doesn't wait for others. The lock of a file that was removed meanwhile is worth nothing.
bool TryLock(rio_file& file) {
    const auto* own = dynamic_cast<Common::posix_file*>(&file);
    struct stat status;
    return own && !Common::LockOpenFile(own->GetDescriptor(), F_WRLCK, 0, false) &&
           fstat(own->GetDescriptor(), &status) == 0 && status.st_nlink > 0;
}

// The file gets its name once it is locked: who finds it unlocked finds an abandoned directory.
// Null where there are no locks; then nobody can tell, and the directory stays.
std::unique_ptr<rio_file> CreateLock(rio_dir& directory) {
    const String new_name = String(kLockName) + u".new";
    auto lock = directory.Create(new_name, Common::kShared);
    if (lock && !TryLock(*lock)) lock.reset();
    if (lock) directory.Rename(new_name, kLockName);
    return directory.TakeError() ? nullptr : std::move(lock);
}

// Null unless the directory was created here by a process that has ended.
std::unique_ptr<rio_file> TakeAbandonedLock(rio_dir& directory) {
    const auto entry = directory.GetIterator(kLockName);
    if (!entry || entry->GetType() != Common::EntryType::File || entry->GetUnixOwner() != geteuid())
        return nullptr;
    auto lock = directory.OpenIO(*entry, Common::kShared);
    return lock && TryLock(*lock) ? std::move(lock) : nullptr;
}

// What there is no time for is left to other sweeps. Each has an order of its own: otherwise those
// behind thousands that stay would never have their turn.
void RemoveAbandoned(rio_dir& parent) {
    std::vector<std::unique_ptr<rio_dir>> directories;
    const auto entry = parent.GetIterator();
    for (; entry && entry->IsOk(); entry->Next())
        if (IsDirectory(entry->GetType()))
            directories.push_back(parent.OpenDir(*entry));  // no link, whatever is there by then
    std::ranges::shuffle(directories, std::minstd_rand(std::random_device()()));

    const auto end = std::chrono::steady_clock::now() + kLongestSweep;
    for (const auto& directory : directories) {
        if (const auto lock = TakeAbandonedLock(*directory))
            Common::RemoveDirectoryTree(*directory, Common::TreeRemoval::Whole, kLockName);
        if (std::chrono::steady_clock::now() > end) break;
    }
    parent.SetError({});
}

}  // namespace

std::unique_ptr<rio_dir> OpenTempDirectory() {
    String path = Common::GetEnvironmentVariable(u"APP_TEMP_DIR");
    if (path.empty())
        path = Common::JoinPath(
            Common::QueryDirectoryFullPathByID(Common::KnownDirectory::ProductState), u"Temp");
    const auto directory = Common::OpenDirectoryByPath(path);
    CreatePrivateDirectory(*directory);
    return CreateDirectoryRecursively(*directory, u".");  // accepts one that was there already
}

TemporaryFileObject::~TemporaryFileObject() {
    if (is_kept_) return;
    const auto remove = [&] {
        if (DoesDirectoryExist(*directory_))
            Common::ThrowIfError(Common::RemoveDirectoryTree(
                *directory_, Common::TreeRemoval::Whole, lock_ ? kLockName : u""));
    };
    Common::TraceExceptionOf(
        [&] { Common::Explain(Messages::CannotDeleteTemporaryFile, remove, GetPath()); }, 3);
}

void TemporaryFileObject::Keep() {
    is_kept_ = true;
    if (!lock_) return;
    directory_->Remove(kLockName);
    const Error error = directory_->TakeError();
    if (error.GetCode() != Messages::FileNotFound.code) Common::ThrowIfError(error);
    lock_.reset();
}

String TemporaryFileObject::GetPath() const { return Common::GetFullPath(*directory_); }

std::unique_ptr<TemporaryFileObject> CreateTemporaryDirectory(rio_dir& parent, const String& prefix,
                                                              bool create) {
    const String name = MakeName(prefix);
    auto directory = OpenDir(parent, name);
    // What is removed in the end must not be the parent, or lie outside it.
    if (parent.CompareDir(*directory) != Common::i_dir::Relation::Inside)
        throw Error(Messages::CannotResolveFilePath, name);
    if (!create) return std::make_unique<TemporaryFileObject>(std::move(directory));

    RemoveAbandoned(parent);
    if (const Error error = CreatePrivateDirectory(*directory))
        throw Error(Messages::CannotCreateFile).AddReason(error);
    auto lock = CreateLock(*directory);
    return std::make_unique<TemporaryFileObject>(std::move(directory), std::move(lock));
}

}  // namespace VizOdiziv
