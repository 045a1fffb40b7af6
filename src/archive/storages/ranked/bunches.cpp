#include "archive/storages/ranked/bunches.h"

#include <algorithm>
#include <limits>

#include "archive/places/stream_names.h"
#include "archive/storages/ranked/db/command.h"
#include "archive/storages/ranked/db/list_limit.h"
#include "archive/storages/ranked/local_disk_full.h"
#include "archive/storages/ranked/schema.h"
#include "core/file/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;
using Data::Database;

constexpr int64_t kFirstTime = std::numeric_limits<int64_t>::min();
constexpr int64_t kLastTime = std::numeric_limits<int64_t>::max();

// The times of its oldest and its newest backup.
struct BunchTimes {
    uint64_t Bunch;
    int64_t First, Last;

    bool Holds(int64_t time) const { return First <= time && time <= Last; }
};

// A damaged table can lead round in a circle, and its rows would have no end.
void CheckIsNew(bool is_new) {
    if (!is_new) throw Error(Messages::FileCorrupted);
}

std::vector<BunchTimes> ReadBunchTimes(const Database& main_database) {
    std::vector<BunchTimes> bunches;
    // Damaged times can be texts, which compare otherwise than the numbers that are read of them.
    const auto command = main_database.CreateCommand(
        "SELECT bunchId, firstTime, lastTime FROM {0}.bunches WHERE bunchId>0 AND "
        "CAST(firstTime AS INTEGER)<=CAST(lastTime AS INTEGER) ORDER BY bunchId");
    for (auto row = command->ExecuteQuery(); row.IsValid(); row.MoveNext()) {
        const uint64_t bunch = row.GetInt64(0);
        CheckIsNew(bunches.empty() || bunch > bunches.back().Bunch);
        bunches.emplace_back(bunch, row.GetInt64(1), row.GetInt64(2));
    }
    return bunches;
}

// Finds the bunches of backups that come in the order in which they were written. The times of
// bunches overlap once a clock was wrong, so it takes more than these: a backup goes into the
// newest bunch or into a newer one, never back.
class BunchFinder {
public:
    BunchFinder(const Database& main_database, BunchProvider& provider)
        : main_database_(main_database),
          provider_(provider),
          bunches_(ReadBunchTimes(main_database)) {
        for (size_t i = 0; i != bunches_.size(); ++i) SetNewest(bunches_[i], i + 1);
    }

    std::optional<uint64_t> Find(uint64_t item_id, int64_t time) {
        if (!IsCurrent(item_id, time)) {
            // No newer bunch has it: then a walk through them all would be for nothing.
            if (std::prev(newest_.upper_bound(time))->second <= current_) return {};
            while (!bunches_[current_++].Holds(time)) {
            }
            saw_first_ = saw_last_ = false;
        }
        const BunchTimes& bunch = bunches_[current_ - 1];
        saw_first_ |= time == bunch.First;
        saw_last_ |= time == bunch.Last;
        return bunch.Bunch;
    }

private:
    // Comes from the oldest bunch on: each takes its times from those before it.
    void SetNewest(const BunchTimes& bunch, size_t number) {
        const auto end = newest_.upper_bound(bunch.Last);
        const size_t behind = std::prev(end)->second;
        newest_.erase(newest_.lower_bound(bunch.First), end);
        newest_[bunch.First] = number;
        if (bunch.Last != kLastTime) newest_.emplace(bunch.Last + 1, behind);
    }

    // Whether the databases of its bunch have something of the backup.
    bool HasRows(uint64_t item_id) const {
        return main_database_
            .CreateCommand(
                "SELECT 1 FROM {0}.childrenRanks WHERE itemId=?1 UNION ALL "
                "SELECT 1 FROM {0}.attributesRanks WHERE itemId=?1 AND rank>0")
            ->ExecuteQuery(item_id)
            .IsValid();
    }

