#include "core/file/posix_dir.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "agent/file_access.h"
#include "core/file/file_backup.h"
#include "core/file/file_error.h"
#include "core/file/file_name_encoding.h"
#include "core/file/file_restore.h"
#include "core/file/file_system_type.h"
#include "core/file/posix_file.h"
#include "core/file/posix_iterator.h"

namespace Common {

using namespace std::chrono_literals;

namespace {

bool IsInside(const std::string& path, const std::string& directory) {
    return path.size() > directory.size() && path.starts_with(directory) &&
           (directory.ends_with('/') || path[directory.size()] == '/');
}

std::string ParentOf(const std::string& path) { return std::filesystem::path(path).parent_path(); }

const the_identifier& AsOwn(const file_identifier& entry) {
    static const the_identifier kNone("", EntryType::File);
    const auto* identifier = dynamic_cast<const the_identifier*>(&entry);
    return identifier ? *identifier : kNone;
}

// What an iterator showed as no link is not to be opened as one.
int LinkFlag(const file_identifier& entry) {
    return AsOwn(entry).type == EntryType::SymLink ? 0 : O_NOFOLLOW;
}

bool IsFifo(int descriptor) {
    struct stat status;
    return fstat(descriptor, &status) == 0 && S_ISFIFO(status.st_mode);
}

// Opens a file that is there, to read or write it. Users can hold a lease on each of their files,
// and the system would wait 45 s for it. The first try tells the holder, who gives it up at once if
// he means no harm.
int OpenHeld(const Descriptor& entry, int flags) {
    struct stat status;
    if (!entry || fstat(entry.Get(), &status) != 0) return -1;
    if (S_ISFIFO(status.st_mode)) {
        errno = EOPNOTSUPP;
        return -1;
    }
    const std::string path = PathOf(entry);
    flags = (flags & ~O_NOFOLLOW) | O_CLOEXEC;
    if (!S_ISREG(status.st_mode)) return LinuxExOpen(path.c_str(), flags, 0);

    int file;
    const auto end = std::chrono::steady_clock::now() + 2s;
    while ((file = LinuxExOpen(path.c_str(), flags | O_NONBLOCK, 0)) == -1 &&
           errno == EWOULDBLOCK && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(20ms);
    if (file != -1) fcntl(file, F_SETFL, flags);  // some files of /proc would heed it in reads
    return file;
}

// A file that grows beyond the size limit then fails to, instead of ending the process.
void IgnoreFileSizeSignal() {
    [[maybe_unused]] static const auto kPrevious = std::signal(SIGXFSZ, SIG_IGN);
}

// A path for system calls, which may lead through a directory that is held open for it.
struct ReachedPath {
    std::string path;  // empty, with errno set, when there is no way
    std::shared_ptr<const Descriptor> directory = nullptr;
};

// Links are followed in what a caller gave, not in what an iterator showed.
ReachedPath Reach(const PosixEntry& entry) {
    if (!entry.directory) return {entry.name};
    if (entry.directory->IsPath()) return {JoinPosixPath(entry.directory->GetName(), entry.name)};
    auto directory = entry.directory->Enter();
    if (!directory) return {};
    return {JoinPosixPath(PathOf(*directory), entry.name), std::move(directory)};
}

// Runs a system call on the paths of entries. Gives its result, or -1 when there is no way to one.
template <class Call, class... Entries>
int RunOn(Call call, const Entries&... entries) {
    const auto run = [&](const auto&... reached) {
        return (reached.path.empty() || ...) ? -1 : call(reached.path.c_str()...);
    };
    return run(Reach(entries)...);
}

// The directory that an entry is. What a caller named below a path is a path again.
std::shared_ptr<PosixPlace> MakePlace(const PosixEntry& entry, bool follows_link) {
    const auto& [directory, name] = entry;
    if (!directory) return std::make_shared<PosixPlace>(name);
    if (follows_link && directory->IsPath())
        return std::make_shared<PosixPlace>(JoinPosixPath(directory->GetName(), name));
    return std::make_shared<PosixPlace>(directory, name, follows_link);
}

}  // namespace

std::unique_ptr<rio_dir> OpenCurrentDirectory() {
    static const std::string kDirectory = [] {
        std::error_code error;
        const std::string path = std::filesystem::current_path(error);
        return error ? "/" : path;
    }();
    return std::make_unique<posix_dir>(kDirectory);
}

// Finds what a name stands for; an empty one is an error and gives no entry.
PosixEntry posix_dir::Find(const std::string& native_name) {
    if (native_name.empty()) {
        SetError(Error(Messages::CannotOpenFile));
        return {};
    }
    SetError({});
    if (native_name == ".") return GetSelf();
    if (native_name != ".." && native_name.find('/') == std::string::npos)
        return {place_, native_name};

    const std::string own_path = place_->GetPath();
    std::string path = (std::filesystem::path(own_path) / native_name).lexically_normal();
    if (path.size() > 1 && path.ends_with('/')) path.pop_back();
    if (path == own_path) return GetSelf();
    if (!IsInside(path, own_path)) return {nullptr, path};
    return {place_, path.substr(JoinPosixPath(own_path, "").size())};
}

PosixEntry posix_dir::Find(const String& name) {
    return Find(name.empty() ? "." : ToFileSystemName(name));
}

PosixEntry posix_dir::Find(i_dir::iterator& entry) {
    const auto* own = dynamic_cast<stat_iterator*>(&entry);
    PosixEntry found = own && own->IsOk() ? own->GetEntry() : PosixEntry();
    if (found.name.empty()) return Find(std::string());
    SetError({});
    return found;
}

PosixEntry posix_dir::Find(const file_identifier& entry) { return Find(AsOwn(entry).native_name); }

// In a walk this directory is asked itself, whatever has its name by now.
PosixEntry posix_dir::AsHeld(const PosixEntry& entry) const {
    return entry == GetSelf() && !place_->MayBeLink() ? PosixEntry{place_, "."} : entry;
}

std::unique_ptr<posix_file> posix_dir::Open(const PosixEntry& entry, int flags, uint8_t share_mode,
                                            uint32_t mode) {
    if (entry.name.empty()) return nullptr;
    if (flags & O_CREAT) {
        // Only the holder of the lock may empty the file.
        const int open_flags = O_CLOEXEC | (share_mode == kShared ? flags : flags & ~O_TRUNC);
        const auto create = [&](const char* path) { return LinuxExOpen(path, open_flags, mode); };
        return TakeFile(RunOn(create, entry), entry, flags, share_mode);
    }
    const int hold_flags = O_PATH | O_CLOEXEC | (flags & O_NOFOLLOW);
    const auto hold = [&](const char* path) { return open(path, hold_flags); };
    return TakeFile(OpenHeld(Descriptor(RunOn(hold, AsHeld(entry))), flags), entry, flags,
                    share_mode);
}

std::unique_ptr<posix_file> posix_dir::Open(i_dir::iterator& entry, int flags, uint8_t share_mode) {
    const PosixEntry found = Find(entry);
    if (found.name.empty() || entry.GetType() == EntryType::SymLink)
        return Open(found, flags, share_mode);
    const Descriptor held = static_cast<stat_iterator&>(entry).OpenEntry();
    return TakeFile(OpenHeld(held, flags), found, flags, share_mode);
}

// Makes a file of the descriptor that was opened with the flags; -1 becomes an error from errno.
std::unique_ptr<posix_file> posix_dir::TakeFile(int descriptor, const PosixEntry& entry, int flags,
                                                uint8_t share_mode) {
    if (descriptor == -1) {
        SetError(MakeFileError(Messages::CannotOpenFile, entry.GetShownPath()));
        return nullptr;
    }
    auto file = std::make_unique<posix_file>(descriptor, share_mode);
    if (flags & O_CREAT && IsFifo(descriptor)) {
        SetError(Error(Messages::NotSupported).With("path", entry.GetShownPath()));
        return nullptr;
    }
    const bool writes = (flags & O_ACCMODE) != O_RDONLY;
    if (writes) IgnoreFileSizeSignal();
    if (share_mode == kShared) return file;

    if (const Error error = DoLockFileHandle(descriptor, writes ? F_WRLCK : F_RDLCK, 0, 0, false)) {
        SetError(Error(Messages::FileAccessDenied).AddReason(error));
        return nullptr;
    }
    // One that didn't exist is empty, or others have written to it already.
    if (flags & O_TRUNC && !(flags & O_EXCL)) file->Truncate(0);
    if (file->HasError()) {
        SetError(MakeFileError(Messages::CannotOpenFile, entry.GetShownPath())
                     .AddReason(file->TakeError()));
        return nullptr;
    }
    return file;
}

std::unique_ptr<i_file> posix_dir::OpenI(const String& name, uint8_t share_mode) {
    return Open(Find(name), O_RDONLY, share_mode);
}
std::unique_ptr<i_file> posix_dir::OpenI(i_dir::iterator& entry, uint8_t share_mode) {
    return Open(entry, O_RDONLY, share_mode);
}
std::unique_ptr<i_file> posix_dir::OpenI(const file_identifier& entry, uint8_t share_mode) {
    return Open(Find(entry), O_RDONLY | LinkFlag(entry), share_mode);
}
std::unique_ptr<o_file> posix_dir::OpenO(const String& name, uint8_t share_mode) {
    return Open(Find(name), O_WRONLY, share_mode);
}
std::unique_ptr<o_file> posix_dir::OpenO(i_dir::iterator& entry, uint8_t share_mode) {
    return Open(entry, O_WRONLY, share_mode);
}
std::unique_ptr<o_file> posix_dir::OpenO(const file_identifier& entry, uint8_t share_mode) {
    return Open(Find(entry), O_WRONLY | LinkFlag(entry), share_mode);
}
std::unique_ptr<rio_file> posix_dir::OpenIO(const String& name, uint8_t share_mode) {
    return Open(Find(name), O_RDWR, share_mode);
}
std::unique_ptr<rio_file> posix_dir::OpenIO(i_dir::iterator& entry, uint8_t share_mode) {
    return Open(entry, O_RDWR, share_mode);
}
std::unique_ptr<rio_file> posix_dir::OpenIO(const file_identifier& entry, uint8_t share_mode) {
    return Open(Find(entry), O_RDWR | LinkFlag(entry), share_mode);
}

std::unique_ptr<rio_file> posix_dir::Create(const String& name, uint8_t share_mode,
                                            const AccessRights* rights) {
    return CreateFile(name, 0, share_mode, rights ? rights->unix_permissions : 0644);
}

std::unique_ptr<posix_file> posix_dir::CreatePrivate(const String& name) {
    return CreateFile(name, O_EXCL, kExclusive, 0600);
}

std::unique_ptr<posix_file> posix_dir::CreateFile(const String& name, int flags, uint8_t share_mode,
                                                  uint32_t mode) {
    auto file = Open(Find(name), flags | O_RDWR | O_CREAT | O_TRUNC, share_mode, mode);
    if (!file) {
        const Error error = TakeError();
        const bool is_unspecific = error.GetCode() == Messages::CannotOpenFile.code;
        SetError(is_unspecific ? Error(Messages::CannotCreateFile).AddReason(error) : error);
    }
    return file;
}

std::unique_ptr<i_dir> posix_dir::OpenDir(const String& name) { return MakeDir(Find(name), true); }

std::unique_ptr<i_dir> posix_dir::OpenDir(const file_identifier& entry) {
    return MakeDir(Find(entry), !IsDirectory(AsOwn(entry).type));
}

std::unique_ptr<i_dir> posix_dir::OpenDir(i_dir::iterator& entry) {
    const PosixEntry found = Find(entry);
    return MakeDir(found, !found.name.empty() && !IsDirectory(entry.GetType()));
}

std::unique_ptr<i_dir> posix_dir::MakeDir(const PosixEntry& entry, bool follows_link) {
    if (entry.name.empty()) return nullptr;
    const bool is_same = entry == GetSelf() && (follows_link || !place_->MayBeLink());
    return std::make_unique<posix_dir>(is_same ? place_ : MakePlace(entry, follows_link));
}

std::unique_ptr<i_dir> posix_dir::OpenSelf() {
    SetError({});
    return std::make_unique<posix_dir>(PosixPlace::BeginWalk(place_));
}

std::unique_ptr<i_dir> posix_dir::OpenDirOfFile(String& path) {
    const size_t name_start = path.rfind(u'/') + 1;  // 0 without a separator
    auto directory = OpenDir(path.substr(0, name_start));
    if (directory) path.erase(0, name_start);
    return directory;
}

std::unique_ptr<i_dir> posix_dir::OpenSpecialDir(uint32_t id) {
    switch (id) {
        case kStateDirectory:
            return std::make_unique<posix_dir>("/var/lib");
        case kHomeDirectory:
        case kUserDataDirectory:
            if (const char* home = std::getenv("HOME"); home && home[0] == '/')
                return OpenDir(FromFileSystemName(home));
            SetError(Error(Messages::CannotOpenFile));
            return nullptr;
        case kTemporaryDirectory:
            return std::make_unique<posix_dir>("/tmp");
        case kLogDirectory:
            return std::make_unique<posix_dir>("/var/log");
        default:
            SetError(Error(Messages::NotSupported));
            return nullptr;
    }
}

std::unique_ptr<i_dir::iterator> posix_dir::GetIterator() {
    DIR* stream = nullptr;
    const auto open_stream = [&](const char* path) { return (stream = opendir(path)) ? 0 : -1; };
    if (RunOn(open_stream, PosixEntry{place_, "."}) != 0) {
        SetError(MakeFileError(Messages::CannotOpenFile, place_->GetShownPath()));
        return nullptr;
    }
    SetError({});
    return std::make_unique<iterator>(PosixPlace::BeginWalk(place_, dirfd(stream)), stream);
}

std::unique_ptr<i_dir::iterator> posix_dir::GetIterator(const String& name) {
    return MakeSelfIterator(Find(ToFileSystemName(name)));  // an empty name is none here
}

std::unique_ptr<i_dir::iterator> posix_dir::GetIterator(const file_identifier& entry) {
    return MakeSelfIterator(Find(entry));
}

std::unique_ptr<i_dir::iterator> posix_dir::GetSelfIterator() {
    return MakeSelfIterator(GetSelf());
}

std::unique_ptr<i_dir::iterator> posix_dir::MakeSelfIterator(const PosixEntry& entry) {
    Descriptor held = OpenPath(entry);
    if (!held) return nullptr;
    // The root has no name but its path.
    const size_t slash = entry.name.size() == 1 ? std::string::npos : entry.name.rfind('/');
    PosixEntry own = entry;
    if (slash != std::string::npos)
        own = {MakePlace({entry.directory, entry.name.substr(0, std::max<size_t>(slash, 1))}, true),
               entry.name.substr(slash + 1)};
    auto iterator = std::make_unique<self_iterator>(std::move(own), std::move(held));
    SetError(iterator->TakeError());
    return IsOk() ? std::move(iterator) : nullptr;
}

String posix_dir::GetDirPath() {
    if (path_text_.empty()) path_text_ = FromFileSystemName(JoinPosixPath(place_->GetPath(), ""));
    return path_text_;
}

i_dir::Relation posix_dir::CompareDir(i_dir& other) {
    const auto* directory = dynamic_cast<posix_dir*>(&other);
    if (!directory) return Relation::Unrelated;
    const std::string path = place_->GetPath(), other_path = directory->place_->GetPath();
    if (other_path == path) return Relation::Same;
    return IsInside(other_path, path) ? Relation::Inside : Relation::Unrelated;
}

int posix_dir::CompareIdentifiers(const file_identifier& a, const file_identifier& b) {
    return AsOwn(a).native_name.compare(AsOwn(b).native_name);
}

void posix_dir::GetDriveSize(uint64_t& total, uint64_t& free, uint64_t& available) {
    total = free = available = 0;
    struct statfs status;
    const std::string path = place_->GetPath();
    if (statfs(path.c_str(), &status) != 0)
        return SetError(MakeFileError(Messages::CannotReadFile, path));
    if (status.f_bsize == 0) return SetError(Error(Messages::CannotReadFile).With("path", path));
    SetError({});
    const uint64_t block_size = status.f_bsize;
    total = status.f_blocks * block_size;
    free = status.f_bfree * block_size;
    available = status.f_bavail * block_size;
}

void posix_dir::EnableNotification(std::shared_ptr<NotificationSink> sink) {
    SetError({});
    if (!sink) return notification_.reset();
    if (!notification_)
        notification_ = std::make_unique<posix_notification>(place_->GetPath(), OpenDir(u"."));
    SetError(notification_->Enable(std::move(sink)));
}

void posix_dir::RearmNotification() {
    if (notification_) notification_->Rearm();
}

// Runs a system call on entries and keeps its outcome. A name that is none is a failure.
template <class Call, class... Entries>
void posix_dir::Change(const RaisedText& failure, Call call, const Entries&... entries) {
    if ((entries.name.empty() || ...)) return SetError(Error(failure));
    SetError(RunOn(call, entries...) == 0 ? Error()
                                          : MakeFileError(failure, entries.GetShownPath()...));
}

void posix_dir::Remove(const String& name) {
    Change(Messages::CannotDeleteFile, unlink, Find(name));
}

void posix_dir::RemoveDir(const String& name) {
    Change(Messages::CannotDeleteFile, rmdir, Find(name));
}

void posix_dir::Rename(const String& old_name, const String& new_name) {
    Change(Messages::CannotRenameFile, rename, Find(old_name), Find(new_name));
}

void posix_dir::CreateDir(const String& name, const AccessRights* rights) {
    const mode_t mode = rights ? rights->unix_permissions : 0755;
    const auto create = [mode](const char* path) { return mkdir(path, mode); };
    Change(Messages::CannotCreateFile, create, Find(name));
}

void posix_dir::CreateHardLink(const String& name, const String& target) {
    const auto create = [](const char* path, const char* existing) { return link(existing, path); };
    Change(Messages::CannotCreateFile, create, Find(name), Find(target));
}

void posix_dir::CreateSymLink(const String& name, const String& target) {
    const PosixEntry entry = Find(name);
    const std::string text = ToFileSystemName(target);  // stays as it is, relative to the link
    if (entry.name.empty() || text.empty()) return SetError(Error(Messages::CannotCreateFile));
    const auto create = [&](const char* path) { return symlink(text.c_str(), path); };
    if (RunOn(create, entry) != 0)
        SetError(MakeFileError(Messages::CannotCreateFile, entry.GetShownPath(), text));
}

void posix_dir::CreateDeviceNode(const String& name, EntryType kind, uint32_t mode, uint32_t major,
                                 uint32_t minor) {
    constexpr mode_t kTypes[] = {S_IFREG, S_IFCHR, S_IFBLK, S_IFIFO, S_IFSOCK};
    const auto type = static_cast<size_t>(kind);
    if (type >= std::size(kTypes)) return SetError(Error(Messages::CannotCreateFile));
    const auto create = [&](const char* path) {
        return mknod(path, (mode & ~S_IFMT) | kTypes[type], makedev(major, minor));
    };
    Change(Messages::CannotCreateFile, create, Find(name));
}

void posix_dir::SetUnixOwner(const String& name, uint32_t user, uint32_t group) {
    const PosixEntry entry = Find(name);
    if (entry.name.empty()) return;
    const auto change = [&](const char* path) { return lchown(path, user, group); };
    Change(Messages::FileAccessDenied, change, entry);
}

void posix_dir::SetAccessRights(const String& name, const AccessRights& rights) {
    SetUnixPermissions(name, rights.unix_permissions);
}

Descriptor posix_dir::OpenPath(const PosixEntry& entry) {
    if (entry.name.empty()) return Descriptor();
    const auto hold = [](const char* path) { return open(path, O_PATH | O_NOFOLLOW | O_CLOEXEC); };
    Descriptor held(RunOn(hold, AsHeld(entry)));
    if (!held) SetError(MakeFileError(Messages::CannotReadFile, entry.GetShownPath()));
    return held;
}

Descriptor posix_dir::OpenEntry(const String& name) {
    const PosixEntry entry = Find(name);
    // The directory itself is entered as by every other operation.
    return OpenPath(entry == GetSelf() ? PosixEntry{place_, "."} : entry);
}

// Opens an entry for changes by calls that would follow a link; a link itself is refused. What is
// put in the place of the entry later is not changed.
Descriptor posix_dir::OpenChangeable(const PosixEntry& entry) {
    Descriptor held = OpenPath(entry);
    struct stat status;
    if (held && fstat(held.Get(), &status) == 0 && S_ISLNK(status.st_mode)) {
        SetError(Error(Messages::NotSupported));
        return Descriptor();
    }
    return held;
}

void posix_dir::SetUnixPermissions(const String& name, uint32_t mode) {
    const PosixEntry entry = Find(name);
    const Descriptor held = OpenChangeable(entry);
    if (held && chmod(PathOf(held).c_str(), mode) != 0)
        SetError(MakeFileError(Messages::FileAccessDenied, entry.GetShownPath()));
}

void posix_dir::IOCTL(IoctlRequest& request) {
    switch (request.tag) {
        case IoctlRequest("STME").tag:
            return SetTimes(static_cast<StmeIoctlRequest&>(request));
        case IoctlRequest("GSYP").tag:
            return FindDevice(static_cast<GsypIoctlRequest&>(request));
        case IoctlRequest("GFST").tag:
            return FindFileSystem(static_cast<GfstIoctlRequest&>(request));
        case IoctlRequest("BKUP").tag:
            return SetError(PosixBackupEntry(*this, static_cast<BkupIoctlRequest&>(request)));
        case IoctlRequest("RSTR").tag:
            return SetError(PosixRestoreEntry(*this, static_cast<RstrIoctlRequest&>(request)));
        default:
            return SetError(Error(Messages::NotSupported));
    }
}

void posix_dir::SetTimes(const StmeIoctlRequest& request) {
    const Descriptor entry = OpenChangeable(Find(request.name));
    const timespec access_and_modification[] = {ToTimespec(request.access_time),
                                                ToTimespec(request.modification_time)};
    if (entry && utimensat(AT_FDCWD, PathOf(entry).c_str(), access_and_modification, 0) != 0)
        SetError(Error(Messages::CannotWriteFile));
}

void posix_dir::FindDevice(GsypIoctlRequest& request) {
    struct stat status;
    std::string path = place_->GetPath();
    while (stat(path.c_str(), &status) != 0) {
        if ((errno != ENOENT && errno != ENOTDIR) || path.size() == 1)
            return SetError(Error(Messages::NotSupported));
        path = ParentOf(path);
    }
    SetError({});
    request.path = GetDirPath();
    request.major = major(status.st_dev);
    request.minor = minor(status.st_dev);
}

void posix_dir::FindFileSystem(GfstIoctlRequest& request) {
    struct statfs status;
    const std::string path = place_->GetPath();
    if (statfs(path.c_str(), &status) != 0)
        return SetError(MakeFileError(Messages::NotSupported, path));
    request.name = AsciiToWide(GetFileSystemName(status.f_type));
    std::ranges::transform(request.name, request.name.begin(), toupper);
}

}  // namespace Common
