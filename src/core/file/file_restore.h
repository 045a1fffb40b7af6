#pragma once

#include "core/file/file_backup.h"

namespace Common {

class ChunkReader : public file_object {
public:
    // Null at the end of the entry, or on a failure, which this object then keeps.
    virtual std::unique_ptr<i_file> NextChunk(ChunkKind& kind) = 0;
};

// Rebuilds an entry of the directory that gets the request from the chunks of its backup.
//
// A directory there is kept. A file is always a new one: who has the old one open, or another link
// to it, sees nothing of what is restored. It is written beside a regular file or symbolic link
// that is there, as ".GUID.tmp", and replaces it once it is whole. A directory replaces a symbolic
// link. Any other entry there is an error. After a failure the new entry is removed, unless it is a
// directory. Until the mode is set only the file's owner can read its data.
struct RstrIoctlRequest : IoctlRequest {
    static constexpr uint32_t kNoTimes = 0x2;

    RstrIoctlRequest(ChunkReader& reader, String name)
        : IoctlRequest("RSTR"), Reader(&reader), Name(std::move(name)) {}
    ChunkReader* Reader;
    BackupCallback* Callback = nullptr;
    uint32_t Flags = 0;
    String Name;  // without separators
};

// Carries out the request. Throws nothing.
Error PosixRestoreEntry(posix_dir& directory, const RstrIoctlRequest& request);

}  // namespace Common
