/*
 * Checks the reader that presents a backup, stored as rows in several ranked databases, as a tree
 * of items with properties, children, references and blobs. Each test fills a Bunch with
 * hand-written rows, opens item 1 of database 0 and walks or searches down from there. Rank tables
 * tell which databases to look in, so rows are often planted where they must not be found. Later
 * tests turn to damaged rows, large properties, very deep trees and readers shared by threads.
 */
#include "archive/storages/ranked/item_reader.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <thread>

#include "archive/items/readers/item_by_uid_finder.h"
#include "archive/items/readers/reference_properties.h"
#include "archive/places/stream_names.h"
#include "archive/storages/name_hash.h"
#include "archive/storages/ranked/schema.h"
#include "support/item_tree.h"
#include "support/memory_place.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

constexpr uint32_t kDamaged = 0x4000D, kUnknownName = 0x15D000B;

// A bunch with a backup, item 1 of database 0. Tests write the other rows, {0} being the database.
class Bunch {
public:
    // Creates the tables of the main database and then those of the ranked ones, and adds the one
    // row that Open relies on. The columns of items are id, rank, type, backup time and name.
    explicit Bunch(uint32_t archive_version = 5) : archive_version_(archive_version) {
        CreateMainItemTables(main_database_);
        CreateMainArchiveTables(main_database_, archive_version);
        CreateBunchRankTables(*access_.Databases, archive_version);
        Write(0, {"INSERT INTO {0}.items VALUES(1,0,-2147483647,100,'Session')"});
        // The rows of the tests use these numbers for names: 3 is Size and 7 is Owner. Any other
        // number is unknown to the resolver.
        Resolver->GetPropertyNameEncoder()->Register("Size", 3);
        Resolver->GetPropertyNameEncoder()->Register("Owner", 7);
    }

    void Write(uint32_t rank, std::initializer_list<const char*> statements) {
        for (const char* const statement : statements)
            access_.Databases->GetDatabase(rank).ExecuteStatement(statement);
    }

    void WriteBlobs(uint32_t rank, const std::string& bytes) {
        access_.BlobWriter->WriteBlock(GetRankBlobStreamName(rank),
                                       *ToBuffer(bytes.data(), bytes.size()));
        access_.BlobWriter->Close();
    }

    // Makes a new BunchItems on each call, so a reader from a second call does not share that
    // object with the first.
    std::shared_ptr<ItemReader> Open() const {
        return CreateSqliteHierarchicalItemReader(
            std::make_shared<BunchItems>(bunches_, 1, Resolver, archive_version_), 1, 0,
            {kSessionItemName, kSessionItemType, 100});
    }

    const std::shared_ptr<ItemByUidFinder> Finder = std::make_shared<ItemByUidFinder>();
    const std::shared_ptr<LinkResolver> Resolver = std::make_shared<LinkResolver>(Finder);

private:
    // Members are initialised in the order of their declaration. bunches_ needs main_database_ and
    // place_, and access_ needs bunches_, so this order must stay.
    const uint32_t archive_version_;
    const Data::Database main_database_ = Data::OpenReadWriteDatabase(u":memory:");
    const std::shared_ptr<ArchivePlace> place_ =
        OpenMemoryPlace(std::make_shared<MemoryStreams>(), MODE_APPEND_NEW);
    const std::shared_ptr<BunchProvider> bunches_ = std::make_shared<BunchProvider>(
        place_, nullptr, main_database_, std::make_shared<FileMirroringEngine>(place_));
    const WritableBunchAccess access_ = bunches_->GetWritableBunch(1);
};

// Gives 0 when nothing is thrown, which the tests use to tell success.
uint32_t ReadError(const std::function<void()>& read) { return ThrownError(read).GetCode(); }

using Names = std::vector<std::string>;

