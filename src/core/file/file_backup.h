#pragma once

#include <cstdint>
#include <memory>

#include "core/file/posix_dir.h"

// An entry of a directory is backed up as a sequence of chunks, each of a kind:
//
//      1  Attributes          u32: 0x10 for a directory, else 0
//      4  PlainData           the bytes of a regular file, those of its holes too
//      5  Times               u64 modification, u64 creation, 0 where unknown; not of directories
//      6  UnixInfo            the record UnixInfo and what its type adds
//      7  ExtendedAttributes  for each: ExtendedAttributeHeader, the name with a zero, the value
//      8  InodeFlags          u32 as lsattr shows them, if there are any; a restore ignores them
//
// and a restore also reads
//
//      2  WindowsStream       the data as a sequence of streams, see file_restore.cpp
//
// Numbers are little-endian and lie without gaps; times are milliseconds since 1970 (UTC). Where
// the kind and the length of a chunk are stored is up to those who bring its writer and reader.
namespace Common {

enum class ChunkKind : uint8_t {
    Attributes = 1,
    WindowsStream = 2,
    Reserved = 3,
    PlainData = 4,
    Times = 5,
    UnixInfo = 6,
    ExtendedAttributes = 7,
    InodeFlags = 8,
};

constexpr uint32_t kDirectoryAttribute = 0x10;

// A device adds u32 major, u32 minor. A symbolic link adds the u16 length of its target, then the
// target and a zero in UTF-16.
struct UnixInfo {
    uint32_t size = 0;  // with the addition
    uint32_t type = 0;  // an EntryType
    uint32_t user = kUnknown;
    uint32_t group = kUnknown;
    uint32_t mode = kUnknown;
};

struct [[gnu::packed]] ExtendedAttributeHeader {
    uint16_t name_size;  // with the zero
    uint64_t value_size;
};

// XFS shows access lists a second time under names that begin so. They are neither backed up nor
// restored: on another file system they stay as they are while the lists change, and would later
// bring back rights that were taken away there.
constexpr char kXfsAccessLists[] = "trusted.SGI_ACL_";

// The valid bytes start at base + offset. Whoever fills the buffer may shorten the length.
struct ChunkBuffer {
    uint8_t* base;
    uint64_t offset;
    uint64_t length;
};

// A chunk that is being written; its destruction ends it.
class Chunk : public file_object {
public:
    virtual void Write(const ChunkBuffer& buffer) = 0;
    virtual std::shared_ptr<ChunkBuffer> Allocate(size_t size) = 0;
};

class ChunkWriter : public file_object {
public:
    // Null on failure, which this object then keeps. One chunk ends before the next is created.
    virtual std::unique_ptr<Chunk> CreateChunk(ChunkKind kind) = 0;
};

class BackupCallback {
public:
    virtual ~BackupCallback() = default;

    // A backup reports all bytes of the entry so far, a restore those since its last report.
    virtual void ReportProgress(uint64_t bytes) = 0;
    virtual bool IsCanceled() = 0;

    // Asked when the owner or the mode of a restored entry cannot be set: kForgive lets the restore
    // succeed, every other answer fails it.
    virtual int AskOnSecurityError(const String& path, const Error& error) = 0;
    static constexpr int kForgive = 2;
};

// Backs up an entry of the directory that gets the request.
struct BkupIoctlRequest : IoctlRequest {
    static constexpr uint32_t kNoData = 0x4;
    static constexpr uint32_t kOnlyData = 0x8;  // and what extended attributes and flags there are

    explicit BkupIoctlRequest(ChunkWriter& writer) : IoctlRequest("BKUP"), Writer(&writer) {}
    ChunkWriter* Writer;
    BackupCallback* Callback = nullptr;
    uint32_t Flags = 0;
    const file_identifier* Entry = nullptr;  // null: the directory itself
};

// Carries out the request. Throws nothing.
Error PosixBackupEntry(posix_dir& directory, const BkupIoctlRequest& request);

void ThrowIfCanceled(BackupCallback* callback, Here here = {});

}  // namespace Common
