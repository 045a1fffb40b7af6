#pragma once

#include <functional>

#include "agent/backup_location.h"
#include "io/data_enumerator.h"

// The files in which an archive lies, whatever they lie on.
namespace VizOdiziv {

struct VolumeInfo {
    uint64_t Start = 0;  // in the stream
    uint64_t Length = 0;
    uint32_t Index = 0;  // from 0

    uint64_t GetEnd() const { return Start + Length; }
    bool Overlaps(uint64_t start, uint64_t size) const {
        return GetEnd() > start && Start < start + size;
    }
};

using VolumeFilter = std::function<bool(const VolumeInfo& volume)>;

// One file, or several that read as one where the archive is cut into volumes.
class BackupStream {
public:
    virtual std::shared_ptr<Common::ri_file> OpenForRead() = 0;

    // Stands at the end: what is written is appended.
    virtual std::shared_ptr<Common::rio_file> OpenForWrite() = 0;

    virtual uint64_t GetIdentifier() = 0;  // the same for as long as the stream exists
    virtual Common::String GetName() = 0;  // that of the file
    virtual uint64_t GetSize() = 0;        // of all copies, where there are several

    // Deletes the volumes that hold nothing any more, but never the first. The others keep their
    // places. Copies of one stream may be cut elsewhere: each asks about its own volumes.
    virtual void DeleteVolumes(const VolumeFilter& is_unused) = 0;

    virtual ~BackupStream() = default;
};

// The streams of one location. Calls with the name of a stream that does not exist throw
// FileNotFound.
//
// A stream that was created is on the disk, its name too, once the file that CreateStream gave is
// flushed. A renamed one is there at once, a deleted one may come back after a power cut.
class BackupStreamAccessor {
public:
    // What CreateStream makes.
    enum CreationMode : uint32_t { OLD_FORMAT = 0, FOLDER_ARCHIVE = 1, NEW_FORMAT = 2 };

    // The mode is 0, or 1 for the copy that the location itself may know under another name.
    virtual std::unique_ptr<BackupStream> OpenStream(const Common::String& name, uint32_t mode) = 0;

    // A new stream, or the old one emptied. `real_name` receives the name that it got.
    virtual std::shared_ptr<Common::rio_file> CreateStream(const Common::String& name,
                                                           uint32_t mode,
                                                           Common::String& real_name) = 0;

    virtual bool DoesStreamExist(const Common::String& name) = 0;
    virtual void DeleteStream(const Common::String& name) = 0;
    virtual void RenameStream(const Common::String& from, const Common::String& to) = 0;
    virtual std::shared_ptr<DataEnumerator<std::shared_ptr<BackupStream>>> EnumStreams() = 0;
    virtual Common::String GetUri() = 0;

    // Null where the streams are not files of a folder.
    virtual std::shared_ptr<Common::rio_dir> GetLocationDirectory() = 0;

    virtual ~BackupStreamAccessor() = default;
};

// Null when there is none. Where a location answers slowly, that is quicker than to ask first. Only
// for names that don't end in digits: "site2" may open as a volume of "site".
std::unique_ptr<BackupStream> FindStream(BackupStreamAccessor& accessor,
                                         const Common::String& name);

// One that is gone already is no error: locations may list it for a while.
void DeleteStreamIfThere(BackupStreamAccessor& accessor, const Common::String& name);

}  // namespace VizOdiziv