TEST(RankedItemReader, FindsPropertiesWhereTheirRankLeads) {
    // The columns of attributes are item id, item rank, property rank, name, type and value.
    // Properties may lie in another database than their item: those of rank 5 of item 1 are in
    // database 3, and those of item 4, which lives in database 2, are in database 1. The rows with
    // 99 differ from the wanted ones in just one rank and must be passed over.
    Bunch bunch;
    bunch.Write(0, {"INSERT INTO {0}.attributesRanks VALUES(1,0),(1,5)",
                    "INSERT INTO {0}.attributes VALUES(1,0,0,3,2,10)",
                    "INSERT INTO {0}.childrenRanks VALUES(1,2)"});
    bunch.Write(1, {"INSERT INTO {0}.attributes VALUES(4,2,0,3,2,20),(4,1,0,3,2,99)"});
    bunch.Write(2, {"INSERT INTO {0}.items VALUES(4,2,6,100,'disk')",
                    "INSERT INTO {0}.children VALUES(4,1,0)",
                    "INSERT INTO {0}.attributesRanks VALUES(4,0)"});
    bunch.Write(3, {"INSERT INTO {0}.attributes VALUES(1,0,5,3,2,50),(1,0,3,3,2,99)"});

    const auto backup = bunch.Open();
    EXPECT_EQ(backup->GetPropertyRanks(), (std::vector<uint32_t>{0, 5}));
    EXPECT_EQ(ReadItemProperties(*backup, 0), (PropertyTree{{"Size", uint64_t{10}}}));
    EXPECT_EQ(ReadItemProperties(*backup, 5), (PropertyTree{{"Size", uint64_t{50}}}));
    const auto disk = backup->GetChild({u"disk"});
    ASSERT_TRUE(disk);
    EXPECT_EQ(disk->GetUid(), (ItemUid{u"disk", 6, 100}));
    EXPECT_EQ(disk->GetRank(), 2);
    EXPECT_EQ(ReadItemProperties(*disk, 0), (PropertyTree{{"Size", uint64_t{20}}}));
    // Item 4 has no rows of rank 1. Reading them is an error and does not give an empty tree.
    EXPECT_FALSE(disk->HasProperties(1));
    EXPECT_EQ(ReadError([&] { ReadItemProperties(*disk, 1); }), 0x15E001C);
}

TEST(RankedItemReader, ReadsValuesByTheirTypeAndNamesByTheArchiveVersion) {
    // Version 2 keeps property names as text in the rows, version 3 as numbers. The statement
    // turns the numbers into text for version 2 and changes nothing for version 3.
    const struct {
        uint32_t archive_version;
        const char* names;
    } cases[] = {
        {2, "UPDATE {0}.attributes SET name=CASE name&65535 WHEN 3 THEN 'Size' ELSE 'Owner' END"},
        {3, "UPDATE {0}.attributes SET name=name"},
    };
    for (const auto& c : cases) {
        Bunch bunch(c.archive_version);
        // 65539 is 65536 + 3, so its low 16 bits mean Size as well. Its row comes before the one
        // with 3, so its -1, read as an unsigned number, wins over the 8.
        bunch.Write(
            0, {"INSERT INTO {0}.attributes VALUES(1,0,0,7,3,'ren'||char(233)),(1,0,0,65539,2,-1),"
                "(1,0,0,3,2,8),(1,0,1,3,1,5),(1,0,1,7,4,1)",
                c.names});
        // Properties of rank 1 come from database 1 alone. Had the rows of rank 1 in database 0
        // counted, Size would be 5 and not the two bytes 10 and 0.
        bunch.Write(
            1, {"INSERT INTO {0}.attributes VALUES(1,0,1,3,5,x'0a00'),(1,0,1,7,-6,'x')", c.names});
        const auto backup = bunch.Open();
        EXPECT_EQ(ReadItemProperties(*backup, 0),  // of two with one name the first counts
                  (PropertyTree{{"Owner", Common::String(u"ren\u00e9")}, {"Size", ~uint64_t{0}}}));
        EXPECT_EQ(
            ReadItemProperties(*backup, 1),
            (PropertyTree{{"Owner", Common::String(u"x")}, {"Size", std::vector<uint8_t>{10, 0}}}));
    }
}

