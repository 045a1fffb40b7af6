#include "archive/storages/ranked/sqlite_ranked_storage_writer.h"

#include <algorithm>
#include <limits>
#include <mutex>
#include <ranges>

#include "archive/items/backup_properties.h"
#include "archive/items/messages.h"
#include "archive/items/property_name_encoder.h"
#include "archive/items/readers/reference_resolver.h"
#include "archive/places/crypting_place.h"
#include "archive/places/messages.h"
#include "archive/places/stream_names.h"
#include "archive/storages/messages.h"
#include "archive/storages/ranked/bunches.h"
#include "archive/storages/ranked/db/command.h"
#include "archive/storages/ranked/item_writer.h"
#include "archive/storages/ranked/local_disk_full.h"
#include "archive/storages/ranked/schema.h"
#include "archive/storages/ranked/sqlite_ranked_storage_reader.h"
#include "archive/storages/ranked/vfs_over_place.h"
#include "backup/messages.h"
#include "core/common/messages.h"
#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;
using Data::Database;

std::set<uint64_t> ReadListedBunches(ArchivePlace& place) {
    std::set<uint64_t> bunches = ReadChainList(place, kSqliteRankedChainsProperty);
    std::erase_if(bunches, [&](uint64_t bunch) { return !BunchFileExists(place, bunch); });
    return bunches;
}

// 0 for one that is lost or was cut. Of a file that somebody else deleted the place knows nothing
// until it opens it.
uint64_t GetStreamSize(ArchivePlace& place, const String& name) try {
    if (!place.DoesExist(name)) return 0;
    const auto stream = place.OpenForRead(name, STREAM_OLD_FORMAT);
    return Common::GetFileSize(*stream);
} catch (const Error& error) {
    if (!error.FindByCode(Messages::FileNotFound.code) &&
        !error.FindByCode(Messages::FileCorrupted.code))
        throw;
    return 0;
}

// ---- Opening

// In layout 1 one database serves all bunches; now each has a copy of its own. Without the property
// the archive has today's layout, so that goes last.
void CarryOverLayout1(const std::shared_ptr<ArchivePlace>& place, const String& database_name) {
    std::set<uint64_t> bunches;
    if (place->DoesExist(database_name)) {
        FileMirroringEngine engine(place);
        bunches =
            ReadBunchList(*place, Data::OpenReadOnlyDatabase(engine.Load(database_name), nullptr,
                                                             MakeCancelCheck(place)));
        for (const uint64_t bunch : bunches) {
            engine.Load(database_name);
            engine.MarkForUpload(database_name, GetRankMetaStreamName(bunch, 0));
            engine.UploadAll();
        }
    }
    WriteChainList(*place, kSqliteRankedChainsProperty, bunches);
    kSqliteRankedVersion.Write(*place);
    place->RemoveStorageProperty(kSqliteRankedMetaProperty);
}

// The name of the main database, if the storage stays in layout 1. Who only deletes backups leaves
// it there: the disk may be full.
std::optional<String> PrepareLayout1(const std::shared_ptr<ArchivePlace>& place, uint32_t mode) {
    if (ReadSqliteRankedVersion(*place) != 1) return {};
    const auto name = place->FindStorageProperty(kSqliteRankedMetaProperty);
    if (!name) throw Error(Messages::OptionalIsNull);
    // Its copies would get checksums of their own.
    if (place->DoesExist(*name)) Common::ThrowIfError(place->CheckDataIntegrity(*name));
    if (!IsAppendMode(mode)) return name;
    CarryOverLayout1(place, *name);
    return {};
}

// The place of the databases 1 to 3, which are encrypted in a protected storage: all or none. That
// takes a cipher, also where a client asks for none.
std::shared_ptr<ArchivePlace> OpenDatabasesPlace(const std::shared_ptr<ArchivePlace>& place,
                                                 uint32_t mode,
                                                 const ArchiveOpenParameters& parameters) {
    const bool is_protected =
        place->FindStorageProperty(kSqliteRankedEncryptionProperty).has_value();
    const ArchiveProtectionConfiguration protection =
        parameters.WriteOptions.value_or(WriteOptions()).ArchiveProtection;
    if (!protection.UsePassword) {
        if (is_protected) throw Error(Messages::PasswordRequired);
        return place;
    }
    if (!is_protected) {
        if (!IsAppendMode(mode)) return place;
        if (!ReadListedBunches(*place).empty()) {
            if (protection.Algorithm == 0) return place;  // as such archives began
            throw Error(Messages::OperationNotSupported);
        }
        place->SetStorageProperty(kSqliteRankedEncryptionProperty, u"");
    }
    return CreateEncryptingArchivePlace(place, protection.Password,
                                        std::max(1u, protection.Algorithm));
}

