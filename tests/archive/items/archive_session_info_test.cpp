/*
 * Checks how the session record of a backup is read from the properties of its root item, and how
 * missing parts are filled in. Encode makes a record in a chosen version, MakeBackup puts
 * properties into a tree of one item, and the functions under test find the record, complete its
 * archivers and derive the backup method from it.
 */
#include "archive/items/archive_session_info.h"

#include <gtest/gtest.h>

#include "archive/items/archiver_names.h"
#include "core/text/to_guid.h"
#include "support/item_tree.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

std::vector<uint8_t> Encode(const ArchiveSessionInfo& info, uint8_t version = 7) {
    // Version 1 records also need the serializer's first argument to be 1; the later ones here use
    // 3.
    Serialization::FlatSerializer to(version == 1 ? 1 : 3, version, 0);
    WriteFields(to, info);
    return to.TakeResult();
}

std::shared_ptr<ItemReader> MakeBackup(PropertySets properties) {
    return std::make_shared<ItemTree>(TreeItem{.Properties = std::move(properties)})->OpenRoot();
}

TEST(ArchiveSessionInfo, KeepsDefaultsForWhatOlderRecordsLack) {
    ArchiveSessionInfo info;
    info.Compression = 3;
    info.EncryptionKeyInfo = {1, 2};
    info.Identifier = Common::ToGuid("00112233-4455-6677-8899-aabbccddeeff");
    info.ArchiveVersion = 5;
    info.Archivers = {{.Kind = u"Other", .Number = 6, .ShortName = u"other"}};

    // The versions lie on both sides of the two changes: ArchiveVersion is read from version 2 on
    // and is 1 before that, while Identifier and the archivers' ShortName need version 7. The
    // record is written from the same info each time, so a default in the result means that the
    // field was left out.
    for (const uint8_t version : {1, 2, 6, 7}) {
        const auto read = FindArchiveSessionInfo({{"ArchiveSessionInfo", Encode(info, version)}});
        ASSERT_TRUE(read);
        EXPECT_EQ(read->RecordVersion, version);
        EXPECT_EQ(read->Compression, 3u);
        EXPECT_EQ(read->EncryptionKeyInfo, info.EncryptionKeyInfo);
        EXPECT_EQ(read->ArchiveVersion, version < 2 ? 1u : 5u);
        EXPECT_EQ(read->Identifier, version < 7 ? std::nullopt : info.Identifier);
        ASSERT_EQ(read->Archivers.size(), 1u);
        EXPECT_EQ(read->Archivers[0].Number, 6u);
        EXPECT_EQ(read->Archivers[0].ShortName, version < 7 ? u"" : u"other");
    }
    EXPECT_FALSE(FindArchiveSessionInfo({}));
    EXPECT_EQ(GetArchiveVersionFromProperties({{"ArchiveSessionInfo", Encode(info)}}), 5u);
    EXPECT_EQ(ThrownError([] { GetArchiveVersionFromProperties({}); }).GetCode(), 0xAC0001u);
}

TEST(ArchiveSessionInfo, TellsTheBackupMethod) {
    // Without archivers the method is 1; with msex_doc among them it is 2, even behind another
    // archiver. An archiver that has no short name is an error, not a reason to fall back to 1.
    ArchiveSessionInfo info;
    EXPECT_EQ(GetBackupMethodFromSessionInfo(info), 1u);
    info.Archivers = {{.Kind = {}, .ShortName = u"file"}, {.Kind = {}, .ShortName = u"msex_doc"}};
    EXPECT_EQ(GetBackupMethodFromSessionInfo(info), 2u);
    info.Archivers[0].ShortName.clear();
    EXPECT_EQ(ThrownError([&] { GetBackupMethodFromSessionInfo(info); }).GetCode(), 0x15D001Fu);
}

