#include "archive/sessions/local/local_session_bridge.h"

#include <algorithm>
#include <mutex>

#include "archive/items/query/local_read_session.h"
#include "archive/items/readers/joined_storages.h"
#include "archive/places/cached_place.h"
#include "archive/places/guarded_place.h"
#include "archive/places/locations/open_place.h"
#include "archive/places/messages.h"
#include "archive/places/raw_stream_place.h"
#include "archive/places/stream_names.h"
#include "archive/sessions/backup_deletion.h"
#include "archive/sessions/local/execute_batches.h"
#include "archive/sessions/local/messages.h"
#include "archive/storages/chains.h"
#include "archive/storages/common_layer.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/file/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::Guid;
using Common::String;

constexpr uint32_t kNewestArchiveVersion = 8;

using StorageReaders = std::vector<std::shared_ptr<ItemStorageReader>>;

// ---- An open archive

struct OpenedArchive {
    Guid SessionId;
    uint32_t Mode = 0;
    std::shared_ptr<ArchivePlace> PlaceToClose;  // beneath Place, which refuses it once cancelled
    std::shared_ptr<ArchivePlace> Place;
    std::vector<ItemStorage> Storages;  // by name, each with a reader or a writer

    // Held while backups are deleted. Without the resolver the archive is about to be closed, or
    // not open yet.
    Common::Mutex DeletionMutex;
    std::shared_ptr<LinkResolver> Resolver;
    const std::shared_ptr<ItemByUidFinder> Finder = std::make_shared<ItemByUidFinder>();

    StorageReaders GetReaders() const {
        StorageReaders readers;
        for (const ItemStorage& storage : Storages)
            if (storage.Reader) readers.push_back(storage.Reader);
        return readers;
    }

    void Delete(const auto& function, const auto&... arguments) {
        const Common::MutexGuard guard(DeletionMutex);
        Common::CheckExpression(Resolver != nullptr, "ActiveSession.ArchiveSessionId");
        // The finder may know folders of the backups that go, if only some of them.
        try {
            function(ArchiveToModify{*Place, Storages, *Resolver}, arguments...);
        } catch (...) {
            Finder->Clear();
            throw;
        }
        Finder->Clear();
    }
};

// For the location. Its calls may come on any thread, also while the archive is closed.
class SliceDeleter final : public ArchiveManagement::RealArchiveDeleter {
public:
    explicit SliceDeleter(const std::shared_ptr<OpenedArchive>& archive) : archive_(archive) {}

    void DeleteSlices(const std::vector<Guid>& slices) override {
        if (const auto archive = archive_.lock()) archive->Delete(VizOdiziv::DeleteSlices, slices);
    }

private:
    const std::weak_ptr<OpenedArchive> archive_;
};

std::vector<ItemStorage> OpenStorages(StorageFactory& factory, const OpenedArchive& archive,
                                      const String& name, const ArchiveOpenParameters& parameters) {
    std::vector<ItemStorage> storages =
        factory.Create(archive.Place, name, archive.Mode, parameters);
    std::erase_if(storages, [](const auto& storage) { return !storage.Reader && !storage.Writer; });
    if (storages.empty()) throw Error(Messages::DataStoresNotOpened);

    std::ranges::sort(storages, {}, &ItemStorage::Name);
    const auto backups = archive.Place->GetBackupsAccessor();
    for (ItemStorage& storage : storages)
        storage = WrapInCommonLayer(std::move(storage), archive.SessionId, archive.Mode, parameters,
                                    backups);
    AgreeOnChain(storages, archive.Mode);
    return storages;
}

