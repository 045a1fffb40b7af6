#pragma once

#include "archive/items/item_reader.h"
#include "archive/items/property_name_encoder.h"
#include "archive/storages/ranked/db/command.h"
#include "archive/storages/ranked/ranked_database_provider.h"
#include "io/streams/positional_reader.h"

namespace VizOdiziv {

struct BlobRecord {
    uint32_t Rank = 0;  // of the stream with its bytes
    BlockRange Range;
};

// An item in the database of that rank.
struct ItemLocation {
    uint64_t ItemId = 0;
    uint32_t DatabaseRank = 0;

    bool operator==(const ItemLocation&) const = default;
};

// Writes the rows of items into one database, by statements that are compiled once. One thread at a
// time.
class ItemWritingDatabase {
public:
    explicit ItemWritingDatabase(const Data::Database& database);

    uint64_t InsertItem(uint32_t rank, const ItemUid& uid);  // gives its id
    void InsertBlobs(uint64_t item_id, const std::map<uint8_t, BlobRecord>& blobs);
    void InsertChildReferences(uint64_t item_id, const std::vector<ItemUid>& references);

    // The encoder is null in archives that keep names as texts.
    void InsertAttributes(const ItemLocation& item, uint32_t rank, const PropertyTree& properties,
                          PropertyNameEncoder* encoder);
    void InsertAttributeRanks(uint64_t item_id, const std::set<uint32_t>& ranks);
    void InsertChildRanks(uint64_t item_id, const std::set<uint32_t>& ranks);
    void InsertChildren(const ItemLocation& parent, const std::vector<uint64_t>& children);

private:
    Data::Command& GetAttributesInsert(size_t rows);

    const Data::Database database_;
    const std::unique_ptr<Data::Command> insert_item_;
    const std::unique_ptr<Data::Command> insert_blob_;
    const std::unique_ptr<Data::Command> insert_child_reference_;
    const std::unique_ptr<Data::Command> insert_attribute_rank_;
    const std::unique_ptr<Data::Command> insert_child_rank_;
    const std::unique_ptr<Data::Command> insert_child_;
    std::map<size_t, std::unique_ptr<Data::Command>> insert_attributes_;  // by their number of rows
};

// Where the items of one backup are written, shared by all of them. One thread at a time.
class ItemWritingDatabaseProvider {
public:
    ItemWritingDatabaseProvider(std::shared_ptr<RankedDatabaseProvider> databases,
                                std::shared_ptr<PropertyNameEncoder> encoder,
                                uint32_t archive_version);

    ItemWritingDatabase& Get(uint32_t rank);

    // Null where names stay texts.
    PropertyNameEncoder* GetEncoder() const { return encoder_.get(); }

private:
    const std::shared_ptr<RankedDatabaseProvider> databases_;
    const std::shared_ptr<PropertyNameEncoder> encoder_;
    std::map<uint32_t, ItemWritingDatabase> writing_databases_;
};

}  // namespace VizOdiziv