    bool IsCurrent(uint64_t item_id, int64_t time) const {
        if (current_ == 0 || !bunches_[current_ - 1].Holds(time)) return false;
        if (current_ == bunches_.size() || !bunches_[current_].Holds(time)) return true;

        // Both fit. A backup with the first or last time of a bunch is in it, and no bunch ends
        // before it has shown both. But a deleted one may have had the same time, so where the next
        // bunch is possible it is asked.
        const BunchTimes& next = bunches_[current_];
        const bool can_end = saw_first_ && saw_last_;
        const bool can_begin = time == next.First || time == next.Last;
        if (!can_end && !can_begin) return true;
        const auto is_next = provider_.HoldsBackup(next.Bunch, item_id);
        if (is_next == true) return false;
        if (!HasRows(item_id)) return !can_end || !can_begin;  // nobody can tell, deleted or not
        if (is_next) return true;
        return provider_.HoldsBackup(bunches_[current_ - 1].Bunch, item_id).value_or(!can_end);
    }

    const Database main_database_;
    BunchProvider& provider_;
    const std::vector<BunchTimes> bunches_;
    size_t current_ = 0;  // its number in the vector, from 1 on; 0 before the first one
    std::map<int64_t, size_t> newest_{{kFirstTime, 0}};  // that holds the times up to the next key
    bool saw_first_ = false, saw_last_ = false;          // backups of its first and last time
};

// The rank of a bunch's first database.
uint32_t GetFirstRank(ArchivePlace& place) {
    return place.FindStorageProperty(kSqliteRankedMetaProperty) ? kFirstDataRank : 0;
}

void DeleteStreamIfExists(ArchivePlace& place, const String& name) {
    if (place.DoesExist(name)) place.Delete(name);
}

}  // namespace

void CreateBunchesTables(const Database& main_database) {
    Data::TransactionScope transaction(main_database.GetConnection());
    for (const char* const sql : {
             "CREATE TABLE IF NOT EXISTS {0}.bunches (bunchId INTEGER PRIMARY KEY,"
             "firstTime INTEGER,lastTime INTEGER)",
             "CREATE INDEX IF NOT EXISTS {0}.bunches_index ON bunches (firstTime)",
             "CREATE TABLE IF NOT EXISTS {0}.blobRanks (bunchId INTEGER NOT NULL REFERENCES "
             "bunches ON DELETE CASCADE,rank INTEGER NOT NULL,PRIMARY KEY (bunchId, rank))",
         })
        main_database.ExecuteStatement(sql);
    transaction.Commit();
}

void InsertBunch(const Database& main_database, uint64_t bunch) {
    main_database.CreateCommand("INSERT OR IGNORE INTO {0}.bunches VALUES (?,NULL,NULL)")
        ->ExecuteNonQuery(bunch);
}

std::set<uint64_t> ReadBunchNumbers(const Database& main_database) {
    std::set<uint64_t> bunches;
    const auto command = main_database.CreateCommand("SELECT bunchId FROM {0}.bunches");
    for (auto row = command->ExecuteQuery(); row.IsValid(); row.MoveNext())
        CheckIsNew(bunches.insert(row.GetInt64(0)).second);
    return bunches;
}

void UpdateBunchTimes(const Database& main_database, uint64_t bunch, int64_t first, int64_t last) {
    UseLocalCopy([&] {
        main_database
            .CreateCommand(
                "UPDATE {0}.bunches SET firstTime=min(ifnull(firstTime,?1),?1),"
                "lastTime=max(ifnull(lastTime,?2),?2) WHERE bunchId=?3")
            ->ExecuteNonQuery(first, last, bunch);
    });
}

void AddBlobRanks(const Database& main_database, uint64_t bunch, const std::set<uint32_t>& ranks) {
    UseLocalCopy([&] {
        const auto command =
            main_database.CreateCommand("INSERT OR IGNORE INTO {0}.blobRanks VALUES (?,?)");
        for (const uint32_t rank : ranks) command->ExecuteNonQuery(bunch, rank);
    });
}

