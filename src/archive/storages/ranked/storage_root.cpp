#include "archive/storages/ranked/storage_root.h"

#include "archive/storages/common_layer.h"
#include "archive/storages/ranked/item_reader.h"
#include "io/enumerators.h"

namespace VizOdiziv {
namespace {

class SqliteRankedStorageRoot final : public ItemReader,
                                      public std::enable_shared_from_this<SqliteRankedStorageRoot> {
public:
    SqliteRankedStorageRoot(const RankedStorage& storage, std::shared_ptr<LinkResolver> resolver)
        : storage_(storage), resolver_(std::move(resolver)) {}

    std::shared_ptr<ItemReader> GetChild(const ItemUid& name) const override {
        for (const BackupRecord& backup : ReadBackups(storage_.main_database))
            if (backup.Uid.FullPath == name.FullPath &&
                (name.BackupTime == 0 || name.BackupTime == backup.Uid.BackupTime) &&
                storage_.registry->IsActual(backup.Bunch))
                return OpenBackup(backup);
        return nullptr;
    }

    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override {
        return MakeTransformingEnumerator(MakeContainerEnumerator(ReadActualBackups(storage_)),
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
            backup.Bunch, *storage_.place);
    }

    // The backups of a bunch share its statements, as long as the provider keeps its databases.
    std::shared_ptr<BunchItems> GetItems(uint64_t bunch) const {
        std::optional<OpenBunch> removed;  // its databases are closed without the lock
        const std::lock_guard guard(mutex_);
        const BunchAccess access = storage_.bunches->GetBunch(bunch);
        const OpenBunch* const known = open_bunches_.Find(bunch);
        if (known && known->databases == access.Databases) return known->items;
        auto items = std::make_shared<BunchItems>(access, resolver_, storage_.archive_version);
        removed = open_bunches_.Put(bunch, {access.Databases, items});
        return items;
    }

    struct OpenBunch {
        std::shared_ptr<RankedDatabaseProvider> databases;
        std::shared_ptr<BunchItems> items;
    };

    const RankedStorage storage_;
    const std::shared_ptr<LinkResolver> resolver_;
    mutable std::mutex mutex_;
    mutable GenericCache<uint64_t, OpenBunch> open_bunches_{3};
};

}  // namespace

std::vector<BackupRecord> ReadActualBackups(const RankedStorage& storage) {
    std::vector<BackupRecord> backups = ReadBackups(storage.main_database);
    std::erase_if(backups, [&](const BackupRecord& backup) {
        return !storage.registry->IsActual(backup.Bunch);
    });
    return backups;
}

std::shared_ptr<ItemReader> CreateSqliteRankedStorageRoot(const RankedStorage& storage,
                                                          std::shared_ptr<LinkResolver> resolver) {
    return std::make_shared<SqliteRankedStorageRoot>(storage, std::move(resolver));
}

}  // namespace VizOdiziv
