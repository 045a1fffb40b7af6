/*
 * Backs up one directory entry as a sequence of chunks. PosixBackupEntry looks up the entry, then
 * writes its common chunks, its extended attributes and, for files and directories, its inode
 * flags. Helpers throw on failure, and the outermost function turns what was thrown into a
 * returned Error. Records are put together as bytes in a string and then copied into a buffer that
 * the chunk allocates. Each chunk object must be destroyed before the next is created, so they
 * live in narrow scopes or as temporaries.
 */
#include "core/file/file_backup.h"

#include <linux/limits.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "core/common/exception.h"
#include "core/file/file_error.h"
#include "core/file/file_flags.h"
#include "core/file/posix_file.h"
#include "core/file/posix_iterator.h"

namespace Common {
namespace {

constexpr size_t kPieceSize = 16384;

template <class Value>
void Append(std::string& bytes, const Value& value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// Does not return null: a writer that gives no chunk and keeps no error still leads to an
// exception, so callers can dereference the result at once.
std::unique_ptr<Chunk> CreateChunk(ChunkWriter& writer, ChunkKind kind) {
    auto chunk = writer.CreateChunk(kind);
    if (chunk) return chunk;
    ThrowIfError(writer.TakeError());
    throw Error(Messages::CannotWriteFile);
}

void Write(Chunk& chunk, const std::string& bytes) {
    const auto buffer = chunk.Allocate(bytes.size());
    std::memcpy(buffer->base + buffer->offset, bytes.data(), bytes.size());
    chunk.Write(*buffer);
    ThrowIfError(chunk.TakeError());
}

void WriteChunk(ChunkWriter& writer, ChunkKind kind, const std::string& bytes) {
    Write(*CreateChunk(writer, kind), bytes);
}

// Where the file ends now. Those that the system makes up while they are read show no size.
uint64_t FindEnd(const posix_file& file) {
    struct stat status;
    if (fstat(file.GetDescriptor(), &status) != 0) throw MakeFileError(Messages::CannotReadFile);
    // A size of 0 becomes the largest number, which leaves the end to the read that gives no
    // bytes.
    return status.st_size == 0 ? ~uint64_t{0} : status.st_size;
}

// Ends where the file ended before: an archive in the folder that is backed up grows with each byte
// that is read of it. One that was just created may show its size only after the first read.
void BackupPlainStream(posix_file& file, Chunk& chunk, BackupCallback* callback) {
    uint64_t end = FindEnd(file);
    for (uint64_t total = 0; total < end;) {
        ThrowIfCanceled(callback);
        const auto buffer = chunk.Allocate(std::min<uint64_t>(kPieceSize, end - total));
        size_t count = 0;
        file.Read(buffer->base + buffer->offset, buffer->length, count);
        ThrowIfError(file.TakeError());
        if (count == 0) return;
        // Looks again after the first read, and min lets the end only come nearer. A file that
        // showed 0 and then shows 5000 changes the end from the largest number to 5000, so a first
        // read of 5000 bytes finishes the loop.
        if (total == 0) end = std::min(end, FindEnd(file));

        // Asked a second time because the read may have taken long; a canceled backup doesn't
        // write the piece that was just read.
        ThrowIfCanceled(callback);
        // A read may give less than the buffer holds, and only the bytes that were read may go
        // into the chunk.
        buffer->length = count;
        chunk.Write(*buffer);
        ThrowIfError(chunk.TakeError());
        total += count;
        if (callback) callback->ReportProgress(total);
    }
}

std::string MakeUnixInfo(i_dir::iterator& entry) {
    std::string addition;
    switch (entry.GetType()) {
        case EntryType::CharacterDevice:
        case EntryType::BlockDevice:
            Append(addition, entry.GetDeviceMajor());
            Append(addition, entry.GetDeviceMinor());
            break;
        case EntryType::SymLink: {
            const String target = entry.GetSymLinkTarget();
            if (target.empty()) throw Error(Messages::CannotReadFile);  // every link has one
            // Counts UTF-16 units, not bytes, and leaves out the zero that follows the target.
            Append(addition, static_cast<uint16_t>(target.size()));
            for (const char16_t unit : target) Append(addition, unit);
            Append(addition, u'\0');
            break;
        }
        default:
            break;
    }
    // The record takes 20 bytes. For a link to "abc" the addition is 2 + 3 * 2 + 2 = 10 bytes, so
    // the size is 30.
    const UnixInfo info = {static_cast<uint32_t>(sizeof info + addition.size()),
                           static_cast<uint32_t>(entry.GetType()), entry.GetUnixOwner(),
                           entry.GetUnixGroup(), entry.GetUnixMode()};
    std::string bytes;
    Append(bytes, info);
    return bytes + addition;
}

void WriteCommonChunks(i_dir::iterator& entry, i_file* data, const BkupIoctlRequest& request) {
    const bool is_directory = IsDirectory(entry.GetType());
    const bool only_data = request.Flags & BkupIoctlRequest::kOnlyData;
    if (!only_data) {
        std::string attributes;
        // The constant makes the whole expression a uint32_t, so the 0 also takes four bytes.
        // Append writes as many bytes as the type of its argument has.
        Append(attributes, is_directory ? kDirectoryAttribute : 0);
        WriteChunk(*request.Writer, ChunkKind::Attributes, attributes);
    }
    if (data) {
        // The chunk ends with this block, before the chunk of the times is created.
        const auto chunk = CreateChunk(*request.Writer, ChunkKind::PlainData);
        BackupPlainStream(dynamic_cast<posix_file&>(*data), *chunk, request.Callback);
    }
    if (only_data) return;

    if (!is_directory) {
        // A 0 would be no time: what is from the first millisecond of 1970 gets the next one.
        const uint64_t modification = entry.GetModificationTime();
        std::string times;
        Append(times, modification == 0 ? 1 : modification);
        Append(times, entry.GetCreationTime());
        WriteChunk(*request.Writer, ChunkKind::Times, times);
    }
    WriteChunk(*request.Writer, ChunkKind::UnixInfo, MakeUnixInfo(entry));
}

void CommonBackupFile(posix_dir& directory, i_dir::iterator& entry,
                      const BkupIoctlRequest& request) {
    std::unique_ptr<i_file> data;
    // Only a regular file named in the request has its data read. For anything else data stays
    // null, and no PlainData chunk is written.
    if (request.Entry && entry.GetType() == EntryType::File &&
        !(request.Flags & BkupIoctlRequest::kNoData)) {
        data = directory.OpenI(entry, kShared);
        if (!data) throw directory.TakeError();
    }
    try {
        WriteCommonChunks(entry, data.get(), request);
    } catch (const Error& error) {
        // Cancellation while the data is read passes here too, so it arrives as a reason under
        // CannotBackUpFile and not as the outer error.
        throw Error(Messages::CannotBackUpFile)
            .With("path", directory.GetDirPath())
            .With("name", entry.GetName())
            .AddReason(error);
    }
}

// Of a link its own, not those of its target.
void WriteExtendedAttributes(const posix_dir::stat_iterator& entry, Chunk& chunk) {
    const Descriptor held = entry.OpenEntry();
    if (!held) throw MakeFileError(Messages::CannotReadFile, entry.GetEntry().GetShownPath());
    // The path is made from the descriptor, so `held` has to stay open until the last call that
    // uses the path.
    const std::string open_entry = PathOf(held);
    // The system's limits, so that neither a list nor a value can outgrow them between two calls.
    const auto names = std::make_unique_for_overwrite<char[]>(XATTR_LIST_MAX);
    const auto value = std::make_unique_for_overwrite<char[]>(XATTR_SIZE_MAX);
    const ssize_t names_size = listxattr(open_entry.c_str(), names.get(), XATTR_LIST_MAX);
    if (names_size < 0 && errno != EOPNOTSUPP)  // which says that there are none
        throw MakeFileError(Messages::CannotReadFile, entry.GetEntry().GetShownPath());
    // The names lie one after the other, each with its zero: "user.a" and "user.b" take 14 bytes,
    // and i goes 0, 7, 14. Without support names_size is -1 and the loop doesn't run.
    for (ssize_t i = 0; i < names_size;) {
        const std::string name = &names[i];
        i += name.size() + 1;
        if (name.starts_with(kXfsAccessLists)) continue;
        const ssize_t size =
            getxattr(open_entry.c_str(), name.c_str(), value.get(), XATTR_SIZE_MAX);
        if (size < 0)
            throw MakeFileError(Messages::CannotReadFile, entry.GetEntry().GetShownPath(), name);

        std::string bytes;
        Append(bytes, ExtendedAttributeHeader{static_cast<uint16_t>(name.size() + 1),
                                              static_cast<uint64_t>(size)});
        bytes.append(name.c_str(), name.size() + 1).append(value.get(), size);
        Write(chunk, bytes);
    }
}

void BackupEntry(posix_dir& directory, const BkupIoctlRequest& request) {
    const auto entry =
        request.Entry ? directory.GetIterator(*request.Entry) : directory.GetSelfIterator();
    if (!entry) throw directory.TakeError();
    CommonBackupFile(directory, *entry, request);

    // The chunk is created before the attributes are listed, so it is there, though empty, when
    // there are none. As a temporary it ends with this statement, before the flags get their
    // chunk.
    WriteExtendedAttributes(static_cast<posix_dir::stat_iterator&>(*entry),
                            *CreateChunk(*request.Writer, ChunkKind::ExtendedAttributes));

    if (entry->GetType() != EntryType::File && entry->GetType() != EntryType::Directory) return;
    uint32_t flags = 0;
    if (GetFileFlags(directory, *entry, flags) || flags == 0) return;
    std::string bytes;
    Append(bytes, flags);
    WriteChunk(*request.Writer, ChunkKind::InodeFlags, bytes);
}

}  // namespace

void ThrowIfCanceled(BackupCallback* callback, Here here) {
    if (callback && callback->IsCanceled()) throw Error(RaisedText(Messages::Canceled, here));
}

Error PosixBackupEntry(posix_dir& directory, const BkupIoctlRequest& request) {
    return CatchError([&] { BackupEntry(directory, request); });
}

}  // namespace Common
