#pragma once

#include "archive/storages/ranked/blob_files.h"
#include "archive/storages/ranked/item_reading_database.h"
#include "archive/storages/ranked/items_buffer.h"
#include "archive/storages/ranked/ranked_database_provider.h"
#include "io/generic_cache.h"
#include "io/lazy_value.h"

namespace VizOdiziv {

using ItemReadingDatabases = CachingRegistry<uint32_t, std::shared_ptr<ItemReadingDatabase>>;

struct BunchAccess {
    std::shared_ptr<RankedDatabaseProvider> Databases;
    std::shared_ptr<PositionalReader> BlobReader;
    std::shared_ptr<const ItemReadingDatabases> Items;  // the databases by their ranks
};

// Those to which new items may refer: clients remember items of some that are gone. Any thread may
// use it.
class ReferableBackups {
public:
    void Add(int64_t time) {
        const std::lock_guard guard(mutex_);
        times_.insert(time);
    }
    bool Contain(int64_t time) {
        const std::lock_guard guard(mutex_);
        return times_.contains(time);
    }

private:
    std::mutex mutex_;
    std::set<int64_t> times_{0};  // which stands for any
};

struct WritableBunchAccess : BunchAccess {
    std::shared_ptr<VizOdiziv::ItemsBuffer> ItemsBuffer;
    std::shared_ptr<PositionalWriter> BlobWriter;
    std::shared_ptr<VizOdiziv::ReferableBackups> ReferableBackups;
};

// Gives what belongs to a bunch. Those that were used last stay open, and those that are being
// written. Any thread may ask.
class BunchProvider {
public:
    // Each may need six files, for databases and blobs, and a process mostly has 1024. References
    // may lead to many chains by turns.
    static constexpr uint64_t kMaxOpenBunches = 130;

    // Databases that are written go through the engine; without one nothing is.
    BunchProvider(std::shared_ptr<ArchivePlace> place, std::shared_ptr<Data::Sqlite::Vfs> read_vfs,
                  Data::Database main_database,
                  std::shared_ptr<FileMirroringEngine> engine = nullptr);

    BunchAccess GetBunch(uint64_t bunch);  // of one that is being written the same databases

    // Whether the bunch's own databases have something of the backup whose row in the main database
    // has that id. Nothing if they can't tell: they are gone, damaged or locked. Each answer is
    // kept.
    std::optional<bool> HoldsBackup(uint64_t bunch, uint64_t item_id);

    WritableBunchAccess GetWritableBunch(uint64_t bunch);

    // Flushes the blobs of the bunch and closes its databases, whoever still uses them. The next
    // who asks opens all anew.
    void ReleaseWritableBunch(uint64_t bunch);
    void ReleaseAllWritableBunches();

private:
    const std::shared_ptr<ArchivePlace> place_;
    const std::shared_ptr<Data::Sqlite::Vfs> read_vfs_;
    const Data::Database main_database_;
    const std::shared_ptr<FileMirroringEngine> engine_;
    std::mutex mutex_;
    GenericCache<uint64_t, BunchAccess> bunches_{kMaxOpenBunches};
    std::map<uint64_t, WritableBunchAccess> writable_bunches_;
    std::map<std::pair<uint64_t, uint64_t>, std::optional<bool>> held_backups_;
};

}  // namespace VizOdiziv
