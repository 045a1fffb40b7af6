/*
 * Tests how a tree of items becomes rows in the databases of the ranks. CreateChild links an item
 * to its parent, the Add methods gather what belongs to it, and Close writes it. The order of the
 * Close calls decides the ids and whether a parent still learns of a child.
 */
#include "archive/storages/ranked/pending_item.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"
#include "written_items.h"

namespace VizOdiziv {
namespace {

TEST(ItemHeader, WritesItsRowsWhereReadersLook) {
    const WrittenItems items;
    const auto create = [](const auto& parent, uint32_t rank, const char16_t* name) {
        return parent->CreateChild(rank, {name, 4, -7});
    };
    const auto folder = create(items.Session, 0, u"folder");
    // The database isn't always the rank: folder with 0 lies in database 1, beneath the session in
    // 0, and file with 7 lies in 3. The rank column keeps the number given.
    const auto file = create(folder, 7, u"file"), mail = create(folder, 1, u"mail"),
               late = create(folder, 2, u"late");

    items.Session->AddProperties(0, {{"Main", true}});
    items.Session->AddProperties(7, {{"Big", true}});
    folder->AddProperties(0, {{"a", uint64_t{1}}, {"b", uint64_t{2}}});
    // Sets of the same rank are merged and the later b wins, so the values are 1, 3 and 4.
    folder->AddProperties(0, {{"b", uint64_t{3}}, {"c", uint64_t{4}}});
    file->AddBlob({.Tag = 9, .Rank = 6}, {10, 20});
    // Replaces the blob before it, as the tag is the same. The position 2^40 = 1099511627776 needs
    // more than 32 bits.
    file->AddBlob({.Tag = 9, .Rank = 5}, {uint64_t{1} << 40, 30});
    file->AddBlob({.Tag = 200, .Rank = 1}, {0, 0});
    // An escaped slash belongs to a name and a bare one parts names: the last name is a\/b, stored
    // as a/b.
    file->AddChildReference({uR"(dir\/x/a\/b)", 4, 50});
    file->AddChildReference({u"alone", 4, 60});

    // mail goes first and gets id 1; its row needs the parent's id, so folder gets 2 before it is
    // closed itself. late comes after its folder is written: it has a row in items but none in
    // children. The second Close of file adds nothing.
    for (const auto& item : {mail, file, folder, late, items.Session, file}) item->Close();

    const struct {
        uint32_t Rank;
        const char* Sql;
        const char* Rows;
    } cases[] = {
        {0, "SELECT rank||' '||type||' '||backupTime||' '||name FROM {0}.items",
         "5 -2147483647 100 Session"},
        {0, "SELECT rank FROM {0}.attributesRanks", "0, 7"},
        {0, "SELECT itemRank||' '||rank FROM {0}.attributes", "0 0"},
        {3, "SELECT itemRank||' '||rank FROM {0}.attributes", "0 7"},
        {0, "SELECT rank FROM {0}.childrenRanks", "1"},

        {1, "SELECT itemId||' '||rank||' '||type||' '||backupTime||' '||name FROM {0}.items",
         "1 1 4 -7 mail, 2 0 4 -7 folder"},
        {1, "SELECT itemId||' '||parentId||' '||parentRank FROM {0}.children", "1 2 1, 2 1 0"},
        {1, "SELECT itemId||' '||rank FROM {0}.childrenRanks", "2 1, 2 3"},
        {1, "SELECT itemId||' '||itemRank||' '||rank||' '||value FROM {0}.attributes",
         "2 1 0 1, 2 1 0 3, 2 1 0 4"},

        {2, "SELECT name FROM {0}.items", "late"},
        {2, "SELECT itemId FROM {0}.children", ""},

        {3, "SELECT itemId||' '||name FROM {0}.items", "1 file"},
        {3, "SELECT itemId||' '||parentId||' '||parentRank FROM {0}.children", "1 2 1"},
        {3, "SELECT tag||' '||rank||' '||position||' '||size FROM {0}.blobs",
         "9 5 1099511627776 30, 200 1 0 0"},
        {3, "SELECT name||' '||fullPath||' '||backupTime FROM {0}.childrenRefs",
         R"(a/b dir\/x/a\/b 50, alone alone 60)"},
        {3, "PRAGMA {0}.integrity_check", "ok"},
    };
    for (const auto& c : cases) EXPECT_EQ(items.Select(c.Rank, c.Sql), c.Rows) << c.Sql;

    EXPECT_EQ(ThrownError([&] { create(folder, 1, u"")->Close(); }).GetCode(), 0x165000Du);
}

// Customers make folders so deep that the stack is too small for one destructor inside the other.
TEST(ItemHeader, GoesHoweverDeepItIs) {
    const WrittenItems items;
    auto item = items.Session;
    for (int i = 0; i < 200'000; ++i) item = item->CreateChild(1, {u"folder"});
}

TEST(ItemHeader, StoresPropertiesByTheVersionOfTheArchive) {
    PropertyTree properties{
        {"bytes", std::vector<uint8_t>{0, 1}},
        {"empty", std::vector<uint8_t>()},
        {"flag", true},
        {"guid", Common::ParseGuidOrNull("12345678-9ABC-DEF0-0102-030405060708")},
        {"narrow", std::string("\xC3\xA9")},
        {"number", ~uint64_t{0}},
        {"wide", Common::String(u"\u00E9")}};
    // hex() shows a number by its decimal text: 31 is "1", and 2D31 is "-1", which the greatest
    // unsigned value becomes in a signed column.
    const char* const select =
        "SELECT name||' '||valueType||' '||typeof(value)||' '||hex(value) "
        "FROM {0}.attributes WHERE rank=1";
    // Version 2 stores the names themselves, version 3 numbers counted from 0 in the order of the
    // names, so bytes is 0 and wide is 6.
    for (const uint32_t version : {2, 3}) {
        const WrittenItems items(version);
        items.Session->AddProperties(1, properties);
        for (int i = 0; i < 100; ++i)
            items.Session->AddProperties(2, {{"name" + std::to_string(i), uint64_t(i)}});
        items.Session->Close();
        EXPECT_EQ(items.Select(1, select),
                  version == 2
                      ? "bytes 5 blob 0001, empty 5 blob , flag 4 integer 31, "
                        "guid 5 blob 78563412BC9AF0DE0102030405060708, narrow 3 text C3A9, "
                        "number 2 integer 2D31, wide 3 text C3A9"
                      : "0 5 blob 0001, 1 5 blob , 2 4 integer 31, "
                        "3 5 blob 78563412BC9AF0DE0102030405060708, 4 3 text C3A9, "
                        "5 2 integer 2D31, 6 3 text C3A9");
        EXPECT_EQ(items.Select(2,
                               "SELECT count(DISTINCT name)||' '||sum(value) "
                               "FROM {0}.attributes"),
                  "100 4950");
    }

    const WrittenItems items;
    items.Session->AddProperties(1, {{"narrow", std::string("\xFF")}});
    // A lone FF byte isn't UTF-8. Adding it passes; Close, which has to write it, fails.
    EXPECT_EQ(ThrownError([&] { items.Session->Close(); }).GetCode(), 0xE60004u);
}

}  // namespace
}  // namespace VizOdiziv
