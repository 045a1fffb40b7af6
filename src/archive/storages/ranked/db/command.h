#pragma once

#include <string_view>
#include <vector>

#include "archive/storages/ranked/db/sqlite_connection.h"

struct sqlite3_stmt;

namespace Data {

// The rows of a query, one at a time:
//
//     for (auto row = command->ExecuteQuery(item_id); row.IsValid(); row.MoveNext())
//         ranks.push_back(row.GetInt32(0));
//
// It holds the connection's lock, so whoever has one waits for nobody. The command outlives it, and
// can run again once it is gone.
class QueryResult {
public:
    QueryResult(QueryResult&& other) noexcept;
    ~QueryResult();

    bool IsValid() const { return is_valid_; }
    void MoveNext();

    // Columns count from 0. A value comes back in the type that is asked for: numbers of a text,
    // and 0 and no bytes where there is nothing. Only a text has to be there.
    int32_t GetInt32(int column) const { return static_cast<int32_t>(GetInt64(column)); }
    int64_t GetInt64(int column) const;
    bool GetBool(int column) const { return GetInt32(column) != 0; }
    Common::String GetString(int column) const;
    std::string GetUtf8String(int column) const { return std::string(GetText(column)); }
    std::vector<uint8_t> GetBlob(int column) const;
    bool IsNull(int column) const;

private:
    friend class Command;
    explicit QueryResult(Command& command);
    std::string_view GetText(int column) const;
    sqlite3_stmt* GetRow(int column, Common::Here here = {}) const;

    Command* command_;  // null in one that was moved
    std::unique_lock<std::recursive_mutex> lock_;
    bool is_valid_ = false;
};

// A statement, compiled once and run any number of times.
class Command {
public:
    Command(std::shared_ptr<Connection> connection, const Common::String& sql);
    ~Command();
    Command(const Command&) = delete;

    // The values go to the parameters from the first on; those behind them keep theirs. A statement
    // that changes something doesn't copy texts and bytes: they must stay as long as it runs with
    // them.
    template <class... Values>
    void ExecuteNonQuery(const Values&... values) {
        const auto lock = connection_->Lock();
        BindAll(values...);
        Execute();
    }
    template <class... Values>
    QueryResult ExecuteQuery(const Values&... values) {
        const auto lock = connection_->Lock();
        BindAll(values...);
        return QueryResult(*this);
    }

    // For statements with many parameters, under the connection's lock. The first index is 1.
    void Bind(int index, int64_t value);
    void Bind(int index, uint64_t value) { Bind(index, static_cast<int64_t>(value)); }
    void Bind(int index, int32_t value) { Bind(index, int64_t{value}); }
    void Bind(int index, uint32_t value) { Bind(index, int64_t{static_cast<int32_t>(value)}); }
    void Bind(int index, bool value) { Bind(index, int64_t{value}); }
    void Bind(int index, std::u16string_view value);
    void Bind(int index, const Common::String& value) { Bind(index, std::u16string_view(value)); }
    void Bind(int index, std::string_view utf8);
    void Bind(int index, const std::string& utf8) { Bind(index, std::string_view(utf8)); }
    void Bind(int index, const std::vector<uint8_t>& value);  // never NULL

private:
    friend class QueryResult;

    template <class... Values>
    void BindAll(const Values&... values) {
        int index = 0;
        (Bind(++index, values), ...);
    }
    void Execute();

    // Whether there is one more row. After a failure the statement can run again.
    bool Step(Common::Here here = {});
    sqlite3_stmt* GetStatement(Common::Here here = {}) const;

    const std::shared_ptr<Connection> connection_;
    sqlite3_stmt* statement_;  // gone once the connection is closed
};

}  // namespace Data
