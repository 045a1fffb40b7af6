#include "archive/items/readers/reference_resolver.h"

#include <gtest/gtest.h>

#include "archive/items/readers/item_by_uid_finder.h"
#include "archive/items/readers/reference_properties.h"
#include "archive/items/readers/joined_storages.h"
#include "core/text/format.h"
#include "support/item_tree.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

std::string ListChildren(const ItemReader& item) {
    std::string names;
    for (const auto children = item.GetChildren(); children->IsValid(); children->MoveNext())
        names += Common::Utf8FromUtf16(children->GetValue()->GetUid().FullPath) + ' ';
    return names;
}

TEST(LinkResolver, ShowsAnItemAsTheReferenceDoes) {
    const TreeItem real{.Uid = {u"real", 3, 100}, .Children = {{.Uid = {u"child", 0, 100}}}};
    const TreeItem link{.Uid = {u"real"}, .IsReference = true};
    const TreeItem link_to_link{.Uid = {u"200/real"}, .IsReference = true};
    const auto tree = std::make_shared<ItemTree>(
        TreeItem{.Children = {real,
                              {.Uid = {u"200", 0, 200}, .Children = {link}},
                              {.Uid = {u"300", 0, 300}, .Children = {link_to_link}}}});
    auto finder = std::make_shared<ItemByUidFinder>();
    auto resolver = CreateSessionLinkResolver({tree}, finder);

    for (const int64_t backup_time : {200, 300}) {
        const auto item = resolver->Find({Common::ToUtf16String(backup_time) + u"/real"});
        ASSERT_TRUE(item);
        EXPECT_EQ(item->GetUid(), (ItemUid{u"real", 3, backup_time}));
        EXPECT_EQ(item->GetChild({u"child"})->GetUid().BackupTime, backup_time);
        EXPECT_EQ(ReadActualUid(*item), ItemUid{u"real"});
        EXPECT_TRUE(IsReference(ReadItemProperties(*item, kComputedPropertiesRank)));
    }
    EXPECT_EQ(resolver->Resolve({u"real"}, 100)->GetUid(), (ItemUid{u"real", 3, 100}));
    EXPECT_EQ(resolver->Find({u"200/missing"}), nullptr);
    EXPECT_EQ(ThrownError([&] { resolver->Resolve({u"200/missing"}, 100); }).GetMessage(),
              u"Failed to resolve item '200/missing' by its reference.");

    // Only who holds the session's resolver keeps the items. Whoever still reads leaves none
    // behind.
    auto root = resolver->GetRoot();
    resolver = nullptr;
    EXPECT_EQ(tree.use_count(), 2);
    EXPECT_TRUE(root->GetChild({u"300"})->GetChild({u"real"}));
    root = nullptr;
    finder = nullptr;
    EXPECT_EQ(tree.use_count(), 1);
}

TEST(LinkResolver, FindsAnItemBehindAReferenceToIt) {
    const auto tree = std::make_shared<ItemTree>(
        TreeItem{.Children = {{.Uid = {u"a"},
                               .Children = {{.Uid = {u"missing"}, .IsReference = true},
                                            {.Uid = {u"a/real/x"}, .IsReference = true},
                                            {.Uid = {u"real"}, .Children = {{.Uid = {u"x"}}}}}}}});
    const auto finder = std::make_shared<ItemByUidFinder>();
    const auto resolver = CreateSessionLinkResolver({tree}, finder);
    EXPECT_TRUE(resolver->Find({u"a/real"}));
    EXPECT_EQ(ReadActualUid(*resolver->Find({u"a/x"})), ItemUid{u"a/real/x"});
}

TEST(LinkResolver, RefusesReferencesThatLeadRoundInACircle) {
    const auto tree = std::make_shared<ItemTree>(TreeItem{
        .Children = {{.Uid = {u"a"}, .Children = {{.Uid = {u"b/x"}, .IsReference = true}}},
                     {.Uid = {u"b"}, .Children = {{.Uid = {u"a/x"}, .IsReference = true}}}}});
    const auto finder = std::make_shared<ItemByUidFinder>();
    const auto resolver = CreateSessionLinkResolver({tree}, finder);
    for (int pass = 0; pass < 2; ++pass)
        EXPECT_EQ(ThrownError([&] { resolver->Find({u"a/x"}); }).GetCode(), 0x165000Cu);
}

TEST(GroupedItemReader, ShowsAllStoragesAsOne) {
    struct EmptyStorage final : ItemStorageReader {
        std::shared_ptr<ItemReader> OpenRoot(const std::shared_ptr<LinkResolver>&) override {
            return nullptr;
        }
    };
    const auto empty = std::make_shared<EmptyStorage>();
    const auto first = std::make_shared<ItemTree>(
        TreeItem{.Properties = {{0, {{"A", uint64_t{1}}, {"B", uint64_t{2}}}}, {5, {}}},
                 .Children = {{.Uid = {u"a"}}, {.Uid = {u"b", 1}}}});
    const auto second = std::make_shared<ItemTree>(
        TreeItem{.Properties = {{0, {{"B", uint64_t{3}}, {"C", uint64_t{4}}}}, {3, {}}},
                 .Children = {{.Uid = {u"b", 2}}, {.Uid = {u"c"}}}});
    const auto finder = std::make_shared<ItemByUidFinder>();

    auto resolver = CreateSessionLinkResolver({empty, first, empty, second}, finder);
    const auto storages_see = resolver->GetRoot();
    const ItemReader& root = *storages_see;
    EXPECT_EQ(ListChildren(root), "a b b c ");
    EXPECT_EQ(root.GetChild({u"b"})->GetUid().ItemType, 1u);
    EXPECT_TRUE(root.GetChild({u"c"}));
    EXPECT_FALSE(root.GetChild({u"d"}));
    EXPECT_EQ(root.GetPropertyRanks(), (std::vector<uint32_t>{0, 3, 5}));
    EXPECT_EQ(ReadItemProperties(root, 0),
              (PropertyTree{{"A", uint64_t{1}}, {"B", uint64_t{2}}, {"C", uint64_t{4}}}));
    EXPECT_EQ(ReadItemProperties(root, 7), PropertyTree());

    std::string log;
    first->OnCall = second->OnCall = [&](const std::string& call) { log += call; };
    EXPECT_TRUE(root.HasProperties(3));
    EXPECT_EQ(log, "HasProperties HasProperties ");

    // One root needs no group, and without any there is nothing to find.
    resolver = CreateSessionLinkResolver({empty, second}, finder);
    EXPECT_EQ(ListChildren(*resolver->GetRoot()), "b c ");
    EXPECT_EQ(resolver->GetRoot()->GetPropertyRanks(), (std::vector<uint32_t>{0, 3}));
    resolver = CreateSessionLinkResolver({empty}, finder);
    EXPECT_EQ(ThrownError([&] { resolver->Find({u"a"}); }).GetCode(), 0x165000Cu);
}

}  // namespace
}  // namespace VizOdiziv
