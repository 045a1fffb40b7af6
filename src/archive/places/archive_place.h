#pragma once

#include <map>
#include <optional>

#include "agent/archive_manager.h"
#include "agent/backup_location.h"
#include "core/common/guid.h"
#include "tasks/canceller.h"

namespace VizOdiziv {

class BackupsAccessor;
class TapeSliceEnumerator;
struct ArchiveOpenParameters;
struct RawArchiveMeta;

// How an archive is opened: one of these, and perhaps the flag.
enum ArchiveOpenMode : uint32_t {
    MODE_READ = 0,
    MODE_APPEND = 1,          // adds a backup; a missing archive is created
    MODE_MODIFY = 2,          // deletes backups, and adds none
    MODE_APPEND_NEW = 3,      // MODE_APPEND; begins a new chain, and on tape a new archive
    MODE_APPEND_CHANGES = 4,  // MODE_APPEND that allows ItemWriter::CreateReferencedChild
    MODE_FLAG_NEW_FORMAT = 0x80000000,  // "Archive2", not "*.qxfx"
};

constexpr uint32_t GetBaseMode(uint32_t mode) { return mode & ~MODE_FLAG_NEW_FORMAT; }
constexpr bool IsReadMode(uint32_t mode) { return GetBaseMode(mode) == MODE_READ; }
constexpr bool IsModifyMode(uint32_t mode) { return GetBaseMode(mode) == MODE_MODIFY; }

// Whether a new chain begins.
constexpr bool IsOpenMode3(uint32_t mode) { return GetBaseMode(mode) == MODE_APPEND_NEW; }
constexpr bool IsAppendMode(uint32_t mode) {
    const uint32_t base = GetBaseMode(mode);
    return base == MODE_APPEND || base == MODE_APPEND_NEW || base == MODE_APPEND_CHANGES;
}

// Whether the storage "Archive2" is asked for.
constexpr bool HasOpenModeFlag(uint32_t mode) { return mode & MODE_FLAG_NEW_FORMAT; }

// How a stream is opened. For writing, one of the formats.
enum StreamOpenFlags : uint32_t {
    STREAM_OLD_FORMAT = 1,
    STREAM_FOLDER_ARCHIVE = 2,
    STREAM_CACHED = 4,
    STREAM_NEW_FORMAT = 8,
    STREAM_COMMITTED = 16,  // without what another writer is adding, or has left when it died
};

// The format as BackupStreamAccessor::CreateStream takes it. Throws StreamModeNotSupported for none
// or several.
uint32_t GetCreationMode(uint32_t stream_flags);

// Tells the users of an archive whether what they read of it still holds: a writer may have deleted
// streams since. The places whose streams nobody deletes behind a reader have one that always says
// so.
class DeletionCoordinator {
public:
    virtual void CheckStreamVersion() {}
    virtual bool IsMetadataUpdateRequired() { return false; }  // as the last check found
    virtual void StartDeletion() {}                            // before the first stream is deleted
    virtual void StartMetadataUpdate() {}  // before the metadata is saved that knows of it
    virtual ~DeletionCoordinator() = default;
};

// One archive in one location, as a set of named streams and a few named properties. It is locked
// until the place is closed or goes.
//
// What was written exists once Commit has saved it; Close without it leaves the archive as it was.
// A place that was opened for reading throws ArchiveReadOnly when something is to be written; other
// changes are its own and never saved. What a kind of place doesn't offer throws
// OperationNotSupported. One thread at a time, unless it is wrapped for several.
class ArchivePlace {
public:
    virtual Common::String GetUri() = 0;

    // The folder whose files the streams are, or null.
    virtual std::shared_ptr<Common::rio_dir> GetLocationDirectory() = 0;

    virtual std::shared_ptr<Common::ri_file> OpenForRead(const Common::String& name,
                                                         uint32_t flags) = 0;

    // A new stream, which is there once it is flushed. An old one of that name is gone from now on,
    // also when the new one is given up.
    virtual std::shared_ptr<Common::rio_file> OpenForWrite(const Common::String& name,
                                                           uint32_t flags) = 0;

    // An existing stream. What is written goes behind its end, wherever the file stands.
    virtual std::shared_ptr<Common::rio_file> OpenForReadWrite(const Common::String& name,
                                                               uint32_t flags) = 0;

    virtual void Rename(const Common::String& from, const Common::String& to) = 0;
    virtual Common::Error CheckDataIntegrity(
        const Common::String& name) = 0;  // success: it is whole
    virtual bool DoesExist(const Common::String& name) = 0;
    virtual void Delete(const Common::String& name) = 0;

    // True: the storages' own data is deleted with the archive, too.
    virtual bool DeleteAll() = 0;

    virtual uint64_t GetSize() = 0;
    virtual uint64_t GetSize(const Common::String& name) = 0;

    virtual std::shared_ptr<BackupsAccessor> GetBackupsAccessor() = 0;
    virtual std::shared_ptr<DeletionCoordinator> GetDeletionCoordinator() = 0;
    virtual std::shared_ptr<TapeSliceEnumerator> GetTapeSliceEnumerator() = 0;

    virtual void SetStorageProperty(const Common::String& name, const Common::String& value) = 0;
    virtual std::optional<Common::String> FindStorageProperty(const Common::String& name) = 0;
    virtual void RemoveStorageProperty(const Common::String& name) = 0;

    // Once. With an id, the "SessionId" of its item, the archive has a new backup; without `save`
    // nothing is written.
    virtual void Commit(const std::optional<Common::Guid>& session_id, bool save) = 0;

