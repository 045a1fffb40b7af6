/*
 * Reads what the main database and the bunches tell about an archive: its version, the encoding of
 * names, the list of bunches and the references between them. The reader built at the end keeps
 * all of this in one RankedStorage and reads the backups anew for each question about chains. The
 * largest part decides which chains can be deleted: KeepFullyCoveredChains starts from those that
 * the plan covers and takes out what a staying chain needs, with ReadReferences and CanOpenBunch
 * as its sources. Errors are sorted on the way into damage, a wrong password and failures that may
 * pass, because each calls for a different answer.
 */
#include "archive/storages/ranked/sqlite_ranked_storage_reader.h"

#include "archive/items/property_name_encoder.h"
#include "archive/places/password_errors.h"
#include "archive/storages/ranked/db/command.h"
#include "archive/storages/ranked/db/list_limit.h"
#include "archive/storages/ranked/schema.h"
#include "archive/storages/ranked/storage_root.h"
#include "core/common/checked_cast.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/file/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;
using Data::Database;

// Groups the times of backups by their bunch; here a chain is a bunch.
DeletionPlan MakeChains(const std::vector<BackupRecord>& backups) {
    DeletionPlan chains;
    for (const BackupRecord& backup : backups) chains[backup.Bunch].insert(backup.Uid.BackupTime);
    return chains;
}

// Answers from the RankedStorage it is given, which doesn't change afterwards.
class SqliteRankedStorageReader final : public ItemStorageReader {
public:
    explicit SqliteRankedStorageReader(RankedStorage storage) : storage_(std::move(storage)) {}

    std::shared_ptr<ItemReader> OpenRoot(const std::shared_ptr<LinkResolver>& resolver) override {
        // The numbers of names have to be known to the resolver's encoder before the root is made,
        // as properties are stored under them.
        FillPropertyNameEncoding(storage_.main_database, *resolver->GetPropertyNameEncoder());
        return CreateSqliteRankedStorageRoot(storage_, resolver);
    }

    DeletionPlan GroupByChain(const BackupTimes& backups) override {
        return VizOdiziv::GroupByChain(MakeChains(ReadActualBackups(storage_)), backups);
    }

    DeletionPlan KeepFullyCoveredChains(const DeletionPlan& plan) override;

    std::optional<uint32_t> GetArchiveVersion(const std::shared_ptr<LinkResolver>&) override {
        return storage_.archive_version;
    }

private:
    const RankedStorage storage_;
};

// A chain also stays while one that stays refers to it: that would lose items.
DeletionPlan SqliteRankedStorageReader::KeepFullyCoveredChains(const DeletionPlan& plan) {
    const std::vector<BackupRecord> backups = ReadActualBackups(storage_);
    const DeletionPlan chains = MakeChains(backups);
    // A first guess from the plan alone. The loop below can only take chains out of it.
    DeletionPlan covered = VizOdiziv::KeepFullyCoveredChains(chains, plan);

    std::vector<uint64_t> staying;  // those whose references weren't looked at
    // A reference holds just the time of a backup, and several chains may have one of the same
    // time. Then all of them stay.
    std::multimap<int64_t, uint64_t> covered_by_time;
    for (const auto& [chain, times] : chains) {
        if (!covered.contains(chain)) {
            staying.push_back(chain);
            continue;
        }
        for (const int64_t time : times) covered_by_time.emplace(time, chain);
    }
    std::map<uint64_t, bool> known_locks;  // each costs the derivation of a key
    const auto is_locked = [&](uint64_t chain) {
        const auto [known, is_new] = known_locks.try_emplace(chain);
        // A bunch too damaged to tell gives an empty optional, which isn't equal to false, so it
        // doesn't count as locked.
        if (is_new)
            known->second = CanOpenBunch(chain, *storage_.place, *storage_.bunches) == false;
        return known->second;
    };
    // Let 10 and 11 be covered while 12 stays. If 12 refers to a time in 11, then 11 leaves the
    // covered ones and joins the staying ones, and its own references may save 10 in turn. A chain
    // joins only as it leaves the covered ones, so each is looked at once at most and the loop
    // ends.
    while (!staying.empty() && !covered.empty()) {
        const uint64_t chain = staying.back();
        staying.pop_back();
        // With 10 as the oldest covered chain, whatever chain 9 refers to isn't at stake, and its
        // databases needn't be opened.
        if (chain < covered.begin()->first) continue;  // backups refer to older ones only
        for (const int64_t time :
             ReadReferences(chain, backups, storage_.main_database, *storage_.bunches)) {
            const auto [first, last] = covered_by_time.equal_range(time);
            for (auto entry = first; entry != last; ++entry)
                if (covered.erase(entry->second)) staying.push_back(entry->second);
            // Whatever had a backup of this time stays by now, so the time needn't be found again.
            covered_by_time.erase(first, last);
        }
        // Nobody reads with two passwords, so references lead to chains with the same one. Of two
        // chains that don't open nobody can tell whether they have the same.
        if (!is_locked(chain)) continue;
        // The references of a locked chain can't be read in full, so each older covered chain that
        // is locked, too, has to stay, in case it is needed.
        std::erase_if(covered, [&](const auto& entry) {
            const bool stays = entry.first < chain && is_locked(entry.first);
            if (stays) staying.push_back(entry.first);
            return stays;
        });
    }
    return covered;
}

}  // namespace

