/*
 * Puts the same decorators around the reader and the writer of a storage, so that backups follow
 * one set of rules whichever storage holds them. WrapInCommonLayer turns the open parameters into
 * ReadingRules and WritingRules, which are handed down from storage to root to backup. In reading,
 * ShowBackup hides a backup, replaces it by a placeholder or completes its ids. In writing, the
 * root checks the time of a new backup, the backup's writer adds ids at Close, and Save removes
 * failed backups before the storage itself saves. A separate wrapper adds where a backup lies to
 * its computed properties.
 */
#include "archive/storages/common_layer.h"

#include <algorithm>
#include <cstring>

#include "archive/items/archive_session_info.h"
#include "archive/items/readers/item_reader_decorators.h"
#include "archive/items/readers/reference_properties.h"
#include "archive/items/readers/reference_resolver.h"
#include "archive/places/archive_place.h"
#include "archive/places/messages.h"
#include "archive/storages/blob_meta_rank.h"
#include "archive/storages/failed_backups.h"
#include "archive/storages/messages.h"

namespace VizOdiziv {
namespace {

using Common::Guid;

// Old clients know the properties of blobs by another rank than newer archives have.
bool ConvertsBlobMeta(uint32_t client_version, std::optional<uint32_t> archive_version) {
    // An empty optional compares less than any number, so an archive of unknown version is not
    // converted. Client 2 with archive 3 converts; client 3 with archive 3 does not.
    return client_version <= 2 && archive_version >= 3u;
}

std::optional<Guid> FindGuid(const PropertyTree& properties, const char* name) {
    const auto id = FindTreeProperty<Guid>(properties, name);
    return id && IsGuidNotNull(*id) ? id : std::nullopt;
}

// ---- Reading

// The id of a backup that was written before these ids were stored.
Guid MakeSessionId(const PropertyTree& properties, int64_t backup_time) {
    // A stored backup id goes first. Otherwise time and size make up the 16 bytes, so the same
    // backup gets the same id at each reading.
    if (const auto backup_id = FindGuid(properties, kBackupIdProperty)) return *backup_id;
    const uint64_t size = FindTreeProperty<uint64_t>(properties, kTotalSizeProperty).value_or(0);
    // The time is spread over three fields, lowest bits first: 0x0123456789ABCDEF gives
    // 0x89ABCDEF, 0x4567 and 0x0123. A missing size leaves zeros in Data4, and then the time alone
    // tells two ids apart.
    Guid id{uint32_t(backup_time), uint16_t(backup_time >> 32), uint16_t(backup_time >> 48)};
    std::memcpy(id.Data4, &size, sizeof size);
    return id;
}

// Completes the ids of a backup. One without information on how it was made failed, and stays as it
// is.
class CommonSessionItemReader final : public ItemReaderDelegate {
public:
    using ItemReaderDelegate::ItemReaderDelegate;