    virtual void Close() = 0;  // after Commit or without it; releases the archive

    // What the location says of itself.
    virtual std::shared_ptr<Backup::LocationTraits> GetLocationTraits() { return nullptr; }
    virtual bool IsCloudOrTapeLocation() { return false; }
    virtual bool GetLocationOptionFlag() { return false; }
    virtual uint64_t GetLocationOptionValue() { return 0; }

    virtual ~ArchivePlace() = default;
};

// The base of places. The properties last as long as the place, unless it keeps them in an
// archive's metadata. Any thread may use them.
class SimpleArchivePlaceBase : public ArchivePlace {
public:
    explicit SimpleArchivePlaceBase(std::map<Common::String, Common::String> properties = {});

    void SetStorageProperty(const Common::String& name, const Common::String& value) override;
    std::optional<Common::String> FindStorageProperty(const Common::String& name) override;
    void RemoveStorageProperty(const Common::String& name) override;

protected:
    void KeepPropertiesIn(std::shared_ptr<RawArchiveMeta> meta) { properties_ = std::move(meta); }

private:
    std::shared_ptr<RawArchiveMeta> properties_;
};

// The base of places that change some operations of another one.
class ArchivePlaceDelegate : public ArchivePlace {
public:
    explicit ArchivePlaceDelegate(std::shared_ptr<ArchivePlace> place) : place_(std::move(place)) {}

    // The place beneath, for those who look for the innermost one.
    const std::shared_ptr<ArchivePlace>& GetDelegatee() const { return place_; }

    Common::String GetUri() override { return place_->GetUri(); }
    std::shared_ptr<Common::rio_dir> GetLocationDirectory() override {
        return place_->GetLocationDirectory();
    }
    std::shared_ptr<Common::ri_file> OpenForRead(const Common::String& name,
                                                 uint32_t flags) override {
        return BeginCall()->OpenForRead(name, flags);
    }
    std::shared_ptr<Common::rio_file> OpenForWrite(const Common::String& name,
                                                   uint32_t flags) override {
        return BeginCall()->OpenForWrite(name, flags);
    }
    std::shared_ptr<Common::rio_file> OpenForReadWrite(const Common::String& name,
                                                       uint32_t flags) override {
        return BeginCall()->OpenForReadWrite(name, flags);
    }
    void Rename(const Common::String& from, const Common::String& to) override {
        BeginCall()->Rename(from, to);
    }
    Common::Error CheckDataIntegrity(const Common::String& name) override {
        return BeginCall()->CheckDataIntegrity(name);
    }
    bool DoesExist(const Common::String& name) override { return BeginCall()->DoesExist(name); }
    void Delete(const Common::String& name) override { BeginCall()->Delete(name); }
    bool DeleteAll() override { return BeginCall()->DeleteAll(); }
    uint64_t GetSize() override { return BeginCall()->GetSize(); }
    uint64_t GetSize(const Common::String& name) override { return BeginCall()->GetSize(name); }
    std::shared_ptr<BackupsAccessor> GetBackupsAccessor() override {
        return BeginCall()->GetBackupsAccessor();
    }
    std::shared_ptr<DeletionCoordinator> GetDeletionCoordinator() override {
        return BeginCall()->GetDeletionCoordinator();
    }
    std::shared_ptr<TapeSliceEnumerator> GetTapeSliceEnumerator() override {
        return place_->GetTapeSliceEnumerator();
    }
    void SetStorageProperty(const Common::String& name, const Common::String& value) override {
        BeginCall()->SetStorageProperty(name, value);
    }
    std::optional<Common::String> FindStorageProperty(const Common::String& name) override {
        return BeginCall()->FindStorageProperty(name);
    }
    void RemoveStorageProperty(const Common::String& name) override {
        BeginCall()->RemoveStorageProperty(name);
    }
    void Commit(const std::optional<Common::Guid>& session_id, bool save) override {
        BeginCall()->Commit(session_id, save);
    }
    void Close() override { BeginCall()->Close(); }
    std::shared_ptr<Backup::LocationTraits> GetLocationTraits() override {
        return place_->GetLocationTraits();
    }
    bool IsCloudOrTapeLocation() override { return place_->IsCloudOrTapeLocation(); }
    bool GetLocationOptionFlag() override { return place_->GetLocationOptionFlag(); }
    uint64_t GetLocationOptionValue() override { return place_->GetLocationOptionValue(); }

protected:
    // The place, for one call that works on the archive. Who guards such calls does it here: what
    // this gives goes when the call has ended. Calls that ask where the archive lies pass freely.
    virtual std::shared_ptr<ArchivePlace> BeginCall() { return place_; }

    const std::shared_ptr<ArchivePlace> place_;
};

// Opens archives in one location. The place comes back locked, after a wait that the canceller can
// end. The deleter removes backups when the location asks for it.
class ArchivePlaceAccessor {
public:
    virtual std::unique_ptr<ArchivePlace> Open(
        const Common::String& name, uint32_t mode, const ArchiveOpenParameters& parameters,
        const std::shared_ptr<Canceller>& canceller,
        const std::shared_ptr<ArchiveManagement::RealArchiveDeleter>& deleter) = 0;
    virtual ~ArchivePlaceAccessor() = default;
};

class ArchivePlaceAccessorFactory {
public:
    virtual std::unique_ptr<ArchivePlaceAccessor> CreateAccessor() = 0;
    virtual ~ArchivePlaceAccessorFactory() = default;
};

}  // namespace VizOdiziv
