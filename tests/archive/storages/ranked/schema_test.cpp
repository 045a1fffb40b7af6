/*
 * Checks that creating the tables again leaves those that are there as they are. The name column
 * of attributes is TEXT in version 2 and INTEGER in version 3, and stays so.
 */
#include <gtest/gtest.h>

#include "written_items.h"

namespace VizOdiziv {
namespace {

TEST(RankedSchema, KeepsWhatIsThere) {
    const auto get_name_type = [](const WrittenItems& items, uint32_t rank) {
        return items.Select(rank,
                            "SELECT type FROM pragma_table_info('attributes') "
                            "WHERE name='name'");
    };
    const WrittenItems texts(2), numbers(3);
    EXPECT_EQ(get_name_type(texts, 0) + get_name_type(texts, 3), "TEXTTEXT");
    EXPECT_EQ(get_name_type(numbers, 0) + get_name_type(numbers, 3), "INTEGERINTEGER");

    const Data::Database main = texts.Databases->GetDatabase(0);
    EXPECT_FALSE(main.TableExists("propertyEncoding"));
    // Version 2 left no ArchiveVersion behind, so the 5 is entered now; the 7 finds it and changes
    // nothing.
    for (const uint32_t version : {5, 7}) CreateMainArchiveTables(main, version);
    EXPECT_EQ(texts.Select(0, "SELECT name||' '||value FROM {0}.archiveProperties"),
              "ArchiveVersion 5");
    EXPECT_EQ(get_name_type(texts, 0), "TEXT");
}

}  // namespace
}  // namespace VizOdiziv
