#pragma once

#include "archive/places/meta/archive_data.h"
#include "archive/places/meta/stream_format.h"

namespace VizOdiziv {

// The archive data of an archive that keeps it twice: "site.qxf" and, beside it, "site_dup.qxf".
//
// A commit goes to the main copy, and once it is flushed there to the second one. So one of them
// ends whole, whenever the writer dies. The one whose last whole end lies further on serves, up to
// this end: behind it lies a commit that broke off, or one that somebody is making. The next change
// makes both alike again.
//
// What is left of a first commit that broke off is no archive, and the next writer replaces it. A
// copy without a whole end that is longer than any commit counts as unreadable. When neither copy
// has one, and old commits were freed, the archive is damaged: StreamDamaged. A file that neither
// ends nor begins like archive data is somebody else's, whatever lies in it, and never touched:
// NoArchiveMetadata.
//
// One thread at a time.
class AppArchiveDataWithRedundancy final : public BackupStream {
public:
    // Looks at both copies. `base_name` is the name of the archive.
    AppArchiveDataWithRedundancy(std::shared_ptr<BackupStreamAccessor> accessor,
                                 std::shared_ptr<AppArchiveData> main,
                                 const Common::String& base_name, bool is_read_only);

    bool Exists() const { return copies_[serving_].end != 0; }

    // Whether both copies are whole, but end with different commits of one archive. Then the older
    // one may serve instead, and the next change takes the newer commit away.
    bool HasOlderCommit() const;
    void SwitchCopies() { serving_ = 1 - serving_; }

    std::shared_ptr<Common::ri_file> OpenForRead() override;

    // Appends. The file's flush makes a commit of what was written; it goes before this object
    // does. Throws ArchiveLocked when somebody else has changed the archive since this object was
    // made, and the old error when a copy that couldn't be read may have later commits.
    std::shared_ptr<Common::rio_file> OpenForWrite() override;

    uint64_t GetIdentifier() override { return copies_[0].data->GetIdentifier(); }
    Common::String GetName() override { return copies_[0].data->GetName(); }
    uint64_t GetSize() override;  // of both
    void DeleteVolumes(const VolumeFilter& is_unused) override;

    // Makes a hole of what lies before the last three commits, after this object has made one. The
    // last but one may be needed by those who are just opening the archive. And a share that
    // flushes late may lose the last two in a power cut, a backup and the deletion that came with
    // it. A copy that is cut into volumes stays as it is.
    void FreeOldCommits();

    void DeleteSecondCopy() { Delete(copies_[1]); }

    // What was read may not be on the disk yet: it has to be before anything is deleted by it.
    void FlushToDisk();

    // Takes away a commit that is newer than the one that serves. To be called before files of this
    // one are deleted: else the newer one would serve again.
    void DropNewerCommit();

    // Takes back, on the disk too, what this object wrote but is no commit.
    void RollBack();

private:
    struct Copy {
        std::shared_ptr<AppArchiveData> data;
        std::optional<uint64_t> size{};  // of the file, if there is one
        uint64_t end = 0;                // behind the last commit; 0 without any
        StreamDescription description{};
        bool is_foreign = false;
        Common::Error error{};  // it couldn't be read

        bool IsLike(const Copy& other) const {
            return end == other.end && description.ArchiveId == other.description.ArchiveId;
        }
    };
    class File;

    static Copy Examine(std::shared_ptr<AppArchiveData> data, bool is_second);
    void CheckUnchanged();
    void MakeCopiesAlike();
    void Rebuild(Copy& copy, Copy& source);
    void Delete(Copy& copy);
    void FinishCommit();

    const std::shared_ptr<BackupStreamAccessor> accessor_;
    Copy copies_[2];  // the main one first
    size_t serving_ = 0;
    bool is_changing_ = false;  // since OpenForWrite, until the commit is whole
};

}  // namespace VizOdiziv