// A copy of the newest main database, or a new one.
struct MainDatabaseCopy {
    String StreamName;
    std::shared_ptr<FileMirroringEngine> Engine;  // null in memory
    Database Opened;
};

// For a deletion, which stores no database, and may have to make room on a full disk.
std::optional<Database> TryCopyToMemory(ArchivePlace& place, const String& stream_name,
                                        const Data::CancelCheck& check_cancel) {
    constexpr uint64_t kMaxSize = 64 << 20;
    if (!place.DoesExist(stream_name)) return Data::OpenCopyInMemory({}, check_cancel);
    const auto stream = place.OpenForRead(stream_name, STREAM_OLD_FORMAT);
    const uint64_t size = Common::GetFileSize(*stream);
    if (size > kMaxSize) return {};
    std::vector<uint8_t> bytes(size);
    Common::CheckedRead(*stream, bytes.data(), size);
    return Data::OpenCopyInMemory(bytes, check_cancel);
}

MainDatabaseCopy CopyMainDatabase(const std::shared_ptr<ArchivePlace>& place, uint32_t mode,
                                  const String& name) {
    std::shared_ptr<FileMirroringEngine> engine;
    const Data::CancelCheck check_cancel = MakeCancelCheck(place);
    auto database = IsAppendMode(mode) ? std::nullopt : TryCopyToMemory(*place, name, check_cancel);
    if (!database) {
        engine = std::make_shared<FileMirroringEngine>(place);
        database = Data::OpenReadWriteDatabase(engine->Load(name), nullptr, check_cancel);
    }
    CreateBunchesTables(*database);
    CreateMainItemTables(*database);
    return {name, engine, *database};
}

// ---- Names of properties

std::map<uint16_t, std::string> ListPropertyNames(PropertyNameEncoder& encoder) {
    struct Listener final : PropertyNameEncodingCallback {
        void OnPropertyRegistered(const std::string& name, uint16_t id) override {
            Names[id] = name;
        }
        std::map<uint16_t, std::string> Names;
    };
    const auto listener = std::make_shared<Listener>();
    const auto registration = encoder.AddCallback(listener);
    return std::move(listener->Names);
}

void StorePropertyNames(const Database& main_database, PropertyNameEncoder& encoder) {
    Data::TransactionScope transaction(main_database.GetConnection());
    const auto command =
        main_database.CreateCommand("INSERT OR IGNORE INTO {0}.propertyEncoding VALUES (?,?)");
    for (const auto& [id, name] : ListPropertyNames(encoder))
        command->ExecuteNonQuery(uint32_t{id}, name);
    transaction.Commit();
}

// ---- Writing

class SqliteRankedStorageWriter final : public ItemStorageWriter {
public:
    SqliteRankedStorageWriter(std::shared_ptr<ArchivePlace> place, uint32_t mode,
                              uint32_t client_version, const LastChains& last_bunches,
                              const MainDatabaseCopy& main_copy,
                              std::shared_ptr<BunchProvider> bunches,
                              std::shared_ptr<FileMirroringEngine> engine)
        : place_(std::move(place)),
          mode_(mode),
          client_version_(client_version),
          last_bunches_(last_bunches),
          main_copy_(main_copy),
          main_database_(main_copy_.Opened),
          bunches_(std::move(bunches)),
          engine_(std::move(engine)),
          was_deletion_cut_(place_->GetDeletionCoordinator()->IsMetadataUpdateRequired()) {}

    std::optional<uint64_t> SetCoordinator(
        const std::shared_ptr<ItemStorageCoordinator>& coordinator) override {
        coordinator_ = coordinator;
        return last_bunches_.Highest;
    }