std::set<uint32_t> GetBlobRanks(const Database& main_database, uint64_t bunch) {
    std::set<uint32_t> ranks;
    const auto command =
        main_database.CreateCommand("SELECT rank FROM {0}.blobRanks WHERE bunchId=?");
    for (auto row = command->ExecuteQuery(bunch); row.IsValid(); row.MoveNext())
        CheckIsNew(ranks.insert(row.GetInt32(0)).second);
    return ranks;
}

std::vector<BackupRecord> ReadBackups(const Database& main_database, BunchProvider& provider) {
    BunchFinder bunches(main_database, provider);
    std::vector<BackupRecord> backups;
    {
        Data::ListLimit list_limit(main_database);
        const auto command = main_database.CreateCommand(
            "SELECT itemId, rank, type, backupTime, name FROM {0}.items "
            "WHERE itemId>0 ORDER BY itemId");
        for (auto row = command->ExecuteQuery(); row.IsValid(); row.MoveNext()) {
            const uint64_t id = row.GetInt64(0);
            CheckIsNew(backups.empty() || id > backups.back().ItemId);
            backups.push_back({0,
                               id,
                               static_cast<uint32_t>(row.GetInt32(1)),
                               {.FullPath = row.GetString(4),
                                .ItemType = static_cast<uint32_t>(row.GetInt32(2)),
                                .BackupTime = row.GetInt64(3)}});
            list_limit.Add(backups.back().Uid.FullPath.size());
        }
    }
    // Without the main database's lock: who writes a bunch has that of the bunch, and waits for it.
    for (BackupRecord& backup : backups)
        backup.Bunch = bunches.Find(backup.ItemId, backup.Uid.BackupTime).value_or(0);
    std::erase_if(backups, [](const BackupRecord& backup) { return backup.Bunch == 0; });
    return backups;
}

std::optional<ItemIdRange> FindItemIds(const std::vector<BackupRecord>& all_backups,
                                       uint64_t bunch) {
    const auto backups = std::ranges::equal_range(all_backups, bunch, {}, &BackupRecord::Bunch);
    if (backups.empty()) return {};
    return ItemIdRange{backups.front().ItemId, backups.back().ItemId};
}

String GetBunchFileName(ArchivePlace& place, uint64_t bunch) {
    return GetRankMetaStreamName(bunch, GetFirstRank(place));
}

bool BunchFileExists(ArchivePlace& place, uint64_t bunch) {
    return place.DoesExist(GetBunchFileName(place, bunch));
}

// The first database goes first: without it a bunch counts as deleted, and the next writer deletes
// what is left of it.
void DeleteBunches(ArchivePlace& place, const Database& main_database,
                   const std::vector<BackupRecord>& all_backups,
                   const std::vector<uint64_t>& bunches) {
    for (const uint64_t bunch : bunches) {
        for (uint32_t rank = GetFirstRank(place); rank <= kLastDataRank; ++rank)
            DeleteStreamIfExists(place, GetRankMetaStreamName(bunch, rank));
        for (const uint32_t rank : GetBlobRanks(main_database, bunch))
            DeleteStreamIfExists(place, GetBunchStreamName(bunch, GetRankBlobStreamName(rank)));
    }
    DeleteBunchRecords(main_database, all_backups, bunches);
}

void DeleteBunchRecords(const Database& main_database, const std::vector<BackupRecord>& all_backups,
                        const std::vector<uint64_t>& bunches) {
    for (const uint64_t bunch : bunches) {
        if (const auto items = FindItemIds(all_backups, bunch))
            for (const char* const sql : {"DELETE FROM {0}.attributes WHERE itemId BETWEEN ? AND ?",
                                          "DELETE FROM {0}.items WHERE itemId BETWEEN ? AND ?"})
                main_database.CreateCommand(sql)->ExecuteNonQuery(items->First, items->Last);
        for (const char* const sql : {"DELETE FROM {0}.blobRanks WHERE bunchId=?",
                                      "DELETE FROM {0}.bunches WHERE bunchId=?"})
            main_database.CreateCommand(sql)->ExecuteNonQuery(bunch);
    }
}

}  // namespace VizOdiziv