TEST(RankedItemReader, ListsLargeFoldersInTheirOrderWithPropertiesAndReferencesLast) {
    Bunch bunch;
    bunch.Write(0, {"INSERT INTO {0}.childrenRanks VALUES(1,1),(1,3)",
                    "INSERT INTO {0}.childrenRefs VALUES(1,'old','Session/old',50)"});
    // Neighbours stand side by side, but for one item of somebody else and a gap.
    bunch.Write(1,
                {"WITH n(i) AS (VALUES(1) UNION ALL SELECT i+1 FROM n WHERE i<250) "
                 "INSERT INTO {0}.items SELECT i+50*(i>120),1,5,100,'file'||i FROM n",
                 "INSERT INTO {0}.children SELECT itemId,CASE itemId WHEN 7 THEN 99 ELSE 1 END,0 "
                 "FROM {0}.items",
                 "INSERT INTO {0}.attributes SELECT itemId,1,1,3,2,itemId FROM {0}.items",
                 "INSERT INTO {0}.attributes SELECT itemId,1,1,7,3,name FROM {0}.items",
                 "INSERT INTO {0}.attributesRanks SELECT itemId,1 FROM {0}.items"});
    bunch.Write(3, {"INSERT INTO {0}.items VALUES(9,3,5,100,'last')",
                    "INSERT INTO {0}.children VALUES(9,1,0)"});
    // The reference points to an item of an older backup, of time 50, so that tree must be set as
    // the root before the reference is opened.
    ItemTree old({.Children = {{.Uid = {u"Session", kSessionItemType, 50},
                                .Children = {{.Uid = {u"old", 5, 50}}}}}});
    const auto root = std::make_shared<ItemTree>(std::move(old))->OpenRoot();
    bunch.Resolver->SetRoot(root);

    std::vector<std::shared_ptr<ItemReader>> items;
    const auto backup = bunch.Open();
    for (const auto children = backup->GetChildren(); children->IsValid(); children->MoveNext())
        items.push_back(children->GetValue());
    // Of the 250 rows in database 1, number 7 belongs to parent 99, which leaves 249. The item
    // "last" from database 3 and the reference make 251.
    ASSERT_EQ(items.size(), 251);
    EXPECT_EQ(items[249]->GetUid().FullPath, u"last");
    // A reference takes its type from the item it points to, but shows the time of the backup it
    // stands in, 100 and not 50.
    EXPECT_EQ(items[250]->GetUid(), (ItemUid{u"old", 5, 100}));
    EXPECT_TRUE(IsReference(ReadItemProperties(*items[250], kComputedPropertiesRank)));

    // In any order, and when all else is gone.
    for (size_t i = 0; i < 249; ++i) {
        // 100 and 249 have no common factor, so this visits each number once, in jumps of 100: 0,
        // 100, 200, 51 and so on.
        const size_t number = i * 100 % 249;
        // Moving the item out frees it at the end of the round, so those still waiting must not
        // depend on a neighbour.
        const auto item = std::move(items[number]);
        // Names count from 1 and file7 is missing, so number 5 is file6 and number 6 is file8.
        const auto name = "file" + std::to_string(number + (number < 6 ? 1 : 2));
        EXPECT_EQ(Common::Utf8FromUtf16(item->GetUid().FullPath), name);
        EXPECT_EQ(item->GetPropertyRanks(), std::vector<uint32_t>{1});
        EXPECT_EQ(GetTreeProperty<std::string>(ReadItemProperties(*item, 1), "Owner"), name);
        EXPECT_FALSE(item->GetChildren()->IsValid());
    }
}

TEST(RankedItemReader, FindsChildrenByNameAndOpensNoOthers) {
    Bunch bunch;
    bunch.Write(0, {"INSERT INTO {0}.childrenRanks VALUES(1,1),(1,2)",
                    "INSERT INTO {0}.childrenRefs VALUES(1,'a','Session/x/a',50),"
                    "(1,'gone','Session/x/gone',50)"});
    bunch.Write(1, {"INSERT INTO {0}.items VALUES(1,1,5,100,'a'),(2,1,5,70,'b')",
                    "INSERT INTO {0}.children VALUES(1,1,0),(2,1,0)"});
    bunch.Write(2, {"INSERT INTO {0}.items VALUES(1,2,5,90,'b'),(2,2,5,100,'A')",
                    "INSERT INTO {0}.children VALUES(1,1,0),(2,1,0)"});
    // One that is damaged does not hide the others.
    bunch.Write(1, {"PRAGMA foreign_keys=OFF", "INSERT INTO {0}.children VALUES(3,1,0)"});
    // Item 3 has a row in children but none in items, and the searches below must get past it.
    const auto backup = bunch.Open();
    // Gives the backup time of the child found, or 0 if there is none. A time of 0 in the request
    // accepts any backup.
    const auto find_time = [&](const char16_t* name, int64_t time) -> int64_t {
        const auto child = backup->GetChild({.FullPath = name, .BackupTime = time});
        return child ? child->GetUid().BackupTime : 0;
    };
    EXPECT_EQ(find_time(u"a", 0), 100);  // not the reference
    // Both databases have a "b". Without a time the one in database 1 is taken, and with 90 the
    // search must go on to database 2.
    EXPECT_EQ(find_time(u"b", 0), 70);
    EXPECT_EQ(find_time(u"b", 90), 90);
    EXPECT_EQ(find_time(u"b", 91), 0);
    EXPECT_EQ(find_time(u"x", 0), 0);
    // There is no root yet, so whatever is opened fails.
    EXPECT_EQ(ReadError([&] { backup->GetChild({u"gone"}); }), 0x165000C);
    // Time 50 rules out the item "a" of time 100 and leaves the reference, whose opening fails.
    EXPECT_EQ(ReadError([&] { find_time(u"a", 50); }), 0x165000C);
    // The time does not match, so the reference is not opened and no error comes up.
    EXPECT_EQ(find_time(u"gone", 51), 0);

    // References may be many. Whoever follows one to an item doesn't wait for those beside it.
    bunch.Write(0, {"DROP TABLE {0}.childrenRefs"});
    // With the table dropped, any query for references would throw. Finding the item shows that
    // none was made.
    EXPECT_TRUE(bunch.Open()->GetChild({u"a"}));
}

