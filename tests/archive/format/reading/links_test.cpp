/*
 * Checks the links between versions of an item: following them both ways past a deleted version,
 * from several threads at once, and in a table with contradicting entries. The fixture Links
 * writes chains of slices in which each is linked to the one before, so the expected ids follow
 * from the position in the chain. A last test looks up memorized items while an archive is still
 * being written.
 */
#include "archive/format/reading/links.h"

#include <gtest/gtest.h>

#include <thread>

#include "archive/format/append_archive.h"
#include "archive/format/read_only_archive.h"
#include "support/folder_archive.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

using Ids = std::vector<uint64_t>;

Ids GetIds(ItemEnumerator& items) {
    Ids ids;
    while (items.Next()) ids.push_back(items.GetItemId());
    return ids;
}

class Links : public testing::Test {
protected:
    // Each slice is a new version of the one before.
    void Append(uint64_t slices, uint64_t deleted = ITEM_ID_MAX) {
        AppendArchiveImpl archive(OpenArchiveFile(folder.Path() / "meta"),
                                  OpenArchiveFile(folder.Path() / "data"), 0);
        if (deleted != ITEM_ID_MAX) archive.FindSubitem(deleted)->InvalidateItem();
        for (; slices > 0; --slices) {
            // Null in an empty archive, so the first slice is made without a link.
            if (const auto last = archive.GetLastSubitem())
                AddName(*archive.CreateLinkedSubitem(last->GetId()));
            else
                AddName(*archive.CreateSubitem());
            archive.Save();
        }
        // Needed when slices is 0, where the loop does not run and the deletion would not be
        // saved.
        archive.Save();
    }
    static void AddName(Item& item) { item.WriteAttribute(7, ATTRIBUTE_RESIDENT, "x", 1); }
    std::shared_ptr<Stream> Open(const char* name) { return OpenArchiveFile(folder.Path() / name); }

    const TemporaryFolder folder;
};

TEST_F(Links, LeadThroughAllVersions) {
    Append(5);
    // Takes out the third of five, so 5 leads to 4 and 4 then to 2.
    Append(0, 3);
    InputArchiveImpl archive(Open("meta"), Open("data"));
    EXPECT_EQ(GetIds(*archive.EnumSubitems()), (Ids{1, 2, 4, 5}));
    const auto second = archive.FindSubitem(2);
    EXPECT_EQ(GetIds(*second->EnumLinkedFromItems(ITEM_ID_MAX)), (Ids{4, 5}));
    // The argument is the last id to be listed, itself included.
    EXPECT_EQ(GetIds(*second->EnumLinkedFromItems(4)), (Ids{4}));
    const auto last = archive.GetLastSubitem();
    // Goes from the nearest version back to the oldest, while the lists of items linked from 2
    // ascend.
    EXPECT_EQ(GetIds(*last->EnumLinkedToItems()), (Ids{4, 2, 1}));
    EXPECT_EQ(last->GetLinkedItem()->GetId(), 4u);
    EXPECT_EQ(last->GetRootLinkedItem()->GetId(), 1u);
    const auto first = archive.FindSubitem(1);
    // Neither the oldest version nor the archive itself is linked to anything, which must give
    // null or an empty list and no error.
    for (Item* const item : {&*first, static_cast<Item*>(&archive)}) {
        EXPECT_EQ(item->GetLinkedItem(), nullptr);
        EXPECT_EQ(item->GetRootLinkedItem(), nullptr);
        EXPECT_EQ(GetIds(*item->EnumLinkedToItems()), Ids());
    }
    EXPECT_EQ(GetIds(*archive.EnumLinkedFromItems(ITEM_ID_MAX)), Ids());
    EXPECT_FALSE(archive.EnumAttributes(ATTRIBUTE_RESIDENT)->Next());
}

// What one thread drops, with all its earlier versions, others are about to open.
TEST_F(Links, SeveralThreadsReadOneArchive) {
    Append(4);
    InputArchiveImpl archive(Open("meta"), Open("data"));
    // Declared after the archive, so the threads are joined before it is destroyed.
    std::vector<std::jthread> threads;
    for (uint64_t id = 1; id != 5; ++id)
        threads.emplace_back([&, id] {
            for (int i = 0; i != 5000; ++i) {
                const auto item = archive.FindSubitem(id);
                uint64_t versions = 0;
                for (auto version = item; version; version = version->GetLinkedItem()) ++versions;
                // Slice 3 has the versions 3, 2 and 1, which makes three, and one later version, 4
                // - 3. Only slice 1 has no root.
                ASSERT_EQ(versions, id);
                ASSERT_EQ(item->GetRootLinkedItem() == nullptr, id == 1);
                ASSERT_EQ(GetIds(*item->EnumLinkedFromItems(ITEM_ID_MAX)).size(), 4 - id);
                ASSERT_FALSE(item->IsItemPartiallyBroken());
            }
        });
}

TEST(LinkTable, TakesNoLinkThatLeadsInACircle) {
    // The link from 2 to 3 would close a circle with the one from 3 to 2 before it, and 4 points
    // to itself, so both are left out. The second link of 3 does not replace its first. The target
    // 2 keeps the links from 3 and 5.
    const LinkTable links({{3, 2, {}}, {2, 3, {}}, {4, 4, {}}, {3, 1, {}}, {5, 2, {}}});
    EXPECT_EQ(links.Find(2), nullptr);
    EXPECT_EQ(links.Find(4), nullptr);
    EXPECT_EQ(links.Find(3)->to_id, 2u);
    EXPECT_EQ(links.FindByTarget(2).size(), 2u);
}

TEST_F(Links, MemorizedItemsComeBack) {
    Append(1);
    AppendArchiveImpl archive(Open("meta"), Open("data"), 0);
    // One item comes from a saved session and the other from the one being written, so both ways
    // to find an item again are covered.
    const auto old_item = archive.FindSubitem(1);
    archive.MemorizeItem(*old_item);
    uint64_t id = 0;
    {
        const auto parent = archive.CreateSubitem();
        const auto item = parent->CreateSubitem();
        id = item->GetId();
        item->WriteAttribute(7, ATTRIBUTE_RESIDENT, "new", 3);
        archive.MemorizeItem(*item);
        item->Close();
    }
    // So much that the records are written meanwhile.
    const std::string filler(60'000, 'x');
    // 40 attributes of 60'000 bytes make 2.4 million bytes.
    for (int i = 0; i != 40; ++i)
        archive.CreateSubitem()->WriteAttribute(8, ATTRIBUTE_RESIDENT, filler.data(),
                                                filler.size());
    for (const uint64_t memorized : {uint64_t{1}, id}) {
        const auto item = archive.GetMemorizedItem(memorized);
        ASSERT_TRUE(item);
        const auto attributes = item->EnumAttributes(ATTRIBUTE_RESIDENT);
        ASSERT_TRUE(attributes->Next());
        // The sizes tell the items apart: "x" from AddName has one byte, "new" has three.
        EXPECT_EQ(attributes->Size(), memorized == 1 ? 1 : 3);
    }
    // An id that was not memorized gives null and no error.
    EXPECT_EQ(archive.GetMemorizedItem(id + 1), nullptr);
}

}  // namespace
}  // namespace ArchiveApi