    // The wrapped reader fills the tree first, so stored ids win over those added here.
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        reader_->ReadProperties(rank, properties);
        if (rank == kBackupPropertiesRank && !properties.contains(kSessionIdProperty)) {
            if (HasArchiveSessionInfo(*reader_))
                properties[kSessionIdProperty] = MakeSessionId(properties, GetUid().BackupTime);
        } else if (rank == kComputedPropertiesRank && !FindGuid(properties, kBackupIdProperty)) {
            // A tree of its own, so that just the id gets from the item's own properties into the
            // computed ones.
            PropertyTree own;
            TryReadItemProperties(*reader_, GetRank(), own);
            const auto id = FindGuid(own, kBackupIdProperty);
            if (id && HasArchiveSessionInfo(*reader_)) properties[kBackupIdProperty] = *id;
        }
    }
};

struct ReadingRules {
    std::optional<uint32_t> ShownFailed;  // nothing: the storage can't tell which ones failed
    uint32_t NewestArchiveVersion;
    uint32_t ClientVersion;
};

bool HasBlobMetaOfOldClient(const ItemReader& backup) {
    try {
        return ReadArchiveSessionInfo(backup).Flag;
    } catch (const Common::Error&) {
        return false;  // one that failed, or is damaged, must not hide the others
    }
}

// Returns null for a backup that is to be left out. Ids are completed nearest to the storage, then
// the dirty state is settled, and the conversion of ranks lies outermost.
std::shared_ptr<ItemReader> ShowBackup(std::shared_ptr<ItemReader> backup,
                                       const ReadingRules& rules, bool converts_blob_meta) {
    // There are three answers: false hides the backup, an empty one means that it couldn't be
    // examined and gives the placeholder, and true goes on. An empty optional is not equal to
    // false.
    const auto is_visible = IsSessionVisible(*backup, rules.ShownFailed);
    if (is_visible == false) return nullptr;
    if (!is_visible) return CreateUnreadableBackupItemReader(std::move(backup));
    const bool is_backup = IsSessionItemUid(backup->GetUid());
    // The backup is read last in this condition, so it costs a read just where the versions call
    // for a conversion.
    converts_blob_meta = converts_blob_meta && is_backup && HasBlobMetaOfOldClient(*backup);
    if (is_backup) backup = std::make_shared<CommonSessionItemReader>(std::move(backup));
    // With mask 0 a backup that gets here is complete itself, since a dirty one was hidden above,
    // and its dirty children are left out. With FAILED_DIRTY in the mask neither wrapper is added,
    // and unfinished items stay visible.
    if (!rules.ShownFailed)
        backup = CreateAlwaysCleanItemReader(std::move(backup));
    else if (!(*rules.ShownFailed & FAILED_DIRTY))
        backup = CreateDirtyChildrenFilteringItemReader(std::move(backup));
    return converts_blob_meta ? CreateConvertingBlobMetaRankItemReader(std::move(backup)) : backup;
}

class CommonItemStorageReader final : public ItemStorageReaderDelegate {
public:
    CommonItemStorageReader(std::shared_ptr<ItemStorageReader> reader, const ReadingRules& rules)
        : ItemStorageReaderDelegate(std::move(reader)), rules_(rules) {}

    std::shared_ptr<ItemReader> OpenRoot(const std::shared_ptr<LinkResolver>& resolver) override {
        auto root = reader_->OpenRoot(resolver);
        if (!root) return nullptr;
        // An unknown version counts as 0: it passes the check and leads to no conversion.
        const uint32_t version = reader_->GetArchiveVersion(resolver).value_or(0);
        if (version > rules_.NewestArchiveVersion)
            throw Common::Error(Messages::ArchiveVersionNotSupported, version);
        const bool converts_blob_meta = ConvertsBlobMeta(rules_.ClientVersion, version);
        // The rules are copied into the function, so the root can outlive this reader.
        return std::make_shared<ChildrenDecoratingItemReader>(
            std::move(root),
            [rules = rules_, converts_blob_meta](std::shared_ptr<ItemReader> backup) {
                return ShowBackup(std::move(backup), rules, converts_blob_meta);
            });
    }

private:
    const ReadingRules rules_;
};

// ---- Writing

struct WritingRules {
    Guid SessionId;
    std::optional<Guid> BackupId;  // of a backup in an archive of version 1
    uint32_t ClientVersion;
    std::shared_ptr<BackupsAccessor> Accessor;
    bool TellsFailed;  // the storage can
};

class CommonSessionItemWriter final : public ItemWriterDelegate {
public:
    CommonSessionItemWriter(std::shared_ptr<ItemWriter> writer, const WritingRules& rules)
        : ItemWriterDelegate(std::move(writer)), rules_(rules), backup_id_(rules.BackupId) {
        // A backup of version 1 has its id from the start and is made known here. For others
        // backup_id_ is still empty, and this does nothing.
        TellDependencies();
    }

    void WriteProperties(uint32_t rank, const PropertyTree& properties) override {
        if (rank == kBackupPropertiesRank) {
            const auto backup_id = FindTreeProperty<Guid>(properties, kBackupIdProperty);
            const auto ancestor_id = FindTreeProperty<Guid>(properties, "BackupAncestor");
            if (backup_id) backup_id_ = backup_id;
            if (ancestor_id) ancestor_id_ = *ancestor_id;
            // The two ids may come in separate calls and in either order. An ancestor that comes
            // first is kept until there is a backup id; one that comes later makes the accessor
            // hear of the same backup again, now with its ancestor.
            if (backup_id || ancestor_id) TellDependencies();
        }
        writer_->WriteProperties(rank, properties);
    }