TEST(RankedItemReader, TellsNamesWithOneHashApart) {
    std::map<uint32_t, std::string> names;  // by their hashes, which differ each time
    std::string first, second;
    // Multiplying by an odd number modulo 2^64 never gives the same result for two different i, so
    // a hash that is already known means two different names. With 32 bits this takes some 80'000
    // names on average. The loop ends with the colliding pair in first and second.
    for (uint64_t i = 1; first.empty(); ++i) {
        second = std::to_string(i * 0x9E3779B97F4A7C15);
        const auto [known, is_new] = names.emplace(HashName(Common::Utf16FromUtf8(second)), second);
        if (!is_new) first = known->second;
    }
    for (const bool are_references : {false, true})
        for (const bool are_both_there : {false, true}) {
            Bunch bunch;
            const auto add = [&](const std::string& name) {
                const std::string row = are_references
                                            ? "childrenRefs VALUES(1,'" + name + "','Session/x',50)"
                                            : "items VALUES(NULL,1,5,100,'" + name + "')";
                // The bool serves as the rank: references go to database 0, items to database 1.
                bunch.Write(!are_references, {("INSERT INTO {0}." + row).c_str()});
            };
            add(first);
            if (are_both_there) add(second);
            bunch.Write(0, {"INSERT INTO {0}.childrenRanks VALUES(1,1)"});
            // Gives the items their parent. In the rounds with references the table items is empty
            // here, and nothing is added.
            bunch.Write(1, {"INSERT INTO {0}.children SELECT itemId,1,0 FROM {0}.items"});
            const auto backup = bunch.Open();
            const auto is_found = [&](const std::string& name) {
                std::shared_ptr<ItemReader> item;
                const auto find = [&] { item = backup->GetChild({Common::Utf16FromUtf8(name)}); };
                // The error counts as found, because it appears only when a reference matched and
                // was to be opened.
                return ReadError(find) == 0x165000C || item;  // no reference opens without a root
            };
            EXPECT_TRUE(is_found(first));
            // If only the hash were compared, the second name would lead to the first item even
            // when it was not written.
            EXPECT_EQ(is_found(second), are_both_there);
        }
}

TEST(RankedItemReader, ReadsBlobsFromTheirPlaces) {
    Bunch bunch;
    // The columns are item id, tag, rank, offset and size. Tag 1 starts at offset 3 of "...blob12"
    // and takes 4 bytes, "blob". Tag 2 wants 100 bytes from offset 7, where only "12" is left. Tag
    // 9 is empty.
    bunch.Write(0, {"INSERT INTO {0}.blobs VALUES(1,1,2,3,4),(1,2,2,7,100),(1,9,0,0,0)"});
    bunch.WriteBlobs(2, "...blob12");
    const auto backup = bunch.Open();
    EXPECT_EQ(backup->GetBlobs(), (std::vector<BlockInfo>{{1, 2}, {2, 2}, {9, 0}}));
    const auto read = [&](uint8_t tag) {
        const auto stream = backup->ReadBlob(tag);
        std::string text;
        // Either a null buffer or an empty one ends the stream.
        while (const auto buffer = stream->Read(100)) {
            if (buffer->GetDataSize() == 0) break;
            text.append(reinterpret_cast<const char*>(buffer->GetData()), buffer->GetDataSize());
        }
        return text;
    };
    EXPECT_EQ(read(1), "blob");
    EXPECT_EQ(read(9), "");
    EXPECT_EQ(ReadError([&] { read(2); }), 0x40002);  // a cut stream is no short blob
    // A tag without a row is an error, unlike tag 9, which has a row with size 0.
    EXPECT_EQ(ReadError([&] { read(3); }), 0x15E001D);
}

