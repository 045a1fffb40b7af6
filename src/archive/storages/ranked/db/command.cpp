/*
 * Compiles SQL text, binds values to it and steps through the rows, on a connection that several
 * commands can share. Running a command takes the connection's lock; a query result then holds it
 * for as long as it lives, and resets the statement before letting go. GetStatement refuses to
 * hand out a statement whose connection was closed, since that took the statement along.
 */
#include "archive/storages/ranked/db/command.h"

#include <sqlite3.h>

#include "archive/storages/ranked/db/messages.h"
#include "core/common/checked_cast.h"
#include "tasks/messages.h"

namespace Data {

using Common::Error;
using Common::RaisedText;
using Common::String;

namespace {

// SQLite copies what a query reads, since that outlives the call. Rows that are written are many.
sqlite3_destructor_type GetLifetime(sqlite3_stmt* statement) {
    return sqlite3_stmt_readonly(statement) ? SQLITE_TRANSIENT : SQLITE_STATIC;
}

}  // namespace

Command::Command(std::shared_ptr<Connection> connection, const String& sql)
    : connection_(std::move(connection)) {
    const auto lock = connection_->Lock();
    const std::string utf8 = Common::Utf8FromUtf16(sql);
    const char* rest = nullptr;
    sqlite3* const handle = connection_->GetHandle();
    connection_->Check(sqlite3_prepare_v2(
        handle, utf8.c_str(), Common::CheckedCast<int>(utf8.size() + 1), &statement_, &rest));
    // An empty text or a mere comment compiles without an error, but gives no statement.
    if (!statement_) throw Error(Messages::SqlStatementEmpty);
    // Whatever follows the first statement is refused, even a single space after its semicolon.
    // The destructor doesn't run when a constructor throws, so the statement is finalized here.
    if (*rest) {
        sqlite3_finalize(statement_);
        throw Error(Messages::SqlStatementNotCompiled, sql);
    }
}

Command::~Command() {
    const auto lock = connection_->Lock();
    if (connection_->handle_) sqlite3_finalize(statement_);
}

void Command::Bind(int index, int64_t value) {
    connection_->Check(sqlite3_bind_int64(GetStatement(), index, value));
}

// SQLite's own conversion changes unpaired surrogates, which file names may have.
void Command::Bind(int index, std::u16string_view value) {
    std::string utf8;
    Common::ConvertUtf16ToUtf8(utf8, value.data(), value.size());
    // Copied even for a statement that writes, because utf8 ends with this call.
    connection_->Check(sqlite3_bind_text(GetStatement(), index, utf8.c_str(),
                                         Common::CheckedCast<int>(utf8.size()), SQLITE_TRANSIENT));
}

void Command::Bind(int index, std::string_view utf8) {
    sqlite3_stmt* const statement = GetStatement();
    // SQLite makes NULL of a null pointer, so a view without data is bound as an empty text
    // instead.
    connection_->Check(sqlite3_bind_text(statement, index, utf8.data() ? utf8.data() : "",
                                         Common::CheckedCast<int>(utf8.size()),
                                         GetLifetime(statement)));
}

void Command::Bind(int index, const std::vector<uint8_t>& value) {
    sqlite3_stmt* const statement = GetStatement();
    // The data pointer of an empty vector may be null, which sqlite3_bind_blob would turn into
    // NULL.
    connection_->Check(value.empty() ? sqlite3_bind_zeroblob(statement, index, 0)
                                     : sqlite3_bind_blob(statement, index, value.data(),
                                                         Common::CheckedCast<int>(value.size()),
                                                         GetLifetime(statement)));
}

void Command::Execute() {
    Step();
    // A statement that stopped at a row takes no new values until it is reset.
    connection_->Check(sqlite3_reset(statement_));
}

bool Command::Step(Common::Here here) {
    sqlite3_stmt* const statement = GetStatement(here);
    connection_->progress_ = 0;
    const int result = sqlite3_step(statement);
    if (result == SQLITE_ROW || result == SQLITE_DONE) return result == SQLITE_ROW;
    const Error error = connection_->MakeError(result, here);
    sqlite3_reset(statement);  // tells the failure once more
    throw error;
}

sqlite3_stmt* Command::GetStatement(Common::Here here) const {
    if (!connection_->handle_) throw Error(RaisedText(Messages::ObjectInvalid, here));
    return statement_;
}

// Members are set in the order of their declaration, so the lock is held before the first step. If
// that step throws, this object's destructor doesn't run, but Step has already reset the
// statement, and lock_ lets go by itself.
QueryResult::QueryResult(Command& command)
    : command_(&command), lock_(command.connection_->Lock()), is_valid_(command.Step()) {}

// The other one is left without a command, so its destructor resets nothing, and the lock passes
// over without being released in between.
QueryResult::QueryResult(QueryResult&& other) noexcept
    : command_(std::exchange(other.command_, nullptr)),
      lock_(std::move(other.lock_)),
      is_valid_(std::exchange(other.is_valid_, false)) {}

QueryResult::~QueryResult() {
    // The lock is released after this body, so the statement is reset while it is still held.
    if (command_ && command_->connection_->handle_) sqlite3_reset(command_->statement_);
}

void QueryResult::MoveNext() {
    // The flag falls before the step, so once a step has thrown or found no more rows, a further
    // call throws. Otherwise sqlite3_step could start the query again from its first row.
    if (!std::exchange(is_valid_, false)) throw Error(Messages::QueryResultEnded);
    is_valid_ = command_->Step();
}

int64_t QueryResult::GetInt64(int column) const {
    return sqlite3_column_int64(GetRow(column), column);
}

String QueryResult::GetString(int column) const {
    const std::string_view utf8 = GetText(column);
    String text;
    Common::ConvertUtf8ToUtf16(text, utf8.data(), utf8.size());
    return text;
}

std::string_view QueryResult::GetText(int column) const {
    sqlite3_stmt* const row = GetRow(column);
    const auto* const text = reinterpret_cast<const char*>(sqlite3_column_text(row, column));
    if (!text) throw Error(Messages::ColumnNotConvertible, column);
    // The length is asked after sqlite3_column_text, which may convert the value: "ab" takes 4
    // bytes in a UTF-16 database and 2 here. The view is good until the next step or reset at the
    // latest.
    return {text, static_cast<size_t>(sqlite3_column_bytes(row, column))};
}

std::vector<uint8_t> QueryResult::GetBlob(int column) const {
    sqlite3_stmt* const row = GetRow(column);
    const auto* const bytes = static_cast<const uint8_t*>(sqlite3_column_blob(row, column));
    // For NULL and for an empty blob the pointer is null and the length 0, which gives an empty
    // vector.
    return {bytes, bytes + sqlite3_column_bytes(row, column)};
}

bool QueryResult::IsNull(int column) const {
    return sqlite3_column_type(GetRow(column), column) == SQLITE_NULL;
}

sqlite3_stmt* QueryResult::GetRow(int column, Common::Here here) const {
    if (!is_valid_) throw Error(RaisedText(Messages::QueryResultEnded, here));
    sqlite3_stmt* const statement = command_->GetStatement(here);
    // SQLite leaves the result for a column out of range undefined, so the index is checked before
    // a value is read.
    if (column < 0 || column >= sqlite3_column_count(statement))
        throw Error(RaisedText(Messages::FieldIndexOutOfRange, here));
    return statement;
}

}  // namespace Data