// Brings what was written to the place and commits it. True: the archive has changed for good.
bool CommitSession(const OpenedArchive& archive) {
    // What is saved in raw streams is there at once: then it is too late to cancel it.
    const bool is_saved_at_once = FindRawStreamLock(*archive.Place) != nullptr;
    ArchivePlace& place = is_saved_at_once ? *archive.PlaceToClose : *archive.Place;
    const bool is_deletion = IsModifyMode(archive.Mode);

    // What was deleted is gone, even where the disk is too full to save that.
    bool is_disk_full = false;
    const auto change = [&](const auto& step) {
        try {
            step();
        } catch (const Error& error) {
            if (!is_deletion || !error.FindByCode(Messages::DiskFull.code)) throw;
            is_disk_full = true;
        }
    };

    for (const ItemStorage& storage : archive.Storages)
        if (storage.Writer) storage.Writer->Save();

    const auto deletions = place.GetDeletionCoordinator();
    deletions->CheckStreamVersion();
    const bool updates_metadata = deletions->IsMetadataUpdateRequired();
    if (updates_metadata) change([&] { deletions->StartMetadataUpdate(); });

    bool is_changed = false;
    for (const ItemStorage& storage : archive.Storages)
        if (storage.Writer)
            change([&] { is_changed |= storage.Writer->Close(updates_metadata && !is_disk_full); });

    if (!is_deletion) {
        place.Commit(archive.SessionId, is_changed);
        return is_changed;
    }
    if (!is_disk_full) change([&] { place.Commit({}, true); });
    if (is_disk_full) place.Commit({}, false);
    return !is_disk_full;
}

// ---- The bridge

class LocalArchiveSessionBridge final : public ArchiveSessionBridge {
public:
    explicit LocalArchiveSessionBridge(std::shared_ptr<ArchivePlaceAccessEnvironment> environment)
        : environment_(std::move(environment)) {}
    ~LocalArchiveSessionBridge() override {
        Common::TraceExceptionOf([this] { Close(false); });
    }

    void Open(const String& archive_name, uint32_t mode,
              const ArchiveOpenParameters& parameters) override;
    void Cancel() override { canceller_->Cancel(); }
    void Close(bool commit) override;

    uint64_t OpenView(const ItemSelection& selection) override {
        return GetReadSession()->OpenView(selection);
    }
    std::vector<ItemData> ReadNextFrame(uint64_t view, uint32_t count) override {
        return GetReadSession()->ReadNextFrame(view, count);
    }
    void CancelView(uint64_t view) override { GetReadSession()->CancelView(view); }
    void CloseView(uint64_t view) override { GetReadSession()->CloseView(view); }
    uint64_t OpenBlob(uint64_t view, uint64_t item_id, uint8_t tag) override {
        return GetReadSession()->OpenBlob(view, item_id, tag);
    }
    std::unique_ptr<Buffer> ReadNextBlock(uint64_t blob, uint64_t size) override {
        return GetReadSession()->ReadNextBlock(blob, size);
    }
    std::unique_ptr<Buffer> ReadBlock(uint64_t blob, uint64_t offset, uint64_t size,
                                      bool sequential) override {
        return GetReadSession()->ReadBlock(blob, offset, size, sequential);
    }
    void CloseBlob(uint64_t blob) override { GetReadSession()->CloseBlob(blob); }

    void OpenStorageItem(const String& storage_name, uint64_t item_handle,
                         const StorageItemOptions& options) override {
        GetWriteSession()->OpenStorageItem(storage_name, item_handle, options);
    }
    void PostBatch(const std::shared_ptr<WriteOperationsBatch>& batch) override {
        GetWriteSession()->PostBatch(batch);
    }

    void DeleteRoots(int64_t first, int64_t last) override {
        GetModifiedArchive()->Delete(VizOdiziv::DeleteRoots, first, last);
    }
    BackupTimes GetDeletableVersions(const BackupTimes& backups) override {
        return VizOdiziv::GetDeletableVersions(GetArchive()->Storages, backups);
    }
    void DeleteItems(const BackupTimes& backups) override {
        GetModifiedArchive()->Delete(VizOdiziv::DeleteItems, backups);
    }
    bool CheckItems(const BackupTimes& backups) override {
        return !backups.empty() && CheckStorages(backups);
    }
    bool Check() override { return CheckStorages({}); }
    bool ReplicateItems(const std::vector<ItemUid>& items) override;
    void SetWriteSpeed(uint32_t speed) override;
    void SetWriteSpeedPercent(uint32_t percent) override;
    std::shared_ptr<void> GetStorageExtension() override;

private:
    struct Session {
        std::shared_ptr<OpenedArchive> Archive;
        std::shared_ptr<LocalReadSession> Read;
        std::shared_ptr<WriteSession> Write;
    };