    std::shared_ptr<ItemWriter> OpenRoot(const PropertyTree& options,
                                         const std::shared_ptr<LinkResolver>& resolver) override;
    void DeleteBackups(const DeletionPlan& plan,
                       const std::shared_ptr<PropertyNameEncoder>&) override;
    void Save() override;
    bool Close(bool) override;

private:
    void CheckPassword();
    void CheckDatabases(uint64_t bunch);
    void CheckBlobStreams(uint64_t bunch);
    bool HasBlobBytesBehind(uint64_t end, uint64_t bunch, uint32_t blob_rank);
    void EmptyStreams(uint64_t bunch);
    void PrepareBunch(uint64_t bunch, const PropertyTree& options,
                      const std::shared_ptr<PropertyNameEncoder>& encoder);
    void CheckNextMainDatabase(const DeletionPlan& plan);
    std::vector<uint64_t> FindOrphans();
    std::vector<BackupRecord> ListBackups() { return ReadBackups(main_database_, *bunches_); }
    void CheckReferences();

    const std::shared_ptr<ArchivePlace> place_;
    const uint32_t mode_;
    const uint32_t client_version_;
    const LastChains last_bunches_;
    const MainDatabaseCopy main_copy_;
    const Database& main_database_;
    const std::shared_ptr<BunchProvider> bunches_;
    const std::shared_ptr<FileMirroringEngine> engine_;  // for the databases 1 to 3
    const bool was_deletion_cut_;
    std::shared_ptr<ItemStorageCoordinator> coordinator_;
    std::mutex mutex_;            // no bunch is begun while others are deleted
    uint64_t written_bunch_ = 0;  // 0 before the first root
    uint32_t archive_version_ = 0;
    std::shared_ptr<PropertyNameEncoder> encoder_;
    BackupTimes deleted_backups_;
};

std::shared_ptr<ItemWriter> SqliteRankedStorageWriter::OpenRoot(
    const PropertyTree& options, const std::shared_ptr<LinkResolver>& resolver) {
    if (!IsAppendMode(mode_)) throw Error(Messages::OperationNotSupported);
    Common::CheckExpression(coordinator_ != nullptr, "StoragesCoordinator");
    const std::lock_guard guard(mutex_);
    const uint64_t bunch = coordinator_->GetSequenceNumber();
    if (written_bunch_ == 0) {
        if (last_bunches_.Last != last_bunches_.Highest && last_bunches_.Highest == bunch)
            throw Error(Messages::FullBackupRequired);
        const bool is_there = BunchFileExists(*place_, bunch);
        if (is_there) {
            CheckDatabases(bunch);
        } else {
            CheckPassword();
            EmptyStreams(bunch);
        }
        UseLocalCopy([&] { PrepareBunch(bunch, options, resolver->GetPropertyNameEncoder()); });
        if (is_there) CheckBlobStreams(bunch);  // by the local copies
        written_bunch_ = bunch;
    }
    return CreateSqliteRankedRootWriter(bunches_->GetWritableBunch(bunch), main_database_, bunch,
                                        resolver, archive_version_);
}

// Nobody else could open a bunch with a mistyped one. What goes into an old one shows it anyway. A
// bunch that can't be read leaves the answer to older ones.
void SqliteRankedStorageWriter::CheckPassword() {
    Error failure;
    for (const uint64_t bunch : ReadBunchList(*place_, main_database_) | std::views::reverse) {
        try {
            const auto can_open = CanOpenBunch(bunch, *place_, *bunches_);
            if (can_open == true) return;
            if (can_open == false && !failure) failure = Error(Messages::WrongPassword);
        } catch (const Error& error) {
            failure = error;
        }
    }
    Common::ThrowIfError(failure);
}

// A lost database would be made anew, and a damaged one stored as a sound one.
void SqliteRankedStorageWriter::CheckDatabases(uint64_t bunch) {
    for (uint32_t rank = kFirstDataRank; rank <= kLastDataRank; ++rank) {
        const String name = GetRankMetaStreamName(bunch, rank);
        if (!place_->DoesExist(name) || FindDamage(*place_, name))
            throw Error(Messages::FullBackupRequired);
    }
}

// Where a stream is lost, or is as short as before an earlier backup, the next one's bytes would
// come back as those of others.
void SqliteRankedStorageWriter::CheckBlobStreams(uint64_t bunch) {
    for (const uint32_t rank : GetBlobRanks(main_database_, bunch)) {
        const String name = GetBunchStreamName(bunch, GetRankBlobStreamName(rank));
        if (HasBlobBytesBehind(GetStreamSize(*place_, name), bunch, rank))
            throw Error(Messages::FullBackupRequired);
    }
}

