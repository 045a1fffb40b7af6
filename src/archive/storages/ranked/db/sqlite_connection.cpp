#include "archive/storages/ranked/db/sqlite_connection.h"

#include <sqlite3.h>

#include <algorithm>

#include "archive/storages/ranked/db/command.h"
#include "archive/storages/ranked/db/messages.h"
#include "archive/storages/ranked/db/sqlite_error.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/file/messages.h"

namespace Data {
namespace {

using Common::Error;
using Common::String;

// SQLite counts its memory under one lock for all threads. It takes this only before its first use;
// where the agent was first, things are a little slower.
[[maybe_unused]] const int g_memory_statistics = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);

constexpr int kBusyTimeoutMs = 30'000;

// A statement that makes so many steps without a row walks in circles: it takes minutes.
constexpr int kProgressSteps = 1'000'000;
constexpr uint32_t kMaxProgress = 10'000;

// SQLite would take the first for a URI, which leads past the connection's file system.
void CheckPath(const String& path) {
    if (path.starts_with(u"file:") || path.find(u'\0') != path.npos)
        throw Error(Messages::InvalidUsage).With("path", path);
}

// What is read may have been made to do harm: neither views, triggers nor constraints of the kind
// CHECK run. Tables that compute something else are refused, since that may take all memory.
void Protect(sqlite3* handle) {
    constexpr std::pair<int, int> options[] = {
        {SQLITE_DBCONFIG_ENABLE_VIEW, 0},    {SQLITE_DBCONFIG_ENABLE_TRIGGER, 0},
        {SQLITE_DBCONFIG_TRUSTED_SCHEMA, 0}, {SQLITE_DBCONFIG_DEFENSIVE, 1},
        {SQLITE_DBCONFIG_ENABLE_FKEY, 1},
    };
    for (const auto& [option, value] : options)
        sqlite3_db_config(handle, option, value, static_cast<int*>(nullptr));
    sqlite3_drop_modules(handle, nullptr);
}

// Archives have no views, and merely listing one may take all memory. SQLite stores each statement
// with this beginning, whatever a row says of its type.
void CheckForViews(const Database& database) {
    const auto command = database.CreateCommand(
        "SELECT 1 FROM {0}.sqlite_master WHERE sql NOT GLOB 'CREATE TABLE *' "
        "AND sql NOT GLOB 'CREATE INDEX *' AND sql NOT GLOB 'CREATE UNIQUE INDEX *' "
        "AND sql NOT GLOB 'CREATE TRIGGER *' AND sql NOT GLOB 'CREATE VIRTUAL TABLE *'");
    if (command->ExecuteQuery().IsValid()) throw Error(Messages::FileCorrupted);
}

// Columns, their defaults and indexes can be expressions, and an index can have a condition. A
// table of the database may be called as one of these functions, but none in "temp" is.
void CheckColumns(const Database& database, const String& alias) {
    const auto command = database.CreateCommand(
        "SELECT 1 FROM temp.pragma_table_list AS l WHERE l.schema=? AND l.type <> 'virtual' AND ("
        "EXISTS (SELECT 1 FROM temp.pragma_table_xinfo(l.name, l.schema) "
        "WHERE hidden OR dflt_value NOT NULL) OR "
        "EXISTS (SELECT 1 FROM temp.pragma_index_list(l.name, l.schema) AS i WHERE i.partial OR "
        "EXISTS (SELECT 1 FROM temp.pragma_index_xinfo(i.name, l.schema) WHERE cid=-2)))");
    if (command->ExecuteQuery(alias).IsValid()) throw Error(Messages::FileCorrupted);
}

// The copies that are written are stored only once they are closed, so nothing in them has to
// outlast a crash.
void Configure(const Database& database, const String& alias) {
    database.ExecuteStatement("PRAGMA {0}.journal_mode=MEMORY");
    database.ExecuteStatement("PRAGMA {0}.synchronous=OFF");
    database.ExecuteStatement("PRAGMA {0}.count_changes=OFF");
    CheckForViews(database);
    CheckColumns(database, alias);
}

Database OpenDatabase(const String& path, bool is_writable, std::shared_ptr<Sqlite::Vfs> vfs,
                      const CancelCheck& check_cancel) {
    Database database(std::make_shared<Connection>(path, is_writable, std::move(vfs), check_cancel),
                      u"main");
    Configure(database, u"main");
    return database;
}

}  // namespace

Connection::Connection(const String& path, bool is_writable, std::shared_ptr<Sqlite::Vfs> vfs,
                       CancelCheck check_cancel)
    : vfs_(std::move(vfs)), check_cancel_(std::move(check_cancel)) {
    CheckPath(path);
    const int mode =
        is_writable ? SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE : SQLITE_OPEN_READONLY;
    const int result =
        sqlite3_open_v2(Common::Utf8FromUtf16(path).c_str(), &handle_, mode | SQLITE_OPEN_NOMUTEX,
                        vfs_ ? vfs_->GetName() : nullptr);
    try {
        if (result) {
            throw Error(Messages::DatabaseNotOpened, path)
                .AddReason(Sqlite::MakeSqliteError(result, handle_, vfs_.get()));
        }
        sqlite3_busy_timeout(handle_, kBusyTimeoutMs);
        sqlite3_extended_result_codes(handle_, 1);
        sqlite3_progress_handler(
            handle_, kProgressSteps,
            [](void* connection) { return static_cast<Connection*>(connection)->ReportProgress(); },
            this);
        Protect(handle_);
        Execute("PRAGMA temp_store=MEMORY");
        Execute("PRAGMA ignore_check_constraints=ON");
    } catch (...) {
        sqlite3_close(handle_);
        throw;
    }
}

