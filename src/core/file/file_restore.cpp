#include "core/file/file_restore.h"

#include <fcntl.h>
#include <linux/limits.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <limits>
#include <optional>

#include "core/common/exception.h"
#include "core/common/guid.h"
#include "core/common/safe_assert.h"
#include "core/file/file_error.h"
#include "core/file/file_name_encoding.h"
#include "core/file/posix_file.h"

namespace Common {
namespace {

constexpr size_t kPieceSize = 16384;

mode_t GetUmask() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("Umask:")) return std::stoul(line.substr(6), nullptr, 8);
    return 022;  // older kernels don't tell
}

// The entry that is being rebuilt. What is set after its creation is set on the very entry that was
// created, even if its name leads elsewhere by then. A file is written beside the old one and takes
// its name when it is whole. Every failure is thrown.
class RestoreTarget {
public:
    RestoreTarget(posix_dir& directory, const String& name) : directory_(directory), name_(name) {}

    void CreateFile();
    void CreateDir();
    void CreateNode(EntryType type, uint32_t mode, uint32_t major, uint32_t minor);
    void CreateSymLink(const String& target);
    void EnsureCreated() {
        if (!created_) CreateFile();
    }
    void Finish();  // gives a file its name
    void Remove();  // if it was created and is no directory

    bool IsCreated() const { return created_.has_value(); }
    String GetPath() const { return directory_.GetDirPath() + name_; }
    posix_file* GetFile() { return file_.get(); }  // null for other entries

    void DropAccessLists();
    void SetXattr(const std::string& name, const std::string& value);
    void SetTime(int64_t time);  // of the last change and access
    void SetOwner(uint32_t user, uint32_t group);
    void SetMode(uint32_t mode);  // kUnknown: what a new file gets

private:
    bool MayCreate(EntryType type) const;
    std::optional<EntryType> FindOld();
    void Hold(EntryType type);
    int GetDescriptor() const { return file_ ? file_->GetDescriptor() : entry_.Get(); }
    void Check(int result, const RaisedText& failure) const;
    std::string GetNativePath() const { return ToFileSystemName(GetPath()); }

    posix_dir& directory_;
    const String name_;
    std::optional<EntryType> created_;
    std::unique_ptr<posix_file> file_;
    String file_name_;  // until it is whole; empty for other entries
    Descriptor entry_;  // of all but files
    bool has_access_list_ = false;
};

// False if it was created already; as something else, the chunks contradict each other.
bool RestoreTarget::MayCreate(EntryType type) const {
    if (created_ && *created_ != type) throw Error(Messages::FileCorrupted);
    return !created_;
}

// What has the name now.
std::optional<EntryType> RestoreTarget::FindOld() {
    const auto entry = directory_.GetIterator(name_.empty() ? u"." : name_);
    const Error error = directory_.TakeError();
    if (error.GetCode() == Messages::FileNotFound.code) return std::nullopt;
    ThrowIfError(error);
    // The name "." leads to the directory itself, which may well have been given through a link.
    return entry->GetName() == name_ ? entry->GetType() : EntryType::Directory;
}

void RestoreTarget::CreateFile() {
    if (!MayCreate(EntryType::File)) return;
    const auto old = FindOld();
    if (old && old != EntryType::File && old != EntryType::SymLink)
        throw Error(Messages::FileExists).With("path", GetNativePath());
    Guid guid;
    if (!guid.Generate()) throw Error(Messages::CannotCreateFile);
    file_name_ = Utf16FromUtf8('.' + guid.ToString() + ".tmp");
    file_ = directory_.CreatePrivate(file_name_);
    if (!file_) throw directory_.TakeError();
    created_ = EntryType::File;
    DropAccessLists();
}

