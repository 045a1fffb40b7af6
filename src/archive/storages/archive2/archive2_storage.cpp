/*
 * Builds the reader and the writer of a storage over one shared ArchiveAccessor, so that both work
 * on the same open archive and under the same mutex. Opening the storage only makes these objects;
 * the first call that asks the accessor for the archive opens it. The writer notes whether
 * something was written or deleted, and these two flags decide what Save, Close and the destructor
 * do. Save has to come before Close, which lets go of the accessor.
 */
#include "archive/storages/archive2/archive2_storage.h"

#include <atomic>

#include "archive/items/readers/caching_item_reader.h"
#include "archive/places/raw_stream_place.h"
#include "archive/storages/archive2/item_reader.h"
#include "archive/storages/archive2/item_writer.h"
#include "archive/storages/archive2/messages.h"
#include "backup/volume_names.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"

namespace VizOdiziv {
namespace {

using Common::Error;

// Each backup can be deleted by itself: what others took over from it stays.
class Archive2ItemStorageReader final : public ItemStorageReader {
public:
    explicit Archive2ItemStorageReader(std::shared_ptr<ArchiveAccessor> accessor)
        : accessor_(std::move(accessor)) {}

    std::shared_ptr<ItemReader> OpenRoot(const std::shared_ptr<LinkResolver>& resolver) override {
        return Open(resolver).root;
    }
    std::optional<uint32_t> GetArchiveVersion(
        const std::shared_ptr<LinkResolver>& resolver) override {
        return Open(resolver).version;
    }
    // Puts all times under the one chain 1: for {t1, t2} the plan is {1: {t1, t2}}. The archive is
    // asked for only if there are times, and without an archive the plan is empty.
    DeletionPlan GroupByChain(const BackupTimes& backups) override {
        constexpr uint64_t kOnlyChain = 1;
        if (backups.empty() || !accessor_->GetArchive(false)) return {};
        return {{kOnlyChain, backups}};
    }

private:
    struct OpenedRoot {
        std::shared_ptr<ItemReader> root;
        std::optional<uint32_t> version;
    };

    // Creates nothing: a place without a backup gives a null root and no version instead of an
    // error. Root and version come from the same call, so each caller opens both and takes its
    // half.
    OpenedRoot Open(const std::shared_ptr<LinkResolver>& resolver) {
        const auto archive = accessor_->GetArchive(false);
        if (!archive) return {};
        uint32_t version = 0;
        auto root = OpenArchive2RootItemReader(archive, resolver, accessor_->GetMutex(), version);
        return {std::move(root), version};
    }

    const std::shared_ptr<ArchiveAccessor> accessor_;
};

class Archive2ItemStorageWriter final : public ItemStorageWriter {
public:
    explicit Archive2ItemStorageWriter(std::shared_ptr<ArchiveAccessor> accessor)
        : accessor_(std::move(accessor)) {}
    // A writer that goes without Close still has the accessor and gives the archive up here. After
    // deletions alone the accessor saves it instead. Errors are traced, since none may leave a
    // destructor.
    ~Archive2ItemStorageWriter() override {
        if (!accessor_) return;
        const bool has_only_deleted = has_deleted_ && !has_written_;
        Common::TraceExceptionOf([&] { accessor_->GiveUpArchive(has_only_deleted); });
    }

    std::shared_ptr<ItemWriter> OpenRoot(const PropertyTree& options,
                                         const std::shared_ptr<LinkResolver>& resolver) override {
        ArchiveAccessor& accessor = GetAccessor();
        // With true a missing archive is created, so the result is not null and needs no check.
        const auto archive = accessor.GetArchive(true);
        // Where something is lost, each file below a folder is looked at.
        const bool expands = FindTreeProperty<bool>(options, "ExpandReferences").value_or(false) ||
                             archive->HasLostData() || archive->IsDamaged();
        auto root = CreateArchive2RootItemWriter(archive, resolver, expands, accessor.GetMutex());
        // Set only when the root exists: if creating it throws, this call does not make Save write
        // the archive.
        has_written_ = true;
        return root;
    }

