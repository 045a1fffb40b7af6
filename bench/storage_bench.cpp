// Backups of many small items in the ranked storage, beside plain SQLite with the same rows and
// indexes, written in one transaction and read by one question each. Both sides give items with a
// name and a tree of properties. Opening the archive itself is in places_bench.

#include <sqlite3.h>

#include "archive/places/guarded_place.h"
#include "archive/places/locations/location_stream_accessor.h"
#include "archive/places/multi_file_place.h"
#include "core/text/strict_utf8.h"
#include "platform/agent/folder_location.h"
#include "side_by_side.h"
#include "support/storage_session.h"
#include "support/temp_directory.h"

namespace {

using namespace VizOdiziv;
using Bench::Time;
using Common::String;

// Times the ranked storage against a SQLite database with matching rows. Archive and Database each
// keep their data in a temporary folder of their own; BackUp and Database::Add fill them, while
// ReadChildren and Database::Select read items back and count them. After each comparison of reads
// CheckEqual compares the two counts, so that an answer with items missing cannot pass for a fast
// one. The order of these names matters: Add stores a property under its position in the tree, and
// Select turns the position back into a name with this array.
constexpr const char* kPropertyNames[] = {"Hidden", "Kind", "Modified", "Owner", "Size"};

String MakeName(const char* kind, uint64_t number) {
    return Common::ConvertFromUtf8(kind + std::to_string(number));
}

// The same number gives the same properties, so that runs repeat exactly. Sizes are scattered by a
// multiplication and a remainder: number 200 gives 1,583,800 % 1,000,003 = 583,797. A new key also
// needs its place in kPropertyNames.
PropertyTree MakeProperties(uint64_t number) {
    return {{"Hidden", number % 10 == 0},
            {"Kind", String(u"file")},
            {"Modified", 1'700'000'000 + number},
            {"Owner", String(u"customer")},
            {"Size", number * 7919 % 1'000'003}};
}

// ---- Ours

class Archive {
public:
    // Separate from Open, so that CompareBackups can open the place before the clock starts and
    // the session after.
    std::shared_ptr<ArchivePlace> OpenPlace(uint32_t mode) const {
        return CreateThreadSafeArchivePlace(CreateMappingArchivePlace(
            OpenAppArchiveData(u"site", accessor_, false), u"site", accessor_,
            CreateArchiveNullLockFactory()->CreateLock(u""), mode));
    }
    std::unique_ptr<StorageSession> Open(uint32_t mode = MODE_READ) const {
        return std::make_unique<StorageSession>(OpenPlace(mode), mode);
    }

private:
    // Comes before the accessor, which is built from its path, and is therefore also destroyed
    // after it.
    const TemporaryFolder folder_;
    const std::shared_ptr<BackupStreamAccessor> accessor_ =
        CreateLocationStreamAccessor(OpenFolderLocation(folder_.Path()), {});
};

// The name tells an item from its siblings and may come again in another folder; the number picks
// the properties. The item and its properties share rank 1, the rank that ReadChildren asks for.
void AddItem(ItemWriter& folder, uint64_t name, uint64_t number) {
    ChildItemData item;
    item.Rank = 1;
    item.Uid.FullPath = MakeName("item", name);
    item.Properties[1] = MakeProperties(number);
    folder.AddChild(item);
}

// One backup, whose item the function gets.
void BackUp(StorageSession& session, int64_t time, auto write) {
    const auto root = session.GetStorage().Writer->OpenRoot({}, session.GetResolver());
    const auto backup = root->CreateChild(0, {kSessionItemName, kSessionItemType, time});
    // The backup has rank 0, and so have its own properties, which CompareBackups reads back.
    backup->WriteProperties(0, MakeProperties(time));
    write(*backup);
    // The function must have closed the folders it made in the backup. Then the backup closes,
    // then the root, and the commit comes last.
    backup->Close();
    root->Close();
    session.Commit();
}

// Looks for the name, type and time that BackUp gave the backup, so the time has to be one that
// was written.
std::shared_ptr<ItemReader> OpenBackup(const StorageSession& session, int64_t time) {
    return session.GetResolver()->GetRoot()->GetChild({kSessionItemName, kSessionItemType, time});
}

// Reads names and properties of the children, and gives their number.
uint64_t ReadChildren(const ItemReader& folder) {
    uint64_t count = 0;
    for (auto child = folder.GetChildren(); child->IsValid(); child->MoveNext(), ++count) {
        const auto item = child->GetValue();
        Bench::Use(item->GetUid());
        // Properties are read for every child, because the SQLite side joins them in for every
        // item too.
        Bench::Use(ReadItemProperties(*item, 1));
    }
    return count;
}

// ---- Plain SQLite

class Database {
public:
    Database() {
        sqlite3_open((folder_.Path() / "rows").c_str(), &database_);
        for (const char* const sql :
             {"pragma journal_mode = memory", "pragma synchronous = off",
              "create table items (itemId integer primary key autoincrement, rank integer not null,"
              " type integer not null, backupTime integer not null, name text not null)",
              "create table children (itemId integer primary key, parentId integer not null,"
              " parentRank integer not null)",
              "create index children_index on children (parentId, parentRank)",
              "create table attributesRanks (itemId integer not null, rank integer not null,"
              " primary key (itemId, rank))",
              "create table attributes (itemId integer not null, itemRank integer not null,"
              " rank integer not null, name integer not null, valueType integer not null,"
              " value blob not null)",
              "create index attributes_index on attributes (itemId, itemRank)"})
            Run(sql);
        // The null makes SQLite choose the next id, from 1 upwards. CompareItems works out the id
        // of a folder from that.
        insert_item_ = Prepare("insert into items values (null, 1, 0, 0, ?)");
        insert_child_ = Prepare("insert into children values (?, ?, 1)");
        insert_rank_ = Prepare("insert into attributesRanks values (?, 1)");
        insert_attribute_ = Prepare("insert into attributes values (?, 1, 1, ?, ?, ?)");
    }
    ~Database() {
        // sqlite3_close refuses to close a connection that still has statements, so all of them
        // are finalized first.
        while (sqlite3_stmt* const statement = sqlite3_next_stmt(database_, nullptr))
            sqlite3_finalize(statement);
        sqlite3_close(database_);
    }
    // A copy would close the same connection a second time.
    Database(const Database&) = delete;

    void Run(const char* sql) const { Execute(Prepare(sql), true); }

    // Writes a row each to items, children and attributesRanks and one to attributes for each
    // property, so eight rows for the five properties used here. Gives the id of the item, which
    // its children need as their folder; 0 stands for no parent.
    int64_t Add(const String& name, int64_t folder, const PropertyTree& properties) {
        Bind(insert_item_, 1, name);
        Execute(insert_item_);
        // Read before the inserts below, which set the last row id anew.
        const int64_t item = sqlite3_last_insert_rowid(database_);
        Bind(insert_child_, 1, item);
        Bind(insert_child_, 2, folder);
        Execute(insert_child_);
        Bind(insert_rank_, 1, item);
        Execute(insert_rank_);
        // Bindings survive a reset, so the id is bound once for all the properties.
        Bind(insert_attribute_, 1, item);
        int64_t number = 0;
        for (const auto& [key, value] : properties) {
            const auto* const text = std::get_if<String>(&value);
            Bind(insert_attribute_, 2, number++);
            // Text is stored as type 3 and everything else as type 2, a flag such as Hidden
            // included. Select chooses by this how to read the value.
            Bind(insert_attribute_, 3, int64_t{text ? 3 : 2});
            if (text)
                Bind(insert_attribute_, 4, *text);
            else
                Bind(insert_attribute_, 4, ExtractPropertyValue<uint64_t>(value));
            Execute(insert_attribute_);
        }
        return item;
    }

    // Items with their properties, whose rows come one after the other. Gives their number.
    uint64_t Select(const std::string& condition) const {
        // The condition goes in as it stands and may be a join, a where, an order or nothing. An
        // item without properties would drop out of the inner join and of the count.
        sqlite3_stmt* const rows = Prepare(
            "select itemId, i.name, a.name, valueType, value from items i"
            " join children using (itemId) join attributes a using (itemId) " +
            condition);
        const auto text = [&](int column) {
            // The text is fetched before its length: this call settles the encoding, and the next
            // then counts the bytes, two for each char16_t.
            const void* const begin = sqlite3_column_text16(rows, column);
            return String(static_cast<const char16_t*>(begin),
                          sqlite3_column_bytes16(rows, column) / 2);
        };
        uint64_t count = 0;
        int64_t last_item = 0;
        String name;
        PropertyTree properties;
        while (sqlite3_step(rows) == SQLITE_ROW) {
            if (std::exchange(last_item, sqlite3_column_int64(rows, 0)) != last_item) {
                Bench::Use(properties);
                name = text(1);
                properties = {};
                ++count;
            }
            PropertyValueType& value = properties[kPropertyNames[sqlite3_column_int(rows, 2)]];
            if (sqlite3_column_int(rows, 3) == 3)
                value = text(4);
            else
                value = static_cast<uint64_t>(sqlite3_column_int64(rows, 4));
        }
        sqlite3_finalize(rows);
        return count;
    }

private:
    sqlite3_stmt* Prepare(const std::string& sql) const {
        sqlite3_stmt* statement = nullptr;
        // Wrong SQL shows up here, for instance a table that does not exist yet. The -1 has SQLite
        // read up to the terminating zero.
        if (sqlite3_prepare_v2(database_, sql.c_str(), -1, &statement, nullptr) != SQLITE_OK)
            throw std::runtime_error(sqlite3_errmsg(database_));
        return statement;
    }
    static void Bind(sqlite3_stmt* statement, int index, int64_t value) {
        sqlite3_bind_int64(statement, index, value);
    }
    static void Bind(sqlite3_stmt* statement, int index, const String& text) {
        // With SQLITE_STATIC SQLite keeps the pointer and makes no copy, so the text has to live
        // until the statement has run. In Add the name and the properties both do. The length is
        // given in bytes, hence the factor of 2.
        sqlite3_bind_text16(statement, index, text.data(), 2 * text.size(), SQLITE_STATIC);
    }
    static void Execute(sqlite3_stmt* statement, bool is_last = false) {
        sqlite3_step(statement);
        // A statement that is used again needs the reset, as SQLite accepts no new bindings for
        // one that is still in the middle of a run.
        is_last ? sqlite3_finalize(statement) : sqlite3_reset(statement);
    }

    // Destroyed only after the destructor's body has closed the database file inside it.
    const TemporaryFolder folder_;
    sqlite3* database_ = nullptr;
    sqlite3_stmt *insert_item_, *insert_child_, *insert_rank_, *insert_attribute_;
};

// ---- Comparisons

void CheckEqual(uint64_t our_count, uint64_t their_count) {
    // Nothing in main catches this, so differing counts end the program.
    if (our_count != their_count) throw std::runtime_error("The answers differ.");
}

void CompareItems(uint64_t folder_count, uint64_t folder_size) {
    // Optional, so that each run of the writing starts with an empty one, made before the clock
    // starts. The last run leaves the data that the comparisons below read.
    std::optional<Archive> archive;
    std::optional<Database> database;
    Bench::Compare(
        "write all",
        [&] {
            archive.emplace();
            const auto session = archive->Open(MODE_APPEND);
            return Time([&] {
                BackUp(*session, 100, [&](ItemWriter& backup) {
                    // Numbers run on across folders: the items of the first take 0 to 999, the
                    // folder itself 1,000, and the next folder's first item 1,001.
                    for (uint64_t i = 0, number = 0; i < folder_count; ++i) {
                        const auto folder = backup.CreateChild(1, {MakeName("folder", i)});
                        for (uint64_t j = 0; j < folder_size; ++j) AddItem(*folder, j, number++);
                        folder->WriteProperties(1, MakeProperties(number++));
                        folder->Close();
                    }
                });
            });
        },
        [&] {
            database.emplace();
            return Time([&] {
                database->Run("begin");
                for (uint64_t i = 0, number = 0; i < folder_count; ++i) {
                    // The folder goes in before its items, which need its id as their parent.
                    const int64_t folder =
                        database->Add(MakeName("folder", i), 0, MakeProperties(number++));
                    for (uint64_t j = 0; j < folder_size; ++j)
                        database->Add(MakeName("item", j), folder, MakeProperties(number++));
                }
                database->Run("commit");
            });
        },
        3);

    uint64_t our_count = 0, their_count = 0;
    Bench::Compare(
        "read all",
        [&] {
            const auto session = archive->Open();
            return Time([&] {
                const auto backup = OpenBackup(*session, 100);
                // Select counts folders as well as items, so ours starts with the folders: 1,000 +
                // 1,000,000 = 1,001,000 on both sides.
                our_count = folder_count;
                for (auto i = backup->GetChildren(); i->IsValid(); i->MoveNext()) {
                    Bench::Use(ReadItemProperties(*i->GetValue(), 1));
                    our_count += ReadChildren(*i->GetValue());
                }
            });
        },
        [&] { return Time([&] { their_count = database->Select("order by itemId"); }); }, 5);
    CheckEqual(our_count, their_count);

    // One session and one backup serve all the runs, so the time covers finding the folder and
    // reading its children.
    const auto session = archive->Open();
    const auto backup = OpenBackup(*session, 100);
    // Each folder takes folder_size + 1 ids, its own first. With 1,000 items in each, folder 5 has
    // the id 1 + 5 * 1,001 = 5,006. This holds only as long as the inserts above keep their order,
    // and there must be more than five folders.
    const std::string condition = "where parentId = " + std::to_string(1 + 5 * (folder_size + 1));
    Bench::Compare(
        "a folder of 1,000",
        [&] { return Time([&] { our_count = ReadChildren(*backup->GetChild({u"folder5"})); }); },
        [&] { return Time([&] { their_count = database->Select(condition); }); }, 20);
    CheckEqual(our_count, their_count);
}

// A second backup whose items all refer to those of the first.
void CompareReferences(uint64_t folder_size) {
    Archive archive;
    Database database;
    // The session is a temporary, gone at the end of the statement and so before the next one
    // opens.
    BackUp(*archive.Open(MODE_APPEND), 100, [&](ItemWriter& backup) {
        const auto folder = backup.CreateChild(1, {u"folder"});
        for (uint64_t i = 0; i < folder_size; ++i) AddItem(*folder, i, i);
        folder->Close();
    });
    BackUp(*archive.Open(MODE_APPEND), 200, [&](ItemWriter& backup) {
        const auto folder = backup.CreateChild(1, {u"folder"});
        // A reference names its target by the path and by 100, the time of the first backup.
        for (uint64_t i = 0; i < folder_size; ++i)
            folder->AddChildReference({u"Session/folder/" + MakeName("item", i), 0, 100});
        folder->Close();
    });
    database.Run("begin");
    // The names in this table play the part of the second backup: joined with items, each finds
    // the row it refers to.
    database.Run("create table refs (name text)");
    for (uint64_t i = 0; i < folder_size; ++i)
        database.Add(MakeName("item", i), 0, MakeProperties(i));
    database.Run("insert into refs select name from items");
    database.Run("commit");

    uint64_t our_count = 0, their_count = 0;
    const auto compare = [&](const char* what, const std::string& condition, auto read) {
        Bench::Compare(
            what,
            [&] {
                const auto session = archive.Open();
                // Reads the backup of time 200, which holds nothing but references below its
                // folder. Session and folder are opened before the clock starts.
                const auto folder = OpenBackup(*session, 200)->GetChild({u"folder"});
                return Time([&] { our_count = read(*folder); });
            },
            [&] { return Time([&] { their_count = database.Select(condition); }); }, 3);
        CheckEqual(our_count, their_count);
    };
    // Ours gives a fixed 1, so the check demands that SQLite finds exactly one item. The item has
    // to exist, so the folder needs more than 40,000.
    compare("one reference", "where i.name = 'item40000'", [](const ItemReader& folder) {
        Bench::Use(ReadItemProperties(*folder.GetChild({u"item40000"}), 1));
        return 1;
    });
    compare("50,000 references", "join refs on refs.name = i.name", ReadChildren);
}

void CompareBackups(const char* what, uint32_t mode) {
    constexpr int64_t kBackups = 100;
    Archive archive;
    Database database;
    for (int64_t time = 1; time <= kBackups; ++time) {
        // Every backup gets a session of its own, opened in the given mode; that mode is all that
        // differs between the two calls in main.
        BackUp(*archive.Open(mode), time, [](ItemWriter& backup) { AddItem(backup, 0, 0); });
        database.Add(kSessionItemName, 0, MakeProperties(time));
    }
    uint64_t our_count = 0, their_count = 0;
    Bench::Compare(
        what,
        [&] {
            const auto place = archive.OpenPlace(MODE_READ);
            return Time([&] {
                const StorageSession session(place, MODE_READ);
                // Set back in each run, because the loop below adds to it.
                our_count = 0;
                const auto root = session.GetResolver()->GetRoot();
                // A backup counts as 1 if its properties hold a size, which BackUp writes for
                // each, so 100 are expected. Looking for the key makes sure that the properties
                // are really read.
                for (auto i = root->GetChildren(); i->IsValid(); i->MoveNext())
                    our_count += ReadItemProperties(*i->GetValue(), 0).contains("Size");
            });
        },
        [&] { return Time([&] { their_count = database.Select(""); }); });
    CheckEqual(our_count, their_count);
}

}  // namespace

int main() {
    Bench::PrintHead("a million items", "SQLite");
    CompareItems(1000, 1000);

    Bench::PrintHead("references into a folder of 50,000", "SQLite");
    CompareReferences(50'000);

    Bench::PrintHead("open and list 100 backups", "SQLite, open");
    CompareBackups("in one chain", MODE_APPEND);
    CompareBackups("in 100 chains", MODE_APPEND_NEW);
}
