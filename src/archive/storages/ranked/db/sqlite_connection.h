#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <span>

#include "archive/storages/ranked/db/vfs.h"
#include "core/text/utf16.h"

struct sqlite3;

// Databases of SQLite. What it can't do is thrown, as SqliteError with its result in the parameter
// "code".
namespace Data {

class Command;

// Comes now and then while a statement runs. What it throws ends the statement.
using CancelCheck = std::function<void()>;

// A connection, with what it needs to read databases that somebody else may have made: it runs
// nothing that they bring, and a statement that goes nowhere is stopped.
//
// Any thread may use it, its commands and their results: each call takes the connection's lock, and
// a result keeps it. Whoever needs several calls to belong together takes it, too.
class Connection {
public:
    // Without a file system the path is that of a local file.
    Connection(const Common::String& path, bool is_writable, std::shared_ptr<Sqlite::Vfs> vfs,
               CancelCheck check_cancel);
    ~Connection();
    Connection(const Connection&) = delete;

    std::unique_lock<std::recursive_mutex> Lock() { return std::unique_lock(mutex_); }

    const CancelCheck& GetCancelCheck() const { return check_cancel_; }

    uint64_t GetLastInsertedId();

    // Makes these bytes of a database file the contents of one in memory, which has none yet.
    void SetContents(std::span<const uint8_t> bytes);

    // Ends all commands, whoever holds them: from now on they throw ObjectInvalid.
    void Close();

private:
    friend class Command;
    friend class QueryResult;
    friend class TransactionScope;

    // All under the lock. Check throws results other than 0.
    sqlite3* GetHandle(Common::Here here = {}) const;
    Common::Error MakeError(int result, Common::Here here);
    void Check(int result, Common::Here here = {}) {
        if (result) throw MakeError(result, here);
    }
    void Execute(const char* sql, Common::Here here = {});

    int ReportProgress() noexcept;

    const std::shared_ptr<Sqlite::Vfs> vfs_;
    const CancelCheck check_cancel_;  // may be empty
    std::recursive_mutex mutex_;
    sqlite3* handle_ = nullptr;  // null once it is closed
    uint32_t progress_ = 0;      // how often a statement has reported since its last row
    Common::Error stop_reason_;  // why it was stopped
};

// A database that a connection shows, under the alias with which statements name its tables.
class Database {
public:
    Database(std::shared_ptr<Connection> connection, Common::String alias)
        : connection_(std::move(connection)), alias_(std::move(alias)) {}

    const std::shared_ptr<Connection>& GetConnection() const { return connection_; }

    // Of a text in which "{0}" stands for the alias: "SELECT name FROM {0}.items".
    std::unique_ptr<Command> CreateCommand(const char* sql) const;
    void ExecuteStatement(const char* sql) const;

    bool TableExists(const char* name) const;

private:
    std::shared_ptr<Connection> connection_;
    Common::String alias_;
};

// A database on a connection of its own, with the alias "main". ":memory:" is one without a file.
Database OpenReadOnlyDatabase(const Common::String& path, std::shared_ptr<Sqlite::Vfs> vfs,
                              const CancelCheck& check_cancel = {});
Database OpenReadWriteDatabase(const Common::String& path,
                               std::shared_ptr<Sqlite::Vfs> vfs = nullptr,
                               const CancelCheck& check_cancel = {});

// One in memory, with the contents of a database file.
Database OpenCopyInMemory(std::span<const uint8_t> bytes, const CancelCheck& check_cancel = {});

// One more database on the connection, as long as that is open.
Database AttachDatabase(const std::shared_ptr<Connection>& connection, const Common::String& path,
                        const Common::String& alias);

// A transaction, which ends without effect unless it is committed. It keeps the connection's lock.
class TransactionScope {
public:
    explicit TransactionScope(std::shared_ptr<Connection> connection);
    ~TransactionScope();
    TransactionScope(const TransactionScope&) = delete;

    void Commit();

private:
    const std::shared_ptr<Connection> connection_;
    const std::unique_lock<std::recursive_mutex> lock_;
    bool is_active_ = true;
};

}  // namespace Data
