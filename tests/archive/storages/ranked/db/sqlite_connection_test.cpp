/*
 * Checks connections to SQLite databases, in memory and in files of a temporary folder: attaching,
 * failed opening, closing, transactions, schemas that bring expressions of their own, cancelling
 * and threads. Several tests write through the connection and then let the sqlite3 program read
 * the file, and one goes the other way and opens what that program made. Errors are compared by
 * the code of the failing call and, where SQLite refused something, by SQLite's own result code
 * found behind it.
 */
#include "archive/storages/ranked/db/sqlite_connection.h"

#include <gtest/gtest.h>

#include <thread>

#include "archive/storages/ranked/db/command.h"
#include "archive/storages/ranked/db/sqlite_error.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace Data {
namespace {

using Common::Error;
using Common::String;

class ConnectionTest : public testing::Test {
protected:
    String GetPath(const std::string& name) const { return (folder_.Path() / name).u16string(); }

    // What the program "sqlite3" says: the judge, and who makes databases that no honest writer
    // would.
    std::string Ask(const std::string& name, const std::string& sql) const {
        // The shell sees the file in single quotes and the SQL in double quotes. So the name must
        // hold no single quote, and the SQL no double quote, dollar sign or backquote.
        const std::string file = folder_.Path() / name;
        FILE* const output = popen(("sqlite3 '" + file + "' \"" + sql + "\" 2>&1").c_str(), "r");
        std::string text;
        // The int keeps EOF apart from a byte 0xFF, which a char could not.
        for (int c; (c = fgetc(output)) != EOF;) text += static_cast<char>(c);
        // Waits for the program to end, so what it wrote is in the file when Ask returns. A failed
        // statement shows as a non-zero status, with its message in the text.
        EXPECT_EQ(pclose(output), 0) << text;
        return text;
    }