    // Each call works on what was open when it came.
    Session GetSession() {
        const std::lock_guard guard(mutex_);
        return session_;
    }
    std::shared_ptr<LocalReadSession> GetReadSession(Common::Here here = {}) {
        auto session = GetSession().Read;
        Common::CheckExpression(session != nullptr, "!!Read", here);
        return session;
    }
    std::shared_ptr<WriteSession> GetWriteSession(Common::Here here = {}) {
        auto session = GetSession().Write;
        Common::CheckExpression(session != nullptr, "!!Write", here);
        return session;
    }
    std::shared_ptr<OpenedArchive> GetArchive(Common::Here here = {}) {
        auto archive = GetSession().Archive;
        Common::CheckExpression(archive != nullptr, "ActiveSession.ArchiveSessionId", here);
        return archive;
    }
    std::shared_ptr<OpenedArchive> GetModifiedArchive(Common::Here here = {}) {
        auto archive = GetArchive(here);
        if (!IsModifyMode(archive->Mode))
            throw Error(Common::RaisedText(Messages::ArchiveOperationNotPermitted, here));
        return archive;
    }
    bool CheckStorages(const BackupTimes& backups);

    const std::shared_ptr<ArchivePlaceAccessEnvironment> environment_;
    const std::shared_ptr<Canceller> canceller_ = CreateStandardCanceller();
    const std::shared_ptr<HandleGenerator> handles_ = std::make_shared<HandleGenerator>();

    std::mutex mutex_;  // held only to copy or replace the session
    Session session_;
};

void LocalArchiveSessionBridge::Open(const String& archive_name, uint32_t mode,
                                     const ArchiveOpenParameters& parameters) {
    if (GetSession().Archive) throw Error(Messages::ArchiveAlreadyOpen);
    if (parameters.OpenFlag) mode |= MODE_FLAG_NEW_FORMAT;
    if (parameters.ArchiveVersion > kNewestArchiveVersion)
        throw Error(Messages::ArchiveVersionNotSupported, parameters.ArchiveVersion);
    if (archive_name.empty()) throw Error(Messages::ArchiveNameEmpty);

    const auto archive = std::make_shared<OpenedArchive>();
    archive->SessionId = NewGuid();
    archive->Mode = mode;
    if (parameters.ArchiveVersion == 1) {
        const auto backup_id = GetBackupId(parameters);
        Common::CheckExpression(!IsAppendMode(mode) || backup_id,
                                "!(IsAppendMode(mode) && backupId.IsNull())");
        archive->SessionId = backup_id.value_or(archive->SessionId);
    }

    const String password = parameters.ReadOptions ? parameters.ReadOptions->Password : String();
    const auto strategy = environment_->GetArchivePlaceAccessStrategy(archive_name, password,
                                                                      parameters.SessionOptions);
    archive->PlaceToClose = CreateThreadSafeArchivePlace(CreateArchivePlaceWithCacheSupport(
        strategy->GetArchivePlaceAccessorFactory()->CreateAccessor()->Open(
            archive_name, mode, parameters, canceller_, std::make_shared<SliceDeleter>(archive)),
        CreateLruBlockCache(kPlaceCacheBlockSize, kPlaceCacheBlocks)));
    archive->Place = CreateCancelCheckingArchivePlace(archive->PlaceToClose, canceller_);
    archive->Storages =
        OpenStorages(*strategy->GetStorageFactory(), *archive, archive_name, parameters);

    const StorageReaders readers = archive->GetReaders();
    const auto resolver = CreateSessionLinkResolver(readers, archive->Finder);
    Session session{archive, nullptr, nullptr};
    session.Read = std::make_shared<LocalReadSession>(
        CreateMultiStorageQueryProcessorFactory(readers, resolver, archive->Finder), canceller_,
        handles_);
    const auto traits = archive->Place->GetLocationTraits();
    const bool can_copy = !traits || CanCopyItems(*traits);
    session.Write = CreateWriteSessionOverItemWriters(
        IsAppendMode(mode) ? archive->Storages : std::vector<ItemStorage>(), canceller_, resolver,
        parameters, can_copy);
    {
        const Common::MutexGuard guard(archive->DeletionMutex);
        archive->Resolver = resolver;
    }
    {
        const std::lock_guard guard(mutex_);
        session_ = session;
    }
}

