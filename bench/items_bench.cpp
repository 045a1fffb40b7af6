// Queries over a tree of a million items with five properties each, through a read session in
// frames of 100, against the same rows and questions in SQLite, in memory as well. Both sides give
// the same items, with texts of their own, and hold texts as UTF-16. SQLite has an index for
// folders.

#include <sqlite3.h>

#include "core/text/strict_utf8.h"
#include "side_by_side.h"
#include "support/recording_bridge.h"

namespace {

using namespace VizOdiziv;

constexpr uint32_t kFrameSize = 100;
constexpr uint64_t kFolderSize = 1000;
// Folders are numbered from 0 to 999 at most, so this value never matches a question about one
// folder.
constexpr uint64_t kNoFolder = 1'000'000;  // where the folders are

Common::String MakeName(const char* kind, uint64_t number) {
    return Common::ConvertFromUtf8(kind + std::to_string(number));
}

// The properties of an item on both sides, in the order of their names.
PropertyTree MakeProperties(uint64_t number) {
    // The sizes look shuffled but repeat from run to run: number 126 gives 997,794 and 127 gives
    // 5,710. As 7919 and 1,000,003 have no common factor, numbers less than 1,000,003 apart never
    // share a size.
    return {{"Hidden", number % 10 == 0},
            {"Kind", Common::String(u"file")},
            {"Modified", 1'700'000'000 + number},
            {"Owner", Common::String(u"customer")},
            {"Size", number * 7919 % 1'000'003}};
}

class Database {
public:
    Database() {
        sqlite3_open(":memory:", &database_);
        // SQLite takes the encoding only before the database has content, so this precedes the
        // table. The insert can be prepared only once the table exists.
        Run("pragma encoding = 'UTF-16le'");
        Run("create table items (path text, folder int, hidden int, kind text, modified int,"
            " owner text, size int)");
        Run("create index folders on items (folder)");
        // One transaction around all inserts saves a commit for each row. It stays open, and the
        // queries see the rows because they use the same connection.
        Run("begin");
        insert_ = Prepare("insert into items values (?, ?, ?, ?, ?, ?, ?)");
    }
    ~Database() {
        // Statements go first: sqlite3_close refuses to close a connection that still has one.
        sqlite3_finalize(insert_);
        sqlite3_close(database_);
    }
    // A copy would finalize the same statement and close the same connection a second time.
    Database(const Database&) = delete;

    void Add(const Common::String& path, int64_t folder, const PropertyTree& properties) {
        int column = 0;
        const auto bind_text = [&](const Common::String& text) {
            // Parameters count from 1, hence the increment before use. The length is in bytes, two
            // for each UTF-16 unit, and SQLITE_TRANSIENT makes SQLite copy the text before the
            // call returns.
            sqlite3_bind_text16(insert_, ++column, text.data(), 2 * text.size(), SQLITE_TRANSIENT);
        };
        bind_text(path);
        sqlite3_bind_int64(insert_, ++column, folder);
        // Relies on the properties coming in the order of the columns: hidden, kind, modified,
        // owner, size. Whatever is not text is bound as a number.
        for (const auto& [name, value] : properties) {
            if (const auto* const text = std::get_if<Common::String>(&value))
                bind_text(*text);
            else
                sqlite3_bind_int64(insert_, ++column, ExtractPropertyValue<uint64_t>(value));
        }
        sqlite3_step(insert_);
        // Without the reset the statement could not take the values of the next row.
        sqlite3_reset(insert_);
    }

    // Calls back with each frame until that gives false.
    void Select(const std::string& question, auto&& take) const {
        sqlite3_stmt* const rows = Prepare("select * from items " + question);
        const auto number = [&](int column) -> uint64_t {
            return sqlite3_column_int64(rows, column);
        };
        const auto text = [&](int column) {
            // The pointer is valid only until the next step, so the text is copied at once. The
            // length comes in bytes and is halved to give UTF-16 units.
            const void* const begin = sqlite3_column_text16(rows, column);
            return Common::String(static_cast<const char16_t*>(begin),
                                  sqlite3_column_bytes16(rows, column) / 2);
        };
        uint64_t id = 0;
        for (bool goes_on = true; goes_on;) {
            std::vector<ItemData> frame;
            // The size is tested first, so a full frame does not step to a row that it could not
            // take. 250 rows give frames of 100, 100 and 50; 200 rows give two full ones and an
            // empty one.
            while (frame.size() < kFrameSize && (goes_on = sqlite3_step(rows) == SQLITE_ROW)) {
                ItemData& item = frame.emplace_back();
                item.Id = id++;
                item.Uid.FullPath = text(0);
                PropertyTree& properties = item.Properties[0];
                properties.reserve(5);
                properties["Hidden"] = number(2) != 0;
                properties["Kind"] = text(3);
                properties["Modified"] = number(4);
                properties["Owner"] = text(5);
                properties["Size"] = number(6);
                PropertyTree& computed = item.Properties[kComputedPropertiesRank];
                computed.reserve(2);
                computed["QueryIndex"] = uint64_t{0};
                // Folders lie directly below the root, at depth 1, and their items at depth 2.
                computed["QueryResultDepth"] = uint64_t{number(1) == kNoFolder ? 1u : 2u};
            }
            // Leaves the loop but not the function, so the statement is still finalized.
            if (!take(frame)) break;
        }
        sqlite3_finalize(rows);
    }

private:
    sqlite3_stmt* Prepare(const std::string& sql) const {
        sqlite3_stmt* statement = nullptr;
        if (sqlite3_prepare_v2(database_, sql.c_str(), -1, &statement, nullptr) != SQLITE_OK)
            throw std::runtime_error(sqlite3_errmsg(database_));
        return statement;
    }
    void Run(const std::string& sql) const {
        sqlite3_stmt* const statement = Prepare(sql);
        // One step is enough, as the statements run this way return no rows that matter here.
        sqlite3_step(statement);
        sqlite3_finalize(statement);
    }

    sqlite3* database_ = nullptr;
    sqlite3_stmt* insert_ = nullptr;
};

class Items {
public:
    // Fills both sides in one pass. Numbers run on through folders and items: folder 0 has number
    // 0, its items 1 to 1000, and folder 1 has 1001.
    explicit Items(uint64_t folder_count) {
        TreeItem root;
        uint64_t number = 0;
        for (uint64_t i = 0; i < folder_count; ++i) {
            TreeItem& folder = root.Children.emplace_back(MakeItem("folder", i, number++));
            database_.Add(folder.Uid.FullPath, kNoFolder, folder.Properties[0]);
            for (uint64_t j = 0; j < kFolderSize; ++j) {
                TreeItem& item = folder.Children.emplace_back(MakeItem("item", j, number++));
                // The tree keeps only the item's own name, while the table gets the full path,
                // such as "folder0/item7".
                database_.Add(folder.Uid.FullPath + u"/" + item.Uid.FullPath, i,
                              item.Properties[0]);
            }
        }
        // The session takes over the finished tree, so it can only be made here; until then the
        // optional is empty.
        session_.emplace(std::make_shared<ItemTree>(std::move(root)));
    }

    void Compare(const char* what, const ItemQuery& query, const std::string& question, int runs,
                 uint64_t frame_count = ~uint64_t{0}) {
        uint64_t our_count = 0, their_count = 0;
        const auto count_into = [&](uint64_t& count) {
            count = 0;
            // Each run gets a new counter of frames and a count set back to zero. It returns false
            // on an empty frame or at the limit: with a limit of 1 the first frame is counted and
            // nothing more is read.
            return [&, frames = uint64_t{0}](const std::vector<ItemData>& frame) mutable {
                count += frame.size();
                return !frame.empty() && ++frames < frame_count;
            };
        };
        Bench::Compare(
            what, [&] { return Bench::Time([&] { Select(query, count_into(our_count)); }); },
            [&] {
                return Bench::Time([&] { database_.Select(question, count_into(their_count)); });
            },
            runs);
        // Compares only how many items came in the last run of each side, not the items
        // themselves.
        if (our_count != their_count) throw std::runtime_error("The answers differ.");
    }

private:
    static TreeItem MakeItem(const char* kind, uint64_t name, uint64_t number) {
        return {.Uid = {MakeName(kind, name)}, .Properties = {{0, MakeProperties(number)}}};
    }

    void Select(const ItemQuery& query, auto&& take) {
        // Opening and closing the view are part of the time, as preparing and finalizing the
        // statement are on the other side.
        const uint64_t view = session_->OpenView(
            {.Queries = {query}, .Options = {.Parameters = {{{"NonCachingItemsCursor", true}}}}});
        while (take(session_->ReadNextFrame(view, kFrameSize))) continue;
        session_->CloseView(view);
    }

    Database database_;
    std::optional<RecordingBridge> session_;
};

}  // namespace

int main() {
    // 1,001 and 1,001,000 items, with the folders counted.
    Items few(1), many(1000);

    Bench::PrintHead("a million items", "SQLite");
    many.Compare("all", {}, "", 5);
    // The folder itself must not be among the results: its row has kNoFolder, so SQLite finds just
    // the 1,000 items in it.
    many.Compare("a folder of 1,000",
                 {.What = {.Path = u"folder500", .Traversal = TraversalKind::Descendants}},
                 "where folder = 500", 100);
    many.Compare("those above a size, one in ten",
                 {.Where = {.ItemFilter = MakeAttributeGreaterPredicate("Size", 900'000)}},
                 "where size > 900000", 5);
    many.Compare("the first 100 by size",
                 {.Sort = ByAttributesSortRule{{{"Size"}}}, .Limit = {.Count = 100}},
                 "order by size limit 100", 5);
    // Stops after one frame in each run. Next to the line below, which asks the same of a small
    // tree, it shows whether the first frame costs more as the tree grows.
    many.Compare("the first frame", {}, "", 100, 1);
    few.Compare("the first frame of 1,000 items", {}, "", 100, 1);
}