void RestoreTarget::CreateDir() {
    if (!MayCreate(EntryType::Directory)) return;
    if (FindOld() == EntryType::SymLink) {
        directory_.Remove(name_);
        ThrowIfError(directory_.TakeError());
    }
    directory_.CreateDir(name_, nullptr);
    const Error error = directory_.TakeError();
    const bool exists = error.GetCode() == Messages::FileExists.code;
    if (!exists) ThrowIfError(error);
    Hold(EntryType::Directory);
    if (!exists) DropAccessLists();
}

void RestoreTarget::CreateNode(EntryType type, uint32_t mode, uint32_t major, uint32_t minor) {
    if (!MayCreate(type)) return;
    directory_.CreateDeviceNode(name_, type, mode == kUnknown ? 0644 : mode, major, minor);
    ThrowIfError(directory_.TakeError());
    Hold(type);
    DropAccessLists();
}

void RestoreTarget::CreateSymLink(const String& target) {
    if (!MayCreate(EntryType::SymLink)) return;
    directory_.CreateSymLink(name_, target);
    ThrowIfError(directory_.TakeError());
    Hold(EntryType::SymLink);
}

void RestoreTarget::Hold(EntryType type) {
    created_ = type;
    entry_ = directory_.OpenEntry(name_);
    ThrowIfError(directory_.TakeError());
    // A file may have stood in the place of a directory, or have been moved there since.
    struct stat status;
    if (fstat(entry_.Get(), &status) != 0 || S_ISREG(status.st_mode) ||
        S_ISDIR(status.st_mode) != (type == EntryType::Directory))
        throw Error(Messages::FileExists).With("path", GetNativePath());
}

// Those that a new entry got from its directory, or that a directory had before it was restored,
// may let in who had no access to what was backed up. Its own lists are among its attributes.
void RestoreTarget::DropAccessLists() {
    const std::string entry = PathOf(GetDescriptor());
    for (const char* list : {"system.posix_acl_access", "system.posix_acl_default"})
        removexattr(entry.c_str(), list);  // in vain where there is none
}

void RestoreTarget::Finish() {
    if (!file_) return;
    directory_.Rename(file_name_, name_);
    ThrowIfError(directory_.TakeError());
}

void RestoreTarget::Remove() {
    if (!file_name_.empty())
        directory_.Remove(file_name_);
    else if (created_ && *created_ != EntryType::Directory)
        directory_.Remove(name_);
}

// Takes the result of a system call. What the file system does not support is no failure.
void RestoreTarget::Check(int result, const RaisedText& failure) const {
    if (result != 0 && errno != EOPNOTSUPP) throw MakeFileError(failure, GetNativePath());
}

void RestoreTarget::SetXattr(const std::string& name, const std::string& value) {
    if (setxattr(PathOf(GetDescriptor()).c_str(), name.c_str(), value.data(), value.size(), 0) != 0)
        throw MakeFileError(Messages::CannotWriteFile, GetNativePath(), name);
    if (name == "system.posix_acl_access") has_access_list_ = true;
}

void RestoreTarget::SetTime(int64_t time) {
    const timespec times[] = {ToTimespec(time), ToTimespec(time)};
    Check(utimensat(AT_FDCWD, PathOf(GetDescriptor()).c_str(), times, 0),
          Messages::CannotWriteFile);
}

void RestoreTarget::SetOwner(uint32_t user, uint32_t group) {
    Check(fchownat(GetDescriptor(), "", user, group, AT_EMPTY_PATH), Messages::FileAccessDenied);
}

void RestoreTarget::SetMode(uint32_t mode) {
    if (created_ == EntryType::SymLink) return;
    // An access list has set the mode too.
    if (mode == kUnknown && file_ && !has_access_list_) mode = 0644 & ~GetUmask();
    if (mode == kUnknown) return;
    Check(chmod(PathOf(GetDescriptor()).c_str(), mode & 07777), Messages::FileAccessDenied);
}

template <class Value>
Value ReadValue(i_file& chunk) {
    Value value;
    Read(chunk, &value, sizeof value);
    ThrowIfError(chunk.TakeError());
    return value;
}

