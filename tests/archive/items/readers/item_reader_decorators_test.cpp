#include "archive/items/readers/item_reader_decorators.h"

#include <gtest/gtest.h>

#include "archive/items/messages.h"
#include "archive/items/readers/caching_item_reader.h"
#include "archive/items/readers/null_item_reader.h"
#include "support/item_tree.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

// The item, its first child and the child of that, once by name and once from the list.
std::vector<std::shared_ptr<ItemReader>> WalkDown(const std::shared_ptr<ItemReader>& item) {
    const auto child = item->GetChildren()->GetValue();
    return {item, child, child->GetChild({child->GetChildren()->GetValue()->GetUid().FullPath})};
}

std::shared_ptr<ItemTree> MakeTree() {
    return std::make_shared<ItemTree>(TreeItem{
        .Uid = {u"a", 1, 10},
        .Properties = {{2, {{"Size", uint64_t{5}}, {"BackupTime", "old"}}}},
        .Children = {{.Uid = {u"b", 2, 20}, .Children = {{.Uid = {u"c", 3, 30}, .Rank = 4}}},
                     {.Uid = {u"d"}, .Rank = 7}},
        .Rank = 2});
}

TEST(ItemReaderDecorators, ReachAllBelowTheItem) {
    uint32_t type = 1;
    for (const auto& item :
         WalkDown(CreateBackupTimeItemReaderDecorator(MakeTree()->OpenRoot(), -5)))
        EXPECT_EQ(item->GetUid(), (ItemUid{item->GetUid().FullPath, type++, -5}));

    type = 1;
    for (const auto& item :
         WalkDown(CreateUidBasedPropertiesItemReaderDecorator(MakeTree()->OpenRoot()))) {
        PropertyTree expected{{"ItemType", uint64_t{type}}, {"BackupTime", uint64_t{type * 10}}};
        if (type == 1) expected["Size"] = uint64_t{5};
        EXPECT_EQ(ReadItemProperties(*item, item->GetRank()), expected);
        ++type;
    }
}

TEST(ItemReaderDecorators, PutPropertiesOverThoseOfTheItem) {
    auto item = CreateAttributesOverridingItemReader(MakeTree()->OpenRoot(), 2,
                                                     {{"Size", uint64_t{6}}, {"New", true}});
    item = CreateAttributesOverridingItemReader(item, 9, {{"Depth", uint64_t{0}}, {"New", true}});
    item = CreateAttributesOverridingItemReader(item, 9, {{"Depth", uint64_t{1}}});
    EXPECT_EQ(item->GetPropertyRanks(), (std::vector<uint32_t>{2, 9}));
    EXPECT_TRUE(item->HasProperties(9));
    EXPECT_FALSE(item->HasProperties(8));
    EXPECT_EQ(ReadItemProperties(*item, 2),
              (PropertyTree{{"Size", uint64_t{6}}, {"BackupTime", "old"}, {"New", true}}));
    EXPECT_EQ(ReadItemProperties(*item, 9), (PropertyTree{{"Depth", uint64_t{1}}, {"New", true}}));

    item = CreateAttributeFilteringItemReader(item, {"New", "BackupTime", "Missing"});
    EXPECT_EQ(ReadItemProperties(*item, 2), (PropertyTree{{"Size", uint64_t{6}}}));
    EXPECT_EQ(ReadItemProperties(*item, 9), (PropertyTree{{"Depth", uint64_t{1}}}));
}

TEST(ItemReaderDecorators, HideItemsOfOtherRanks) {
    using Ranks = std::optional<std::set<uint32_t>>;
    const auto filter = [](const Ranks& ranks) {
        auto item = MakeTree()->OpenRoot();
        ApplyRankFilter(item, ranks);
        return item;
    };
    EXPECT_EQ(filter({{0, 7}}), nullptr);
    for (const Ranks& none : {Ranks(), Ranks(std::in_place)})
        EXPECT_TRUE(filter(none)->GetChild({u"b"})->GetChild({u"c"}));

    const auto item = filter({{0, 2}});
    const auto children = item->GetChildren();
    EXPECT_EQ(children->GetValue()->GetUid().FullPath, u"b");
    EXPECT_FALSE(children->GetValue()->GetChildren()->IsValid());
    children->MoveNext();
    EXPECT_FALSE(children->IsValid());
    EXPECT_EQ(item->GetChild({u"d"}), nullptr);
    EXPECT_EQ(item->GetChild({u"b"})->GetChild({u"c"}), nullptr);

    std::shared_ptr<ItemReader> nothing;
    ApplyRankFilter(nothing, {{0}});
    EXPECT_EQ(nothing, nullptr);
}