// The property that names the main database exists in version 1 and is enough to recognize it;
// otherwise the place is asked for its version.
uint8_t ReadSqliteRankedVersion(ArchivePlace& place) {
    return place.FindStorageProperty(kSqliteRankedMetaProperty) ? 1
                                                                : kSqliteRankedVersion.Read(place);
}

// A bunch is recognized by its database of rank 0; the names of ranks 1 to 3 are given along as
// the others that belong to it.
LastChains FindLastBunch(ArchivePlace& place, uint32_t mode) {
    return FindLastChain(
        place, kSqliteRankedVersion.Storage, mode,
        [](uint64_t bunch) { return GetRankMetaStreamName(bunch, 0); },
        [](uint64_t bunch) {
            std::vector<String> others;
            for (uint32_t rank = kFirstDataRank; rank <= kLastDataRank; ++rank)
                others.push_back(GetRankMetaStreamName(bunch, rank));
            return others;
        });
}

// Empty where no attributes table exists or the version has no row. The table archiveProperties is
// created from version 3 on, so an archive without it is taken for version 2.
std::optional<uint32_t> ReadArchiveVersion(const Database& main_database) {
    if (!main_database.TableExists("attributes")) return {};
    if (!main_database.TableExists("archiveProperties")) return 2;
    const auto command = main_database.CreateCommand(
        "SELECT value FROM {0}.archiveProperties WHERE name='ArchiveVersion'");
    const auto row = command->ExecuteQuery();
    if (!row.IsValid()) return {};
    return row.GetInt32(0);
}

void FillPropertyNameEncoding(const Database& main_database, PropertyNameEncoder& encoder) {
    if (!main_database.TableExists("propertyEncoding")) return;
    // Names are gathered first and registered afterwards, so that a damaged table leaves the
    // encoder as it was.
    std::map<int32_t, std::string> names;
    Data::ListLimit list_limit(main_database);
    const auto command = main_database.CreateCommand("SELECT id, name FROM {0}.propertyEncoding");
    for (auto row = command->ExecuteQuery(); row.IsValid(); row.MoveNext()) {
        const auto [name, is_new] = names.emplace(row.GetInt32(0), row.GetUtf8String(1));
        // The id is the primary key, so it can't come twice unless the file is damaged.
        if (!is_new) throw Error(Messages::FileCorrupted);
        list_limit.Add(name->second.size());
    }
    // The encoder tells a writer of each.
    for (const auto& [id, name] : names) encoder.Register(name, Common::CheckedCast<uint16_t>(id));
}

// In version 1 the main database lists the bunches, later a property of the place does. The
// numbers from the database may include bunches whose files are gone, which are left out where the
// place gives access to its backups.
std::set<uint64_t> ReadBunchList(ArchivePlace& place, const Database& main_database) {
    if (!place.FindStorageProperty(kSqliteRankedMetaProperty))
        return ReadChainList(place, kSqliteRankedChainsProperty);
    std::set<uint64_t> bunches = ReadBunchNumbers(main_database);
    // A place without metadata is what an application left in a backup. Nobody deletes from that,
    // so a database that is missing there is damage, and who reads it hears so.
    if (place.GetBackupsAccessor())
        std::erase_if(bunches, [&](uint64_t bunch) { return !BunchFileExists(place, bunch); });
    return bunches;
}