// No command is left, since each holds the connection.
Connection::~Connection() { sqlite3_close(handle_); }

uint64_t Connection::GetLastInsertedId() {
    const auto lock = Lock();
    return static_cast<uint64_t>(sqlite3_last_insert_rowid(GetHandle()));
}

void Connection::SetContents(std::span<const uint8_t> bytes) {
    const auto lock = Lock();
    auto* const copy = static_cast<uint8_t*>(sqlite3_malloc64(bytes.size()));
    if (!copy) throw std::bad_alloc();
    std::ranges::copy(bytes, copy);
    Check(sqlite3_deserialize(GetHandle(), "main", copy, bytes.size(), bytes.size(),
                              SQLITE_DESERIALIZE_FREEONCLOSE | SQLITE_DESERIALIZE_RESIZEABLE));
}

void Connection::Close() {
    const auto lock = Lock();
    sqlite3* const handle = GetHandle();
    while (sqlite3_stmt* const statement = sqlite3_next_stmt(handle, nullptr))
        sqlite3_finalize(statement);
    Check(sqlite3_close(handle));
    handle_ = nullptr;
}

sqlite3* Connection::GetHandle(Common::Here here) const {
    if (!handle_) throw Error(Common::RaisedText(Messages::DatabaseNotConnected, here));
    return handle_;
}

Error Connection::MakeError(int result, Common::Here here) {
    Error error = Sqlite::MakeSqliteError(result, handle_, vfs_.get(), here);
    if (stop_reason_) error.AddReason(std::exchange(stop_reason_, Error()));
    return error;
}

void Connection::Execute(const char* sql, Common::Here here) {
    sqlite3* const handle = GetHandle(here);
    progress_ = 0;
    Check(sqlite3_exec(handle, sql, nullptr, nullptr, nullptr), here);
}

int Connection::ReportProgress() noexcept {
    try {
        if (++progress_ >= kMaxProgress) throw Error(Messages::FileCorrupted);
        if (check_cancel_) check_cancel_();
        return 0;
    } catch (...) {
        stop_reason_ = Common::ConvertAnyExceptionToError();
        return 1;
    }
}

std::unique_ptr<Command> Database::CreateCommand(const char* sql) const {
    return std::make_unique<Command>(connection_, Common::Format(Common::AsciiToWide(sql), alias_));
}

void Database::ExecuteStatement(const char* sql) const { CreateCommand(sql)->ExecuteNonQuery(); }

bool Database::TableExists(const char* name) const {
    return CreateCommand("SELECT 1 FROM {0}.sqlite_master WHERE name=? AND type='table'")
        ->ExecuteQuery(std::string_view(name))
        .IsValid();
}

Database OpenReadOnlyDatabase(const String& path, std::shared_ptr<Sqlite::Vfs> vfs,
                              const CancelCheck& check_cancel) {
    return OpenDatabase(path, false, std::move(vfs), check_cancel);
}

Database OpenReadWriteDatabase(const String& path, std::shared_ptr<Sqlite::Vfs> vfs,
                               const CancelCheck& check_cancel) {
    return OpenDatabase(path, true, std::move(vfs), check_cancel);
}

Database OpenCopyInMemory(std::span<const uint8_t> bytes, const CancelCheck& check_cancel) {
    Database database(std::make_shared<Connection>(u":memory:", true, nullptr, check_cancel),
                      u"main");
    if (!bytes.empty()) database.GetConnection()->SetContents(bytes);
    Configure(database, u"main");
    return database;
}

Database AttachDatabase(const std::shared_ptr<Connection>& connection, const String& path,
                        const String& alias) {
    CheckPath(path);
    const auto lock = connection->Lock();
    Command(connection, u"ATTACH ? AS ?").ExecuteNonQuery(path, alias);
    Database database(connection, alias);
    try {
        Configure(database, alias);
    } catch (...) {
        Common::TraceExceptionOf([&] { database.ExecuteStatement("DETACH {0}"); });
        throw;
    }
    return database;
}

TransactionScope::TransactionScope(std::shared_ptr<Connection> connection)
    : connection_(std::move(connection)), lock_(connection_->Lock()) {
    connection_->Execute("BEGIN TRANSACTION");
}

TransactionScope::~TransactionScope() {
    // After some failures SQLite has rolled back already.
    if (!is_active_ || !connection_->handle_ || sqlite3_get_autocommit(connection_->handle_))
        return;
    Common::TraceExceptionOf([&] { connection_->Execute("ROLLBACK"); });
}

void TransactionScope::Commit() {
    connection_->Execute("COMMIT");
    is_active_ = false;
}

}  // namespace Data