std::string ReadBytes(i_file& chunk, size_t size) {
    std::string bytes(size, '\0');
    Read(chunk, bytes.data(), size);
    ThrowIfError(chunk.TakeError());
    return bytes;
}

// False at the end of the chunk.
template <class Header>
bool ReadHeader(i_file& chunk, Header& header) {
    size_t count = 0;
    chunk.Read(&header, sizeof header, count);
    if (count != 0) Read(chunk, reinterpret_cast<char*>(&header) + count, sizeof header - count);
    ThrowIfError(chunk.TakeError());
    return count != 0;
}

// Only passes over blocks of zeros. A backup doesn't tell holes from zeros, and written out those
// of a disk image could fill the disk.
void WritePiece(posix_file& file, const char* data, size_t size, BackupCallback* callback) {
    static constexpr char kHole[4096] = {};
    ThrowIfCanceled(callback);
    const auto is_hole = [&](size_t start) {
        return std::memcmp(data + start, kHole, std::min(size - start, sizeof kHole)) == 0;
    };
    for (size_t start = 0, end = 0; start < size; start = end) {
        const bool passes_over = is_hole(start);
        do {
            end = std::min(end + sizeof kHole, size);
        } while (end < size && is_hole(end) == passes_over);
        if (passes_over)
            file.SeekRel(end - start);
        else
            Write(file, data + start, end - start);
        ThrowIfError(file.TakeError());
    }
    if (callback) callback->ReportProgress(size);
}

void RestorePlainStream(i_file& chunk, posix_file& file, BackupCallback* callback) {
    char piece[kPieceSize];
    for (;;) {
        ThrowIfCanceled(callback);
        size_t count = 0;
        chunk.Read(piece, sizeof piece, count);
        ThrowIfError(chunk.TakeError());
        if (count == 0) return;
        WritePiece(file, piece, count, callback);
    }
}

// Copies bytes to the file, or skips them without one.
void Transfer(i_file& chunk, int64_t size, posix_file* file, BackupCallback* callback) {
    char piece[kPieceSize];
    while (size > 0) {
        ThrowIfCanceled(callback);
        const size_t count = std::min<int64_t>(size, sizeof piece);
        Read(chunk, piece, count);
        ThrowIfError(chunk.TakeError());
        if (file) WritePiece(*file, piece, count, callback);
        size -= count;
    }
}

// A chunk of the kind WindowsStream is a sequence of streams: this header, the name, the content.
// The data are one stream without a name, then blocks in ascending order with holes between them; a
// block's content begins with its i64 offset in the file. Other streams are skipped, and so are the
// blocks of an alternate stream, which come behind it.
struct [[gnu::packed]] WindowsStreamHeader {
    static constexpr uint32_t kData = 1, kAlternateData = 4, kSparseBlock = 9;

    uint32_t id;
    uint32_t attributes;
    int64_t size;  // of the content
    uint32_t name_size;
};

void RestoreWindowsStream(i_file& chunk, posix_file& file, BackupCallback* callback) {
    int64_t position = 0;  // in the file
    int64_t end = 0;       // of the data so far, which may be a hole
    bool is_alternate = false;
    for (WindowsStreamHeader header; ReadHeader(chunk, header);) {
        int64_t start = 0, length = header.size;
        const bool is_data = header.id == header.kData && header.name_size == 0;
        if (is_data || header.id == header.kAlternateData) is_alternate = !is_data;
        const bool is_block =
            header.id == header.kSparseBlock && header.name_size == 0 && !is_alternate;
        if (is_block) length -= sizeof start;
        if (header.size < 0 || length < 0) throw Error(Messages::FileCorrupted);
        if (!is_block && !is_data) {
            Transfer(chunk, header.name_size, nullptr, callback);
            Transfer(chunk, length, nullptr, callback);
            continue;
        }

        if (is_block) start = ReadValue<int64_t>(chunk);
        if (start < end || length > std::numeric_limits<int64_t>::max() - start)
            throw Error(Messages::FileCorrupted);
        end = start + length;
        if (length == 0) continue;
        if (position < start) file.SeekRel(start - position);
        Transfer(chunk, length, &file, callback);
        position = end;
    }
    file.SeekRel(end - position);
}

