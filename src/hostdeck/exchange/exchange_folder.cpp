#include "hostdeck/exchange/exchange_folder.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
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

constexpr off_t kLargestRequest = 1 << 20;
constexpr time_t kOldestRequest = 120;  // seconds
constexpr time_t kBegun = 0;            // when a request was written that has begun

// Where the kernel can't keep a path within a root, no links are followed at all.
Descriptor OpenWithoutLinks(const Descriptor& root, const char* path) {
    Descriptor folder(openat(root.Get(), ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
    std::istringstream names(path);
    for (std::string name; folder && std::getline(names, name, '/');)
        if (!name.empty())
            folder = Descriptor(
                openat(folder.Get(), name.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    return folder;
}

// Nothing, with errno set, when it can't be opened.
Descriptor FindFolder(const std::string& root, const char* path) {
    const Descriptor top(open(root.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!top) return Descriptor();
    open_how how = {};
    how.flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    how.resolve = RESOLVE_IN_ROOT | RESOLVE_NO_MAGICLINKS;
    for (int tries = 0; tries < 100; ++tries) {
        const long opened = syscall(SYS_openat2, top.Get(), path, &how, sizeof how);
        if (opened >= 0) return Descriptor(static_cast<int>(opened));
        if (errno == ENOSYS || errno == EPERM) return OpenWithoutLinks(top, path);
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

// Whether the name still stands for the request that was taken.
bool IsThere(const Descriptor& folder, const std::string& name, const RequestFile& request) {
    struct stat entry;
    return fstatat(folder.Get(), name.c_str(), &entry, AT_SYMLINK_NOFOLLOW) == 0 &&
           entry.st_dev == request.device && entry.st_ino == request.inode;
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

void TraceFailure(const Common::ErrorText& text, const std::string& root, const std::string& name) {
    Error error(text, root, name);
    TraceErrorAtLevel4(Common::AddPosixError(error, errno));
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
    Error error(Messages::CannotOpenExchangeFolder, root, path);
    throw Common::AddPosixError(error, errno);
}

std::optional<RequestFile> TakeRequest(const std::string& root, const std::string& name) {
    const Descriptor folder = OpenFolder(root, kExchangeInFolder);
    const Descriptor entry(openat(folder.Get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    if (!entry || fstat(entry.Get(), &status) != 0) return std::nullopt;

    RequestFile request{{}, status.st_dev, status.st_ino};
    if (S_ISREG(status.st_mode) && status.st_size <= kLargestRequest) {
        const Descriptor file(open(PathOf(entry).c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
        if (file)
            request.text = ReadText(file, status.st_size);
        else
            TraceFailure(Messages::CannotReadRequest, root, name);
    }
    return request;
}

void MarkRequestAsBegun(const std::string& root, const std::string& name,
                        const RequestFile& request) {
    const Descriptor folder = OpenFolder(root, kExchangeInFolder);
    const timespec times[] = {{0, UTIME_OMIT}, {kBegun, 0}};
    if (IsThere(folder, name, request) &&
        utimensat(folder.Get(), name.c_str(), times, AT_SYMLINK_NOFOLLOW) != 0)
        TraceFailure(Messages::CannotReadRequest, root, name);
}

void WriteAnswer(const std::string& root, const std::string& name, const RequestFile& request,
                 const std::string& answer) {
    const Descriptor requests = OpenFolder(root, kExchangeInFolder);
    const Descriptor answers = FindAnswersFolder(root, requests);
    const std::string temporary = WriteTemporaryFile(answers, answer);
    if (temporary.empty()) TraceFailure(Messages::CannotWriteAnswer, root, name);

    // A panel that has its answer may use the name again at once: so the request goes first.
    if (IsThere(requests, name, request)) unlinkat(requests.Get(), name.c_str(), 0);
    if (temporary.empty() ||
        renameat(answers.Get(), temporary.c_str(), answers.Get(), name.c_str()) == 0)
        return;
    TraceFailure(Messages::CannotWriteAnswer, root, name);
    unlinkat(answers.Get(), temporary.c_str(), 0);
}

std::vector<std::string> ListRequests(const std::string& root, size_t limit, bool delete_old,
                                      const std::stop_token& stop) {
    const Descriptor folder = OpenFolder(root, kExchangeInFolder);
    const int listed = openat(folder.Get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(listed < 0 ? nullptr : fdopendir(listed),
                                                      closedir);
    if (!entries) {
        Error error(Messages::CannotOpenExchangeFolder, root, kExchangeInFolder);
        throw Common::AddPosixError(error, errno);
    }
    const time_t now = time(nullptr);
    std::vector<std::string> names;
    while (!stop.stop_requested() && (names.size() < limit || delete_old)) {
        const dirent* const entry = readdir(entries.get());
        if (!entry) break;
        struct stat status;
        if (fstatat(folder.Get(), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) != 0 ||
            S_ISDIR(status.st_mode))
            continue;
        if (delete_old && now - status.st_mtime > kOldestRequest) {
            TraceErrorAtLevel4(
                Error(Messages::RequestTooOld, entry->d_name, now - status.st_mtime));
            unlinkat(folder.Get(), entry->d_name, 0);
        } else if (status.st_mtime != kBegun && names.size() < limit) {
            names.push_back(entry->d_name);
        }
    }
    return names;
}

}  // namespace VizOdiziv::Hostdeck
