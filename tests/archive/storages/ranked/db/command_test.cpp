/*
 * Checks how commands bind values, step through rows and report errors, on a SQLite database in
 * memory. A command is prepared once and run many times, so the tests look above all at what one
 * run leaves for the next: bound values stay, while a failure or a result left half read must not
 * get in the way. ThrownError gives the error for comparison, with code 0 where nothing was
 * thrown.
 */
#include "archive/storages/ranked/db/command.h"

#include <gtest/gtest.h>

#include "archive/storages/ranked/db/sqlite_error.h"
#include "support/thrown_error.h"

namespace Data {
namespace {

using Common::Error;
using Common::String;

class CommandTest : public testing::Test {
protected:
    CommandTest() { database_.ExecuteStatement("CREATE TABLE items(a PRIMARY KEY NOT NULL, b)"); }

    const Database database_ = OpenReadWriteDatabase(u":memory:");
};

TEST_F(CommandTest, KeepsValues) {
    // One bound value comes back as itself, as its storage class and as its length, so a value
    // stored as another type is noticed even if it converts back.
    const auto command = database_.CreateCommand("SELECT ?1, typeof(?1), length(?1)");
    const auto run = [&](const auto& value, const std::string& type) {
        QueryResult row = command->ExecuteQuery(value);
        EXPECT_EQ(row.GetUtf8String(1), type);
        return row;
    };
    for (const int64_t value : {INT64_MIN, int64_t{-1}, int64_t{0}, INT64_MAX})
        EXPECT_EQ(run(value, "integer").GetInt64(0), value);
    // Unsigned 32-bit values are bound as signed ones: 2147483649 - 4294967296 = -2147483647.
    EXPECT_EQ(run(0x80000001u, "integer").GetInt64(0), -2147483647);
    EXPECT_TRUE(run(true, "integer").GetBool(0));
    // SQLite has only signed 64-bit integers, so the greatest unsigned value comes back as -1.
    EXPECT_EQ(run(~uint64_t{0}, "integer").GetInt64(0), -1);

    // Names of files may have halves of surrogate pairs.
    for (const String& text : {String(), String(u"x"), String(u"\u00e4\u20ac\U0001F600"),
                               String{u'a', 0xD800, u'b', 0xDC00}}) {
        const QueryResult row = run(text, "text");
        EXPECT_EQ(row.GetString(0), text);
        EXPECT_FALSE(row.IsNull(0));
    }
    // This view has a null pointer, which SQLite itself would bind as NULL, but it has to arrive
    // as an empty text.
    EXPECT_EQ(run(std::string_view(), "text").GetUtf8String(0), "");
    for (const std::vector<uint8_t>& bytes : {std::vector<uint8_t>(), {0, 1, 0xFF, 0}}) {
        const QueryResult row = run(bytes, "blob");
        EXPECT_EQ(row.GetBlob(0), bytes);
        EXPECT_EQ(row.GetInt64(2), static_cast<int64_t>(bytes.size()));
    }
}

TEST_F(CommandTest, RefusesTextsThatAreNotOneStatement) {
    // Code 0 stands for success. A final semicolon is accepted, but even a single blank behind it
    // counts as further text.
    const struct {
        const char* sql;
        uint32_t code;
    } cases[] = {
        {"SELECT 1", 0},           {"SELECT 1;", 0},
        {"", 0x15F0004},           {" -- nothing", 0x15F0004},
        {"SELECT 1; ", 0x15F0005}, {"SELECT 1; DELETE FROM items", 0x15F0005},
        {"SELECT", 0x15F0001},     {"SELECT * FROM missing", 0x15F0001},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ThrownError([&] { database_.CreateCommand(c.sql); }).GetCode(), c.code) << c.sql;
    }
}

TEST_F(CommandTest, GivesOnlyWhatIsThere) {
    // The parameter decides whether there is a row: true gives one, false none.
    const auto command = database_.CreateCommand("SELECT 1, NULL WHERE ?");
    {
        QueryResult row = command->ExecuteQuery(true);
        EXPECT_TRUE(row.IsNull(1));
        // A NULL reads as 0 or as an empty blob, but asking for it as a string is an error.
        EXPECT_EQ(row.GetInt64(1), 0);
        EXPECT_TRUE(row.GetBlob(1).empty());
        EXPECT_EQ(ThrownError([&] { row.GetString(1); }).GetMessage(),
                  u"Failed to convert the value of column '1' to a string.");
        EXPECT_EQ(ThrownError([&] { row.GetInt64(2); }).GetCode(), 0x15F0007u);
        row.MoveNext();
        EXPECT_FALSE(row.IsValid());
        EXPECT_EQ(ThrownError([&] { row.GetInt64(0); }).GetCode(), 0x15F0008u);
    }
    QueryResult nothing = command->ExecuteQuery(false);
    EXPECT_FALSE(nothing.IsValid());
    EXPECT_EQ(ThrownError([&] { nothing.MoveNext(); }).GetCode(), 0x15F0008u);
}

TEST_F(CommandTest, RunsAgainAfterAFailure) {
    const auto insert = database_.CreateCommand("INSERT INTO items VALUES (?, ?)");
    insert->ExecuteNonQuery(1, 10);
    // The second round shows that the failed statement was reset, as it fails again in the same
    // way and not because of its state.
    for (int i = 0; i < 2; ++i) {
        const Error error = ThrownError([&] { insert->ExecuteNonQuery(1, 20); });
        EXPECT_EQ(error.GetCode(), 0x15F0001u);
        // The extended code is made of the plain one and a detail: 19 + 6 * 256 = 1555.
        EXPECT_EQ(error.GetNumberParameter("code"), 1555u);  // SQLITE_CONSTRAINT_PRIMARYKEY
        EXPECT_EQ(error.GetNumberParameter("extended_code"), 1555u);
        EXPECT_FALSE(error.GetReason());
    }
    insert->ExecuteNonQuery(2);  // the second value is still 20

    const auto select = database_.CreateCommand("SELECT abs(?), b FROM items ORDER BY a DESC");
    // The absolute value of the least integer does not fit into 64 bits, so SQLite fails while it
    // computes the row.
    EXPECT_TRUE(ThrownError([&] { select->ExecuteQuery(INT64_MIN); }));
    EXPECT_EQ(select->ExecuteQuery(5).GetInt32(1), 20);  // left before the end of its rows
    EXPECT_EQ(select->ExecuteQuery(6).GetInt32(0), 6);
    // SQLite refuses to drop a table while a statement is still reading, so this would fail if a
    // result above had left its statement open.
    database_.ExecuteStatement("DROP TABLE items");  // no statement reads any more
}

}  // namespace
}  // namespace Data