class RestoreChunkProcessor {
public:
    RestoreChunkProcessor(RestoreTarget& target, const RstrIoctlRequest& request)
        : target_(target), request_(request) {}

    void DoRestore();

private:
    void ProcessChunk(ChunkKind kind, i_file& chunk);
    void ProcessData(ChunkKind kind, i_file& chunk);
    void ProcessUnixInfo(i_file& chunk);
    void ProcessExtendedAttributes(i_file& chunk);
    void SetOwnerAndMode();
    bool Ask4SecurityWriting(const Error& failure);

    RestoreTarget& target_;
    const RstrIoctlRequest& request_;
    int64_t modification_time_ = 0;
    int64_t creation_time_ = 0;
    UnixInfo unix_info_;
    std::string capabilities_;
};

void RestoreChunkProcessor::DoRestore() {
    for (;;) {
        ThrowIfCanceled(request_.Callback);
        ChunkKind kind;
        const auto chunk = request_.Reader->NextChunk(kind);
        if (!chunk) break;
        ProcessChunk(kind, *chunk);
    }
    ThrowIfError(request_.Reader->TakeError());

    target_.EnsureCreated();
    const int64_t time = modification_time_ != 0 ? modification_time_ : creation_time_;
    if (time != 0) target_.SetTime(time);
    SetOwnerAndMode();
    target_.Finish();
}

void RestoreChunkProcessor::ProcessChunk(ChunkKind kind, i_file& chunk) {
    switch (kind) {
        case ChunkKind::Attributes:
            if (ReadValue<uint32_t>(chunk) & kDirectoryAttribute) target_.CreateDir();
            break;
        case ChunkKind::WindowsStream:
        case ChunkKind::PlainData:
            return ProcessData(kind, chunk);
        case ChunkKind::Reserved:
            if (!target_.IsCreated()) throw Error(Messages::NotSupported);
            break;
        case ChunkKind::Times:
            if (request_.Flags & RstrIoctlRequest::kNoTimes) break;
            modification_time_ = ReadValue<int64_t>(chunk);
            creation_time_ = ReadValue<int64_t>(chunk);
            break;
        case ChunkKind::UnixInfo:
            return ProcessUnixInfo(chunk);
        case ChunkKind::ExtendedAttributes:
            return ProcessExtendedAttributes(chunk);
        default:
            break;
    }
}

void RestoreChunkProcessor::ProcessData(ChunkKind kind, i_file& chunk) {
    target_.EnsureCreated();
    posix_file* const file = target_.GetFile();
    if (!file) return;
    if (kind == ChunkKind::PlainData)
        RestorePlainStream(chunk, *file, request_.Callback);
    else
        RestoreWindowsStream(chunk, *file, request_.Callback);
    file->Truncate(file->SeekRel(0));  // the data may end with a hole
    file->Flush();
    ThrowIfError(file->TakeError());
}