TEST(ArchiveSessionInfo, CompletesTheNamesOfArchivers) {
    // A known kind decides the short name, even against a stored one: "other" becomes mssql. With
    // an empty kind the short name decides, where a kind is known for it. MsExchangeArchiver has
    // two short names, so BackupMethod chooses: 1 gives msex_db, 0 and 2 give msex_doc.
    const struct {
        Common::String kind, short_name;
        uint64_t backup_method;
        Common::String expected_kind, expected_short_name;
    } cases[] = {
        {u"MsSqlArchiver", u"other", 0, u"MsSqlArchiver", u"mssql"},
        {u"", u"cpanel", 0, u"cPanelArchiver", u"cpanel"},
        {u"", u"msex_doc", 1, u"MsExchangeArchiver", u"msex_doc"},
        {u"", u"ovt_sdk", 0, u"", u"ovt_sdk"},
        {u"", u"", 0, u"", u""},
        {u"MsExchangeArchiver", u"", 0, u"MsExchangeArchiver", u"msex_doc"},
        {u"MsExchangeArchiver", u"", 1, u"MsExchangeArchiver", u"msex_db"},
        {u"MsExchangeArchiver", u"", 2, u"MsExchangeArchiver", u"msex_doc"},
    };
    for (const auto& c : cases) {
        ArchiveSessionInfo info;
        info.Archivers = {{.Kind = c.kind, .ShortName = c.short_name}};
        const auto backup = MakeBackup(
            {{0, {{"ArchiveSessionInfo", Encode(info)}, {"BackupMethod", c.backup_method}}}});
        const ArchiverInfo archiver = ReadArchiveSessionInfo(*backup).Archivers.at(0);
        EXPECT_EQ(archiver.Kind, c.expected_kind);
        EXPECT_EQ(archiver.ShortName, c.expected_short_name);
    }

    const auto* const panel = FindArchiverByApplicationId("8F0372E1-9FED-42C3-8F8D-664FDD223C5E");
    ASSERT_TRUE(panel);
    // Compares pointers: both lookups must lead to the same entry.
    EXPECT_EQ(panel, FindArchiverByShortName(u"cpanel"));
    EXPECT_FALSE(FindArchiverByApplicationId(""));

    ArchiveSessionInfo unknown;
    // A kind that is not known and has no short name is refused, whereas the table above lets an
    // archiver pass with both empty.
    unknown.Archivers = {{.Kind = u"Other"}};
    const auto backup = MakeBackup({{0, {{"ArchiveSessionInfo", Encode(unknown)}}}});
    EXPECT_EQ(ThrownError([&] { ReadArchiveSessionInfo(*backup); }).GetCode(), 0x15D001Fu);
}

TEST(ArchiveSessionInfo, IsLookedForInRank258First) {
    const auto make = [](uint32_t level) -> PropertyTree {
        ArchiveSessionInfo info;
        info.Compression = level;
        return {{"ArchiveSessionInfo", Encode(info)}};
    };
    const auto both = MakeBackup({{0, make(1)}, {258, make(2)}});
    // The flag turns the choice round: rank 0 is read although rank 258 has a record too.
    EXPECT_EQ(ReadArchiveSessionInfo(*both).Compression, 2u);
    EXPECT_EQ(ReadArchiveSessionInfo(*both, true).Compression, 1u);
    EXPECT_TRUE(HasArchiveSessionInfo(*both));

    // Rank 258 is there but has no record. That is an error, and the record in rank 0 does not
    // step in; rank 0 counts only where rank 258 is absent.
    const auto without = MakeBackup({{0, make(1)}, {258, {}}});
    EXPECT_EQ(ThrownError([&] { ReadArchiveSessionInfo(*without); }).GetCode(), 0x15E0003u);
    EXPECT_FALSE(HasArchiveSessionInfo(*without));
    EXPECT_FALSE(HasArchiveSessionInfo(*MakeBackup({{7, make(1)}})));
}

}  // namespace
}  // namespace VizOdiziv
