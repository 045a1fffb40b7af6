/*
 * Looks items up by path, type and backup time and checks how much of the way is walked again,
 * since the finder keeps folders open between searches. The tree reports its calls, and the
 * fixture notes which items were asked for a child, so the note tells where a search began.
 * Further tests check what the finder lets go, real places below references, and use by several
 * threads.
 */
#include "archive/items/readers/item_by_uid_finder.h"

#include <gtest/gtest.h>

#include <thread>

#include "archive/items/readers/reference_properties.h"
#include "core/text/format.h"
#include "support/item_tree.h"

namespace VizOdiziv {
namespace {

struct ItemByUidFinderTest : testing::Test {
    // The note is emptied first, so it covers this search alone.
    std::shared_ptr<ItemReader> Find(const ItemUid& uid) {
        looked_into.clear();
        return finder.Find(root, uid);
    }

    void OpenTree(TreeItem item) {
        const auto tree = std::make_shared<ItemTree>(std::move(item));
        // The text is cut before the blank, so a name is noted with a blank in front. The root has
        // no name and leaves only the blank: "  a b" is the root, then a, then b.
        tree->OnCall = [this](const std::string& call) {
            if (call.starts_with("GetChild ")) looked_into += call.substr(8);
        };
        root = tree->OpenRoot();
    }