TEST(RankedItemReader, TellsDamageAndEndsWalks) {
    const struct {
        const char* what;
        std::initializer_list<const char*> statements;  // in database 1, with items 1 and 2
        uint32_t error;
    } cases[] = {
        {"sound", {}, 0},
        {"no row", {"DELETE FROM {0}.items WHERE itemId=1"}, 0x1630003},
        {"below itself",
         {"INSERT INTO {0}.childrenRanks VALUES(1,1)", "INSERT INTO {0}.children VALUES(1,1,1)"},
         kDamaged},
        {"below its child",
         {"INSERT INTO {0}.childrenRanks VALUES(1,1),(2,1)",
          "INSERT INTO {0}.children VALUES(2,1,1),(1,2,1)"},
         kDamaged},
        {"no such database", {"INSERT INTO {0}.childrenRanks VALUES(1,4)"}, kDamaged},
    };
    for (const auto& c : cases) {
        Bunch bunch;
        bunch.Write(0, {"INSERT INTO {0}.childrenRanks VALUES(1,1)"});
        bunch.Write(1, {"DROP TABLE {0}.children",  // so that an item can have two parents
                        "CREATE TABLE {0}.children(itemId, parentId, parentRank)",
                        "INSERT INTO {0}.items VALUES(1,1,5,100,'a'),(2,1,5,100,'b')",
                        "INSERT INTO {0}.children VALUES(1,1,0)"});
        // Runs after the common rows, so each case spoils a tree that was sound until then.
        bunch.Write(1, c.statements);
        // The walk has no limit of its own. In the cases with a cycle only an error from the
        // reader can end it.
        const std::function<void(const ItemReader&)> walk = [&](const ItemReader& item) {
            for (const auto items = item.GetChildren(); items->IsValid(); items->MoveNext())
                walk(*items->GetValue());
        };
        EXPECT_EQ(ReadError([&] { walk(*bunch.Open()); }), c.error) << c.what;
    }
}

TEST(RankedItemReader, DamageHitsOnlyItsItem) {
    Bunch bunch;
    bunch.Write(0, {"INSERT INTO {0}.childrenRanks VALUES(1,1)"});
    // The second item has a property with the name 4, which is not registered.
    bunch.Write(1, {"INSERT INTO {0}.items VALUES(1,1,5,100,'a'),(2,1,5,100,'b'),(3,1,5,100,'c')",
                    "INSERT INTO {0}.children VALUES(1,1,0),(2,1,0),(3,1,0)",
                    "INSERT INTO {0}.attributes VALUES(1,1,1,3,2,1),(2,1,1,4,2,2),(3,1,1,3,2,3)"});
    Names results;
    const auto backup = bunch.Open();
    for (const auto items = backup->GetChildren(); items->IsValid(); items->MoveNext()) {
        const auto item = items->GetValue();
        // Even if the properties of neighbours are fetched together, the error must come up at
        // item 2 alone, and the walk must go on to item 3.
        const uint32_t error = ReadError([&] { ReadItemProperties(*item, 1); });
        results.push_back(error == 0 ? "read" : error == kUnknownName ? "unknown name" : "?");
    }
    EXPECT_EQ(results, (Names{"read", "unknown name", "read"}));
}

// Large properties are not read ahead without limit, and those of one item come whole.
TEST(RankedItemReader, ReadsLargeProperties) {
    Bunch bunch;
    bunch.Write(0, {"INSERT INTO {0}.childrenRanks VALUES(1,1)"});
    bunch.Write(1, {"WITH n(i) AS (VALUES(1) UNION ALL SELECT i+1 FROM n WHERE i<8) "
                    "INSERT INTO {0}.items SELECT i,1,5,100,'file'||i FROM n",
                    "INSERT INTO {0}.children SELECT itemId,1,0 FROM {0}.items",
                    "INSERT INTO {0}.attributes SELECT itemId,1,1,3,5,zeroblob(40000+itemId) "
                    "FROM {0}.items",
                    "INSERT INTO {0}.attributes SELECT itemId,1,1,7,5,zeroblob(3000000) "
                    "FROM {0}.items WHERE itemId=5"});
    std::vector<std::shared_ptr<ItemReader>> items;
    const auto backup = bunch.Open();
    for (const auto children = backup->GetChildren(); children->IsValid(); children->MoveNext())
        items.push_back(children->GetValue());
    // Goes through all the items once and then back to some, so properties must be readable again
    // after others, and the 3'000'000 bytes of item 5, have been read in between.
    for (const size_t i : {0, 1, 2, 3, 4, 5, 6, 7, 6, 2, 4, 0}) {
        const auto properties = ReadItemProperties(*items[i], 1);
        // Index 4 is item 5, the only one with an Owner besides its Size. Index i is item i + 1,
        // hence the size 40001 + i.
        EXPECT_EQ(properties.size(), i == 4 ? 2 : 1);
        EXPECT_EQ(GetTreeProperty<std::vector<uint8_t>>(properties, "Size").size(), 40001 + i);
    }
}