    void Close() override {
        PropertyTree ids{{kSessionIdProperty, rules_.SessionId}};
        // backup_id_ can't be empty here: it starts as rules_.BackupId and is replaced only by a
        // value. So an id that the caller wrote goes before the default one.
        if (rules_.BackupId) ids[kBackupIdProperty] = *backup_id_;
        writer_->WriteProperties(kBackupPropertiesRank, ids);
        writer_->Close();
    }

private:
    void TellDependencies() {
        if (backup_id_ && rules_.Accessor)
            rules_.Accessor->SetBackupDependencies(ancestor_id_, *backup_id_);
    }

    const WritingRules rules_;
    std::optional<Guid> backup_id_;
    Guid ancestor_id_;
};

class CommonRootItemWriter final : public ItemWriterDelegate {
public:
    // The reader shows the earlier backups. It may be null.
    CommonRootItemWriter(std::shared_ptr<ItemWriter> writer,
                         std::shared_ptr<ItemStorageReader> reader,
                         std::shared_ptr<LinkResolver> resolver, const WritingRules& rules,
                         bool converts_blob_meta)
        : ItemWriterDelegate(std::move(writer)),
          reader_(std::move(reader)),
          resolver_(std::move(resolver)),
          rules_(rules),
          converts_blob_meta_(converts_blob_meta) {}

    std::shared_ptr<ItemWriter> CreateChild(uint32_t rank, const ItemUid& uid) override {
        // The check comes before anything is created, so a refused backup leaves no item behind.
        CheckTime(uid);
        return ItemWriterDelegate::CreateChild(rank, uid);
    }
    std::shared_ptr<ItemWriter> CreateReferencedChild(uint32_t rank, const ItemUid& uid) override {
        CheckTime(uid);
        return ItemWriterDelegate::CreateReferencedChild(rank, uid);
    }
    // By CreateChild, or the backup would get no ids.
    void AddChild(const ChildItemData& child) override { ItemWriter::AddChild(child); }

private:
    // Backups are named by their times: of two with the same one neither could be read or deleted
    // for sure.
    void CheckTime(const ItemUid& uid) {
        if (uid.ItemType != kSessionItemType) return;
        // The time is noted first, so a repeat within the session is refused without a look at the
        // archive. Of two backups with time 1000, the first is inserted and checked against the
        // archive; for the second the insertion fails, and this throws.
        if (!times_.insert(uid.BackupTime).second ||
            (rules_.TellsFailed ? HasSoundBackup(uid) : HasBackup(uid)))
            throw Common::Error(Messages::BackupExists);
    }

    // In any storage of the archive.
    bool HasBackup(const ItemUid& uid) const {
        const auto root = resolver_->GetRoot();
        const auto backup = root ? root->GetChild(uid) : nullptr;
        // The time is compared again because a lookup may be looser: the incremental root takes
        // time 0 as any time.
        return backup && backup->GetUid().BackupTime == uid.BackupTime;
    }

    // One that failed is tried again, in another session. A storage that can tell is the only one.
    bool HasSoundBackup(const ItemUid& uid) const {
        const auto root = reader_ ? reader_->OpenRoot(resolver_) : nullptr;
        if (!root) return false;
        for (const auto backups = root->GetChildren(); backups->IsValid(); backups->MoveNext()) {
            const auto backup = backups->GetValue();
            // Mask 0 gives false for a dirty backup and for one without information, so their time
            // may be used again. One that can't be examined gives an empty answer, which isn't
            // false, and keeps its time.
            if (backup->GetUid().BackupTime == uid.BackupTime &&
                IsSessionVisible(*backup, 0) != false)
                return true;
        }
        return false;
    }

    std::shared_ptr<ItemWriter> WrapChild(std::shared_ptr<ItemWriter> child, uint32_t,
                                          const ItemUid& uid) override {
        if (uid.ItemType != kSessionItemType) return child;
        // The conversion lies inside, so the ids that are added at Close pass through it too.
        if (converts_blob_meta_) child = CreateConvertingBlobMetaRankItemWriter(std::move(child));
        return std::make_shared<CommonSessionItemWriter>(std::move(child), rules_);
    }

