/*
 * Writes a small tree of items into streams in memory and reads it back through the cPanel storage
 * factory. The first test follows a session from the writer, through the storage's root reader, to
 * items found by path, and compares their types and times. The second checks that the factory
 * refuses the modes that write. The writer and Create share the fixture's streams, so a test must
 * commit before it calls Create.
 */
#include "archive/storages/applications/cpanel_storage.h"

#include <gtest/gtest.h>

#include "support/memory_place.h"
#include "support/storage_session.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

constexpr uint32_t kInstance = 4, kOther = 5;

// Every item has one set of properties, so that it is asked for its type and its time.
TreeItem MakeItem(const ItemUid& uid, std::vector<TreeItem> children = {}) {
    return {.Uid = uid, .Properties = {{1, {{"Own", true}}}}, .Children = children, .Rank = 1};
}

class CPanelStorageTest : public testing::Test {
protected:
    std::vector<ItemStorage> Create(uint32_t mode) {
        return CreateCPanelStorageFactory()->Create(OpenMemoryPlace(streams, MODE_READ), u"any",
                                                    mode, {});
    }

    const std::shared_ptr<MemoryStreams> streams = std::make_shared<MemoryStreams>();
};

TEST_F(CPanelStorageTest, WhatAnInstanceHoldsIsOfItsTime) {
    StorageSession session(OpenMemoryPlace(streams, MODE_APPEND), MODE_APPEND);
    session.Write(MakeItem(
        SessionUid(100),
        {MakeItem({u"cPanel", kInstance, 50},
                  {MakeItem({u"account", kOther, 7}, {MakeItem({u"site", kInstance, 8})})}),
         MakeItem({u"other", kOther, 60}, {MakeItem({u"account", kInstance, 9})})}));
    session.Commit();

    const std::vector<ItemStorage> storages = Create(MODE_READ | MODE_FLAG_NEW_FORMAT);
    ASSERT_EQ(storages.size(), 1);
    EXPECT_EQ(storages[0].Name, u"");
    EXPECT_EQ(storages[0].Writer, nullptr);

    const auto finder = std::make_shared<ItemByUidFinder>();
    const auto resolver = std::make_shared<LinkResolver>(finder);
    const auto root = storages[0].Reader->OpenRoot(resolver);
    // cPanel has the type kInstance, so the account and the site below it take its time, 50,
    // instead of their own 7 and 8. The item other isn't of that type: it keeps 60, and the
    // account below it keeps 9.
    const struct {
        const char16_t* path;
        uint32_t type;
        int64_t time;
    } items[] = {
        {u"Session", kSessionItemType, 100},     {u"Session/cPanel", kInstance, 50},
        {u"Session/cPanel/account", kOther, 50}, {u"Session/cPanel/account/site", kInstance, 50},
        {u"Session/other", kOther, 60},          {u"Session/other/account", kInstance, 9},
    };
    for (const auto& [path, type, time] : items) {
        const auto item = finder->Find(root, {path});
        ASSERT_TRUE(item) << Common::Utf8FromUtf16(path);
        EXPECT_EQ(item->GetUid().BackupTime, time);
        // The types stay as they were written; ItemType and BackupTime appear beside the stored
        // Own.
        EXPECT_EQ(ReadItemProperties(*item, 1),
                  PropertyTree({{"Own", true},
                                {"ItemType", uint64_t{type}},
                                {"BackupTime", static_cast<uint64_t>(time)}}));
    }
    EXPECT_EQ(finder->Find(root, {u"Session/cPanel/none"}), nullptr);
    finder->Clear();
}

TEST_F(CPanelStorageTest, IsOnlyRead) {
    OpenMemoryPlace(streams, MODE_APPEND)->Commit({}, true);
    // This refusal has a code of its own, unlike that for reading a place with an empty commit.
    for (const uint32_t mode : {MODE_APPEND, MODE_MODIFY})
        EXPECT_EQ(ThrownError([&] { Create(mode); }).GetCode(), 0x15E0006u);
    EXPECT_EQ(ThrownError([&] { Create(MODE_READ); }).GetCode(), 0xAC0001u);  // nothing is there
}

}  // namespace
}  // namespace VizOdiziv
