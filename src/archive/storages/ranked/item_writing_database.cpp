/*
 * Inserts the rows of items into the databases of a bunch, through commands that are kept and run
 * again with new values. An item is inserted first, since its new id goes into its rows in other
 * tables. Children and properties may stand in another database than the item, so there the rank
 * of its database goes with the id. The provider makes a writing database for a rank when it is
 * first asked for, and decides whether property names are encoded.
 */
#include "archive/storages/ranked/item_writing_database.h"

#include <array>

#include "archive/storages/ranked/schema.h"
#include "core/text/strict_utf8.h"
#include "io/paths/item_path.h"

namespace VizOdiziv {
namespace {

// Several rows in one statement are faster than one by one; few items have more properties.
constexpr size_t kMaxAttributeRows = 16;

// Of the types that a value may hold, in their order.
constexpr StoredValueType kStoredTypes[] = {StoredValueType::Number, StoredValueType::Text,
                                            StoredValueType::Flag,   StoredValueType::Bytes,
                                            StoredValueType::Bytes,  StoredValueType::Text};

// A GUID's bytes have to stay until the command has run.
void BindValue(Data::Command& command, int index, const PropertyValueType& value,
               std::vector<uint8_t>& guid_bytes) {
    std::visit(
        [&]<class Value>(const Value& held) {
            if constexpr (std::is_same_v<Value, Common::Guid>) {
                guid_bytes = ExtractPropertyValue<std::vector<uint8_t>>(value);
                command.Bind(index, guid_bytes);
            } else {
                if constexpr (std::is_same_v<Value, std::string>)
                    Common::ConvertFromUtf8(held);  // throws for what nobody could read
                command.Bind(index, held);
            }
        },
        value);
}

}  // namespace

// The inserts name no columns, so their values have to follow the order of the columns in the
// schema. The NULL lets SQLite choose the item's id.
ItemWritingDatabase::ItemWritingDatabase(const Data::Database& database)
    : database_(database),
      insert_item_(database.CreateCommand("INSERT INTO {0}.items VALUES(NULL,?,?,?,?)")),
      insert_blob_(database.CreateCommand("INSERT INTO {0}.blobs VALUES(?,?,?,?,?)")),
      insert_child_reference_(
          database.CreateCommand("INSERT INTO {0}.childrenRefs VALUES(?,?,?,?)")),
      insert_attribute_rank_(database.CreateCommand("INSERT INTO {0}.attributesRanks VALUES(?,?)")),
      insert_child_rank_(database.CreateCommand("INSERT INTO {0}.childrenRanks VALUES(?,?)")),
      insert_child_(database.CreateCommand("INSERT INTO {0}.children VALUES(?,?,?)")) {}

uint64_t ItemWritingDatabase::InsertItem(uint32_t rank, const ItemUid& uid) {
    // An insert by another thread on the same connection would change the last id before it is
    // asked for.
    const auto lock = database_.GetConnection()->Lock();  // up to the question for the id
    insert_item_->ExecuteNonQuery(rank, uid.ItemType, uid.BackupTime, uid.FullPath);
    return database_.GetConnection()->GetLastInsertedId();
}

void ItemWritingDatabase::InsertBlobs(uint64_t item_id,
                                      const std::map<uint8_t, BlobRecord>& blobs) {
    for (const auto& [tag, blob] : blobs)
        insert_blob_->ExecuteNonQuery(item_id, uint32_t{tag}, blob.Rank, blob.Range.Position,
                                      blob.Range.Size);
}

void ItemWritingDatabase::InsertChildReferences(uint64_t item_id,
                                                const std::vector<ItemUid>& references) {
    for (const ItemUid& uid : references) {
        const Common::String name = PathBuilder(uid.FullPath).GetChild();
        insert_child_reference_->ExecuteNonQuery(item_id, name, uid.FullPath, uid.BackupTime);
    }
}

void ItemWritingDatabase::InsertAttributes(const ItemLocation& item, uint32_t rank,
                                           const PropertyTree& properties,
                                           PropertyNameEncoder* encoder) {
    // The commands are shared and keep their bound values until they run. Without the lock another
    // thread could bind its own in between.
    const auto lock = database_.GetConnection()->Lock();
    for (auto property = properties.begin(); property != properties.end();) {
        // 40 properties go in three statements of 16, 16 and 8 rows; with none, no statement runs.
        const size_t rows = std::min<size_t>(properties.end() - property, kMaxAttributeRows);
        Data::Command& insert = GetAttributesInsert(rows);
        insert.Bind(1, item.ItemId);
        insert.Bind(2, item.DatabaseRank);
        insert.Bind(3, rank);
        // One buffer for each row, so a second GUID in the statement doesn't overwrite the first
        // before it runs.
        std::array<std::vector<uint8_t>, kMaxAttributeRows> guids;
        for (size_t row = 0; row < rows; ++row, ++property) {
            const auto& [name, value] = *property;
            // Parameters 1 to 3 are the same for all rows of the statement. Each row then takes
            // three of its own: 4 to 6, 7 to 9, and so on up to 51 with 16 rows.
            const int index = 4 + 3 * static_cast<int>(row);
            if (encoder)
                insert.Bind(index, uint32_t{encoder->Encode(name)});
            else
                insert.Bind(index, name);
            insert.Bind(index + 1, static_cast<int32_t>(kStoredTypes[value.index()]));
            BindValue(insert, index + 2, value, guids[row]);
        }
        insert.ExecuteNonQuery();
    }
}

// Keeps one command for each number of rows. The numbered ?1 to ?3 repeat, and SQLite gives a bare
// ? the number after the highest so far, so the second row continues at 7, as InsertAttributes
// counts.
Data::Command& ItemWritingDatabase::GetAttributesInsert(size_t rows) {
    auto& command = insert_attributes_[rows];
    if (!command) {
        std::string sql = "INSERT INTO {0}.attributes VALUES(?1,?2,?3,?,?,?)";
        for (size_t row = 1; row < rows; ++row) sql += ",(?1,?2,?3,?,?,?)";
        command = database_.CreateCommand(sql.c_str());
    }
    return *command;
}

void ItemWritingDatabase::InsertAttributeRanks(uint64_t item_id, const std::set<uint32_t>& ranks) {
    for (const uint32_t rank : ranks) insert_attribute_rank_->ExecuteNonQuery(item_id, rank);
}

void ItemWritingDatabase::InsertChildRanks(uint64_t item_id, const std::set<uint32_t>& ranks) {
    for (const uint32_t rank : ranks) insert_child_rank_->ExecuteNonQuery(item_id, rank);
}

void ItemWritingDatabase::InsertChildren(const ItemLocation& parent,
                                         const std::vector<uint64_t>& children) {
    for (const uint64_t child : children)
        insert_child_->ExecuteNonQuery(child, parent.ItemId, parent.DatabaseRank);
}

// Drops the encoder for archives whose property names are texts. InsertAttributes takes null as
// the sign to write names as they are.
ItemWritingDatabaseProvider::ItemWritingDatabaseProvider(
    std::shared_ptr<RankedDatabaseProvider> databases, std::shared_ptr<PropertyNameEncoder> encoder,
    uint32_t archive_version)
    : databases_(std::move(databases)),
      encoder_(HasEncodedPropertyNames(archive_version) ? std::move(encoder) : nullptr) {}

ItemWritingDatabase& ItemWritingDatabaseProvider::Get(uint32_t rank) {
    // Looked up first, so databases_ is asked only for a rank that isn't known yet; try_emplace
    // alone would have its argument evaluated each time.
    const auto known = writing_databases_.find(rank);
    if (known != writing_databases_.end()) return known->second;
    return writing_databases_.try_emplace(rank, databases_->GetDatabase(rank)).first->second;
}

}  // namespace VizOdiziv