    const std::shared_ptr<ItemStorageReader> reader_;
    const std::shared_ptr<LinkResolver> resolver_;
    const WritingRules rules_;
    const bool converts_blob_meta_;
    BackupTimes times_;  // of the backups of this session
};

class CommonItemStorageWriter final : public ItemStorageWriterDelegate {
public:
    // The reader is the storage's own, and may be null.
    CommonItemStorageWriter(std::shared_ptr<ItemStorageWriter> writer,
                            std::shared_ptr<ItemStorageReader> reader, const WritingRules& rules,
                            uint32_t removed_backups)
        : ItemStorageWriterDelegate(std::move(writer)),
          reader_(std::move(reader)),
          rules_(rules),
          removed_backups_(removed_backups) {}

    std::shared_ptr<ItemWriter> OpenRoot(const PropertyTree& options,
                                         const std::shared_ptr<LinkResolver>& resolver) override {
        resolver_ = resolver;
        PropertyTree all_options = options;
        std::optional<uint32_t> version;
        // A version that the caller asks for is left alone. Otherwise a new backup takes that of
        // the archive: at version 3 the option becomes 3, and the blob properties of a client of
        // version 2 are converted.
        if (reader_ && !options.contains(kDesiredArchiveVersionProperty))
            version = reader_->GetArchiveVersion(resolver);
        if (version) all_options[kDesiredArchiveVersionProperty] = uint64_t{*version};
        return std::make_shared<CommonRootItemWriter>(
            writer_->OpenRoot(all_options, resolver), reader_, resolver, rules_,
            ConvertsBlobMeta(rules_.ClientVersion, version));
    }

    void Save() override {
        // Must come before the resets and the wrapped Save: the removal finds the old backups
        // through the reader and the resolver. If the root was never opened there is no resolver,
        // and nothing is removed.
        if (removed_backups_ && reader_ && resolver_)
            TryRemoveFailedBackups(*reader_, *this, resolver_, removed_backups_);
        // Drops what this writer itself holds before the storage saves. A root writer that is
        // still alive has its own references.
        resolver_.reset();
        reader_.reset();
        rules_.Accessor.reset();
        writer_->Save();
    }

private:
    std::shared_ptr<ItemStorageReader> reader_;
    std::shared_ptr<LinkResolver> resolver_;
    WritingRules rules_;
    const uint32_t removed_backups_;
};

// ---- Where a backup lies

Common::String JoinVolumeNumbers(const std::set<uint32_t>& volumes) {
    // The set is in ascending order, so volumes 3, 1 and 2 give "1,2,3". An empty set gives an
    // empty text.
    std::string text;
    for (const uint32_t volume : volumes)
        text += (text.empty() ? "" : ",") + std::to_string(volume);
    return Common::Utf16FromUtf8(text);
}

class SessionItemReaderCommonWrapper final : public ItemReaderDelegate {
public:
    SessionItemReaderCommonWrapper(std::shared_ptr<ItemReader> backup, uint64_t chain,
                                   std::shared_ptr<BackupsAccessor> accessor,
                                   const char* first_version_id)
        : ItemReaderDelegate(std::move(backup)),
          chain_(chain),
          accessor_(std::move(accessor)),
          first_version_id_(first_version_id) {}