    // Declared before root and so destroyed after it: in one test the root calls the finder from
    // its destructor.
    ItemByUidFinder finder;
    std::string looked_into;  // the items that were asked for a child
    std::shared_ptr<ItemReader> root;
};

TEST_F(ItemByUidFinderTest, GoesOnFromTheDeepestFolderThatIsOpen) {
    const std::vector<TreeItem> folder{
        {.Uid = {u"b"}, .Children = {{.Uid = {u"c/1"}}, {.Uid = {u"d"}}}}};
    OpenTree({.Children = {{.Uid = {u"a", 1, 5}},
                           {.Uid = {u"a", 1, 7}, .Children = folder},
                           {.Uid = {u"a", 1, 9}, .Children = folder}}});
    // The order of the cases matters, as they use what earlier ones left open. After the first
    // search into a/b, looking for d or e asks only b. Another backup time starts again at the
    // root. The open a/b is returned as it is for type 0, but for type 2 the folder a is asked
    // again.
    const struct {
        ItemUid uid;
        const char* looked_into;
        Common::String found;
    } cases[] = {
        {{u"", 0, 7}, "", u""},
        {{u"a/b/c\\/1", 0, 7}, "  a b", u"c/1"},
        {{u"a/b/d", 2, 7}, " b", u"d"},
        {{u"a/b/e", 0, 7}, " b", u""},
        {{u"a/b", 0, 7}, "", u"b"},
        {{u"a/b", 2, 7}, " a", u"b"},
        {{u"a/b/d", 0, 9}, "  a b", u"d"},
        {{u"a/b/d", 0, 5}, "  a", u""},
        {{u"a", 0, 6}, " ", u""},
        {{u"/a", 0, 5}, " ", u"a"},
    };
    for (int pass = 0; pass < 2; ++pass) {
        for (const auto& c : cases) {
            const auto item = Find(c.uid);
            const std::string path = Common::Utf8FromUtf16(c.uid.FullPath);
            // A missing item and the root both give an empty name here.
            EXPECT_EQ(item ? item->GetUid().FullPath : u"", c.found) << path;
            EXPECT_EQ(looked_into, c.looked_into) << path << " " << c.uid.BackupTime;
        }
        // The second pass expects the same notes, so nothing may be left open from the first.
        finder.Clear();
    }
}

TEST_F(ItemByUidFinderTest, KeepsTheFoldersThatAreUsedMost) {
    constexpr int kFolders = 3100;  // more than it keeps
    TreeItem tree{.Children = {{.Uid = {u"top"}}}};
    for (int i = 0; i < kFolders; ++i) {
        const Common::String name = Common::Utf16FromUtf8(std::to_string(i));
        const TreeItem folder{.Uid = {name}, .Children = {{.Uid = {u"x"}}}};
        tree.Children[0].Children.push_back(folder);
        // Each number is a folder within a folder of the same name, so these searches open two
        // folders that are never used again until the end.
        tree.Children.push_back({.Uid = {name}, .Children = {folder}});
    }
    OpenTree(std::move(tree));
    for (int i = 0; i < kFolders; ++i) {
        const Common::String name = Common::Utf16FromUtf8(std::to_string(i));
        EXPECT_TRUE(Find({u"top/" + name + u"/x"}));
        EXPECT_TRUE(Find({name + u"/" + name + u"/x"}));
    }
    // The folder top was used in every round and is still open, so the search starts there. The
    // folder top/0 has to be opened again.
    EXPECT_TRUE(Find({u"top/0/x"}));
    EXPECT_EQ(looked_into, " top 0");
    // Nothing of this path was kept, so the search begins at the root.
    EXPECT_TRUE(Find({u"0/0/x"}));
    EXPECT_EQ(looked_into, "  0 0");
}

TEST_F(ItemByUidFinderTest, TellsWhereItemsBelowAReferenceReallyAre) {
    PropertyTree reference;
    SetActualUid({u"x/y", 5, 7}, reference);
    OpenTree({.Children = {{.Uid = {u"a"},
                            .Properties = {{kComputedPropertiesRank, reference}},
                            .Children = {{.Uid = {u"b"}, .Children = {{.Uid = {u"c/1", 6}}}}}}}});
    // The real path is that of the reference with the rest of the way added. The type 6 comes from
    // the item and the time 7 from the reference. The second search starts at the kept folder b
    // and must still know of the reference above it.
    for (int pass = 0; pass < 2; ++pass)
        EXPECT_EQ(ReadActualUid(*Find({u"a/b/c\\/1"})), (ItemUid{u"x/y/b/c\\/1", 6, 7}));
    EXPECT_EQ(looked_into, " b");
    EXPECT_EQ(ReadActualUid(*Find({u"a"})), (ItemUid{u"x/y", 5, 7}));
}

TEST_F(ItemByUidFinderTest, FreesItemsWithoutItsLock) {
    struct Folder final : ItemReader {
        explicit Folder(ItemByUidFinder& folder_finder) : finder(folder_finder) {}
        ~Folder() override { finder.Clear(); }  // under the lock it would wait for ever
        // Any child exists and is a new folder, so any path can be found.
        std::shared_ptr<ItemReader> GetChild(const ItemUid&) const override {
            return std::make_shared<Folder>(finder);
        }
        uint32_t GetRank() const override { return 0; }
        ItemUid GetUid() const override { return {}; }
        ItemByUidFinder& finder;
    };
    root = std::make_shared<Folder>(finder);
    for (int i = 0; i < 1100; ++i) EXPECT_TRUE(Find({Common::ToUtf16String(i) + u"/x"}));
    finder.Clear();
}

TEST_F(ItemByUidFinderTest, ServesSeveralThreads) {
    const std::vector<TreeItem> files{{.Uid = {u"0"}}, {.Uid = {u"1"}}, {.Uid = {u"2"}}};
    const auto tree = std::make_shared<ItemTree>(
        TreeItem{.Children = {{.Uid = {u"a"}, .Children = {{.Uid = {u"b"}, .Children = files}}}}});
    root = tree->OpenRoot();
    std::vector<std::jthread> threads;
    for (const Common::String name : {u"0", u"1", u"2"})
        threads.emplace_back([this, name] {
            for (int i = 0; i < 100; ++i) {
                // Calls the finder directly, since the fixture's Find writes a note that the
                // threads would share.
                EXPECT_EQ(finder.Find(root, {u"a/b/" + name})->GetUid().FullPath, name);
                // Closes folders that the other threads may be searching through at that moment.
                if (i % 10 == 0) finder.Clear();
            }
        });
    // Destroying a jthread joins it, so the threads have ended before the finder and the root are
    // let go and the uses are counted.
    threads.clear();
    finder.Clear();
    root = nullptr;
    // Only the local pointer is left, so no item was kept open.
    EXPECT_EQ(tree.use_count(), 1);
}

}  // namespace
}  // namespace VizOdiziv