void RestoreChunkProcessor::ProcessUnixInfo(i_file& chunk) {
    constexpr size_t kLargestAddition = (1 + 0xFFFF + 1) * sizeof(char16_t);
    unix_info_ = ReadValue<UnixInfo>(chunk);
    if (unix_info_.size < sizeof unix_info_ ||
        unix_info_.size > sizeof unix_info_ + kLargestAddition)
        throw Error(Messages::FileCorrupted);
    const std::string addition = ReadBytes(chunk, unix_info_.size - sizeof unix_info_);

    constexpr uint32_t kOtherFile = 6;
    const auto type =
        unix_info_.type == kOtherFile ? EntryType::File : static_cast<EntryType>(unix_info_.type);
    switch (type) {
        case EntryType::File:
            return target_.CreateFile();
        case EntryType::CharacterDevice:
        case EntryType::BlockDevice: {
            uint32_t numbers[2];
            if (addition.size() < sizeof numbers) throw Error(Messages::FileCorrupted);
            std::memcpy(numbers, addition.data(), sizeof numbers);
            return target_.CreateNode(type, unix_info_.mode, numbers[0], numbers[1]);
        }
        case EntryType::Fifo:
        case EntryType::Socket:
            return target_.CreateNode(type, unix_info_.mode, 0, 0);
        case EntryType::SymLink: {
            String text(addition.size() / sizeof(char16_t), u'\0');
            std::memcpy(text.data(), addition.data(), text.size() * sizeof(char16_t));
            const size_t end = text.find(u'\0', 1);  // after the length
            if (end == String::npos) throw Error(Messages::FileCorrupted);
            return target_.CreateSymLink(text.substr(1, end - 1));
        }
        case EntryType::Directory:
            return target_.CreateDir();
        default:
            SAFE_ASSERT(!"What type is it? You shall create this item.");
            return target_.EnsureCreated();
    }
}

void RestoreChunkProcessor::ProcessExtendedAttributes(i_file& chunk) {
    target_.EnsureCreated();
    target_.DropAccessLists();
    for (ExtendedAttributeHeader header; ReadHeader(chunk, header);) {
        if (header.value_size > XATTR_SIZE_MAX) throw Error(Messages::FileCorrupted);
        const std::string name = ReadBytes(chunk, header.name_size).c_str();
        const std::string value = ReadBytes(chunk, header.value_size);
        if (name.starts_with(kXfsAccessLists)) continue;
        if (name == "security.capability") {
            capabilities_ = value;  // a change of the owner would drop them
            continue;
        }
        try {
            target_.SetXattr(name, value);
        } catch (const Error& error) {
            // These belong to the system that the backup came from.
            const bool is_foreign = name == "security.selinux" || name == "trusted.pfcache" ||
                                    name.starts_with("btrfs.");
            if (!is_foreign || error.GetCode() != Messages::NotSupported.code) throw;
        }
    }
}

void RestoreChunkProcessor::SetOwnerAndMode() {
    Error failure;
    uint32_t mode = unix_info_.mode;
    try {
        if (unix_info_.size != 0) target_.SetOwner(unix_info_.user, unix_info_.group);
    } catch (const Error& error) {
        failure = error;
        // A program must not run as another user than the one it was backed up for.
        if (mode != kUnknown) mode &= 0777;
        capabilities_.clear();
    }
    if (!capabilities_.empty()) target_.SetXattr("security.capability", capabilities_);
    try {
        target_.SetMode(mode);
    } catch (const Error& error) {
        if (!failure) failure = error;
    }
    if (failure && !Ask4SecurityWriting(failure)) throw failure;
}

// Whether the failure is forgiven; without anyone to ask it is.
bool RestoreChunkProcessor::Ask4SecurityWriting(const Error& failure) {
    if (!request_.Callback) return true;
    const int answer = request_.Callback->AskOnSecurityError(
        target_.GetPath(), Error(Messages::SecurityErrorOnWriting).AddReason(failure));
    if (answer == 1) SAFE_ASSERT(false);  // no answer to this question
    return answer == BackupCallback::kForgive;
}

}  // namespace

Error PosixRestoreEntry(posix_dir& directory, const RstrIoctlRequest& request) {
    // The name comes from an archive and must not lead out of the directory.
    if (request.Name == u".." || request.Name.find(u'/') != String::npos)
        return Error(Messages::InvalidUsage);
    RestoreTarget target(directory, request.Name);
    const Error error = CatchError([&] { RestoreChunkProcessor(target, request).DoRestore(); });
    if (error) target.Remove();
    return error;
}

}  // namespace Common