    // Must agree with HasProperties: the computed rank is there for each backup, and is not listed
    // twice where the wrapped item has it already.
    std::vector<uint32_t> GetPropertyRanks() const override {
        auto ranks = reader_->GetPropertyRanks();
        if (std::ranges::find(ranks, kComputedPropertiesRank) == ranks.end())
            ranks.push_back(kComputedPropertiesRank);
        return ranks;
    }
    bool HasProperties(uint32_t rank) const override {
        return rank == kComputedPropertiesRank || reader_->HasProperties(rank);
    }
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        if (rank != kComputedPropertiesRank) return reader_->ReadProperties(rank, properties);
        // A failed read may leave the tree partly filled, so it is emptied. The chain is still
        // added, so that even a damaged backup shows to which one it belongs.
        if (!TryReadItemProperties(*reader_, rank, properties)) properties.clear();
        SetChain(chain_, properties);
        FillBackupMetaProperties(properties);
    }

private:
    // Adds nothing for a backup that failed, or is damaged: all are listed together.
    void FillBackupMetaProperties(PropertyTree& properties) const {
        // The four properties are added together or not at all.
        const auto info = FindBackupInfo();
        if (!info) return;
        properties["BackupMetaOffset"] = info->MetaOffset;
        properties["BackupMetaSize"] = info->MetaSize;
        properties["BackupMetaVolumes"] = JoinVolumeNumbers(info->MetaVolumes);
        properties["BackupSize"] = info->BackupSize;
    }

    std::optional<BackupInfo> FindBackupInfo() const {
        const auto id = accessor_ ? FindPlaceId() : std::nullopt;
        if (!id) return {};
        try {
            return accessor_->GetBackupInfo(*id);
        } catch (const Common::Error& error) {
            // Just this code means that the place doesn't know the backup. Others are passed on,
            // so that trouble with the place isn't taken for a missing backup.
            if (error.GetCode() != Messages::BackupNotFound.code) throw;
            return {};
        }
    }

    // The id by which the place knows the backup.
    std::optional<Guid> FindPlaceId() const try {
        const PropertyTree properties = ReadItemProperties(*reader_, GetRank());
        const auto info = FindArchiveSessionInfo(properties);
        const bool is_first_version = info && info->ArchiveVersion == 1;
        return FindTreeProperty<Guid>(properties,
                                      is_first_version ? first_version_id_ : kSessionIdProperty);
    } catch (const Common::Error&) {
        return {};
    }

    const uint64_t chain_;
    const std::shared_ptr<BackupsAccessor> accessor_;
    // The text is not copied and must live as long as this reader.
    const char* const first_version_id_;
};

}  // namespace

ItemStorage WrapInCommonLayer(ItemStorage storage, const Guid& session_id, uint32_t mode,
                              const ArchiveOpenParameters& parameters,
                              const std::shared_ptr<BackupsAccessor>& accessor) {
    const bool tells_failed = storage.Properties.TracksDirtyState;
    // The writer gets the reader as the storage made it. Through the wrapped one failed backups
    // could be hidden, and then neither the removal nor the check of times would see them.
    const auto reader = storage.Reader;
    if (reader) {
        ReadingRules rules{{}, parameters.ArchiveVersion, parameters.AuxiliaryVersion};
        // Without read options the mask is 0, which hides both kinds of failed backups. A storage
        // that can't tell keeps an empty mask, which shows all.
        if (tells_failed)
            rules.ShownFailed =
                parameters.ReadOptions ? parameters.ReadOptions->ShownFailedBackups : 0;
        storage.Reader = std::make_shared<CommonItemStorageReader>(reader, rules);
    }
    if (storage.Writer) {
        WritingRules rules{session_id, {}, parameters.AuxiliaryVersion, accessor, tells_failed};
        // The session id serves as the backup id until the caller writes another.
        if (IsAppendMode(mode) && parameters.ArchiveVersion == 1) rules.BackupId = session_id;
        const uint32_t removed = parameters.WriteOptions
                                     ? parameters.WriteOptions->Backup.RemovedFailedBackups
                                     : FAILED_DIRTY;
        // Mask 0 switches the removal off where the storage can't tell which backups failed.
        // Elsewhere, without write options, unfinished ones are removed and those without
        // information stay.
        storage.Writer = std::make_shared<CommonItemStorageWriter>(
            std::move(storage.Writer), reader, rules, tells_failed ? removed : 0);
    }
    return storage;
}

std::shared_ptr<ItemReader> CreateSessionItemReaderCommonWrapper(std::shared_ptr<ItemReader> backup,
                                                                 uint64_t chain,
                                                                 ArchivePlace& place,
                                                                 const char* first_version_id) {
    return std::make_shared<SessionItemReaderCommonWrapper>(
        std::move(backup), chain, place.GetBackupsAccessor(), first_version_id);
}

}  // namespace VizOdiziv
