/*
 * Walks a directory stream, or stands on one held entry, and answers questions about the current
 * entry. StandOn sets the entry and drops what was known of the last one; the getters then go
 * through StatFile, which asks the system once and keeps the answer. An error, the end of the
 * directory included, turns the numbers neutral.
 */
#include "core/file/posix_iterator.h"

#include <fcntl.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <string_view>

#include "core/file/file_error.h"
#include "core/file/file_name_encoding.h"

namespace Common {
namespace {

// What the getters give without an entry.
constexpr struct stat MakeNeutralStatus() {
    struct stat status = {};
    status.st_mode = status.st_uid = status.st_gid = kUnknown;
    status.st_nlink = 1;
    return status;
}

// Times before 1970 wrap around in the unsigned result: -2 s and 500,000,000 ns give -1500 once
// read as signed.
uint64_t ToMilliseconds(const timespec& time) {
    return time.tv_sec * uint64_t{1000} + time.tv_nsec / 1'000'000;
}

EntryType ToEntryType(mode_t mode) {
    switch (mode & S_IFMT) {
        case S_IFCHR:
            return EntryType::CharacterDevice;
        case S_IFBLK:
            return EntryType::BlockDevice;
        case S_IFIFO:
            return EntryType::Fifo;
        case S_IFSOCK:
            return EntryType::Socket;
        case S_IFLNK:
            return EntryType::SymLink;
        case S_IFDIR:
            return EntryType::Directory;
        default:
            return EntryType::File;
    }
}

bool IsDotOrDotDot(std::string_view name) { return name == "." || name == ".."; }

}  // namespace

// An empty name means no entry. The old status must be invalidated here, or the getters would
// describe the previous entry.
void posix_dir::stat_iterator::StandOn(std::string native_name, unsigned char listed_type) {
    native_name_ = std::move(native_name);
    name_ = FromFileSystemName(native_name_);
    listed_type_ = listed_type;
    is_status_valid_ = false;
}

const struct stat& posix_dir::stat_iterator::StatFile() {
    static constexpr struct stat kNeutral = MakeNeutralStatus();
    if (HasError()) return kNeutral;
    if (!is_status_valid_) {
        // For a held entry the lookup name is empty, and AT_EMPTY_PATH makes the call describe the
        // descriptor itself.
        constexpr int kFlags = AT_SYMLINK_NOFOLLOW | AT_EMPTY_PATH;
        if (fstatat(descriptor_, GetLookupName(), &status_, kFlags) != 0) {
            SetError(MakeFileError(Messages::CannotReadFile, GetEntry().GetShownPath()));
            return kNeutral;
        }
        is_status_valid_ = true;
    }
    return status_;
}

// A held entry is duplicated and so stays the same one; otherwise the name is looked up again and
// may by now belong to another entry. Failure stores no error here.
Descriptor posix_dir::stat_iterator::OpenEntry() const {
    if (holds_ == Holds::Entry) return Descriptor(fcntl(descriptor_, F_DUPFD_CLOEXEC, 0));
    return Descriptor(openat(descriptor_, GetLookupName(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
}

std::unique_ptr<file_identifier> posix_dir::stat_iterator::GetIdentifier() {
    if (native_name_.empty()) return nullptr;
    return std::make_unique<the_identifier>(native_name_, GetType());
}

EntryType posix_dir::stat_iterator::GetType() {
    // The listed type saves a system call. File systems that don't list one give DT_UNKNOWN, and
    // the status decides.
    const bool is_listed = IsOk() && listed_type_ != DT_UNKNOWN;
    return ToEntryType(is_listed ? DTTOIF(listed_type_) : StatFile().st_mode);
}

uint64_t posix_dir::stat_iterator::GetModificationTime() {
    return ToMilliseconds(StatFile().st_mtim);
}
uint64_t posix_dir::stat_iterator::GetChangeTime() { return ToMilliseconds(StatFile().st_ctim); }
uint64_t posix_dir::stat_iterator::GetAccessTime() { return ToMilliseconds(StatFile().st_atim); }

uint32_t posix_dir::stat_iterator::GetDeviceMajor() { return major(StatFile().st_rdev); }
uint32_t posix_dir::stat_iterator::GetDeviceMinor() { return minor(StatFile().st_rdev); }

String posix_dir::stat_iterator::GetSymLinkTarget() {
    if (GetType() != EntryType::SymLink) return {};
    char target[PATH_MAX];
    // readlinkat writes no terminating zero, so the string is built from the size.
    const ssize_t size = readlinkat(descriptor_, GetLookupName(), target, sizeof target - 1);
    return size > 0 ? FromFileSystemName(std::string(target, size)) : String();
}

posix_dir::iterator::iterator(std::shared_ptr<PosixPlace> directory, DIR* stream)
    : stat_iterator(std::move(directory), dirfd(stream), Holds::Directory), stream_(stream) {
    // The iterator starts on the first entry, or with EndOfFile if there is none.
    Next();
}

void posix_dir::iterator::Next() {
    if (HasError()) return;
    StandOn({});
    const dirent* entry;
    do {
        // readdir returns null both at the end and on failure; only errno, cleared before each
        // call, tells them apart.
        errno = 0;
        entry = readdir(stream_);
    } while (entry && IsDotOrDotDot(entry->d_name));

    if (entry)
        StandOn(entry->d_name, entry->d_type);
    else
        SetError(MakeFileError(errno == 0 ? Messages::EndOfFile : Messages::CannotReadFile,
                               GetEntry().GetShownPath()));
}

// The base is initialised before held_, so it gets the number before the descriptor is moved. The
// move keeps it open.
posix_dir::self_iterator::self_iterator(PosixEntry entry, Descriptor held)
    : stat_iterator(std::move(entry.directory), held.Get(), Holds::Entry), held_(std::move(held)) {
    StandOn(std::move(entry.name));
    // Taking the status now fixes the numbers at construction and shows a failure at once.
    StatFile();
}

}  // namespace Common
