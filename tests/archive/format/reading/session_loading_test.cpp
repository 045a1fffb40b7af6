/*
 * Builds archive metadata byte by byte, opens it through SessionPreloader or RiFilesInputArchive
 * and checks which sessions, items and errors come out. Pack, Block and Record nest into Header,
 * Tree and End; MetadataFile puts the record strings into units, and Opened runs the reading
 * sequence on the bytes. The earlier tests use well-formed or impossible records. The later ones
 * cut, zero or flip bytes of good files, and CheckAppend continues such a file in the writer's
 * order: padding, revert units, a closing record, a new backup. A changed file is opened anew, as
 * Opened reads the sessions once, in its constructor.
 */
#include "archive/format/reading/session_loading.h"

#include <gtest/gtest.h>

#include <random>

#include "archive/format/reading/files_input_archive.h"
#include "archive/format/reading/input_item.h"
#include "archive/format/records/shared_values.h"
#include "support/file_driver.h"
#include "support/packed_units.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

// ---- Metadata, made by hand

std::string Pack(const std::string& bytes) { return bytes; }
// A number goes in as its bytes in memory, as wide as its type, so callers spell out u16, u32 or
// u64 to fix the layout. A literal such as "abc" is not arithmetic and takes the string overload,
// which adds neither length nor terminator.
template <class T>
requires std::is_arithmetic_v<T> std::string Pack(T number) {
    return {reinterpret_cast<const char*>(&number), sizeof number};
}
// Needs at least two arguments, so that the overloads for one argument end the recursion: Pack(a,
// b, c) is Pack(a) + Pack(b, c).
template <class First, class Second, class... Rest>
std::string Pack(const First& first, const Second& second, const Rest&... rest) {
    return Pack(first) + Pack(second, rest...);
}

using u16 = uint16_t;
using u32 = uint32_t;
using u64 = uint64_t;

// Four bytes of length stand before the data: Block("abc") has 7 bytes, Block("") is four zero
// bytes.
std::string Block(const std::string& data) { return Pack(u32(data.size()), data); }
// Tags below kFirstSizedTag get no length, so their data must have the exact layout that the
// reader expects; the others are wrapped in a Block.
std::string Record(u16 tag, const std::string& data = {}) {
    return Pack(tag, tag < kFirstSizedTag ? data : Block(data));
}
std::string End(u64 last_id, u16 tag = MD_SESSION_END) { return Record(tag, Pack(last_id)); }

// The GUID record takes 22 bytes: 2 of tag, 4 of length and 16 of data. A test below cuts off just
// these to get a start record without a GUID, so a change here must keep that number in step.
std::string Header(u16 version = 0x205, const std::string& options = {}) {
    return Record(MD_SESSION_GUID, std::string(16, 'g')) +
           Record(MD_SESSION_START, Pack(version, u64{1'700'000'000'000}, int16_t{-60}, u16{1})) +
           Record(MD_ARCHIVE_OPTIONS, options);
}

// A vector may have an element type that is still incomplete here, which lets an item hold its own
// children by value.
struct TreeItem {
    u64 id;
    std::vector<TreeItem> children;
};
// Writes the ids of a level together in one block, then one block per item in the same order, with
// the item's own children nested behind its attributes. Without items only the empty id block is
// left. The attributes are the same for each item, so tests can tell items apart by id alone.
std::string Children(const std::vector<TreeItem>& items) {
    std::string ids, records;
    for (const TreeItem& item : items) {
        ids += Pack(item.id);
        const std::string attributes =
            Pack(u32{1}, u32{7}, u16{3}, "abc", Block("non-resident"), u32{20}, u64{0}, u32{9});
        records += Block(attributes + Children(item.children));
    }
    return Block(ids) + records;
}
// Hangs the children below the anchor. The path names ancestors from the top down and ends with
// the anchor itself: Tree(9, {5, 9}, ...) says that 9 is below 5. An empty path tells nothing of
// where the anchor is.
std::string Tree(u64 anchor, const std::vector<u64>& path, const std::vector<TreeItem>& children) {
    std::string items;
    for (const u64 id : path) items += Pack(id, Block(Pack(u32{0}, u32{0}, ~u32{0})));
    return Record(MD_TREE_ROOT, Pack(anchor, Block(items), Children(children)));
}

struct MetadataFile : UnitFile {
    // Each string becomes one unit, so a test decides by the grouping of its records what a single
    // damaged unit takes away.
    explicit MetadataFile(const std::vector<std::string>& units = {},
                          CompressionType compression = COMPRESSION_ZLIB)
        : UnitFile(128) {
        for (const std::string& records : units)
            offsets.push_back(Add(BLOCK_TYPE_METADATA, MakePiece(records), compression));
    }
    // The new units are built in a file of their own and only their bytes are taken over. Their
    // positions are not added to offsets, which therefore still describes the units given to the
    // constructor.
    void Append(const std::vector<std::string>& units) {
        bytes += MetadataFile(units, COMPRESSION_STORED).bytes;
    }

