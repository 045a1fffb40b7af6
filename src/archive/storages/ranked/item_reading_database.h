#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <span>

#include "archive/items/item_reader.h"
#include "archive/items/property_name_encoder.h"
#include "archive/storages/ranked/db/command.h"
#include "archive/storages/ranked/db/list_limit.h"
#include "archive/storages/ranked/item_writing_database.h"

namespace VizOdiziv {

// An item as its parent lists it.
struct ChildRecord {
    uint64_t ItemId = 0;
    uint32_t Rank = 0;
    bool HasRow = true;  // in a damaged database some have none, and so neither rank nor uid
    ItemUid Uid;
};

// An item of any backup that is shown among the children of another one.
struct ReferenceRecord {
    uint64_t Row = 0;
    Common::String Name;  // the last one of its path
    ItemUid Uid;
};

struct RankRecord {
    uint64_t ItemId = 0;
    uint32_t Rank = 0;
};

struct BlobOfItem {
    uint64_t ItemId = 0;
    uint8_t Tag = 0;
    BlobRecord Blob;
};

struct PropertyRecord {
    uint64_t ItemId = 0;
    uint32_t Rank = 0;
    uint32_t Name = 0;        // which of the names that stand beside the records
    PropertyValueType Value;  // texts are narrow
};

struct ItemIdRange {
    uint64_t First = 1, Last = 0;  // both included; there are none

    bool Contains(uint64_t item_id) const { return First <= item_id && item_id <= Last; }
};

// All records of the items with these ids, in the order of the ids.
template <class Record>
struct RecordsOfItems {
    ItemIdRange Items;
    std::vector<Record> Records;

    std::span<const Record> Find(uint64_t item_id) const {
        const auto [begin, end] = std::ranges::equal_range(Records, item_id, {}, &Record::ItemId);
        return {begin, end};
    }
};

struct PropertiesOfItems : RecordsOfItems<PropertyRecord> {
    std::vector<std::string> Names;
};

// Reads the rows of items from one database of a bunch. Any thread may use it. A database whose
// lists can't be true is FileCorrupted.
class ItemReadingDatabase {
public:
    explicit ItemReadingDatabase(const Data::Database& database) : database_(database) {}

    // For lists that are made of several answers.
    Data::ListLimit MakeListLimit() const { return Data::ListLimit(database_); }

    // The first children with greater ids, in the order of these.
    std::vector<ChildRecord> ReadChildren(const ItemLocation& parent, uint64_t after, size_t limit);

    // The first references that stand behind that row.
    std::vector<ReferenceRecord> ReadReferences(uint64_t item_id, uint64_t after, size_t limit);

    // The first item from that id on that has references.
    std::optional<uint64_t> FindItemWithReferences(uint64_t first_item_id);

    // These end early where the records get large, but never before the second item.
    RecordsOfItems<RankRecord> ReadChildRanks(const ItemIdRange& items) {
        return ReadRanks(ChildRanks, items);
    }
    RecordsOfItems<RankRecord> ReadPropertyRanks(const ItemIdRange& items) {
        return ReadRanks(PropertyRanks, items);
    }
    RecordsOfItems<BlobOfItem> ReadBlobs(const ItemIdRange& items);

    // The properties that this database has of items in the database of that rank. The encoder is
    // null in archives that keep the names of properties as texts.
    PropertiesOfItems ReadProperties(const ItemIdRange& items, uint32_t item_rank,
                                     const PropertyNameEncoder* encoder);

private:
    enum Statement {
        Children,
        References,
        NextReference,
        ChildRanks,
        PropertyRanks,
        Blobs,
        Properties,
        StatementCount
    };

    Data::Command& GetCommand(Statement statement);
    template <class Records, class Read>
    void ReadRecords(Data::QueryResult row, const ItemIdRange& items, Records& records, Read read);
    RecordsOfItems<RankRecord> ReadRanks(Statement statement, const ItemIdRange& items);

    const Data::Database database_;
    std::array<std::unique_ptr<Data::Command>, StatementCount> commands_;  // null until needed
};

}  // namespace VizOdiziv
