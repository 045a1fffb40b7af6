#include "archive/storages/ranked/storage_root.h"

#include "archive/storages/common_layer.h"
#include "archive/storages/ranked/item_reader.h"
#include "io/enumerators.h"

namespace VizOdiziv {
namespace {

class SqliteRankedStorageRoot final : public ItemReader,
                                      public std::enable_shared_from_this<SqliteRankedStorageRoot> {
public:
    SqliteRankedStorageRoot(std::shared_ptr<ArchivePlace> place,
                            const Data::Database& main_database,
                            std::shared_ptr<BunchProvider> bunches,
                            std::shared_ptr<ActualChainRegistry> registry,
                            std::shared_ptr<LinkResolver> resolver,
                            std::optional<uint32_t> archive_version)
        : place_(std::move(place)),
          main_database_(main_database),
          bunches_(std::move(bunches)),
          registry_(std::move(registry)),
          resolver_(std::move(resolver)),
          archive_version_(archive_version) {}

    std::shared_ptr<ItemReader> GetChild(const ItemUid& name) const override {
        for (const BackupRecord& backup : ReadBackups(main_database_))
            if (backup.Uid.FullPath == name.FullPath &&
                (name.BackupTime == 0 || name.BackupTime == backup.Uid.BackupTime) &&
                registry_->IsActual(backup.Bunch))
                return OpenBackup(backup);
        return nullptr;
    }

    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override {
        return MakeTransformingEnumerator(
            MakeContainerEnumerator(ReadActualBackups(main_database_, *registry_)),
            [root = shared_from_this()](const BackupRecord& backup) {
                return root->OpenBackup(backup);
            });
    }

    uint32_t GetRank() const override { return 0; }
    ItemUid GetUid() const override { return {}; }

private:
    std::shared_ptr<ItemReader> OpenBackup(const BackupRecord& backup) const {
        return CreateSessionItemReaderCommonWrapper(
            CreateSqliteHierarchicalItemReader(GetItems(backup.Bunch), backup.ItemId, backup.Rank,
                                               backup.Uid),
            backup.Bunch, *place_);
    }

    // The backups of a bunch share its statements, as long as the provider keeps its databases.
    std::shared_ptr<BunchItems> GetItems(uint64_t bunch) const {
        std::optional<OpenBunch> removed;  // its databases are closed without the lock
        const std::lock_guard guard(mutex_);
        const BunchAccess access = bunches_->GetBunch(bunch);
        const OpenBunch* const known = open_bunches_.Find(bunch);
        if (known && known->databases == access.Databases) return known->items;
        auto items = std::make_shared<BunchItems>(access, resolver_, archive_version_);
        removed = open_bunches_.Put(bunch, {access.Databases, items});
        return items;
    }

    struct OpenBunch {
        std::shared_ptr<RankedDatabaseProvider> databases;
        std::shared_ptr<BunchItems> items;
    };

    const std::shared_ptr<ArchivePlace> place_;
    const Data::Database main_database_;
    const std::shared_ptr<BunchProvider> bunches_;
    const std::shared_ptr<ActualChainRegistry> registry_;
    const std::shared_ptr<LinkResolver> resolver_;
    const std::optional<uint32_t> archive_version_;
    mutable std::mutex mutex_;
    mutable GenericCache<uint64_t, OpenBunch> open_bunches_{3};
};

}  // namespace

std::vector<BackupRecord> ReadActualBackups(const Data::Database& main_database,
                                            ActualChainRegistry& registry) {
    std::vector<BackupRecord> backups = ReadBackups(main_database);
    std::erase_if(backups,
                  [&](const BackupRecord& backup) { return !registry.IsActual(backup.Bunch); });
    return backups;
}

std::shared_ptr<ItemReader> CreateSqliteRankedStorageRoot(
    std::shared_ptr<ArchivePlace> place, const Data::Database& main_database,
    std::shared_ptr<BunchProvider> bunches, std::shared_ptr<ActualChainRegistry> registry,
    std::shared_ptr<LinkResolver> resolver, std::optional<uint32_t> archive_version) {
    return std::make_shared<SqliteRankedStorageRoot>(std::move(place), main_database,
                                                     std::move(bunches), std::move(registry),
                                                     std::move(resolver), archive_version);
}

}  // namespace VizOdiziv