// Whoever keeps readers for their blobs need not keep what others remember of the items.
TEST(ItemReaderDecorators, StandAsideForBlobs) {
    const auto item = MakeTree()->OpenRoot();
    const auto decorated = CreateCachingItemReader(CreateAttributeFilteringItemReader(item, {}));
    EXPECT_EQ(ItemReaderDelegate::FindBlobReader(decorated), item);
}

TEST(NullItemReader, IsEmpty) {
    const auto item = CreateNullItemReader();
    EXPECT_EQ(item->GetUid(), ItemUid());
    EXPECT_FALSE(item->HasProperties(item->GetRank()));
    EXPECT_FALSE(item->GetChildren()->IsValid());
}

TEST(CachingItemReader, AsksOnlyOnce) {
    const auto tree = MakeTree();
    std::string log;
    tree->OnCall = [&](const std::string& call) { log += call + '\n'; };
    const auto ask = [&](const ItemReader& item) {
        log.clear();
        PropertyTree properties = ReadItemProperties(item, 2);
        EXPECT_EQ(properties.size(), 2u);
        properties.clear();  // only the copy
        EXPECT_TRUE(item.HasProperties(2));
        EXPECT_FALSE(item.HasProperties(255));
        EXPECT_FALSE(item.HasProperties(256));
        EXPECT_EQ(item.GetRank(), 2u);
        EXPECT_EQ(item.GetUid().FullPath, u"a");
        EXPECT_TRUE(item.GetBlobs().empty());
        return log;
    };
    const auto root = CreateCachingItemStorageReader(tree)->OpenRoot(nullptr);
    EXPECT_EQ(
        ask(*root),
        "ReadProperties a\nGetPropertyRanks a\nHasProperties a\nGetRank a\nGetUid a\nGetBlobs a\n");
    EXPECT_EQ(ask(*root), "HasProperties a\n");

    // The children have caches too.
    const auto child = root->GetChild({u"b"});
    child->GetRank();
    log.clear();
    child->GetRank();
    EXPECT_EQ(log, "");
    EXPECT_EQ(root->GetChild({u"x"}), nullptr);
}

TEST(CachingItemReader, AsksAgainForPropertiesThatItCouldNotRead) {
    const auto tree = MakeTree();
    const auto item = CreateCachingItemReader(tree->OpenRoot());
    int calls = 0;
    tree->OnCall = [&](const std::string&) {
        if (++calls <= 2) throw Common::Error(Messages::OperationNotSupported);
    };
    EXPECT_TRUE(ThrownError([&] { item->GetUid(); }));
    EXPECT_TRUE(ThrownError([&] { ReadItemProperties(*item, 2); }));
    EXPECT_FALSE(ReadItemProperties(*item, 2).empty());
    EXPECT_TRUE(ThrownError([&] { item->GetUid(); })) << "this one stays as it is";
}

TEST(CachingItemStorageReader, RemembersTheVersionOfTheArchive) {
    struct Storage final : ItemStorageReader {
        std::shared_ptr<ItemReader> OpenRoot(const std::shared_ptr<LinkResolver>&) override {
            return nullptr;
        }
        std::optional<uint32_t> GetArchiveVersion(const std::shared_ptr<LinkResolver>&) override {
            if (++calls == 1) throw Common::Error(Messages::OperationNotSupported);
            return {};
        }
        int calls = 0;
    };
    const auto storage = std::make_shared<Storage>();
    const auto caching = CreateCachingItemStorageReader(storage);
    EXPECT_TRUE(ThrownError([&] { caching->GetArchiveVersion(nullptr); }));
    EXPECT_EQ(caching->GetArchiveVersion(nullptr), std::nullopt);
    EXPECT_EQ(caching->GetArchiveVersion(nullptr), std::nullopt);
    EXPECT_EQ(storage->calls, 2);
    EXPECT_EQ(caching->OpenRoot(nullptr), nullptr);
}

}  // namespace
}  // namespace VizOdiziv