    const TemporaryFolder folder_;
};

TEST_F(ConnectionTest, WritesAttachedDatabases) {
    // Quotes, a semicolon, a percent sign and a space would each break a path that is pasted
    // unquoted into an ATTACH statement or a format string.
    const String path = GetPath("it's \"odd\"; 100%.sqlite");
    {
        const Database main = OpenReadWriteDatabase(u":memory:");
        main.ExecuteStatement("CREATE TABLE {0}.only_main(a)");
        const Database rank = AttachDatabase(main.GetConnection(), path, u"rank_1");
        rank.ExecuteStatement("CREATE TABLE {0}.items(a UNIQUE)");
        rank.ExecuteStatement("INSERT INTO {0}.items VALUES (7), (8)");
        // The id belongs to the connection and not to one database, so main reports the second row
        // that was inserted through rank.
        EXPECT_EQ(main.GetConnection()->GetLastInsertedId(), 2u);
        // The first name exists only in the main database and the second differs in case, so the
        // lookup must keep to its own database and compare names exactly.
        for (const char* name : {"only_main", "Items", "x"})
            EXPECT_FALSE(rank.TableExists(name)) << name;
        EXPECT_TRUE(rank.TableExists("items"));
    }
    // Ask could not pass the old name to the shell, as its single quote would end the quoting.
    std::filesystem::rename(path, folder_.Path() / "plain");
    EXPECT_EQ(Ask("plain", "PRAGMA integrity_check; SELECT a FROM items"), "ok\n7\n8\n");

    const Database read = OpenReadOnlyDatabase(GetPath("plain"), nullptr);
    const Error error = ThrownError([&] { read.ExecuteStatement("DELETE FROM {0}.items"); });
    EXPECT_EQ(Sqlite::GetSqliteResultCode(error), 8);  // SQLITE_READONLY
    EXPECT_EQ(Ask("plain", "SELECT count(*) FROM items"), "2\n");
}

TEST_F(ConnectionTest, SaysWhyADatabaseDoesNotOpen) {
    const String path = GetPath("missing/database");
    const Error error = ThrownError([&] { OpenReadWriteDatabase(path); });
    // The outer error names the path, and its reason carries what SQLite said. Result code 14 is
    // SQLITE_CANTOPEN, here because the folder "missing" does not exist.
    EXPECT_EQ(error.GetCode(), 0x15F0002u);
    EXPECT_EQ(error.GetMessage(), u"Failed to open database '" + path + u"'.");
    EXPECT_EQ(error.GetReason().GetMessage(),
              u"A SQLite library error: 'unable to open database file'.");
    EXPECT_EQ(Sqlite::GetSqliteResultCode(Sqlite::FindSqliteError(error)), 14);
}

// SQLite would open a file that the connection's file system knows nothing of.
TEST_F(ConnectionTest, TakesNoUris) {
    const Database main = OpenReadWriteDatabase(u":memory:");
    // The second path ends in a null character. Read as a C string it would stop there and open
    // "made", a different name from the one given.
    for (const String& path :
         {u"file:" + GetPath("made") + u"?vfs=unix", GetPath("made") + u'\0'}) {
        EXPECT_EQ(ThrownError([&] { OpenReadWriteDatabase(path); }).GetCode(), 0x4001Fu);
        EXPECT_EQ(ThrownError([&] { AttachDatabase(main.GetConnection(), path, u"a"); }).GetCode(),
                  0x4001Fu);
    }
    // Refusing must come before SQLite touches the disk, or an empty file would be left here.
    EXPECT_TRUE(std::filesystem::is_empty(folder_.Path()));
}

TEST_F(ConnectionTest, EndsAllCommandsWhenItIsClosed) {
    const Database database = OpenReadWriteDatabase(GetPath("database"));
    const auto connection = database.GetConnection();
    const auto command = database.CreateCommand("SELECT ?");
    {
        // The row is still open when the connection closes, and it is destroyed afterwards, so its
        // end must cope with a statement that is already gone.
        QueryResult row = command->ExecuteQuery(1);
        connection->Close();
        EXPECT_EQ(ThrownError([&] { row.GetInt32(0); }).GetCode(), 0x15D0015u);
        EXPECT_EQ(ThrownError([&] { row.MoveNext(); }).GetCode(), 0x15D0015u);
    }
    EXPECT_EQ(ThrownError([&] { command->ExecuteNonQuery(1); }).GetCode(), 0x15D0015u);
    EXPECT_EQ(ThrownError([&] { command->ExecuteQuery(); }).GetCode(), 0x15D0015u);
    // Rows and commands report one code, the database and connection another. A second Close is an
    // error too and not silently ignored.
    EXPECT_EQ(ThrownError([&] { database.TableExists("a"); }).GetCode(), 0x15F0003u);
    EXPECT_EQ(ThrownError([&] { connection->GetLastInsertedId(); }).GetCode(), 0x15F0003u);
    EXPECT_EQ(ThrownError([&] { connection->Close(); }).GetCode(), 0x15F0003u);
}

TEST_F(ConnectionTest, TransactionsCountOnceTheyAreCommitted) {
    const Database database = OpenReadWriteDatabase(GetPath("database"));
    const auto connection = database.GetConnection();
    database.ExecuteStatement("CREATE TABLE {0}.items(a UNIQUE)");
    // One prepared command serves all the transactions below, so it must stay usable after a
    // rollback and after a failed execution.
    const auto insert = database.CreateCommand("INSERT INTO {0}.items VALUES (?)");
    {
        TransactionScope transaction(connection);
        insert->ExecuteNonQuery(1);
        transaction.Commit();
        EXPECT_NE(ThrownError([&] { transaction.Commit(); }).GetCode(), 0u);
    }
    {
        // No Commit, so the end of the scope rolls back and 2 is missing from the final list.
        TransactionScope transaction(connection);
        insert->ExecuteNonQuery(2);
    }
    {  // a full disk ends a transaction by itself
        TransactionScope transaction(connection);
        insert->ExecuteNonQuery(3);
        // SQLite does not lower the limit below the present size, so the file just cannot grow.
        // The 100'000 bytes need new pages and fail with 13, SQLITE_FULL, which takes the
        // uncommitted 3 along.
        database.ExecuteStatement("PRAGMA {0}.max_page_count=1");
        const std::string text(100'000, 'x');
        const Error error = ThrownError([&] { insert->ExecuteNonQuery(text); });
        EXPECT_EQ(Sqlite::GetSqliteResultCode(error), 13);
        // Commit must not report success for rows that are gone, and the scope must then end
        // without a transaction to roll back.
        EXPECT_TRUE(ThrownError([&] { transaction.Commit(); }));
    }
    // Runs outside any transaction and so is kept at once, which also shows that the connection
    // has recovered.
    insert->ExecuteNonQuery(4);
    connection->Close();
    EXPECT_EQ(Ask("database", "SELECT a FROM items"), "1\n4\n");
}

// Each database has the table "items" and perhaps more than that.
TEST_F(ConnectionTest, RunsNothingThatADatabaseBrings) {
    // The read and write codes count only where open is 0. The CHECK and the trigger are accepted
    // but must not run: the CHECK would refuse the row, and the trigger would delete it before it
    // is read back.
    const struct {
        const char* sql;
        uint32_t open, read, write;  // codes of what opening, reading and writing say
    } cases[] = {
        {"CREATE TABLE items(a)", 0, 0, 0},
        {"CREATE TABLE items(a, b AS (zeroblob(1000000000)))", 0x4000D, 0, 0},
        {"CREATE TABLE x(a, b AS (1) STORED); CREATE TABLE items(a)", 0x4000D, 0, 0},
        {"CREATE TABLE pragma_table_list(schema, name, type); CREATE TABLE items(a, b AS (1))",
         0x4000D, 0, 0},
        {"CREATE VIEW items(a) AS WITH r(n) AS (SELECT 1 UNION ALL SELECT n FROM r) SELECT n FROM "
         "r",
         0x4000D, 0, 0},
        {"CREATE VIRTUAL TABLE items USING fts5(a)", 0, 0x15F0001, 0x15F0001},
        {"CREATE TABLE items(a, b NOT NULL ON CONFLICT REPLACE DEFAULT (zeroblob(1000000000)))",
         0x4000D, 0, 0},
        {"CREATE TABLE items(a CHECK (length(zeroblob(1000000000)) = 0))", 0, 0, 0},
        {"CREATE TABLE items(a); CREATE INDEX i ON items(a, length(zeroblob(1000000000)))", 0x4000D,
         0, 0},
        {"CREATE TABLE items(a UNIQUE); CREATE INDEX i ON items(a) WHERE a > 1", 0x4000D, 0, 0},
        {"CREATE TABLE items(a); CREATE TRIGGER t AFTER INSERT ON items BEGIN DELETE FROM items; "
         "END",
         0, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.sql);
        std::filesystem::remove(folder_.Path() / "database");
        Ask("database", c.sql);
        const String path = GetPath("database");
        EXPECT_EQ(ThrownError([&] { OpenReadOnlyDatabase(path, nullptr); }).GetCode(), c.open);

        const Database main = OpenReadWriteDatabase(u":memory:");
        const auto attach = [&] { return AttachDatabase(main.GetConnection(), path, u"a"); };
        EXPECT_EQ(ThrownError(attach).GetCode(), c.open);
        // A refused database must be detached again, or attaching another one under the same name
        // would fail.
        if (c.open) {  // the name is free again
            AttachDatabase(main.GetConnection(), GetPath("another"), u"a");
            continue;
        }
        // The Database that attach returned is gone by now, yet the attachment lives on in the
        // connection and can be named again.
        const Database database(main.GetConnection(), u"a");
        // Writing comes first, since the read below expects the 1 inserted here.
        EXPECT_EQ(ThrownError([&] {
                      database.ExecuteStatement("INSERT INTO {0}.items(a) VALUES (1)");
                  }).GetCode(),
                  c.write);
        EXPECT_EQ(ThrownError([&] {
                      const auto command = database.CreateCommand("SELECT a FROM {0}.items");
                      EXPECT_EQ(command->ExecuteQuery().GetInt32(0), 1);
                  }).GetCode(),
                  c.read);
    }
}

TEST_F(ConnectionTest, StopsAStatementOfACancelledSession) {
    bool is_cancelled = true;
    const Database database = OpenReadOnlyDatabase(u":memory:", nullptr, [&] {
        if (is_cancelled) throw std::runtime_error("cancelled");
    });
    // A million steps give the callback time to be asked while the statement runs.
    const auto command = database.CreateCommand(
        "WITH r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r LIMIT 1000000) SELECT max(n) FROM r");
    const Error error = ThrownError([&] { command->ExecuteQuery(); });
    EXPECT_EQ(Sqlite::GetSqliteResultCode(error), 9);  // SQLITE_INTERRUPT
    EXPECT_EQ(error.GetReason().GetMessage(), u"cancelled");

    is_cancelled = false;
    // The interrupted command can run again from the start. The later error has no reason, so the
    // old cancellation does not stick to it.
    EXPECT_EQ(command->ExecuteQuery().GetInt32(0), 1'000'000);
    EXPECT_FALSE(ThrownError([&] { database.ExecuteStatement("CREATE TABLE a(b)"); }).GetReason());
}

TEST_F(ConnectionTest, ServesSeveralThreads) {
    const Database database = OpenReadWriteDatabase(u":memory:");
    database.ExecuteStatement("CREATE TABLE {0}.items(a)");
    const auto connection = database.GetConnection();
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread) {
        // The number is copied because the loop goes on changing it. The rest is captured by
        // reference and outlives the threads, which are joined below.
        threads.emplace_back([&, thread] {
            const auto insert = database.CreateCommand("INSERT INTO {0}.items VALUES (?)");
            const auto select = database.CreateCommand("SELECT a FROM {0}.items WHERE rowid=?");
            for (int i = 0; i < 200; ++i) {
                TransactionScope transaction(connection);
                insert->ExecuteNonQuery(thread);
                // This holds only if no other thread inserts between the insert and the question
                // for the last id, so the transaction has to keep the others out.
                EXPECT_EQ(select->ExecuteQuery(connection->GetLastInsertedId()).GetInt32(0),
                          thread);
                transaction.Commit();
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    // 4 threads with 200 committed rows each give rowids 1 to 800 without a gap.
    EXPECT_EQ(connection->GetLastInsertedId(), 800u);
}

}  // namespace
}  // namespace Data