    std::vector<u64> offsets;  // of the first units
};

// An archive as it is opened.
struct Opened {
    // The version is set before the sessions are read. If no session is found, total stays null
    // and links empty, but result is set, so callers that can meet such a file test total first.
    explicit Opened(const MetadataFile& units) : file(units.bytes.data(), units.bytes.size()) {
        manager.SetVersion(0x205);
        result = preloader.PreloadSessions();
        if (!preloader.GetLastSession()) return;
        total = preloader.GetTotalSession();
        total->CollectLinks(LINK_VERSION, links);
    }

    // Needs a non-null total. It passes on the error thrown for an item whose children may be
    // lost, which some tests rely on.
    std::vector<u64> GetChildIds(u64 id) const {
        MulitiInputChildren children;
        total->AddChildren(id, children);
        std::vector<u64> ids;
        for (ChildCursor cursor; children.Next(cursor);) ids.push_back(GetChildId(cursor));
        return ids;
    }

    // The order of these three matters: members are initialized as declared, and manager takes
    // file, as preloader takes manager.
    Common::buf_ifile file;
    InputStreamManager manager{file, true, 16 << 20};
    SessionPreloader preloader{manager};
    std::vector<LinkRecord> links;
    PreloadSessionResult result;
    std::unique_ptr<InputSession> total;
};

using Ids = std::vector<u64>;

// ---- Whole archives

