/*
 * Presents the backups of a storage as the children of one root item. Lookup by name and
 * enumeration both read the backup records anew on each call and pass over those whose bunch the
 * registry doesn't report as actual, so the root keeps no list that could go stale. A record that
 * remains is turned into a reader of its item tree, which works with the bunches and the link
 * resolver that the root holds.
 */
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
        // A time of 0 fits every backup of that path, and the first fitting one with an actual
        // bunch wins. With times 5 and 9 under one path, 9 finds only the second, while 0 finds
        // whichever ReadBackups lists first.
        for (const BackupRecord& backup : ReadBackups(storage_.main_database, *storage_.bunches))
            if (backup.Uid.FullPath == name.FullPath &&
                (name.BackupTime == 0 || name.BackupTime == backup.Uid.BackupTime) &&
                storage_.registry->IsActual(backup.Bunch))
                return OpenBackup(backup);
        return nullptr;
    }

    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override {
        // The callback owns a share of the root, so the enumerator may outlive the caller's
        // pointer. That requires a root held by a shared_ptr, as CreateSqliteRankedStorageRoot
        // makes it.
        return MakeTransformingEnumerator(MakeContainerEnumerator(ReadActualBackups(storage_)),
                                          [root = shared_from_this()](const BackupRecord& backup) {
                                              return root->OpenBackup(backup);
                                          });
    }

    uint32_t GetRank() const override { return 0; }
    ItemUid GetUid() const override { return {}; }

private:
    std::shared_ptr<ItemReader> OpenBackup(const BackupRecord& backup) const {
        // Each opening gets a BunchItems of its own, even for two backups of the same bunch.
        return CreateSessionItemReaderCommonWrapper(
            CreateSqliteHierarchicalItemReader(
                std::make_shared<BunchItems>(storage_.bunches, backup.Bunch, resolver_,
                                             storage_.archive_version),
                backup.ItemId, backup.Rank, backup.Uid),
            backup.Bunch, *storage_.place);
    }

    const RankedStorage storage_;
    const std::shared_ptr<LinkResolver> resolver_;
};

}  // namespace

std::vector<BackupRecord> ReadActualBackups(const RankedStorage& storage) {
    std::vector<BackupRecord> backups = ReadBackups(storage.main_database, *storage.bunches);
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
