/*
 * Hands out access to the databases and blobs of bunches, and keeps it for the next caller. A
 * bunch is either writable, from GetWritableBunch until its release, or read through a cache that
 * may push it out. While it is writable, readers get the writer's databases too. One lock guards
 * the maps, but queries and the finishing of a bunch run without it. Releasing a bunch also drops
 * its cached reading access.
 */
#include "archive/storages/ranked/bunch_provider.h"

#include "archive/places/password_errors.h"
#include "archive/storages/ranked/schema.h"
#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

// The function that makes the reading databases holds the provider too, so they can be made for as
// long as the access is in use.
BunchAccess MakeAccess(std::shared_ptr<RankedDatabaseProvider> databases,
                       std::shared_ptr<ArchivePlace> place, uint64_t bunch) {
    return {databases, CreateMultiFilePositionalReader(std::move(place), bunch),
            std::make_shared<ItemReadingDatabases>([databases](uint32_t rank) {
                return std::make_shared<ItemReadingDatabase>(databases->GetDatabase(rank));
            })};
}

// A backup's items and properties stand beside its row, except those in the main database.
std::optional<bool> FindBackup(RankedDatabaseProvider& databases, uint64_t item_id) {
    // True as soon as one database has a row, false if all could be asked and none has, empty if
    // one couldn't tell. A damaged database followed by one with a row still gives true; followed
    // by empty ones it gives no answer.
    std::optional<bool> is_found = false;
    for (uint32_t rank = kFirstDataRank; rank <= kLastDataRank; ++rank) {
        try {
            const Data::Database database = databases.GetDatabase(rank);
            // Asked first, as the query would fail without the table.
            if (!database.TableExists("attributes"))
                is_found.reset();  // the next writer has emptied it
            else if (database
                         .CreateCommand(
                             "SELECT 1 FROM {0}.children WHERE parentId=?1 AND parentRank=0 "
                             "UNION ALL "
                             "SELECT 1 FROM {0}.attributes WHERE itemId=?1 AND itemRank=0")
                         ->ExecuteQuery(item_id)
                         .IsValid())
                return true;
        } catch (const Common::Error& error) {
            if (IsArchivePasswordError(error)) return {};  // the others have the same one
            // Other errors say nothing about the backup. Thrown on, they also keep HoldsBackup
            // from storing an answer.
            if (!IsDatabaseDamage(error)) throw;
            is_found.reset();
        }
    }
    return is_found;
}

}  // namespace

BunchProvider::BunchProvider(std::shared_ptr<ArchivePlace> place,
                             std::shared_ptr<Data::Sqlite::Vfs> read_vfs,
                             Data::Database main_database,
                             std::shared_ptr<FileMirroringEngine> engine)
    : place_(std::move(place)),
      read_vfs_(std::move(read_vfs)),
      main_database_(std::move(main_database)),
      engine_(std::move(engine)) {}

BunchAccess BunchProvider::GetBunch(uint64_t bunch) {
    std::optional<BunchAccess> removed;  // its databases are closed without the lock
    const std::lock_guard lock(mutex_);
    const auto writable = writable_bunches_.find(bunch);
    // Before the cache, which may still have an access from before the writing began.
    if (writable != writable_bunches_.end()) return writable->second;
    if (const BunchAccess* const known = bunches_.Find(bunch)) return *known;

    const BunchAccess access = MakeAccess(
        std::make_shared<RankedDatabaseProvider>(read_vfs_, bunch, main_database_), place_, bunch);
    // A caller that still has the access pushed out here holds its own references, so its
    // databases stay open.
    removed = bunches_.Put(bunch, access);
    return access;
}

// An empty answer is kept as well, so a damaged bunch is not searched again for the same backup.
// Two threads may search at once; each then stores what it found.
std::optional<bool> BunchProvider::HoldsBackup(uint64_t bunch, uint64_t item_id) {
    const std::pair key(bunch, item_id);
    {
        const std::lock_guard lock(mutex_);
        const auto known = held_backups_.find(key);
        if (known != held_backups_.end()) return known->second;
    }
    // GetBunch takes the same lock, so it must be free here. The returned access lives to the end
    // of the statement and keeps the databases open during the search, even if the cache drops
    // them.
    const auto is_held = FindBackup(*GetBunch(bunch).Databases, item_id);
    const std::lock_guard lock(mutex_);
    return held_backups_[key] = is_held;
}

// Nothing here takes long: databases and streams are opened when they are used first.
WritableBunchAccess BunchProvider::GetWritableBunch(uint64_t bunch) {
    constexpr size_t kItemsInTransaction = 100;
    const std::lock_guard lock(mutex_);
    const auto known = writable_bunches_.find(bunch);
    if (known != writable_bunches_.end()) return known->second;

    // Only needed for a bunch that isn't writable yet; a provider without an engine can still
    // read.
    Common::CheckExpression(engine_ != nullptr, "engine");
    const BunchAccess access = MakeAccess(
        std::make_shared<RankedDatabaseProvider>(engine_, bunch, main_database_), place_, bunch);
    // The buffer writes through the connection of the same databases that readers of this bunch
    // get.
    const WritableBunchAccess writable{access,
                                       std::make_shared<VizOdiziv::ItemsBuffer>(
                                           access.Databases->GetConnection(), kItemsInTransaction),
                                       CreateMultiFilePositionalWriter(place_, bunch),
                                       std::make_shared<ReferableBackups>()};
    return writable_bunches_.emplace(bunch, writable).first->second;
}

void BunchProvider::ReleaseWritableBunch(uint64_t bunch) {
    std::optional<BunchAccess> removed;  // its databases are closed without the lock
    std::optional<WritableBunchAccess> written;
    {
        const std::lock_guard lock(mutex_);
        const auto found = writable_bunches_.find(bunch);
        if (found != writable_bunches_.end()) written = found->second;
    }
    // It stays writable until all is done: nobody opens its databases and streams meanwhile.
    if (written) {
        // The buffer uses the databases' connection, so it has to finish before they close. If a
        // step throws, the bunch stays writable and can be released again.
        written->ItemsBuffer->Finish();
        written->BlobWriter->Close();
        written->Databases->Close();
    }
    const std::lock_guard lock(mutex_);
    writable_bunches_.erase(bunch);
    // The next reader thus opens the bunch anew and doesn't go on with databases from before the
    // writing. This happens even if the bunch was not writable. The emptied entry is erased under
    // the same lock, so nobody gets it.
    if (BunchAccess* const known = bunches_.Find(bunch)) removed = std::move(*known);
    bunches_.Erase(bunch, bunch);
}

void BunchProvider::ReleaseAllWritableBunches() {
    std::vector<uint64_t> bunches;
    {
        // The numbers are copied, since each release takes the lock itself and erases from this
        // map. If one throws, the bunches after it stay writable.
        const std::lock_guard lock(mutex_);
        for (const auto& [bunch, access] : writable_bunches_) bunches.push_back(bunch);
    }
    for (const uint64_t bunch : bunches) ReleaseWritableBunch(bunch);
}

}  // namespace VizOdiziv
