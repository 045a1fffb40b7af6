/*
 * Presents the extra files that a backup keeps for one application as an archive place that can
 * only be read. The environment builds an access strategy from an accessor, a lock factory and a
 * name resolver; the accessor takes a read lock and hands it to a new place. The place fetches the
 * extra files from the slice's backup at the first use and holds them, like the lock, until Close.
 * Operations that would change streams throw ArchiveReadOnly.
 */
#include "archive/places/extra_files_place.h"

#include "archive/items/messages.h"
#include "archive/places/messages.h"
#include "core/common/exception.h"
#include "core/common/find_component.h"
#include "core/file/messages.h"

namespace VizOdiziv {
namespace {

using ArchiveManagement::BackupApiFacade;
using ArchiveManagement::ExtraFiles;
using Common::Error;
using Common::String;

class ArchivePlaceOverExtraFiles final : public SimpleArchivePlaceBase {
public:
    // The properties start with one entry, so FindStorageProperty(u"SqliteRanked.meta") gives
    // "metadata.sqlite" although nobody has set it. Changes to the properties stay in memory, as
    // Commit saves nothing.
    ArchivePlaceOverExtraFiles(const std::string& application_id,
                               std::shared_ptr<SliceAccessor> slice,
                               std::shared_ptr<ArchiveLock> lock)
        : SimpleArchivePlaceBase({{u"SqliteRanked.meta", u"metadata.sqlite"}}),
          application_id_(application_id),
          slice_(std::move(slice)),
          lock_(std::move(lock)) {}

    // The flags are ignored, so STREAM_CACHED and STREAM_COMMITTED make no difference at this
    // level. A missing file throws, like other failures.
    std::shared_ptr<Common::ri_file> OpenForRead(const String& name, uint32_t) override {
        std::unique_ptr<Common::ri_file> file;
        Common::ThrowIfError(GetExtraFiles().OpenFile(name, file));
        return file;
    }

    // Finds out by opening the file and dropping it again. Only FileNotFound means false; other
    // errors are thrown, so that an unreadable backup isn't taken for a missing file.
    bool DoesExist(const String& name) override {
        std::unique_ptr<Common::ri_file> file;
        const Error error = GetExtraFiles().OpenFile(name, file);
        if (error && !error.FindByCode(Messages::FileNotFound.code)) throw error;
        return !error;
    }

    // Answers success for whatever name without opening the file, and the sizes below are likewise
    // a fixed 0.
    Error CheckDataIntegrity(const String&) override { return {}; }
    uint64_t GetSize() override { return 0; }
    uint64_t GetSize(const String&) override { return 0; }

    std::shared_ptr<Common::rio_dir> GetLocationDirectory() override { return nullptr; }
    std::shared_ptr<BackupsAccessor> GetBackupsAccessor() override { return nullptr; }
    // The plain base class is enough: its check does nothing and it never asks for a metadata
    // update, which fits a place that refuses deletion.
    std::shared_ptr<DeletionCoordinator> GetDeletionCoordinator() override {
        return deletion_coordinator_;
    }
    String GetUri() override { throw Error(Messages::OperationNotSupported); }
    std::shared_ptr<TapeSliceEnumerator> GetTapeSliceEnumerator() override {
        throw Error(Messages::OperationNotSupported);
    }

    std::shared_ptr<Common::rio_file> OpenForWrite(const String&, uint32_t) override { Refuse(); }
    std::shared_ptr<Common::rio_file> OpenForReadWrite(const String&, uint32_t) override {
        Refuse();
    }
    void Rename(const String&, const String&) override { Refuse(); }
    void Delete(const String&) override { Refuse(); }
    bool DeleteAll() override { Refuse(); }

    // There is nothing to save, so both arguments are ignored. The first call sets committed_ and
    // returns; a second one throws, which keeps the rule that a place is committed once.
    void Commit(const std::optional<Common::Guid>&, bool) override {
        if (std::exchange(committed_, true)) throw Error(Messages::TransactionCommitted);
    }

    // The files go before the lock, so that the archive remains locked while the place holds them.
    // A second call right after finds both pointers null and does nothing.
    void Close() override {
        extra_files_.reset();
        lock_.reset();
    }

private:
    // Being noreturn, it lets methods with a result, such as DeleteAll, consist of this call
    // alone.
    [[noreturn]] static void Refuse() { throw Error(Messages::ArchiveReadOnly); }

    // Opening a place doesn't ask the backup for its extra files. A failure to get them therefore
    // shows only in the first OpenForRead or DoesExist.
    ExtraFiles& GetExtraFiles() {
        if (!extra_files_)
            Common::ThrowIfError(slice_->GetBackup()->GetExtraFiles(application_id_, extra_files_));
        return *extra_files_;
    }