void LocalArchiveSessionBridge::Close(bool commit) {
    Session session;
    {
        const std::lock_guard guard(mutex_);
        std::swap(session, session_);
    }
    if (!session.Archive) return;

    // What fails behind the commit must not make the client repeat a backup that is there.
    Error first_error;
    bool is_saved = false;
    const auto run = [&](const auto& step) {
        const Error error = Common::CatchError(step);
        if (is_saved || first_error)
            Common::TraceErrorAtLevel1(error);
        else
            first_error = error;
    };

    run([&] { session.Write->Close(commit); });
    session.Write.reset();
    session.Read->Dispose();
    session.Read.reset();
    {
        const Common::MutexGuard guard(session.Archive->DeletionMutex);
        session.Archive->Resolver.reset();
    }
    if (commit && !first_error && !IsReadMode(session.Archive->Mode))
        run([&] { is_saved = CommitSession(*session.Archive); });

    const auto place = session.Archive->PlaceToClose;
    session.Archive.reset();  // and the storages with it
    run([&] { place->Close(); });
    Common::ThrowIfError(first_error);
}

bool LocalArchiveSessionBridge::CheckStorages(const BackupTimes& backups) {
    const auto archive = GetSession().Archive;
    if (!archive) return false;
    if (IsModifyMode(archive->Mode)) throw Error(Messages::ArchiveOperationNotPermitted);
    const StorageReaders readers = archive->GetReaders();
    const bool is_supported = std::ranges::all_of(archive->Storages, [](const auto& storage) {
        return !storage.Reader || storage.Properties.CheckSupported;
    });
    if (readers.empty() || !is_supported) return false;
    for (const auto& reader : readers)
        backups.empty() ? reader->Check() : reader->CheckItems(reader->GroupByChain(backups));
    return true;
}

bool LocalArchiveSessionBridge::ReplicateItems(const std::vector<ItemUid>& items) {
    const auto archive = GetSession().Archive;
    if (!archive) return false;
    if (!IsReadMode(archive->Mode)) throw Error(Messages::ArchiveOperationNotPermitted);
    if (items.empty() || archive->Storages.size() != 1) return false;
    const ItemStorage& storage = archive->Storages.front();
    if (!storage.Reader || !storage.Properties.ReplicationSupported) return false;
    storage.Reader->ReplicateItems(items);
    return true;
}

void LocalArchiveSessionBridge::SetWriteSpeed(uint32_t speed) {
    const auto archive = GetArchive();
    GetWriteSession()->SetWriteSpeed(speed);
    for (const auto& reader : archive->GetReaders()) reader->SetWriteSpeed(speed);
}

void LocalArchiveSessionBridge::SetWriteSpeedPercent(uint32_t percent) {
    const auto archive = GetArchive();
    GetWriteSession()->SetWriteSpeedPercent(percent);
    for (const auto& reader : archive->GetReaders()) reader->SetWriteSpeedPercent(percent);
}

std::shared_ptr<void> LocalArchiveSessionBridge::GetStorageExtension() {
    const auto archive = GetSession().Archive;
    const StorageReaders readers = archive ? archive->GetReaders() : StorageReaders();
    return readers.size() == 1 ? readers.front()->GetAuxiliaryObject() : nullptr;
}

}  // namespace

std::shared_ptr<ArchiveSessionBridge> CreateLocalArchiveSessionBridge(
    std::shared_ptr<ArchivePlaceAccessEnvironment> environment) {
    return std::make_shared<LocalArchiveSessionBridge>(std::move(environment));
}

}  // namespace VizOdiziv