    void DeleteBackups(const DeletionPlan& plan,
                       const std::shared_ptr<PropertyNameEncoder>&) override {
        ArchiveAccessor& accessor = GetAccessor();
        BackupTimes times;
        for (const auto& [chain, backups] : plan) times.insert(backups.begin(), backups.end());
        // Held from the lookup to the saved invalidation, so that no reader meets the archive
        // halfway. GetArchive locks the same mutex again, which works because it is recursive.
        const std::lock_guard lock(*accessor.GetMutex());
        const auto archive = accessor.GetArchive(false);
        if (!archive) return;
        InvalidateBackups(*archive, times);
        // Stores the deletion now, without waiting for Save. The flag comes last: if this throws,
        // or there was no archive, Close has nothing to consolidate.
        archive->SaveInvalidation();
        has_deleted_ = true;
    }

    // An error after a written backup reaches the caller; after deletions alone it is only traced.
    void Save() override {
        if (has_written_) return GetAccessor().SaveArchive();
        // What was deleted is gone already.
        if (has_deleted_) Common::TraceExceptionOf([this] { GetAccessor().SaveArchive(); });
    }

    // Consolidating closes the archive and replaces its metadata, so it follows Save and needs the
    // accessor once more. The reset then keeps the destructor from giving anything up. The result
    // tells whether this session wrote a backup.
    bool Close(bool) override {
        if (has_deleted_) GetAccessor().ConsolidateMetadata();
        accessor_.reset();
        return has_written_;
    }

    void DeleteArchive() override { GetAccessor().DeleteArchiveStreams(); }

private:
    ArchiveAccessor& GetAccessor(Common::Here here = {}) const {
        Common::CheckExpression(accessor_ != nullptr, "Accessor", here);
        return *accessor_;
    }

    std::shared_ptr<ArchiveAccessor> accessor_;  // until it is closed
    // Atomic, because Save, Close and the destructor read them without the mutex.
    std::atomic<bool> has_written_ = false, has_deleted_ = false;
};

// A password for reading comes first, and only in a read mode; otherwise that of the write options
// is taken, if they use one. With neither there is no protector, and an encrypted archive then
// fails with PasswordRequired. The password has to be in the first protector, the one with which
// the accessor recovers the key.
Crypto::EncryptionParameters GetEncryption(uint32_t mode, const ArchiveOpenParameters& parameters) {
    Crypto::EncryptionParameters encryption;
    if (IsReadMode(mode) && parameters.ReadOptions && !parameters.ReadOptions->Password.empty()) {
        encryption.protectors = {{{}, Crypto::SecretText(parameters.ReadOptions->Password)}};
    } else if (parameters.WriteOptions && parameters.WriteOptions->ArchiveProtection.UsePassword) {
        const ArchiveProtectionConfiguration& protection =
            parameters.WriteOptions->ArchiveProtection;
        encryption.algorithm = protection.Algorithm;
        encryption.protectors = {{{}, Crypto::SecretText(protection.Password)}};
    }
    return encryption;
}

// The place knows the name of the data file, or that of the archive where a location has no files:
// then what follows a "." belongs to it.
Common::String GetArchiveName(ArchivePlace& place, const Common::String& name_of_session) {
    const auto name = FindRawStreamName(place);
    if (!name) return name_of_session;
    // Does not return for such a name, so the error comes before an accessor exists.
    if (Backup::Utils::HasQxfxExtension(*name)) OpenArchive3Storage();
    // "site.qxf" becomes "site", to which the accessor adds the extension again. A name like
    // "site.v2" stays whole, or it would lose its ".v2".
    return Backup::Utils::IsQxfFile(*name) ? Backup::Utils::GetFileStem(*name) : *name;
}

}  // namespace

ItemStorage OpenArchive2Storage(const Common::String& archive_name,
                                const std::shared_ptr<ArchivePlace>& place, uint32_t mode,
                                const ArchiveOpenParameters& parameters) {
    const auto accessor = std::make_shared<ArchiveAccessor>(
        GetArchiveName(*place, archive_name), place, mode, GetEncryption(mode, parameters));
    ItemStorage storage;
    storage.Name = u"Archive2";
    storage.Reader =
        CreateCachingItemStorageReader(std::make_shared<Archive2ItemStorageReader>(accessor));
    // In a read mode Writer stays unset.
    if (!IsReadMode(mode)) storage.Writer = std::make_shared<Archive2ItemStorageWriter>(accessor);
    storage.Properties.PostponeClosingWhileBlobsOpen = true;
    storage.Properties.TracksDirtyState = true;
    storage.Properties.SharesBlobs = true;
    return storage;
}

void OpenArchive3Storage() { throw Error(Messages::Archive3NotSupported); }

}  // namespace VizOdiziv
