#pragma once

#include "core/file/dir.h"

// Reads what frames the volumes of an archive. docs/stored_streams.md draws both forms of the
// header and of the footer; this program writes neither.
namespace backupmedia {

// The header in its long form, as it is stored. Fields that a volume lacks are 0.
struct VolumeHeader {
    uint32_t Magic = 0;
    uint16_t Size = 0;  // of the long form: how many of these bytes are stored
    uint16_t Flags = 0;
    uint64_t ArchiveId = 0;
    uint32_t ArchiveTag = 0;
    uint32_t VolumeNumber = 0;  // from 1
    uint32_t Checksum = 0;
    uint32_t HeaderLength = 0;
    uint32_t Reserved = 0;
};

enum class VolumeState : uint32_t {
    Middle = 0,
    Last = 1,
    Flagged = 2,  // by its header; whether it is the last one is not known
};

struct ArchiveVolumeInfo {
    uint32_t Format = 0;  // 1 and 2: the short headers, 3: the long one
    uint32_t VolumeNumber = 0;
    uint64_t ArchiveId = 0;
    uint32_t ArchiveTag = 0;
    VolumeState State = VolumeState::Middle;
    uint64_t ModificationTime = 0;  // in milliseconds since 1970 (UTC); 0 when it is not known
};

// Examines a volume of the location. FileCorrupted for what is none, CannotLockFile while another
// process writes it. Where its header is sound, `info` has what that tells in any case; else its
// `Format` stays as it is.
Common::Error GetArchiveVolumeInfo(Common::ri_dir& location, const Common::String& name,
                                   ArchiveVolumeInfo& info);

// Reads the header from the start of a volume. Waits for a lock that keeps readers out.
Common::Error ReadVolumeHeader(Common::ri_file& file, VolumeHeader& header);

// Success for the last volume of its archive, NotLastVolume for one that ends without a footer, and
// FileCorrupted when the footer does not belong to the header or its table does not fit.
Common::Error CheckLastVolume(Common::ri_file& file, const VolumeHeader& header);

}  // namespace backupmedia