bool SqliteRankedStorageWriter::HasBlobBytesBehind(uint64_t end, uint64_t bunch,
                                                   uint32_t blob_rank) {
    const auto databases = bunches_->GetBunch(bunch).Databases;
    const auto has_bytes = [&](uint32_t database_rank, const ItemIdRange& items) {
        return databases->GetDatabase(database_rank)
            .CreateCommand(
                "SELECT 1 FROM {0}.blobs WHERE rank=? AND size>0 AND position+size>? AND "
                "itemId BETWEEN ? AND ?")
            ->ExecuteQuery(blob_rank, end, items.First, items.Last)
            .IsValid();
    };
    for (uint32_t rank = kFirstDataRank; rank <= kLastDataRank; ++rank)
        if (has_bytes(rank, {0, std::numeric_limits<int64_t>::max()})) return true;
    const auto backups = FindItemIds(ListBackups(), bunch);
    return backups && has_bytes(0, *backups);
}

// A deletion that broke off may have left them, and deleted items would show in the new backup.
void SqliteRankedStorageWriter::EmptyStreams(uint64_t bunch) {
    for (uint32_t rank = 0; rank <= kLastDataRank; ++rank)
        for (const String& name : {GetRankMetaStreamName(bunch, rank),
                                   GetBunchStreamName(bunch, GetRankBlobStreamName(rank))})
            if (place_->DoesExist(name))
                Common::CheckedFlush(*place_->OpenForWrite(name, STREAM_OLD_FORMAT));
}

void SqliteRankedStorageWriter::PrepareBunch(uint64_t bunch, const PropertyTree& options,
                                             const std::shared_ptr<PropertyNameEncoder>& encoder) {
    archive_version_ = FindTreeProperty<uint32_t>(options, kDesiredArchiveVersionProperty)
                           .value_or(client_version_);
    // Names are stored as they have been so far.
    if (main_database_.TableExists("attributes"))
        archive_version_ = ReadArchiveVersion(main_database_).value_or(2);
    CreateMainArchiveTables(main_database_, archive_version_);
    if (HasEncodedPropertyNames(archive_version_)) {
        FillPropertyNameEncoding(main_database_, *encoder);
        encoder_ = encoder;
    }
    if (!BunchFileExists(*place_, bunch))
        DeleteBunchRecords(main_database_, ListBackups(), {bunch});
    InsertBunch(main_database_, bunch);
    CreateBunchRankTables(*bunches_->GetWritableBunch(bunch).Databases, archive_version_);
}

// If the newest bunch goes, that of the newest one that stays takes over. Damage to it did no harm
// so far, but now its backups would vanish from the list.
void SqliteRankedStorageWriter::CheckNextMainDatabase(const DeletionPlan& plan) {
    if (place_->FindStorageProperty(kSqliteRankedMetaProperty)) return;  // one serves all bunches
    for (const uint64_t bunch : ReadBunchNumbers(main_database_) | std::views::reverse) {
        if (plan.contains(bunch) || !BunchFileExists(*place_, bunch)) continue;
        if (bunch == last_bunches_.Last) return;
        const String name = GetRankMetaStreamName(bunch, 0);
        Common::ThrowIfError(place_->CheckDataIntegrity(name));
        ReadBackups(
            Data::OpenReadOnlyDatabase(name, CreateVfsOverPlace(place_), MakeCancelCheck(place_)),
            *bunches_);
        return;
    }
}

void SqliteRankedStorageWriter::DeleteBackups(const DeletionPlan& plan,
                                              const std::shared_ptr<PropertyNameEncoder>&) {
    const std::lock_guard guard(mutex_);
    // The backup that is being written would be committed into nothing.
    if (written_bunch_ != 0 && plan.contains(written_bunch_))
        throw Error(Messages::BackupsHaveDependents);
    // The newest goes first: if it breaks off, those that are left refer to none that is gone.
    std::vector<uint64_t> deleted;
    for (const uint64_t bunch : ReadBunchNumbers(main_database_) | std::views::reverse)
        if (plan.contains(bunch)) deleted.push_back(bunch);
    if (deleted.empty()) return;
    CheckPassword();
    CheckNextMainDatabase(plan);
    const std::vector<BackupRecord> backups = ListBackups();
    for (const uint64_t bunch : deleted) bunches_->ReleaseWritableBunch(bunch);
    for (const uint64_t bunch : deleted) deleted_backups_.merge(BackupTimes(plan.at(bunch)));
    DeleteBunches(*place_, main_database_, backups, deleted);
}