TEST(RankedItemReader, DeepFoldersFitTheStack) {
    Bunch bunch;
    bunch.Write(0, {"INSERT INTO {0}.childrenRanks VALUES(1,1)"});
    // Item 10000 lies in the backup, and each item below it is the child of the one with the next
    // higher number. The walk goes down from 10000 to 1, which has no children.
    bunch.Write(1, {"WITH n(i) AS (VALUES(1) UNION ALL SELECT i+1 FROM n WHERE i<10000) "
                    "INSERT INTO {0}.items SELECT i,1,5,100,'d' FROM n",
                    "INSERT INTO {0}.children SELECT itemId,itemId+1,1 FROM {0}.items "
                    "WHERE itemId<10000",
                    "INSERT INTO {0}.children VALUES(10000,1,0)",
                    "INSERT INTO {0}.childrenRanks SELECT itemId,1 FROM {0}.items WHERE itemId>1"});
    auto item = bunch.Open();
    size_t depth = 0;
    // The variable item keeps just the deepest reader, and items ends with the loop. The readers
    // above can live on only through the ones below them.
    for (auto items = item->GetChildren(); items->IsValid(); items = item->GetChildren(), ++depth)
        item = items->GetValue();
    EXPECT_EQ(depth, 10000);

    // If freeing a reader freed its parent from within, 10'000 nested calls would have to share
    // 262'144 bytes, about 26 each. So the chain must be released without recursion.
    pthread_attr_t small_stack;
    pthread_attr_init(&small_stack);
    pthread_attr_setstacksize(&small_stack, 256 * 1024);
    const auto free_item = [](void* last) -> void* {
        static_cast<std::shared_ptr<ItemReader>*>(last)->reset();
        return nullptr;
    };
    pthread_t thread;
    ASSERT_EQ(pthread_create(&thread, &small_stack, free_item, &item), 0);
    // The thread works on the local variable item, so it must end before this function does.
    pthread_join(thread, nullptr);
}

TEST(RankedItemReader, ThreadsShareWhatIsRead) {
    Bunch bunch;
    bunch.Write(0, {"INSERT INTO {0}.childrenRanks VALUES(1,1)"});
    bunch.Write(1, {"WITH n(i) AS (VALUES(1) UNION ALL SELECT i+1 FROM n WHERE i<150) "
                    "INSERT INTO {0}.items SELECT i,1,5,100,'file'||i FROM n",
                    "INSERT INTO {0}.children SELECT itemId,1,0 FROM {0}.items",
                    "INSERT INTO {0}.attributes SELECT itemId,1,1,3,2,itemId FROM {0}.items"});
    const auto backup = bunch.Open();
    std::vector<std::shared_ptr<ItemReader>> items;
    for (const auto children = backup->GetChildren(); children->IsValid(); children->MoveNext())
        items.push_back(children->GetValue());
    std::atomic<uint64_t> sum = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            // All threads use the same readers and the same backup at once, and so may ask for the
            // same properties at the same time.
            for (const auto& item : items) {
                sum += GetTreeProperty<uint64_t>(ReadItemProperties(*item, 1), "Size");
                if (backup->GetChild(item->GetUid())) ++sum;
            }
        });
    // Destroying a jthread joins it, so the sum is final before it is compared.
    threads.clear();
    // Each thread adds the sizes 1 to 150, which make 11'325, and 1 for each of the 150 children
    // found by name: 11'475, and 45'900 for four threads.
    EXPECT_EQ(sum, 4 * (150 * 151 / 2 + 150));
}

}  // namespace
}  // namespace VizOdiziv