    const std::string application_id_;
    const std::shared_ptr<SliceAccessor> slice_;
    std::shared_ptr<ArchiveLock> lock_;
    // Declared after lock_, so a place destroyed without Close also drops the files before the
    // lock.
    std::shared_ptr<ExtraFiles> extra_files_;  // from the first use until Close
    const std::shared_ptr<DeletionCoordinator> deletion_coordinator_ =
        std::make_shared<DeletionCoordinator>();
    bool committed_ = false;
};

// Makes itself anew as the accessor, since neither has a state.
class ArchivePlaceOverAaibAccessor final : public ArchivePlaceAccessor,
                                           public ArchivePlaceAccessorFactory {
public:
    ArchivePlaceOverAaibAccessor(const std::string& application_id,
                                 std::shared_ptr<SliceAccessor> slice,
                                 std::shared_ptr<AppArchiveLockFactory> lock_factory)
        : application_id_(application_id),
          slice_(std::move(slice)),
          lock_factory_(std::move(lock_factory)) {}

    // The copy is cheap: it shares the slice and the lock factory with the original.
    std::unique_ptr<ArchivePlaceAccessor> CreateAccessor() override {
        return std::make_unique<ArchivePlaceOverAaibAccessor>(*this);
    }

    // The name serves only the lock.
    std::unique_ptr<ArchivePlace> Open(
        const String& name, uint32_t mode, const ArchiveOpenParameters&,
        const std::shared_ptr<Canceller>& canceller,
        const std::shared_ptr<ArchiveManagement::RealArchiveDeleter>&) override {
        // The format flag doesn't count: MODE_READ with MODE_FLAG_NEW_FORMAT is 0x80000000, has
        // the base mode 0 and passes, while MODE_APPEND throws. The check comes first, so a
        // refused mode doesn't wait for a lock.
        if (!IsReadMode(mode)) throw Error(Messages::ArchiveReadOnly);
        // A panel waits for the answer, and its other requests behind it.
        auto lock = CreateArchiveSpinLock(lock_factory_->CreateLock(name), canceller, 100,
                                          std::chrono::seconds(30));
        // Taken before the place exists: if this throws, no place is made. Afterwards the place
        // owns the lock and keeps it until it is closed or destroyed.
        lock->Lock(READ_LOCK);
        return std::make_unique<ArchivePlaceOverExtraFiles>(application_id_, slice_,
                                                            std::move(lock));
    }

private:
    const std::string application_id_;
    const std::shared_ptr<SliceAccessor> slice_;
    const std::shared_ptr<AppArchiveLockFactory> lock_factory_;
};

class RawArchiveAccessEnvironmentOverAaib final : public RawArchiveAccessEnvironment {
public:
    RawArchiveAccessEnvironmentOverAaib(const std::string& application_id,
                                        std::shared_ptr<SliceAccessor> slice,
                                        Core::ComponentContainer& components,
                                        std::shared_ptr<StorageFactory> storage_factory,
                                        LockMode lock_mode)
        : application_id_(application_id),
          slice_(std::move(slice)),
          components_(components),
          storage_factory_(std::move(storage_factory)),
          lock_mode_(lock_mode),
          facade_(Common::GetComponent<BackupApiFacade>(
              components, ArchiveManagement::kArchiveBrowserId,
              ArchiveManagement::kArchiveManagerVersion)) {}

    // The lock factory and the strategy get the same resolver, so the name that is locked and the
    // name that is opened are translated alike. That is why the resolver is copied into the first
    // call and not moved.
    std::unique_ptr<ArchivePlaceAccessStrategy> CreateArchivePlaceAccessStrategy(
        const String& place_uri, const Common::Credentials& credentials) override {
        const auto resolver = std::make_shared<ArchiveNameResolver>();
        auto lock_factory =
            CreateArchiveLockFactory(lock_mode_, components_, resolver, place_uri, credentials);
        return std::make_unique<ArchivePlaceAccessStrategy>(
            std::make_shared<ArchivePlaceOverAaibAccessor>(application_id_, slice_,
                                                           std::move(lock_factory)),
            storage_factory_, resolver);
    }

    // Places here are built from the slice, so archive data that is handed in directly can't be
    // used.
    std::unique_ptr<ArchivePlaceAccessStrategy> CreateArchivePlaceAccessStrategy(
        const std::shared_ptr<Backup::Impl::ArchiveData>&, bool) override {
        throw Error(Messages::OperationNotSupported);
    }

    BackupApiFacade& GetBackupApiFacade() override { return facade_; }

private:
    const std::string application_id_;
    // Shared by the accessors and places that come from this environment; it lives until the last
    // of them is gone.
    const std::shared_ptr<SliceAccessor> slice_;
    Core::ComponentContainer& components_;
    const std::shared_ptr<StorageFactory> storage_factory_;
    const LockMode lock_mode_;
    // Looked up once in the constructor. Like components_ it is a plain reference, so the
    // component must outlive the environment.
    BackupApiFacade& facade_;
};

}  // namespace

std::shared_ptr<RawArchiveAccessEnvironment> CreateRawArchiveAccessEnvironmentOverAaib(
    const std::string& application_id, std::shared_ptr<SliceAccessor> slice,
    Core::ComponentContainer& components, std::shared_ptr<StorageFactory> storage_factory,
    LockMode lock_mode) {
    return std::make_shared<RawArchiveAccessEnvironmentOverAaib>(
        application_id, std::move(slice), components, std::move(storage_factory), lock_mode);
}

}  // namespace VizOdiziv
