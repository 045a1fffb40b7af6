/*
 * Tests a buffer that collects posted items into groups of a given size and writes them through
 * one shared connection. Whoever fills a group may have to wait until it is taken, and Finish sees
 * to a rest that fills none. Posting may go on after Finish. Once a group has failed, its error
 * comes back from later calls.
 */
#include "archive/storages/ranked/items_buffer.h"

#include <gtest/gtest.h>

#include <thread>

#include "support/blocked_call.h"
#include "support/thrown_error.h"
#include "written_items.h"

namespace VizOdiziv {
namespace {

std::shared_ptr<ItemHeader> CreateItem(const std::shared_ptr<ItemHeader>& parent) {
    return parent->CreateChild(1, {u"item"});
}

TEST(ItemsBuffer, WritesWhatSeveralThreadsPost) {
    const WrittenItems items;
    ItemsBuffer buffer(items.Databases->GetConnection(), 10);
    const auto write_folder = [&] {
        const auto folder = CreateItem(items.Session);
        for (uint64_t i = 0; i < 123; ++i) {
            const auto item = CreateItem(folder);
            buffer.Post(item);
            folder->AddProperties(1, {{"Size", i}});
        }
        buffer.Post(folder);
        buffer.Finish();
    };
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) threads.emplace_back(write_folder);
    }
    write_folder();
    buffer.Post(items.Session);
    buffer.Finish();
    // Ids are counted per database, so only parentId and parentRank together name a parent: first
    // the session with its 5 folders, then each folder with its 123 items.
    EXPECT_EQ(items.Select(1, "SELECT count(*) FROM {0}.children GROUP BY parentId, parentRank"),
              "5, 123, 123, 123, 123, 123");
}

TEST(ItemsBuffer, LetsWhoFillsAGroupWaitUntilItIsTaken) {
    const WrittenItems items;
    ItemsBuffer buffer(items.Databases->GetConnection(), 2);
    auto lock = items.Databases->GetConnection()->Lock();  // nothing can be written
    for (int i = 0; i < 3; ++i) buffer.Post(CreateItem(items.Session));
    // With groups of 2, the first two items wait for the connection and the third begins the next
    // group. This fourth one fills it and has to wait.
    const auto post = BlockedCall([&] { buffer.Post(CreateItem(items.Session)); });
    EXPECT_TRUE(IsBlocked(post));
    lock.unlock();
    post.wait();
    buffer.Post(CreateItem(items.Session));
    buffer.Finish();
    EXPECT_EQ(items.Select(1, "SELECT itemId FROM {0}.items"), "1, 2, 3, 4, 5");
}

TEST(ItemsBuffer, WritesNothingMoreOnceAGroupHasFailed) {
    constexpr size_t kLimit = 10;
    const WrittenItems items;
    items.Databases->GetDatabase(1).ExecuteStatement("PRAGMA {0}.max_page_count=50");
    ItemsBuffer buffer(items.Databases->GetConnection(), kLimit);
    std::weak_ptr<ItemHeader> last;
    const auto post_group = [&] {
        for (size_t i = 1; i <= kLimit; ++i) {
            const auto item = CreateItem(items.Session);
            item->AddProperties(1, {{"Data", std::vector<uint8_t>(1000)}});
            last = item;
            // Only the post that fills a group may tell of a failure; the nine before it would end
            // the test if they threw.
            if (i == kLimit) return ThrownError([&] { buffer.Post(item); });
            buffer.Post(item);
        }
        return Common::Error();
    };
    Common::Error error;
    while (!error) error = post_group();
    EXPECT_EQ(error.GetCode(), 0x1630004u);  // the volume is full

    // With room again, the errors below come from the buffer's memory of the failure and not from
    // the database.
    items.Databases->GetDatabase(1).ExecuteStatement("PRAGMA {0}.max_page_count=5000");
    const auto count = [&] { return items.Select(1, "SELECT count(*) FROM {0}.items"); };
    const std::string written = count();
    // A group is written whole or not at all.
    EXPECT_EQ(std::stoul(written) % kLimit, 0u);
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(post_group().GetCode(), error.GetCode());
        buffer.Post(CreateItem(items.Session));
        EXPECT_EQ(ThrownError([&] { buffer.Finish(); }).GetCode(), error.GetCode());
        // Items that can't be written any more must not pile up in the buffer.
        EXPECT_TRUE(last.expired());
    }
    EXPECT_EQ(count(), written);
}

}  // namespace
}  // namespace VizOdiziv
