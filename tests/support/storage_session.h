#pragma once

#include "archive/items/readers/item_by_uid_finder.h"
#include "archive/items/readers/joined_storages.h"
#include "archive/storages/ranked/sqlite_ranked_storage.h"
#include "support/item_tree.h"

namespace VizOdiziv {

// An archive that is open with one storage, "SqliteRanked" unless another is given, as a client's
// session has it:
//
//     StorageSession session(place, MODE_APPEND);
//     session.Write({.Uid = SessionUid(100), .Children = ...});
//     session.Commit();
//
// It ends without effect unless it is committed.
class StorageSession {
public:
    StorageSession(std::shared_ptr<ArchivePlace> place, uint32_t mode,
                   const ArchiveOpenParameters& parameters = {})
        : StorageSession(place, mode, OpenSqliteRankedStorage(place, mode, parameters)) {}
    StorageSession(std::shared_ptr<ArchivePlace> place, uint32_t mode, ItemStorage storage);
    ~StorageSession();

    const ItemStorage& GetStorage() const { return storage_; }
    const std::shared_ptr<LinkResolver>& GetResolver() const { return resolver_; }

    void Write(const TreeItem& backup, const PropertyTree& options = {});

    // Deletes those of the backups that can be, and tells which.
    BackupTimes Delete(const BackupTimes& backups);

    void Commit();

    // All backups, with all that they hold, as a text. Storages may list children in any order.
    std::string Describe() const;

private:
    const std::shared_ptr<ArchivePlace> place_;
    const uint32_t mode_;
    const ItemStorage storage_;
    const std::shared_ptr<ItemStorageCoordinator> coordinator_;
    const std::shared_ptr<ItemByUidFinder> finder_ = std::make_shared<ItemByUidFinder>();
    std::shared_ptr<LinkResolver> resolver_;  // until it is committed
};

inline ItemUid SessionUid(int64_t time) { return {kSessionItemName, kSessionItemType, time}; }

// A small backup with a file. Its time is in all that it holds, so it is told from any other.
TreeItem MakeBackup(int64_t time);

void WriteItem(ItemWriter& writer, const TreeItem& item);  // and closes it

std::string DescribeItem(const ItemReader& item);

// What an archive with these backups shows.
std::string DescribeBackups(const std::vector<TreeItem>& backups);
std::string DescribeBackups(const BackupTimes& times);  // of MakeBackup

}  // namespace VizOdiziv