// The bunches that are listed, though their databases of rank 0 are gone.
std::vector<uint64_t> SqliteRankedStorageWriter::FindOrphans() {
    std::vector<uint64_t> orphans;
    for (const uint64_t bunch : ReadBunchNumbers(main_database_))
        if (bunch != written_bunch_ && !BunchFileExists(*place_, bunch)) orphans.push_back(bunch);
    return orphans;
}

// What was deleted while the new backup was written may be what it refers to.
void SqliteRankedStorageWriter::CheckReferences() {
    if (written_bunch_ == 0 || deleted_backups_.empty()) return;
    for (const int64_t time :
         ReadReferences(written_bunch_, ListBackups(), main_database_, *bunches_))
        if (deleted_backups_.contains(time))
            throw Error(Messages::ItemNotResolved, String(kSessionItemName));
}

void SqliteRankedStorageWriter::Save() {
    if (IsAppendMode(mode_)) {
        CheckReferences();
        bunches_->ReleaseAllWritableBunches();
        engine_->UploadAll();
    }
    if (was_deletion_cut_) DeleteBunches(*place_, main_database_, ListBackups(), FindOrphans());
}

bool SqliteRankedStorageWriter::Close(bool) {
    // In layout 1 no list has to follow what was deleted.
    if (place_->FindStorageProperty(kSqliteRankedMetaProperty)) return false;
    if (const auto orphans = FindOrphans(); !orphans.empty())
        UseLocalCopy([&] { DeleteBunchRecords(main_database_, ListBackups(), orphans); });

    // One that failed its check, perhaps because of the network, is unknown to the main database.
    std::set<uint64_t> bunches = ReadListedBunches(*place_);
    bunches.merge(ReadBunchNumbers(main_database_));
    WriteChainList(*place_, kSqliteRankedChainsProperty, bunches);
    kSqliteRankedVersion.Write(*place_);

    if (written_bunch_ == 0) return false;
    if (encoder_) UseLocalCopy([&] { StorePropertyNames(main_database_, *encoder_); });
    main_database_.GetConnection()->Close();
    main_copy_.Engine->MarkForUpload(main_copy_.StreamName,
                                     GetRankMetaStreamName(written_bunch_, 0));
    main_copy_.Engine->UploadAll();
    return true;
}

}  // namespace

ItemStorage OpenSqliteRankedStorageForModifying(const std::shared_ptr<ArchivePlace>& place,
                                                uint32_t mode,
                                                const ArchiveOpenParameters& parameters) {
    auto main_name = PrepareLayout1(place, mode);
    const auto databases_place = OpenDatabasesPlace(place, mode, parameters);
    LastChains last_bunches;
    if (!main_name) {
        last_bunches = FindLastBunch(*place, mode);
        const uint64_t new_bunch = last_bunches.Highest.value_or(0) + 1;
        main_name = GetRankMetaStreamName(last_bunches.Last.value_or(new_bunch), 0);
    }
    const MainDatabaseCopy main_copy =
        UseLocalCopy([&] { return CopyMainDatabase(place, mode, *main_name); });
    const auto engine =
        IsAppendMode(mode) ? std::make_shared<FileMirroringEngine>(databases_place) : nullptr;
    const auto bunches = std::make_shared<BunchProvider>(place, CreateVfsOverPlace(databases_place),
                                                         main_copy.Opened, engine);
    ItemStorage storage;
    storage.Name = kSqliteRankedVersion.Storage;
    storage.Reader = CreateSqliteRankedStorageReader(place, main_copy.Opened, bunches);
    storage.Writer = std::make_shared<SqliteRankedStorageWriter>(
        place, mode, std::min(parameters.ArchiveVersion, parameters.AuxiliaryVersion), last_bunches,
        main_copy, bunches, engine);
    return storage;
}

}  // namespace VizOdiziv
