/*
 * Sets up databases in memory for tests that write items and then look at the rows. Items written
 * through Session go by way of a writing provider into Databases, the same object that Select
 * queries.
 */
#pragma once

#include "archive/storages/ranked/pending_item.h"
#include "archive/storages/ranked/schema.h"
#include "support/memory_place.h"

namespace VizOdiziv {

// The databases of a bunch, and a backup whose items are written there.
class WrittenItems {
public:
    explicit WrittenItems(uint32_t archive_version = 8) {
        CreateMainItemTables(main_);
        CreateMainArchiveTables(main_, archive_version);
        CreateBunchRankTables(*Databases, archive_version);
        // The tables must exist by now, since the provider made here writes into them.
        Session = std::make_shared<ItemHeader>(
            5, ItemUid{kSessionItemName, kSessionItemType, 100},
            std::make_shared<ItemWritingDatabaseProvider>(
                Databases, std::make_shared<PropertyNameEncoder>(), archive_version));
    }

    // The rows of one column: "1, 2, 3". {0} is the database.
    std::string Select(uint32_t rank, const char* sql) const {
        std::string rows;
        const auto command = Databases->GetDatabase(rank).CreateCommand(sql);
        for (auto row = command->ExecuteQuery(); row.IsValid(); row.MoveNext())
            rows += (rows.empty() ? "" : ", ") + row.GetUtf8String(0);
        return rows;
    }

private:
    // Stays above Databases: members are initialized in the order of their declaration, and
    // Databases is built from main_.
    const Data::Database main_ = Data::OpenReadWriteDatabase(u":memory:");

public:
    const std::shared_ptr<RankedDatabaseProvider> Databases =
        std::make_shared<RankedDatabaseProvider>(
            std::make_shared<FileMirroringEngine>(
                OpenMemoryPlace(std::make_shared<MemoryStreams>(), MODE_APPEND)),
            1, main_);
    std::shared_ptr<ItemHeader> Session;
};

}  // namespace VizOdiziv