// The units of two sessions with records of every kind.
std::vector<std::string> MakeEveryRecord() {
    // Holds the links 11 to 3 and 12 to 4, then the same pairs reversed, then positions of the
    // targets. Item 3 has a unit and an offset there, 640 and 44. Item 4 comes in the tail with an
    // offset only, 99, and is expected in the unit of the record itself.
    const std::string first_links =
        Pack(Block(Pack(u64{11}, u64{3}, u64{12}, u64{4})),
             Block(Pack(u64{3}, u64{11}, u64{4}, u64{12})), Block(Pack(u64{3}, u64{640}, u32{44})),
             Pack(u64{4}, u32{99}));
    const std::string other_links =
        Pack(Block(Pack(u64{11}, u64{2}, u64{12}, u64{2})),
             Block(Pack(u64{2}, u64{11}, u64{2}, u64{12})), Block(Pack(u64{2}, u64{0}, u32{4})));
    // The empty last block leaves the target without a position, so that ResolveLink has nothing
    // to return for item 30.
    const std::string no_position =
        Pack(Block(Pack(u64{30}, u64{2})), Block(Pack(u64{2}, u64{30})), Block(""));
    // Units 0 and 1 are the first session, units 2 to 4 the second. The tests index offsets by
    // these numbers, so a unit added here shifts them.
    return {Header(0x205, Pack(u64{1}, u32{512}, u32{0}, u16{3})),
            Tree(0, {}, {{10, {{11, {}}, {12, {}}}}}) + Record(200, "unknown") +
                Record(MD_LINKS, Pack(u16{LINK_VERSION}, first_links)) +
                Record(MD_LINKS, Pack(u16{9}, other_links)) +
                Record(MD_UNIT_INFO, Pack(u64{4096}, u64{8192}, Block(std::string(32, 'u')))) +
                Record(MD_KEY_VALUE_STORAGE, Pack(u32{0}, u16{3}, "abc")) +
                Record(MD_DATA_COUNTERS, Pack(u64{1000}, u64{50})) +
                Record(MD_DATA_END, Pack(u64{9000})) + End(12),
            Header(0x204),
            Record(MD_INVALIDATED_ITEMS, Pack(u64{11}, u64{13})) + Record(MD_CHECKPOINT) +
                Record(MD_INVALIDATED_ITEMS_2, Pack(u64{20}, u32{3}, ~u64{0}, ~u32{0})) +
                Record(MD_PARTIALLY_INVALIDATED, Pack(u64{12}, u32{2}, u32{0}, u32{7}, u32{1},
                                                      u32{8}, u64{20}, u32{1}, u32{0}, u32{1})),
            Record(MD_LINKS, Pack(u16{9}, no_position)) + Tree(10, {}, {{30, {}}}) +
                Record(MD_DATA_COUNTERS, Pack(u64{1500}, u64{60})) +
                Record(MD_DATA_END, Pack(u64{20'000})) + End(30)};
}

TEST(SessionLoading, ReadsEveryRecord) {
    const MetadataFile file(MakeEveryRecord());
    // Links are looked up by the offset of the unit that holds them: unit 1 for the first session,
    // unit 4 for the second.
    const u64 unit = file.offsets[1], second_links = file.offsets[4];
    Opened archive(file);
    const InputSession& total = *archive.total;
    EXPECT_EQ(archive.result, SF_FINISHED);
    // Version and last id come from the second session, 0x204 and 30, while 12 below is the id
    // that ended the first.
    EXPECT_EQ(total.GetFormatVersion(), 0x204);
    EXPECT_EQ(total.GetLastItemId(), 30u);
    EXPECT_EQ(archive.preloader.GetLastCompleteItemId(), 12u);
    EXPECT_EQ(archive.GetChildIds(0), Ids{10});
    EXPECT_EQ(archive.GetChildIds(10), Ids{30});  // those of its own record are known from there
    EXPECT_EQ(archive.GetChildIds(11), Ids());
    ASSERT_EQ(total.GetUnitInfoSources().size(), 1u);
    EXPECT_EQ(total.GetUnitInfoSources()[0].last_offset, 8192u);
    EXPECT_EQ(total.GetUnitInfoSources()[0].records.size, 32u);
    const uint8_t value[] = {'a', 'b', 'c'};
    EXPECT_TRUE(total.GetKeyValueStorage()->Find(SharedValues().Put(value)));

    // Counters are running totals, so the second session's 1500 replaces the 1000 before it and is
    // not added to it. Counter 3 gives the value of the last MD_DATA_END record.
    EXPECT_EQ(total.GetDataCounter(TYPE_DATA_NON_RESIDENT), 1500u);
    EXPECT_EQ(total.GetDataCounter(3), 20'000u);
    EXPECT_EQ(ThrownError([&] { total.GetDataCounter(2); }).GetCode(),
              Messages::InvalidApiUsage.code);
    // Taking 70 from 60 has to stop at 0, as an unsigned counter would otherwise wrap to a huge
    // size.
    archive.total->SubtractDataCounter(TYPE_DATA_SERVICE, 70);
    EXPECT_EQ(total.GetDataCounter(TYPE_DATA_SERVICE), 0u);
    // Item 13 is above 12, the last id of the first session, so it belongs to the second. Its own
    // share is 1500 - 1000 = 500, and in the file 20,000 - 9000 = 11,000.
    const SliceSizes sizes = total.GetSliceSizes(13);
    EXPECT_EQ(sizes.total, 1500u);
    EXPECT_EQ(sizes.own, 500u);
    EXPECT_EQ(sizes.own_in_file, 11'000u);
    EXPECT_EQ(total.GetSliceSizes(10).own, 1000u);
    // No session reaches id 31, as the last one ended at 30, and all bits set stand for an unknown
    // size.
    EXPECT_EQ(total.GetSliceSizes(31).total, ~u64{0});

    InvalidateItemsSupp& invalidation = archive.total->GetInvalidateSupp();
    // The checkpoint record follows the one that names 11, which is what makes this state differ
    // from that of 22.
    EXPECT_EQ(invalidation.IsItemInvalidated(11), ITEM_INVALIDATED_BEFORE_CHECKPOINT);
    EXPECT_EQ(invalidation.IsItemInvalidated(12), ITEM_VALID);
    // The run that starts at 20 with a count of 3 covers 20, 21 and 22, so 23 is the first valid
    // id behind it.
    EXPECT_EQ(invalidation.IsItemInvalidated(22), ITEM_INVALIDATED);
    EXPECT_EQ(invalidation.IsItemInvalidated(23), ITEM_VALID);
    // This run starts at the highest id with the highest count, so start plus count overflows; the
    // id must still be found.
    EXPECT_EQ(invalidation.IsItemInvalidated(ITEM_ID_MAX), ITEM_INVALIDATED);
    EXPECT_EQ(invalidation.GetAttributeCount(12, 1), 8u);
    // The partial record does give item 20 a count, but the item is also in the invalidated run,
    // and no count is reported for it.
    EXPECT_EQ(invalidation.GetAttributeCount(20, 0), std::nullopt);

    ASSERT_EQ(archive.links.size(), 2u);
    // The position is left empty here although the next line expects 640 and 44, so comparing link
    // records must not look at positions.
    EXPECT_EQ(archive.links[0], (LinkRecord{11, 3, {}}));
    EXPECT_EQ(archive.links[0].to_position, (UnitPosition{640, 44}));
    EXPECT_EQ(archive.links[1].to_position, (UnitPosition{unit, 99}));
    // Kinds 9 and LINK_VERSION both link item 12 in the same unit, and each must lead to its own
    // target.
    EXPECT_EQ(total.ResolveLink(9, unit, 12)->position, (UnitPosition{0, 4}));
    EXPECT_EQ(total.ResolveLink(LINK_VERSION, unit, 12)->position, (UnitPosition{unit, 99}));
    EXPECT_FALSE(total.ResolveLink(9, unit, 13));
    EXPECT_FALSE(total.ResolveLink(9, unit - 128, 12));
    EXPECT_FALSE(total.ResolveLink(9, second_links, 30));  // its position is unknown
}

TEST(SessionLoading, TellsHowTheLastSessionEnded) {
    // Item 5 is below the root and 8 below 5. The path record then adds 5, 9, 20, 21 as one line
    // of descent, so 21 is its highest id.
    const std::string tree = Tree(0, {}, {{5, {{8, {}}}}});
    const std::string whole = Header() + tree + End(8);
    const std::string path = Tree(9, {5, 9}, {{20, {{21, {}}}}});
    // The id 9 becomes a child of 5 only through the path, and only where its session did not end
    // normally. Item 8 is not counted, as it is nested in the record of 5. Where no end record
    // gives the last id, the highest id read counts: 21, or 8 if only a header follows.
    const struct {
        const char* what;
        std::vector<std::string> units;
        PreloadSessionResult result;
        u64 last_id;
        Ids children_of_5;
    } cases[] = {
        {"nothing", {}, SF_EMPTY, 0, {}},
        {"no start", {Record(MD_SESSION_GUID, "")}, SF_EMPTY, 0, {}},
        {"end", {whole}, SF_FINISHED, 8, {}},
        {"error",
         {whole, Header() + path + End(30, MD_SESSION_END_ERROR)},
         SF_INTERRUPTED,
         30,
         {9}},
        {"synchro", {whole, Header() + path + End(30, MD_SYNCHRO)}, SF_INTERRUPTED, 30, {9}},
        {"none", {whole, Header() + path}, SF_BROKEN, 21, {9}},
        {"header only", {whole, Header()}, SF_BROKEN, 8, {}},
        {"path of a whole session", {whole, Header() + path + End(30)}, SF_FINISHED, 30, {}},
        {"in the list, too", {Header() + Tree(5, {}, {{9, {}}}) + path}, SF_BROKEN, 21, {9}},
        {"next one", {Header() + path, whole}, SF_FINISHED, 21, {9}},
        {"aborted", {whole, Header() + path + Record(MD_SESSION_ABORT)}, SF_FINISHED, 8, {}},
        {"aborted before", {Header() + path + Record(MD_SESSION_ABORT), whole}, SF_FINISHED, 8, {}},
    };
    for (const auto& [what, units, result, last_id, children_of_5] : cases) {
        SCOPED_TRACE(what);
        MetadataFile file(units);
        Opened archive(file);
        EXPECT_EQ(archive.result, result);
        EXPECT_EQ(archive.total != nullptr, result != SF_EMPTY);
        // Without a session there is no total to ask, and the two checks below would dereference
        // null.
        if (!archive.total) continue;
        EXPECT_EQ(archive.total->GetLastItemId(), last_id);
        EXPECT_EQ(archive.GetChildIds(5), children_of_5);
    }
}

// The second unit has no header, yet its counters and checkpoint still take effect. Item 3 was
// invalidated before the end and the checkpoint came after it, so the state spans both units.
TEST(SessionLoading, RecordsBehindTheEndBelongToTheLastSession) {
    MetadataFile file({Header() + Record(MD_INVALIDATED_ITEMS, Pack(u64{3})) + End(8),
                       Record(MD_DATA_COUNTERS, Pack(u64{5}, u64{6})) + Record(MD_CHECKPOINT)});
    Opened archive(file);
    EXPECT_EQ(archive.total->GetDataCounter(TYPE_DATA_SERVICE), 6u);
    EXPECT_EQ(archive.total->GetInvalidateSupp().IsItemInvalidated(3),
              ITEM_INVALIDATED_BEFORE_CHECKPOINT);
}

// Growth is measured against the highest end so far, not against the session just before. The ends
// 9000, 0 and 12,000 give 9000, then 0 instead of a negative number, then 12,000 - 9000 = 3000.
TEST(SessionLoading, TellsWhatASliceAddedToTheFile) {
    MetadataFile file;
    // The first element names the pair type, from which the bare braces of the others take theirs.
    for (const auto& [id, end] : {std::pair(1, 9000), {2, 0}, {3, 12'000}})
        file.Append({Header() + Record(MD_DATA_END, Pack(u64(end))) + End(id)});
    const Opened archive(file);
    EXPECT_EQ(archive.total->GetSliceSizes(1).own_in_file, 9000u);
    EXPECT_EQ(archive.total->GetSliceSizes(2).own_in_file, 0u);
    EXPECT_EQ(archive.total->GetSliceSizes(3).own_in_file, 3000u);
}

// Impossible records must not throw; they set is_damaged and leave the sessions around them
// readable. The first three cases come after an ended session without a new start. Others have
// lengths or counts beyond their data, repeat a link kind, name an item twice in a path, give item
// 7 two parents or put the root below another item.
TEST(SessionLoading, ARecordThatCannotBeEndsTheMetadata) {
    const std::string links = Record(MD_LINKS, Pack(u16{1}, u32{0}, u32{0}, u32{0}));
    const std::string cases[] = {
        End(8),
        Tree(0, {}, {}),
        links,
        Header() + Header().substr(22),  // a second start
        Header() + Record(40),
        Header() + "x",
        Header() + Record(MD_PARTIALLY_INVALIDATED),
        Header() + Record(MD_PARTIALLY_INVALIDATED, Pack(u64{1}, ~u32{0})),
        Header() + links + links,
        Header() + Record(MD_LINKS, Pack(u16{1}, ~u32{0})),
        Header() + Record(MD_TREE_ROOT, "short"),
        Header() + Record(MD_TREE_ROOT, Pack(u64{1}, u32{1})),
        Header() + Tree(7, {7, 7}, {}),
        Header() + Tree(7, {6, 7}, {}) + Tree(7, {5, 7}, {}),
        Header() + Tree(0, {6, 0}, {}),
        Header() + Pack(u16{MD_INVALIDATED_ITEMS}, u32{100}, u64{1}),
        Header() + Pack(u16{200}, ~u32{0}),
        Header() + Pack(u16{MD_SESSION_END}, u32{1}),
    };
    // Stands on both sides of the bad unit, so item 5 must be found whatever the reader makes of
    // the middle.
    const std::string before = Header() + Tree(0, {}, {{5, {}}}) + End(5);
    for (const std::string& records : cases) {
        SCOPED_TRACE(&records - cases);
        const MetadataFile file({before, records, before});
        const Opened archive(file);
        EXPECT_TRUE(archive.preloader.GetMetadataEnd().is_damaged);
        EXPECT_EQ(archive.GetChildIds(0).front(), 5u);
    }
    // A version that is too new is thrown while opening, unlike damage. Code 0 means that nothing
    // was thrown.
    const auto open = [](const std::vector<std::string>& units) {
        const MetadataFile file(units);
        return ThrownError([&] { Opened archive(file); }).GetCode();
    };
    EXPECT_EQ(open({before, Header(0x305)}), Messages::UnsupportedArchiveVersion.code);
    EXPECT_EQ(open({Header(0x305), before}), 0u);  // no newer agent has written that
}

// The records put 2 below 1 and 1 below 2 again, which would send anyone walking the tree round
// forever. GetChild has to refuse the step from 2 back to 1.
TEST(SessionLoading, NoItemIsBelowItself) {
    const MetadataFile units(
        {Header() + Tree(0, {}, {{1, {{2, {}}}}}) + Tree(2, {}, {{1, {}}, {3, {}}}) + End(3)});
    Common::buf_ifile file(units.bytes.data(), units.bytes.size());
    RiFilesInputArchive archive(file, nullptr, std::make_shared<ArchiveOptions>());
    std::shared_ptr<InputItem> item = archive.GetRoot();
    ChildCursor cursor;
    // Two steps lead from the root to 1 and on to 2. The cursor is reset for each item, as it
    // marks a place among the children of one parent.
    for (int level = 0; level != 2; ++level) {
        ASSERT_TRUE(item->MoveToNextChild(cursor = {}));
        item = item->GetChild(cursor);
    }
    ASSERT_TRUE(item->MoveToNextChild(cursor = {}));
    EXPECT_EQ(ThrownError([&] { item->GetChild(cursor); }).GetCode(),
              Messages::MetadataReadError.code);
    // The cursor is not reset here, so it moves on from the refused child to 3.
    ASSERT_TRUE(item->MoveToNextChild(cursor));  // and hides no other
    EXPECT_EQ(item->GetChild(cursor)->GetId(), 3u);
}

// Many attributes can name one shared value by its 16-byte digest, so a small item can unfold into
// a huge one. With 65,535 bytes each, 100 references make about 6.5 MB and are accepted; 1000 make
// about 65 MB and are refused.
TEST(SessionLoading, ASmallRecordCannotFillTheMemory) {
    const std::string value(0xFFFF, 'x');
    const Md5Digest key =
        SharedValues().Put({reinterpret_cast<const uint8_t*>(value.data()), value.size()});
    const std::string attribute =
        Pack(DEDUBLICATED_RESIDENT, u16{16}, std::string(key.begin(), key.end()));
    for (const u32 count : {100, 1000}) {
        std::string item = Pack(count);
        for (u32 i = 0; i != count; ++i) item += attribute;
        // The tree record is written out by hand in the layout of Tree, because Children gives its
        // items fixed attributes.
        const MetadataFile units({Header() +
                                  Record(MD_KEY_VALUE_STORAGE, Pack(u32{0}, u16{0xFFFF}, value)) +
                                  Record(MD_TREE_ROOT, Pack(u64{0}, u32{0}, Block(Pack(u64{1})),
                                                            Block(item + Pack(u32{0}, ~u32{0})))) +
                                  End(1)});
        Common::buf_ifile file(units.bytes.data(), units.bytes.size());
        RiFilesInputArchive archive(file, nullptr, std::make_shared<ArchiveOptions>());
        ChildCursor cursor;
        ASSERT_TRUE(archive.GetRoot()->MoveToNextChild(cursor));
        EXPECT_EQ(ThrownError([&] { archive.GetRoot()->GetChild(cursor); }).GetCode(),
                  count == 100 ? 0 : Messages::MetadataReadError.code);
    }
}

TEST(SessionLoading, ChecksTheOptionsOfTheFirstSession) {
    const auto check = [](const MetadataFile& units, uint16_t schema) {
        Common::buf_ifile file(units.bytes.data(), units.bytes.size());
        return ThrownError([&] { CheckArchiveSchema(file, schema); }).GetCode();
    };
    // The options come from the first session: its version 0x205 is expected, although the second
    // one has 0x204.
    const MetadataFile units(MakeEveryRecord());
    Common::buf_ifile file(units.bytes.data(), units.bytes.size());
    const auto options = CheckArchiveOptions(file);
    EXPECT_EQ(options->GetDataPadding(), 512u);
    EXPECT_EQ(options->GetSchemaVersion(), 3u);
    EXPECT_EQ(options->GetArchiveVersion(), 0x205u);
    EXPECT_TRUE(options->IsCompressedHeader());
    EXPECT_EQ(check(units, 3), 0u);
    EXPECT_EQ(check(units, 0), Messages::UnsupportedArchiveVersion.code);
    // A file without units passes for any schema tried here, unlike the file below that has a unit
    // but no session.
    EXPECT_EQ(check(MetadataFile(), 3), 0u);

    // A wrong bit in the first one costs no backup.
    const auto session = [](u16 schema) {
        return Header(0x205, Pack(u64{3}, u32{4096}, u32{0}, schema)) + End(1);
    };
    // 0x103 is 3 with one more bit set. The second session has the schema asked for, and that is
    // enough to accept the file; two sessions that agree on 2 are refused.
    EXPECT_EQ(check(MetadataFile({session(0x103), session(3)}), 3), 0u);
    EXPECT_EQ(check(MetadataFile({session(2), session(2)}), 3),
              Messages::UnsupportedArchiveVersion.code);

    // An error of the file itself must come through as it is, not turned into a wrong version.
    FailingFile failing(MakePlainFile(units.bytes));
    EXPECT_EQ(ThrownError([&] { CheckArchiveSchema(failing, 3); }).GetCode(),
              Messages::Canceled.code);

    const MetadataFile no_session({Record(MD_CHECKPOINT)});
    Common::buf_ifile other(no_session.bytes.data(), no_session.bytes.size());
    EXPECT_EQ(ThrownError([&] { CheckArchiveOptions(other); }).GetCode(), kNoSessionError);
    // Without a session the schema counts as 0, so 3 is refused and 0 accepted.
    EXPECT_EQ(check(no_session, 3), Messages::UnsupportedArchiveVersion.code);
    EXPECT_EQ(check(no_session, 0), 0u);
}

// ---- What crashes and bad disks leave

std::vector<std::string> MakeBackup(u64 id) { return {Header(), Tree(0, {}, {{id, {}}}), End(id)}; }

// Appends a backup as the writer does, and reads it.
void CheckAppend(MetadataFile& file, u64 id) {
    {
        // An ASSERT that fails in this function ends only the function; the calling test goes on
        // with its loop.
        const Opened archive(file);
        const MetadataEnd end = archive.preloader.GetMetadataEnd();
        // The writer only appends. The offset may be beyond the present size, but must not be
        // below it, or the resize would cut off stored bytes.
        ASSERT_GE(end.offset, file.bytes.size());
        file.bytes.resize(end.offset, '\xFF');
        if (archive.total) {  // nothing comes back if the writer is killed now
            ASSERT_EQ(Opened(file).GetChildIds(0), archive.GetChildIds(0));
        }
        // Each revert unit voids one unit left by the crash. They have to come before the closing
        // record and the new backup, which must stay valid.
        for (u32 i = 0; i < end.revert_count; ++i)
            file.Add(BLOCK_TYPE_REVERT, MakePiece(""), COMPRESSION_STORED);
        // A session without an end is closed first, with the highest id known, so that the new
        // header does not start within it.
        if (archive.result == SF_BROKEN)
            file.Append({End(archive.total->GetLastItemId(), MD_SYNCHRO)});
        file.Append(MakeBackup(id));
    }
    const Opened archive(file);
    EXPECT_EQ(archive.result, SF_FINISHED);
    // Exactly one: the new backup must neither be lost nor listed twice.
    EXPECT_EQ(std::ranges::count(archive.GetChildIds(0), id), 1);
}

TEST(SessionLoading, ABackupCutAnywhereHarmsNoOther) {
    MetadataFile whole(MakeBackup(1));
    const u64 first_size = whole.bytes.size();
    whole.Append(MakeBackup(2));
    for (u64 size = first_size; size < whole.bytes.size(); ++size) {
        SCOPED_TRACE(size);
        MetadataFile file;
        file.bytes = whole.bytes.substr(0, size);
        CheckAppend(file, 3);
        // Takes off 0 to 699 bytes, depending on size, so the second cut falls in ever different
        // places of what was just appended.
        file.bytes.resize(file.bytes.size() - size % 700);  // the next one is cut as well
        CheckAppend(file, 4);
        const Opened archive(file);
        EXPECT_EQ(archive.GetChildIds(0).front(), 1u);
        EXPECT_FALSE(archive.preloader.GetMetadataEnd().is_damaged);
    }
}

// A page of zeros in the second backup is taken for data that did not reach the disk. That backup
// is lost as a whole, but nothing is reported as damaged.
TEST(SessionLoading, PagesThatAPowerCutTookAreNoDamage) {
    constexpr u64 kPage = 4096;
    // The fixed seed makes runs repeatable, and random bytes make the unit span several pages that
    // contain no page of zeros by themselves.
    std::mt19937 random(1);
    std::string noise(4 * kPage, '\0');
    for (char& byte : noise) byte = char(random());
    MetadataFile whole(MakeBackup(1));
    whole.bytes +=
        MetadataFile({Header(), Tree(0, {}, {{2, {}}}) + Record(200, noise) + End(2)}).bytes;
    for (u64 page = 0; page < whole.bytes.size(); page += kPage) {
        SCOPED_TRACE(page);
        MetadataFile file = whole;
        // Keeps the first backup whole. It has to end within the first page: otherwise the count
        // for fill_n, which is unsigned, would wrap around.
        const u64 start =
            std::max(page, whole.offsets.back() + 2 * 128);  // of what was not flushed
        std::fill_n(file.bytes.begin() + start, std::min(page + kPage, file.bytes.size()) - start,
                    '\0');
        CheckAppend(file, 3);
        const Opened archive(file);
        EXPECT_FALSE(archive.preloader.GetMetadataEnd().is_damaged);
        EXPECT_EQ(archive.GetChildIds(0), (Ids{1, 3}));
    }

    // In encrypted files a unit can have 16 bytes of its first page.
    Common::buf_ifile file(noise.data(), noise.size());
    // Both calls read the same noise; only the start differs, 16 or 128 bytes before the page
    // boundary.
    EXPECT_TRUE(InputStreamManager(file, true, 0).HasLostPage(kPage - 16, 2 * kPage));
    EXPECT_FALSE(InputStreamManager(file, true, 0).HasLostPage(kPage - 128, 2 * kPage));
}

TEST(SessionLoading, ADamagedLastUnitHarmsNoOther) {
    std::vector<std::string> units = MakeBackup(1);
    units.push_back(Header());
    const MetadataFile whole(units);
    for (u64 offset = whole.offsets.back(); offset < whole.bytes.size(); ++offset) {
        for (const bool is_cut_behind : {false, true}) {
            SCOPED_TRACE(offset);
            MetadataFile file = whole;
            file.bytes[offset] ^= 0x55;
            if (is_cut_behind) {
                // Index 1 is the tree unit of the backup. Behind the damaged header comes a unit
                // that is itself cut, so both have to be dealt with in one append.
                file.Append({MakeBackup(2)[1]});
                file.bytes.resize(file.bytes.size() - 50);
            }
            CheckAppend(file, 3);
            Ids slices = Opened(file).GetChildIds(0);
            std::erase(slices, 2);  // it may have been one
            EXPECT_EQ(slices, (Ids{1, 3}));
        }
    }
}

TEST(SessionLoading, WhatACrashLeftAndTheNextBackupMendedIsGood) {
    MetadataFile file(MakeBackup(1));
    file.Append({Header(), Tree(0, {}, {{2, {}}})});
    MetadataFile zeros = file;
    zeros.bytes.resize(file.bytes.size() + 1000);
    CheckAppend(zeros, 3);
    EXPECT_FALSE(Opened(zeros).preloader.GetMetadataEnd().is_damaged);

    // Where the unit is lost that voids another one, that does not come back.
    const u64 end = file.bytes.size();
    // One byte short, the last unit is incomplete and has to be voided by the next backup.
    file.bytes.resize(end - 1);
    CheckAppend(file, 3);
    // This byte is behind the old end, so it belongs to what CheckAppend wrote. Item 2 must stay
    // away even when that is damaged.
    file.bytes[end + 5] ^= 1;
    EXPECT_EQ(Opened(file).GetChildIds(0), (Ids{1, 3}));
}

TEST(SessionLoading, ADamagedUnitHidesNoOtherBackup) {
    std::vector<std::string> units;
    for (const u64 id : {1, 2, 3, 4})
        for (const std::string& unit : MakeBackup(id)) units.push_back(unit);
    const MetadataFile whole(units);
    // Each backup has three units, so units 3 to 5 are backup 2. Whether it survives depends on
    // the byte flipped, hence it is taken out before the comparison.
    const u64 start = whole.offsets[3], end = whole.offsets[6];
    for (u64 offset = start; offset < end; ++offset) {
        SCOPED_TRACE(offset);
        MetadataFile file = whole;
        file.bytes[offset] ^= 0x10;
        const Opened archive(file);
        Ids slices = archive.GetChildIds(0);
        std::erase(slices, 2);
        EXPECT_EQ(slices, (Ids{1, 3, 4}));
        EXPECT_EQ(archive.result, SF_FINISHED);
    }
}

// Units 0 to 6 are one session whose units for the children of 3 come before the one that lists 3
// itself. A lost list of children makes 3 incomplete. A lost record of a slice still leaves its id
// in the list, at the end, but no item can be got for it.
TEST(SessionLoading, ItemsThatMayHaveLostChildrenTellSo) {
    const struct {
        std::string unit;
        Ids slices;            // when it is damaged
        Ids lost_slices;       // of these
        Ids incomplete_items;  // of 1 to 7
    } cases[] = {
        {Header(), {1, 3, 6, 8}, {}, {}},
        {Tree(0, {}, {{1, {{2, {}}}}}), {3, 6, 8, 1}, {1}, {}},
        {Tree(3, {}, {{4, {}}}), {1, 3, 6, 8}, {}, {3}},
        {Tree(3, {}, {{5, {}}}), {1, 3, 6, 8}, {}, {3}},
        {Tree(0, {}, {{3, {}}}), {1, 6, 8, 3}, {3}, {}},
        {Tree(0, {}, {{6, {{7, {}}}}}), {1, 3, 8, 6}, {6}, {}},
        {End(7), {1, 3, 6, 8}, {}, {}},  // 8 tells that it was the last one
    };
    std::vector<std::string> units;
    for (const auto& c : cases) units.push_back(c.unit);
    for (const std::string& unit : MakeBackup(8)) units.push_back(unit);
    const MetadataFile whole(units);
    for (size_t i = 0; i != std::size(cases); ++i) {
        for (const u64 place : {5, 40}) {  // in the header, in the data
            SCOPED_TRACE(testing::Message() << i << " at " << place);
            MetadataFile file = whole;
            file.bytes[file.offsets[i] + place] ^= 1;
            const Opened archive(file);
            EXPECT_TRUE(archive.preloader.GetMetadataEnd().is_damaged);
            EXPECT_EQ(archive.GetChildIds(0), cases[i].slices);
            Ids lost_slices, incomplete_items;
            MulitiInputChildren children;
            archive.total->AddChildren(0, children);
            for (const u64 id : cases[i].slices)
                if (!children.GetChildById(id)) lost_slices.push_back(id);
            EXPECT_EQ(lost_slices, cases[i].lost_slices);
            for (u64 id = 1; id != 8; ++id)
                if (ThrownError([&] { archive.GetChildIds(id); })) incomplete_items.push_back(id);
            EXPECT_EQ(incomplete_items, cases[i].incomplete_items);
        }
    }
    // Behind a record that can't be, links to earlier versions may have stood.
    const MetadataFile file({Header(), Tree(0, {}, {{1, {}}}) + Record(40), End(1)});
    const Opened archive(file);
    EXPECT_EQ(ThrownError([&] { archive.GetChildIds(1); }).GetCode(),
              Messages::MetadataReadError.code);
}

// Units are stored uncompressed here, so the flips hit the record bytes themselves. Reading may
// fail only with the two codes checked below, and wherever no damage is reported, appending has to
// work as well.
TEST(SessionLoading, SurvivesAnyFlippedByte) {
    std::vector<std::string> units = MakeEveryRecord();
    units.push_back(Header() + Tree(31, {10, 31}, {{32, {{33, {}}}}}));  // no end
    const MetadataFile whole(units, COMPRESSION_STORED);
    for (u64 offset = 0; offset < whole.bytes.size(); ++offset) {
        for (const char flip : {0x01, 0x7F}) {
            SCOPED_TRACE(testing::Message() << offset << " ^ " << int(flip));
            MetadataFile file = whole;
            file.bytes[offset] ^= flip;
            const Common::Error error = ThrownError([&] {
                const Opened archive(file);
                // Ids below 40 include the highest in the tree, 33, and some that do not exist.
                for (u64 id = 0; archive.total && id < 40; ++id) {
                    archive.total->GetInvalidateSupp().IsItemInvalidated(id);
                    archive.GetChildIds(id);
                }
                if (!archive.preloader.GetMetadataEnd().is_damaged) CheckAppend(file, 50);
            });
            EXPECT_TRUE(!error || error.GetCode() == Messages::MetadataReadError.code ||
                        error.GetCode() == Messages::UnsupportedArchiveVersion.code)
                << offset << ": " << std::hex << error.GetCode();
        }
    }
}

}  // namespace
}  // namespace ArchiveApi