// True as soon as one database opens, false for a wrong password, and empty when all three are
// damaged. If that of rank 1 is damaged and that of rank 2 opens, the answer is true.
std::optional<bool> CanOpenBunch(uint64_t bunch, ArchivePlace& place, BunchProvider& bunches) {
    if (!place.FindStorageProperty(kSqliteRankedEncryptionProperty)) return true;
    const auto databases = bunches.GetBunch(bunch).Databases;
    Error failure;  // that may pass
    for (uint32_t rank = kFirstDataRank; rank <= kLastDataRank; ++rank) {
        try {
            databases->GetDatabase(rank);
            return true;
        } catch (const Error& error) {
            if (IsIncorrectPasswordError(error)) return false;
            if (!IsDatabaseDamage(error)) failure = error;
        }
    }
    // No database has opened here. If one of them failed for a reason that may pass, that is
    // thrown, as calling the bunch damaged would be wrong then.
    Common::ThrowIfError(failure);
    return {};
}

// A damaged database has no references, or it would keep other bunches for ever. Opening one can
// cost the derivation of a key, so those without items stay closed.
BackupTimes ReadReferences(uint64_t bunch, const std::vector<BackupRecord>& all_backups,
                           const Database& main_database, BunchProvider& bunches) {
    const auto add = [](auto& numbers, const Database& database, const char* table, const char* sql,
                        auto... values) {
        // A missing table counts as an empty one. Numbers go into sets, so the same one from
        // several databases stands there once.
        if (!database.TableExists(table)) return;
        const auto command = database.CreateCommand(sql);
        for (auto row = command->ExecuteQuery(values...); row.IsValid(); row.MoveNext())
            numbers.insert(row.GetInt64(0));
    };
    BackupTimes references;
    std::set<uint32_t> ranks, known_ranks;  // of databases with items
    // The main database holds the backups of other bunches as well, so its rows are limited to the
    // ids of this one's.
    if (const auto backups = FindItemIds(all_backups, bunch)) {
        add(references, main_database, "childrenRefs",
            "SELECT DISTINCT backupTime FROM {0}.childrenRefs WHERE itemId BETWEEN ? AND ?",
            backups->First, backups->Last);
        add(ranks, main_database, "childrenRanks",
            "SELECT DISTINCT rank FROM {0}.childrenRanks WHERE itemId BETWEEN ? AND ?",
            backups->First, backups->Last);
    }
    const auto databases = bunches.GetBunch(bunch).Databases;
    while (!ranks.empty()) {
        // Ranks are found while they are worked off. If the backups have children in rank 1, and
        // database 1 names ranks 1 and 2, then 1 is skipped as known and 2 is read next. A rank
        // outside 1 to 3 has no database of its own here and is dropped.
        const uint32_t rank = ranks.extract(ranks.begin()).value();
        if (rank < kFirstDataRank || rank > kLastDataRank || !known_ranks.insert(rank).second)
            continue;
        try {
            const Database database = databases->GetDatabase(rank);
            add(references, database, "childrenRefs",
                "SELECT DISTINCT backupTime FROM {0}.childrenRefs");
            add(ranks, database, "childrenRanks", "SELECT DISTINCT rank FROM {0}.childrenRanks");
        } catch (const Error& error) {
            // What has been found so far is still returned, so with a wrong password the result
            // may be incomplete. KeepFullyCoveredChains makes up for that with its check for
            // locked chains.
            if (IsIncorrectPasswordError(error)) break;  // the others have the same one
            if (!IsDatabaseDamage(error)) throw;
            Common::TraceErrorAtLevel3(error);
            // The damaged database may have named further ranks that can't be learned now, so all
            // are asked. Those that were tried already are skipped above, which keeps this from
            // repeating.
            for (uint32_t other = kFirstDataRank; other <= kLastDataRank; ++other)
                ranks.insert(other);
        }
    }
    return references;
}

std::shared_ptr<ItemStorageReader> CreateSqliteRankedStorageReader(
    std::shared_ptr<ArchivePlace> place, const Database& main_database,
    std::shared_ptr<BunchProvider> bunches) {
    // The version and the list of bunches are read here, once, so the main database has to be
    // open. The function for file names holds the place by its own shared pointer and may outlive
    // this call.
    return std::make_shared<SqliteRankedStorageReader>(
        RankedStorage{place, main_database, std::move(bunches), ReadArchiveVersion(main_database),
                      std::make_shared<ActualChainRegistry>(
                          place, ReadBunchList(*place, main_database),
                          [place](uint64_t bunch) { return GetBunchFileName(*place, bunch); })});
}

}  // namespace VizOdiziv
