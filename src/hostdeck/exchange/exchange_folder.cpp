#include "hostdeck/exchange/exchange_folder.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <memory>
#include <sstream>

#include "core/common/guid.h"
#include "core/common/tracing.h"
#include "hostdeck/exchange/messages.h"
#include "hostdeck/settings.h"

namespace VizOdiziv::Hostdeck {

using Common::Descriptor;
using Common::Error;
using Common::TraceErrorAtLevel4;

namespace {

constexpr time_t kOldestRequest = 120;  // seconds

// What the kernel knows by itself. A customer's program may answer for a file system: to ask that
// can keep a thread, and the agent's process, for ever.
bool GetStatus(const Descriptor& folder, const char* name, struct statx& status) {
    return statx(folder.Get(), name,
                 AT_EMPTY_PATH | AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT | AT_STATX_DONT_SYNC,
                 STATX_BASIC_STATS | STATX_BTIME | STATX_MNT_ID, &status) == 0;
}

dev_t GetDevice(const struct statx& status) {
    return makedev(status.stx_dev_major, status.stx_dev_minor);
}

uint64_t GetBirth(const struct statx& status) {
    const auto& birth = status.stx_btime;
    return status.stx_mask & STATX_BTIME ? uint64_t(birth.tv_sec) * 1'000'000'000 + birth.tv_nsec
                                         : 0;
}

// Whether both are on one file system, or this one is on a disk, which customers can't mount.
bool IsSafe(const Descriptor& folder, const Descriptor& root) {
    struct statx status, usual;
    return GetStatus(folder, "", status) && GetStatus(root, "", usual) &&
           (status.stx_dev_major != 0 || GetDevice(status) == GetDevice(usual));
}

// Where the kernel can't keep a path within a root, or something is mounted there, no links are
// followed at all.
Descriptor OpenWithoutLinks(const Descriptor& root, const char* path, bool is_container) {
    Descriptor folder(openat(root.Get(), ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
    std::istringstream names(path);
    for (std::string name; folder && std::getline(names, name, '/');) {
        if (name.empty()) continue;
        folder = Descriptor(
            openat(folder.Get(), name.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (folder && is_container && !IsSafe(folder, root)) {
            folder = Descriptor();
            errno = EXDEV;
        }
    }
    return folder;
}

// Nothing, with errno set, when it can't be opened.
Descriptor FindFolder(const std::string& root, const char* path) {
    const bool is_container = root != "/";
    const Descriptor top(open(root.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!top) return Descriptor();
    open_how how = {};
    how.flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    how.resolve = RESOLVE_IN_ROOT | RESOLVE_NO_MAGICLINKS | (is_container ? RESOLVE_NO_XDEV : 0);
    for (int tries = 0; tries < 100; ++tries) {
        const long opened = syscall(SYS_openat2, top.Get(), path, &how, sizeof how);
        if (opened >= 0) return Descriptor(static_cast<int>(opened));
        if (errno == ENOSYS || errno == EPERM || errno == EXDEV)
            return OpenWithoutLinks(top, path, is_container);
        if (errno != EAGAIN && errno != EINTR) break;  // a rename somewhere was in the way
    }
    return Descriptor();
}

// Not that of the requests, which a customer's link may lead to: each answer there would be the
// next request. Nothing, with errno set, when there is no other one.
Descriptor FindAnswersFolder(const std::string& root, const Descriptor& requests) {
    Descriptor folder = FindFolder(root, kExchangeOutFolder);
    struct stat in, out;
    if (folder && fstat(requests.Get(), &in) == 0 && fstat(folder.Get(), &out) == 0 &&
        in.st_dev == out.st_dev && in.st_ino == out.st_ino) {
        folder = Descriptor();
        errno = ELOOP;
    }
    return folder;
}

// Whether the name still stands for the request that was taken. When that is deleted, the next one
// may get its inode.
bool IsThere(const Descriptor& folder, const std::string& name, const RequestFile& request) {
    struct statx entry;
    if (!GetStatus(folder, name.c_str(), entry)) return false;
    const uint64_t birth = GetBirth(entry);
    return GetDevice(entry) == request.device && entry.stx_ino == request.inode &&
           (birth == request.birth || birth == 0 || request.birth == 0);
}

// A file that grows meanwhile is read as far as it was when it was taken.
std::string ReadText(const Descriptor& file, size_t size) {
    std::string text(size, 0);
    size_t length = 0;
    while (length < size) {
        const ssize_t count = read(file.Get(), text.data() + length, size - length);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        length += count;
    }
    text.resize(length);
    return text;
}

bool WriteText(const Descriptor& file, const std::string& text) {
    for (size_t written = 0; written < text.size();) {
        const ssize_t count = write(file.Get(), text.data() + written, text.size() - written);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return false;
        written += count;
    }
    return true;
}

Error MakeError(const Common::ErrorText& text, const std::string& root, const std::string& name) {
    return Common::AddPosixError(Error(text, root, name), errno);
}

// Gives the failure, if it can't.
Error DeleteRequest(const Descriptor& folder, const std::string& root, const std::string& name) {
    if (unlinkat(folder.Get(), name.c_str(), 0) == 0 || errno == ENOENT) return {};
    return MakeError(Messages::CannotDeleteRequest, root, name);
}

// Writes a file with a name of its own, which nobody reads yet. Gives the name, or "" with errno
// set.
std::string WriteTemporaryFile(const Descriptor& folder, const std::string& text) {
    Common::Guid id;
    if (!folder || !id.Generate()) return {};
    const std::string name = id.ToString();
    const Descriptor file(openat(folder.Get(), name.c_str(),
                                 O_WRONLY | O_CREAT | O_EXCL | O_APPEND | O_NOFOLLOW | O_CLOEXEC,
                                 0200));
    if (!file) return {};
    if (WriteText(file, text)) return name;
    const int error = errno;
    unlinkat(folder.Get(), name.c_str(), 0);
    errno = error;
    return {};
}

}  // namespace

Descriptor OpenFolder(const std::string& root, const char* path) {
    Descriptor folder = FindFolder(root, path);
    if (folder) return folder;
    throw MakeError(Messages::CannotOpenExchangeFolder, root, path);
}

std::optional<RequestFile> TakeRequest(const std::string& root, const std::string& name) {
    const Descriptor folder = OpenFolder(root, kExchangeInFolder);
    const Descriptor entry(openat(folder.Get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    struct statx status, parent;
    if (!entry || !GetStatus(entry, "", status) || !GetStatus(folder, "", parent) ||
        S_ISDIR(status.stx_mode))
        return std::nullopt;

    RequestFile request{{},
                        GetDevice(status),
                        status.stx_ino,
                        GetBirth(status),
                        status.stx_mtime.tv_sec == time_t(RequestMark::Begun)};
    const bool is_mount = status.stx_mnt_id != parent.stx_mnt_id;
    if (S_ISREG(status.stx_mode) && !is_mount) {
        const Descriptor file(open(PathOf(entry).c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
        if (file)
            request.text = ReadText(file, std::min<uint64_t>(status.stx_size, kLargestRequest + 1));
        else
            TraceErrorAtLevel4(MakeError(Messages::CannotReadRequest, root, name));
    }
    return request;
}

void MarkRequest(const std::string& root, const std::string& name, const RequestFile& request,
                 RequestMark mark) {
    const Descriptor folder = OpenFolder(root, kExchangeInFolder);
    const Descriptor entry(openat(folder.Get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    const timespec times[] = {{0, UTIME_OMIT}, {time_t(mark), 0}};
    if (entry && IsThere(entry, "", request) &&
        utimensat(AT_FDCWD, PathOf(entry).c_str(), times, 0) != 0)
        throw MakeError(Messages::CannotMarkRequest, root, name);
}

bool WriteAnswer(const std::string& root, const std::string& name, const RequestFile& request,
                 const std::string& answer) {
    const Descriptor requests = OpenFolder(root, kExchangeInFolder);
    const Descriptor answers = FindAnswersFolder(root, requests);
    std::string temporary = WriteTemporaryFile(answers, answer);

    // A panel that has its answer may use the name again at once: so the request goes first. On a
    // full disk that makes room for the answer.
    Error failure;
    if (IsThere(requests, name, request)) failure = DeleteRequest(requests, root, name);
    if (temporary.empty()) temporary = WriteTemporaryFile(answers, answer);
    const bool is_written = !temporary.empty() && renameat(answers.Get(), temporary.c_str(),
                                                           answers.Get(), name.c_str()) == 0;
    if (!is_written) {
        TraceErrorAtLevel4(MakeError(Messages::CannotWriteAnswer, root, name));
        if (!temporary.empty()) unlinkat(answers.Get(), temporary.c_str(), 0);
    }
    if (failure) throw failure;
    return is_written;
}

std::vector<std::string> ListRequests(const std::string& root, size_t limit, bool is_new,
                                      const std::stop_token& stop) {
    const Descriptor folder = OpenFolder(root, kExchangeInFolder);
    const int listed = openat(folder.Get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(listed < 0 ? nullptr : fdopendir(listed),
                                                      closedir);
    if (!entries) throw MakeError(Messages::CannotOpenExchangeFolder, root, kExchangeInFolder);
    const time_t now = time(nullptr);
    std::vector<std::string> names;
    while (!stop.stop_requested() && (names.size() < limit || is_new)) {
        errno = 0;
        const dirent* const entry = readdir(entries.get());
        if (!entry && errno == 0) break;
        if (!entry) throw MakeError(Messages::CannotOpenExchangeFolder, root, kExchangeInFolder);
        struct statx status;
        if (!GetStatus(folder, entry->d_name, status) || S_ISDIR(status.stx_mode)) continue;
        const time_t written = status.stx_mtime.tv_sec;
        const bool has_begun = written == time_t(RequestMark::Begun);
        const bool is_marked = written <= time_t(RequestMark::Unanswerable);
        if (is_new && !has_begun && now - written > kOldestRequest) {
            TraceErrorAtLevel4(Error(Messages::RequestTooOld, entry->d_name, now - written));
            if (const Error failure = DeleteRequest(folder, root, entry->d_name)) throw failure;
        } else if ((is_new || !is_marked) && names.size() < limit) {
            names.push_back(entry->d_name);
        }
    }
    return names;
}

}  // namespace VizOdiziv::Hostdeck
