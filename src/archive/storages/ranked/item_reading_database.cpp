/*
 * Answers questions about the rows of one database of a bunch, with commands that are made when
 * first needed and then kept. Lists of children and references come in pages, and a caller goes on
 * behind the last id or row it got. Ranks, blobs and properties are read for a range of item ids
 * through ReadRecords, which may shorten the range and says so in the result. Rows are asked for
 * by rising id, so an id that falls back or leaves the range shows a damaged database and throws
 * FileCorrupted.
 */
#include "archive/storages/ranked/item_reading_database.h"

#include "archive/storages/ranked/schema.h"
#include "core/file/messages.h"

namespace VizOdiziv {
namespace {

// Enough records to have been worth a query.
constexpr uint64_t kEnoughBytes = 64 * 1024;

// By ItemReadingDatabase::Statement. Their orders are those of the indexes, so nothing is sorted.
constexpr const char* kStatements[] = {
    "SELECT c.itemId, i.itemId, i.rank, i.type, i.backupTime, i.name FROM {0}.children AS c "
    "LEFT JOIN {0}.items AS i ON i.itemId=c.itemId "
    "WHERE c.parentId=? AND c.parentRank=? AND c.itemId>? ORDER BY c.itemId LIMIT ?",

    "SELECT rowid, backupTime, fullPath, name FROM {0}.childrenRefs "
    "WHERE itemId=? AND rowid>? ORDER BY rowid LIMIT ?",

    "SELECT itemId FROM {0}.childrenRefs WHERE itemId>=? ORDER BY itemId LIMIT 1",

    "SELECT itemId, rank FROM {0}.childrenRanks WHERE itemId BETWEEN ? AND ? "
    "ORDER BY itemId, rank",

    "SELECT itemId, rank FROM {0}.attributesRanks WHERE itemId BETWEEN ? AND ? "
    "ORDER BY itemId, rank",

    "SELECT itemId, tag, rank, position, size FROM {0}.blobs WHERE itemId BETWEEN ? AND ? "
    "ORDER BY itemId, tag",

    "SELECT itemId, rank, name, valueType, value FROM {0}.attributes "
    "WHERE itemId BETWEEN ? AND ? AND itemRank=? ORDER BY itemId",
};

// What each row takes in its database, at the very least.
constexpr uint64_t kRowBytes = 16;

[[noreturn]] void ThrowDamaged() { throw Common::Error(Messages::FileCorrupted); }

// Pages of a damaged database may lead back to others, and rows come again.
void CheckRises(uint64_t last_id, uint64_t id) {
    // Compared as signed, as SQLite does with integers: an id past 2^63-1 is negative there and
    // sorts before 0. Equal ids count as damage, too, since a page begins strictly behind last_id.
    if (static_cast<int64_t>(id) <= static_cast<int64_t>(last_id)) ThrowDamaged();
}

// Expects type, backup time and path in three columns side by side. ReadChildren passes 3, so the
// path comes from column 5. The table calls that column name, but it holds the full path.
ItemUid ReadUid(const Data::QueryResult& row, int type_column) {
    return {.FullPath = row.GetString(type_column + 2),
            .ItemType = static_cast<uint32_t>(row.GetInt32(type_column)),
            .BackupTime = row.GetInt64(type_column + 1)};
}

PropertyValueType ReadValue(const Data::QueryResult& row, int type_column) {
    const int column = type_column + 1;
    switch (static_cast<StoredValueType>(row.GetInt32(type_column))) {
        case StoredValueType::OldNumber:
        case StoredValueType::Number:
            // SQLite keeps integers signed, so the cast brings back the bits of large numbers: a
            // stored -1 is read as 18446744073709551615.
            return static_cast<uint64_t>(row.GetInt64(column));
        case StoredValueType::Flag:
            return row.GetBool(column);
        case StoredValueType::Bytes:
            return row.GetBlob(column);
        // Text, and each type unknown here. GUIDs take the branch above: the writer stores them as
        // Bytes, so they come back as plain bytes.
        default:
            return row.GetUtf8String(column);
    }
}

// The size of what a record holds beside numbers.
uint64_t GetContentSize(const PropertyRecord& property) {
    if (const auto* const text = std::get_if<std::string>(&property.Value)) return text->size();
    const auto* const bytes = std::get_if<std::vector<uint8_t>>(&property.Value);
    return bytes ? bytes->size() : 0;
}
uint64_t GetContentSize(const auto&) { return 0; }

}  // namespace

Data::Command& ItemReadingDatabase::GetCommand(Statement statement) {
    // Two threads may ask for the same statement at once, and the lock lets only one of them make
    // it. A command stays in its slot once made, so the reference is good after the lock is gone.
    const auto lock = database_.GetConnection()->Lock();
    auto& command = commands_[statement];
    if (!command) command = database_.CreateCommand(kStatements[statement]);
    return *command;
}

std::vector<ChildRecord> ItemReadingDatabase::ReadChildren(const ItemLocation& parent,
                                                           uint64_t after, size_t limit) {
    std::vector<ChildRecord> children;
    Data::ListLimit list_limit(database_);
    for (auto row =
             GetCommand(Children).ExecuteQuery(parent.ItemId, parent.DatabaseRank, after, limit);
         row.IsValid(); row.MoveNext()) {
        const uint64_t item_id = row.GetInt64(0);
        CheckRises(children.empty() ? after : children.back().ItemId, item_id);
        // The left join gives a child even when items has no row for it, and then i.itemId is
        // null. The child still keeps its id, so paging can go on behind it.
        const bool has_row = !row.IsNull(1);
        children.push_back({.ItemId = item_id,
                            .Rank = static_cast<uint32_t>(row.GetInt32(2)),
                            .HasRow = has_row,
                            .Uid = has_row ? ReadUid(row, 3) : ItemUid()});
        list_limit.Add(children.back().Uid.FullPath.size());
    }
    return children;
}

std::vector<ReferenceRecord> ItemReadingDatabase::ReadReferences(uint64_t item_id, uint64_t after,
                                                                 size_t limit) {
    std::vector<ReferenceRecord> references;
    Data::ListLimit list_limit(database_);
    for (auto row = GetCommand(References).ExecuteQuery(item_id, after, limit); row.IsValid();
         row.MoveNext()) {
        const uint64_t id = row.GetInt64(0);
        CheckRises(references.empty() ? after : references.back().Row, id);
        references.push_back(
            {.Row = id,
             .Name = row.GetString(3),
             .Uid = {.FullPath = row.GetString(2), .BackupTime = row.GetInt64(1)}});
        list_limit.Add(references.back().Name.size() + references.back().Uid.FullPath.size());
    }
    return references;
}

std::optional<uint64_t> ItemReadingDatabase::FindItemWithReferences(uint64_t first_item_id) {
    const auto row = GetCommand(NextReference).ExecuteQuery(first_item_id);
    return row.IsValid() ? std::optional<uint64_t>(row.GetInt64(0)) : std::nullopt;
}

template <class Records, class Read>
void ItemReadingDatabase::ReadRecords(Data::QueryResult row, const ItemIdRange& items,
                                      Records& records, Read read) {
    records.Items = items;
    Data::ListLimit list_limit(database_);
    uint64_t last_id = items.First;
    for (; row.IsValid(); row.MoveNext()) {
        const uint64_t item_id = row.GetInt64(0);
        // An item may have several records, so equal ids are fine here, unlike in CheckRises.
        if (item_id < last_id || item_id > items.Last) ThrowDamaged();
        // Cuts only where a new item begins, so each item left in the range has all its records.
        // If items 10 and 11 together pass 64 KiB in a range up to 50, the row of item 12 sets
        // Last to 11, and a caller can ask again from 12. A single item above that size isn't cut.
        if (list_limit.GetSize() > kEnoughBytes && item_id != last_id) {
            records.Items.Last = last_id;
            return;
        }
        last_id = item_id;
        records.Records.push_back(read(row, item_id));
        list_limit.Add(kRowBytes + GetContentSize(records.Records.back()));
    }
}

RecordsOfItems<RankRecord> ItemReadingDatabase::ReadRanks(Statement statement,
                                                          const ItemIdRange& items) {
    RecordsOfItems<RankRecord> ranks;
    ReadRecords(GetCommand(statement).ExecuteQuery(items.First, items.Last), items, ranks,
                [](const auto& row, uint64_t item_id) {
                    return RankRecord{item_id, static_cast<uint32_t>(row.GetInt32(1))};
                });
    return ranks;
}

RecordsOfItems<BlobOfItem> ItemReadingDatabase::ReadBlobs(const ItemIdRange& items) {
    RecordsOfItems<BlobOfItem> blobs;
    ReadRecords(GetCommand(Blobs).ExecuteQuery(items.First, items.Last), items, blobs,
                [](const auto& row, uint64_t item_id) {
                    return BlobOfItem{item_id,
                                      static_cast<uint8_t>(row.GetInt32(1)),
                                      {.Rank = static_cast<uint32_t>(row.GetInt32(2)),
                                       .Range = {static_cast<uint64_t>(row.GetInt64(3)),
                                                 static_cast<uint64_t>(row.GetInt64(4))}}};
                });
    return blobs;
}

// Needs the rank beside the ids, since each database numbers its items by itself and two of them
// may use the same id.
PropertiesOfItems ItemReadingDatabase::ReadProperties(const ItemIdRange& items, uint32_t item_rank,
                                                      const PropertyNameEncoder* encoder) {
    PropertiesOfItems properties;
    std::vector<std::string>& names = properties.Names;
    std::map<uint16_t, uint32_t> known_ids;
    std::map<std::string, uint32_t> known_names;
    Data::ListLimit names_limit(database_);
    // Gives the place of a name in Names, and adds the name only the first time. Rows named a, b,
    // a yield the names a, b and the places 0, 1, 0. emplace leaves a known entry as it is, so the
    // index taken before it counts only for a new one.
    const auto add_name = [&](const Data::QueryResult& row) {
        const auto index = static_cast<uint32_t>(names.size());
        if (encoder) {
            const auto id = static_cast<uint16_t>(row.GetInt32(2));
            const auto [known, is_new] = known_ids.emplace(id, index);
            if (is_new) names.push_back(encoder->GetPropertyName(id));
            return known->second;
        }
        const auto [known, is_new] = known_names.emplace(row.GetUtf8String(2), index);
        if (is_new) {
            names.push_back(known->first);
            names_limit.Add(known->first.size());
        }
        return known->second;
    };
    ReadRecords(GetCommand(Properties).ExecuteQuery(items.First, items.Last, item_rank), items,
                properties, [&](const auto& row, uint64_t item_id) {
                    return PropertyRecord{.ItemId = item_id,
                                          .Rank = static_cast<uint32_t>(row.GetInt32(1)),
                                          .Name = add_name(row),
                                          .Value = ReadValue(row, 3)};
                });

    // Writers keep this order, too. Of two properties with one name the first stays the first.
    const auto get_order = [&](const PropertyRecord& record) {
        return std::tie(record.ItemId, record.Rank, names[record.Name]);
    };
    // The query sorts by item only, so rank and name are put in order here. The item stays the
    // first key, which Find needs for its binary search.
    if (!std::ranges::is_sorted(properties.Records, {}, get_order))
        std::ranges::stable_sort(properties.Records, {}, get_order);
    return properties;
}

}  // namespace VizOdiziv
