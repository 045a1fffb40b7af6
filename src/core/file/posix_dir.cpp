#include "core/file/posix_dir.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <filesystem>

#include "agent/file_access.h"
#include "core/file/backup.h"
#include "core/file/file_error.h"
#include "core/file/file_name.h"
#include "core/file/file_system_name.h"
#include "core/file/posix_file.h"
#include "core/file/posix_iterator.h"
#include "core/file/restore.h"

namespace Common {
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

// Opens a file that is there, to read or write it.
int OpenHeld(const Descriptor& entry, int flags) {
    struct stat status;
    if (!entry || fstat(entry.Get(), &status) != 0) return -1;
    if (S_ISFIFO(status.st_mode)) {
        errno = EOPNOTSUPP;
        return -1;
    }
    return LinuxExOpen(PathOf(entry).c_str(), (flags & ~O_NOFOLLOW) | O_CLOEXEC, 0);
}

// A file that grows beyond the size limit then fails to, instead of ending the process.
void IgnoreFileSizeSignal() {
    [[maybe_unused]] static const auto kPrevious = std::signal(SIGXFSZ, SIG_IGN);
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

posix_dir::posix_dir(std::string path, size_t named_length)
    : path_(std::move(path)), named_length_(std::min(named_length, path_.size())) {}

// The path of a name below this directory; without a name it is empty, and that is an error.
std::string posix_dir::GetPath(const std::string& native_name) {
    if (native_name.empty()) {
        SetError(Error(Messages::CannotOpenFile));
        return {};
    }
    SetError({});
    std::string path = (std::filesystem::path(path_) / native_name).lexically_normal();
    if (path.size() > 1 && path.ends_with('/')) path.pop_back();
    return path;
}

std::string posix_dir::GetPath(const String& name) {
    return GetPath(name.empty() ? "." : ToFileSystemName(name));
}

std::string posix_dir::GetPath(i_dir::iterator& entry) {
    const auto* own = dynamic_cast<stat_iterator*>(&entry);
    const bool stands = own && own->IsOk() && !own->GetNativeName().empty();
    return GetPath(stands ? own->GetPath() : std::string());
}

std::string posix_dir::GetPath(const file_identifier& entry) {
    return GetPath(AsOwn(entry).native_name);
}

// A path for system calls, which may lead through a directory that is held open for it.
struct posix_dir::ReachedPath {
    std::string path;
    Descriptor directory = Descriptor();
};

// Where iterators showed the way, goes from directory to directory without following links. If one
// is in the way, or a directory is gone, the result is a path that does not exist.
posix_dir::ReachedPath posix_dir::Reach(const std::string& path) const {
    const size_t end = path == path_ ? path_.rfind('/') : IsInside(path, path_) ? path_.size() : 0;
    if (end <= named_length_) return {path};

    constexpr int kEnter = O_PATH | O_DIRECTORY | O_CLOEXEC;
    Descriptor directory(open(path_.substr(0, named_length_).c_str(), kEnter));
    const std::filesystem::path shown = path_.substr(named_length_, end - named_length_);
    for (const auto& name : shown.relative_path())
        directory = Descriptor(openat(directory.Get(), name.c_str(), kEnter | O_NOFOLLOW));
    std::string reached = PathOf(directory) + path.substr(end);
    return {std::move(reached), std::move(directory)};
}

std::unique_ptr<posix_file> posix_dir::Open(const std::string& path, int flags, uint8_t share_mode,
                                            uint32_t mode) {
    if (path.empty()) return nullptr;
    const ReachedPath reached = Reach(path);
    if (flags & O_CREAT) {
        // Only the holder of the lock may empty the file.
        const int open_flags = share_mode == kShared ? flags : flags & ~O_TRUNC;
        const int descriptor = LinuxExOpen(reached.path.c_str(), open_flags | O_CLOEXEC, mode);
        return TakeFile(descriptor, path, flags, share_mode);
    }
    const Descriptor entry(open(reached.path.c_str(), O_PATH | O_CLOEXEC | (flags & O_NOFOLLOW)));
    return TakeFile(OpenHeld(entry, flags), path, flags, share_mode);
}

std::unique_ptr<posix_file> posix_dir::Open(i_dir::iterator& entry, int flags, uint8_t share_mode) {
    const std::string path = GetPath(entry);
    if (path.empty() || entry.GetType() == EntryType::SymLink) return Open(path, flags, share_mode);
    const Descriptor held = static_cast<stat_iterator&>(entry).OpenEntry();
    return TakeFile(OpenHeld(held, flags), path, flags, share_mode);
}

// Makes a file of the descriptor that was opened with the flags; -1 becomes an error from errno.
std::unique_ptr<posix_file> posix_dir::TakeFile(int descriptor, const std::string& path, int flags,
                                                uint8_t share_mode) {
    if (descriptor == -1) {
        SetError(MakeFileError(Messages::CannotOpenFile, path));
        return nullptr;
    }
    auto file = std::make_unique<posix_file>(descriptor, share_mode);
    const bool writes = (flags & O_ACCMODE) != O_RDONLY;
    if (writes) IgnoreFileSizeSignal();
    if (share_mode == kShared) return file;

    if (const Error error = DoLockFileHandle(descriptor, writes ? F_WRLCK : F_RDLCK, 0, 0, false)) {
        SetError(Error(Messages::FileAccessDenied).AddReason(error));
        return nullptr;
    }
    if (flags & O_TRUNC) file->Truncate(0);
    if (file->HasError()) {
        SetError(MakeFileError(Messages::CannotOpenFile, path).AddReason(file->TakeError()));
        return nullptr;
    }
    return file;
}

std::unique_ptr<i_file> posix_dir::OpenI(const String& name, uint8_t share_mode) {
    return Open(GetPath(name), O_RDONLY, share_mode);
}
std::unique_ptr<i_file> posix_dir::OpenI(i_dir::iterator& entry, uint8_t share_mode) {
    return Open(entry, O_RDONLY, share_mode);
}
std::unique_ptr<i_file> posix_dir::OpenI(const file_identifier& entry, uint8_t share_mode) {
    return Open(GetPath(entry), O_RDONLY | LinkFlag(entry), share_mode);
}
std::unique_ptr<o_file> posix_dir::OpenO(const String& name, uint8_t share_mode) {
    return Open(GetPath(name), O_WRONLY, share_mode);
}
std::unique_ptr<o_file> posix_dir::OpenO(i_dir::iterator& entry, uint8_t share_mode) {
    return Open(entry, O_WRONLY, share_mode);
}
std::unique_ptr<o_file> posix_dir::OpenO(const file_identifier& entry, uint8_t share_mode) {
    return Open(GetPath(entry), O_WRONLY | LinkFlag(entry), share_mode);
}
std::unique_ptr<rio_file> posix_dir::OpenIO(const String& name, uint8_t share_mode) {
    return Open(GetPath(name), O_RDWR, share_mode);
}
std::unique_ptr<rio_file> posix_dir::OpenIO(i_dir::iterator& entry, uint8_t share_mode) {
    return Open(entry, O_RDWR, share_mode);
}
std::unique_ptr<rio_file> posix_dir::OpenIO(const file_identifier& entry, uint8_t share_mode) {
    return Open(GetPath(entry), O_RDWR | LinkFlag(entry), share_mode);
}

std::unique_ptr<rio_file> posix_dir::Create(const String& name, uint8_t share_mode,
                                            const AccessRights* rights) {
    return CreateFile(name, 0, share_mode, rights ? rights->unix_permissions : 0644);
}

std::unique_ptr<posix_file> posix_dir::CreatePrivate(const String& name) {
    return CreateFile(name, O_NOFOLLOW, kExclusive, 0600);
}

std::unique_ptr<posix_file> posix_dir::CreateFile(const String& name, int flags, uint8_t share_mode,
                                                  uint32_t mode) {
    auto file = Open(GetPath(name), flags | O_RDWR | O_CREAT | O_TRUNC, share_mode, mode);
    if (!file) {
        const Error error = TakeError();
        const bool is_unspecific = error.GetCode() == Messages::CannotOpenFile.code;
        SetError(is_unspecific ? Error(Messages::CannotCreateFile).AddReason(error) : error);
    }
    return file;
}

std::unique_ptr<i_dir> posix_dir::MakeDir(const std::string& path) {
    if (path.empty()) return nullptr;
    return std::make_unique<posix_dir>(path, path == path_ ? named_length_ : path.size());
}

std::unique_ptr<i_dir> posix_dir::OpenDir(const String& name) { return MakeDir(GetPath(name)); }

std::unique_ptr<i_dir> posix_dir::OpenDir(const file_identifier& entry) {
    return MakeDir(GetPath(entry), AsOwn(entry).type);
}

std::unique_ptr<i_dir> posix_dir::OpenDir(i_dir::iterator& entry) {
    const std::string path = GetPath(entry);
    return MakeDir(path, entry.GetType());
}

// The last component of the path was shown by an iterator, as an entry of that type.
std::unique_ptr<i_dir> posix_dir::MakeDir(const std::string& path, EntryType type) {
    if (path.empty() || !IsDirectory(type)) return MakeDir(path);
    const std::string parent = ParentOf(path);
    const bool is_own = parent == path_ || path == path_;
    return std::make_unique<posix_dir>(
        path, is_own ? std::min(named_length_, parent.size()) : parent.size());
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
                return MakeDir(GetPath(std::string(home)));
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
    DIR* stream = opendir(Reach(path_ + "/.").path.c_str());
    if (!stream) {
        SetError(MakeFileError(Messages::CannotOpenFile, path_));
        return nullptr;
    }
    SetError({});
    return std::make_unique<iterator>(path_, stream);
}

std::unique_ptr<i_dir::iterator> posix_dir::GetIterator(const String& name) {
    return MakeSelfIterator(GetPath(ToFileSystemName(name)));  // an empty name is none here
}

std::unique_ptr<i_dir::iterator> posix_dir::GetIterator(const file_identifier& entry) {
    return MakeSelfIterator(GetPath(entry));
}

std::unique_ptr<i_dir::iterator> posix_dir::GetSelfIterator() { return MakeSelfIterator(path_); }

std::unique_ptr<i_dir::iterator> posix_dir::MakeSelfIterator(const std::string& path) {
    Descriptor held = OpenPath(path);
    if (!held) return nullptr;
    auto entry = std::make_unique<self_iterator>(path, std::move(held));
    SetError(entry->TakeError());
    return IsOk() ? std::move(entry) : nullptr;
}

String posix_dir::GetDirPath() {
    if (path_text_.empty()) path_text_ = FromFileSystemName(path_.size() > 1 ? path_ + '/' : path_);
    return path_text_;
}

i_dir::Relation posix_dir::CompareDir(i_dir& other) {
    const auto* directory = dynamic_cast<posix_dir*>(&other);
    if (!directory) return Relation::Unrelated;
    if (directory->path_ == path_) return Relation::Same;
    return IsInside(directory->path_, path_) ? Relation::Inside : Relation::Unrelated;
}

int posix_dir::CompareIdentifiers(const file_identifier& a, const file_identifier& b) {
    return AsOwn(a).native_name.compare(AsOwn(b).native_name);
}

void posix_dir::GetDriveSize(uint64_t& total, uint64_t& free, uint64_t& available) {
    total = free = available = 0;
    struct statfs status;
    if (statfs(path_.c_str(), &status) != 0)
        return SetError(MakeFileError(Messages::CannotReadFile, path_));
    if (status.f_bsize == 0) return SetError(Error(Messages::CannotReadFile).With("path", path_));
    SetError({});
    const uint64_t block_size = status.f_bsize;
    total = status.f_blocks * block_size;
    free = status.f_bfree * block_size;
    available = status.f_bavail * block_size;
}

void posix_dir::EnableNotification(std::shared_ptr<NotificationSink> sink) {
    SetError({});
    if (!sink) return notification_.reset();
    if (!notification_) notification_ = std::make_unique<posix_notification>(path_, OpenSelf());
    SetError(notification_->Enable(std::move(sink)));
}

void posix_dir::RearmNotification() {
    if (notification_) notification_->Rearm();
}

// Runs a system call on paths and keeps its outcome. A name without a path is a failure.
template <class Call, class... Paths>
void posix_dir::Change(const RaisedText& failure, Call call, const Paths&... paths) {
    if ((paths.empty() || ...)) return SetError(Error(failure));
    SetError(call(Reach(paths).path.c_str()...) == 0 ? Error() : MakeFileError(failure, paths...));
}

void posix_dir::Remove(const String& name) {
    Change(Messages::CannotDeleteFile, unlink, GetPath(name));
}

void posix_dir::RemoveDir(const String& name) {
    Change(Messages::CannotDeleteFile, rmdir, GetPath(name));
}

void posix_dir::Rename(const String& old_name, const String& new_name) {
    Change(Messages::CannotRenameFile, rename, GetPath(old_name), GetPath(new_name));
}

void posix_dir::CreateDir(const String& name, const AccessRights* rights) {
    const mode_t mode = rights ? rights->unix_permissions : 0755;
    const auto create = [mode](const char* path) { return mkdir(path, mode); };
    Change(Messages::CannotCreateFile, create, GetPath(name));
}

void posix_dir::CreateHardLink(const String& name, const String& target) {
    const auto create = [](const char* path, const char* existing) { return link(existing, path); };
    Change(Messages::CannotCreateFile, create, GetPath(name), GetPath(target));
}

void posix_dir::CreateSymLink(const String& name, const String& target) {
    const std::string path = GetPath(name);
    const std::string text = ToFileSystemName(target);  // stays as it is, relative to the link
    if (path.empty() || text.empty()) return SetError(Error(Messages::CannotCreateFile));
    const int result = symlink(text.c_str(), Reach(path).path.c_str());
    SetError(result == 0 ? Error() : MakeFileError(Messages::CannotCreateFile, path, text));
}

void posix_dir::CreateDeviceNode(const String& name, EntryType kind, uint32_t mode, uint32_t major,
                                 uint32_t minor) {
    constexpr mode_t kTypes[] = {S_IFREG, S_IFCHR, S_IFBLK, S_IFIFO, S_IFSOCK};
    const auto type = static_cast<size_t>(kind);
    if (type >= std::size(kTypes)) return SetError(Error(Messages::CannotCreateFile));
    const auto create = [&](const char* path) {
        return mknod(path, (mode & ~S_IFMT) | kTypes[type], makedev(major, minor));
    };
    Change(Messages::CannotCreateFile, create, GetPath(name));
}

void posix_dir::SetUnixOwner(const String& name, uint32_t user, uint32_t group) {
    const std::string path = GetPath(name);
    if (path.empty()) return;
    const auto change = [&](const char* entry) { return lchown(entry, user, group); };
    Change(Messages::FileAccessDenied, change, path);
}

void posix_dir::SetAccessRights(const String& name, const AccessRights& rights) {
    SetUnixPermissions(name, rights.unix_permissions);
}

Descriptor posix_dir::OpenPath(const std::string& path) {
    if (path.empty()) return Descriptor();
    Descriptor entry(open(Reach(path).path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    if (!entry) SetError(MakeFileError(Messages::CannotReadFile, path));
    return entry;
}

Descriptor posix_dir::OpenEntry(const String& name) {
    const std::string path = GetPath(name);
    // The directory itself is entered as by every other operation.
    return OpenPath(path == path_ ? path + "/." : path);
}

// Opens an entry for changes by calls that would follow a link; a link itself is refused. What is
// put in the place of the entry later is not changed.
Descriptor posix_dir::OpenChangeable(const std::string& path) {
    Descriptor entry = OpenPath(path);
    struct stat status;
    if (entry && fstat(entry.Get(), &status) == 0 && S_ISLNK(status.st_mode)) {
        SetError(Error(Messages::NotSupported));
        return Descriptor();
    }
    return entry;
}

void posix_dir::SetUnixPermissions(const String& name, uint32_t mode) {
    const std::string path = GetPath(name);
    const Descriptor entry = OpenChangeable(path);
    if (entry && chmod(PathOf(entry).c_str(), mode) != 0)
        SetError(MakeFileError(Messages::FileAccessDenied, path));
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
    const Descriptor entry = OpenChangeable(GetPath(request.name));
    const timespec access_and_modification[] = {ToTimespec(request.access_time),
                                                ToTimespec(request.modification_time)};
    if (entry && utimensat(AT_FDCWD, PathOf(entry).c_str(), access_and_modification, 0) != 0)
        SetError(Error(Messages::CannotWriteFile));
}

void posix_dir::FindDevice(GsypIoctlRequest& request) {
    struct stat status;
    std::string path = path_;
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
    if (statfs(path_.c_str(), &status) != 0)
        return SetError(MakeFileError(Messages::NotSupported, path_));
    request.name = AsciiToWide(GetFileSystemName(status.f_type));
    std::ranges::transform(request.name, request.name.begin(), toupper);
}

}  // namespace Common
