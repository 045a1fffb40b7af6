/*
 * Walks item trees with SelectItems and compares the visited items, written as text, with what
 * each traversal, filter, order and rank should give. Select opens the root anew on each call, so
 * tests replace the tree or the canceller before calling it. Other tests use SelectItems directly,
 * to see when items are opened and let go, or wrap it in ApplyWhereFilter, which drops single
 * results and not whole branches.
 */
#include "archive/items/query/walk_items.h"

#include <gtest/gtest.h>

#include "archive/items/readers/reference_properties.h"
#include "archive/items/readers/reference_resolver.h"
#include "core/file/messages.h"
#include "support/item_tree.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

PropertySets Sized(uint64_t size) { return {{0, {{"Size", size}}}}; }

// Items are named by the path and what the query tells of them: the depth, as in "a/b:2", and below
// a reference the real place, as in "a/b:2=c/b".
struct SelectItemsTest : testing::Test {
    // The finder keeps folders open and the resolver is built on the finder, so the folders are
    // let go before the members are destroyed.
    ~SelectItemsTest() { finder->Clear(); }

    std::string Select(const ItemQuery& query, const SelectionOptions& options = {}) {
        std::string result;
        const auto root = tree->OpenRoot(resolver);
        // References are followed from this root, so it has to be set before the walk starts.
        resolver->SetRoot(root);
        const auto items = SelectItems(*finder, root, query, options, canceller);
        for (; items->IsValid(); items->MoveNext()) {
            const ItemNodeData item = items->GetValue();
            if (!result.empty()) result += ' ';
            result += Common::Utf8FromUtf16(item.GetUid().FullPath);
            // New for each item, so that an item without computed properties does not show those
            // of the one before.
            PropertyTree computed;
            TryReadItemProperties(*item.Reader, kComputedPropertiesRank, computed);
            if (const auto depth = FindTreeProperty<std::string>(computed, "QueryResultDepth"))
                result += ':' + *depth;
            if (const auto uid = FindActualUid(computed)) {
                result += '=' + Common::Utf8FromUtf16(uid->FullPath);
                // A reference may change the place of an item but not its type. The trees with
                // references keep their targets in the backup of time 7.
                EXPECT_EQ(uid->ItemType, item.GetUid().ItemType);
                EXPECT_EQ(uid->BackupTime, 7);
            }
        }
        return result;
    }

    const std::shared_ptr<ItemByUidFinder> finder = std::make_shared<ItemByUidFinder>();
    const std::shared_ptr<LinkResolver> resolver = std::make_shared<LinkResolver>(finder);
    std::shared_ptr<Canceller> canceller = CreateStandardCanceller();
    // The order differs from that of the names (b before a, 2 before 1), so sorting shows. The
    // name x/y holds a slash, which paths must write as x\/y. Only a has type 4 and rank 7, and
    // only b/2 has the backup time 6.
    std::shared_ptr<ItemTree> tree = std::make_shared<ItemTree>(TreeItem{
        .Children = {{.Uid = {u"b"},
                      .Properties = Sized(10),
                      .Children = {{.Uid = {u"2", 0, 6}, .Properties = Sized(5)},
                                   {.Uid = {u"1"},
                                    .Properties = Sized(20),
                                    .Children = {{.Uid = {u"x/y"}, .Properties = Sized(30)}}}}},
                     {.Uid = {u"a", 4},
                      .Properties = Sized(40),
                      .Children = {{}},  // without a name it is never shown
                      .Rank = 7}}});
};

TEST_F(SelectItemsTest, VisitsTheLevelsOfTheTraversal) {
    using enum TraversalKind;
    const std::optional<uint64_t> all;
    // The depth counts levels of results. From b, 1 gives b alone for Subtree and the two children
    // for Descendants. The root is no result, so from there 2 gives the levels 1 and 2. Children
    // and Item ignore the depth and report none, and a path that does not exist gives an empty
    // result.
    const struct {
        TraversalKind traversal;
        Common::String path;
        std::optional<uint64_t> depth;
        std::string expected;
    } cases[] = {
        {Subtree, u"", all, "b:1 b/2:2 b/1:2 b/1/x\\/y:3 a:1"},
        {Subtree, u"", 2, "b:1 b/2:2 b/1:2 a:1"},
        {Subtree, u"b", all, "b:0 b/2:1 b/1:1 b/1/x\\/y:2"},
        {Subtree, u"b", 1, "b:0"},
        {Subtree, u"b", 0xFFFFFFFF, "b:0 b/2:1 b/1:1 b/1/x\\/y:2"},
        {Subtree, u"b", 0, ""},
        {Subtree, u"b/3", all, ""},
        {Descendants, u"", 0xFFFFFFFF, "b:1 b/2:2 b/1:2 b/1/x\\/y:3 a:1"},
        {Descendants, u"b", 1, "b/2:1 b/1:1"},
        {Descendants, u"b", 0, ""},
        {Descendants, u"a", all, ""},
        {Children, u"", 0, "b a"},
        {Children, u"b/1", all, "b/1/x\\/y"},
        {Children, u"a", all, ""},
        {Item, u"", all, ""},
        {Item, u"b/1/x\\/y", 0, "b/1/x\\/y"},
    };
    for (const auto& c : cases) {
        ItemQuery query{.What = {.Path = c.path, .Traversal = c.traversal}};
        // Without a depth the parameter is left out, which must mean no bound.
        if (c.depth) query.AdditionalParameters = PropertyTree{{"TopDownVisitingDepth", *c.depth}};
        EXPECT_EQ(Select(query), c.expected)
            << int(c.traversal) << " " << Common::Utf8FromUtf16(c.path);
    }

    // The root alone has an empty path, but it is there.
    const ItemQuery root{.What = {.Traversal = Item}};
    EXPECT_TRUE(SelectItems(*finder, tree->OpenRoot(), root, {}, canceller)->IsValid());
    // A null root gives an empty result and no error.
    EXPECT_FALSE(SelectItems(*finder, nullptr, root, {}, canceller)->IsValid());
}

TEST_F(SelectItemsTest, HidesWhatATraversalFilterRefusesWithAllBelow) {
    using enum TraversalKind;
    const auto select = [&](TraversalKind traversal, const Predicate& filter) {
        return Select(
            {.What = {.Path = u"b", .Traversal = traversal}, .Where = {.TraversalFilter = filter}});
    };
    // Lets b (10), b/1 (20) and b/1/x\/y (30) through and refuses b/2 (5).
    const auto large = MakeAttributeGreaterPredicate("Size", 9);
    // Refuses b/1 only, yet the item of size 30 below it, which would pass, disappears as well.
    const auto not_20 = MakeNotPredicate(MakeAttributeEqualsPredicate("Size", uint64_t{20}));
    EXPECT_EQ(select(Subtree, large), "b:0 b/1:1 b/1/x\\/y:2");
    EXPECT_EQ(select(Subtree, not_20), "b:0 b/2:1");

    // The start counts only where it is a result, which the root is not: it has no size.
    EXPECT_EQ(Select({.Where = {.TraversalFilter = large}}), "b:1 b/1:2 b/1/x\\/y:3 a:1");
    // Refuses the start b, whose size is exactly 10. Children and Descendants do not show b and go
    // on below it; Subtree would show it first and so gives nothing.
    const auto larger = MakeAttributeGreaterPredicate("Size", 10);
    EXPECT_EQ(select(Children, larger), "b/1");
    EXPECT_EQ(select(Descendants, larger), "b/1:1 b/1/x\\/y:2");
    EXPECT_EQ(select(Subtree, larger), "");
    EXPECT_EQ(ThrownError([&] { select(Item, larger); }).GetMessage(),
              u"There are no nodes. The tree is empty.");
}

TEST_F(SelectItemsTest, OrdersTheChildrenOfEachItemByName) {
    // Sorting is among siblings, and what is below an item follows it directly: b/1/x\/y comes
    // before b/2.
    EXPECT_EQ(Select({.Sort = ByPathSortRule{}}), "a:1 b:1 b/1:2 b/1/x\\/y:3 b/2:2");
    // The reverse order also turns siblings only; a parent still comes before its children.
    EXPECT_EQ(Select({.Sort = ByPathSortRule{.Ascending = false}}),
              "b:1 b/2:2 b/1:2 b/1/x\\/y:3 a:1");
}

TEST_F(SelectItemsTest, SeesOnlyItemsAndPropertiesOfTheRanks) {
    EXPECT_EQ(Select({.What = {.Path = u"a"}}, {.ItemRanks = {{7}}}), "a:0");
    EXPECT_EQ(Select({.What = {.Path = u"b"}}, {.ItemRanks = {{7}}}), "");

    // Size is stored under rank 0. With rank 3 alone the filter does not see it and refuses both
    // items.
    const ItemQuery query{.What = {.Traversal = TraversalKind::Children},
                          .Where = {.TraversalFilter = std::make_shared<PredicateNode>(
                                        AttributeExistsPredicateNode{"Size"})}};
    EXPECT_EQ(Select(query, {.PropertyRanks = {{0}}}), "b a");
    EXPECT_EQ(Select(query, {.PropertyRanks = {{3}}}), "");
}

TEST_F(SelectItemsTest, HidesAttributes) {
    // Size is the only property a has, so an empty set remains. Hiding Other, which a does not
    // have, does no harm.
    const ItemQuery query{.What = {.Path = u"a", .HiddenAttributes = {{"Size", "Other"}}}};
    const auto items = SelectItems(*finder, tree->OpenRoot(), query, {}, canceller);
    EXPECT_EQ(ReadItemProperties(*items->GetValue().Reader, 0), PropertyTree());
}

TEST_F(SelectItemsTest, TellsWhereItemsBelowAReferenceReallyAre) {
    // The reference carries the full path of its target, old/x, but shows up in the folder new
    // under the last name, as new/x. What is below it is told twice: new/x/y\/z by the way taken,
    // and old/x/y\/z by its real place.
    tree = std::make_shared<ItemTree>(TreeItem{
        .Children = {
            {.Uid = {u"old", 1, 7},
             .Children = {{.Uid = {u"x", 5}, .Children = {{.Uid = {u"y/z", 6}}}}}},
            {.Uid = {u"new", 1, 9},
             .Children = {{.Uid = {u"old/x", 5, 7}, .IsReference = true}, {.Uid = {u"v"}}}}}});
    const auto select = [&](const Common::String& path, TraversalKind traversal, bool stops) {
        return Select({.What = {.Path = path, .Traversal = traversal, .StopAtReferences = stops}});
    };
    using enum TraversalKind;
    EXPECT_EQ(select(u"", Subtree, false),
              "old:1 old/x:2 old/x/y\\/z:3 "
              "new:1 new/x:2=old/x new/x/y\\/z:3=old/x/y\\/z new/v:2");
    // The reference itself is still listed, with its real place, but not what is below it.
    EXPECT_EQ(select(u"new", Subtree, true), "new:0 new/x:1=old/x new/v:1");

    // One that is the start is entered for what is below it.
    EXPECT_EQ(select(u"new/x", Subtree, true), "new/x:0=old/x");
    // Subtree shows the reference and stops there. These two do not show the start, so they have
    // to go inside to find anything.
    EXPECT_EQ(select(u"new/x", Descendants, true), "new/x/y\\/z:1=old/x/y\\/z");
    EXPECT_EQ(select(u"new/x", Children, true), "new/x/y\\/z=old/x/y\\/z");
}

TEST_F(SelectItemsTest, EntersNoReferenceBelowItself) {
    tree = std::make_shared<ItemTree>(TreeItem{
        .Children = {
            {.Uid = {u"a", 1, 7}, .Children = {{.Uid = {u"b", 1, 7}, .IsReference = true}}},
            {.Uid = {u"b", 1, 7}, .Children = {{.Uid = {u"a", 1, 7}, .IsReference = true}}}}});
    // The folder a is no reference, so it may be entered again as a/b/a. There b would be entered
    // below itself, so a/b/a/b is listed and the walk turns back.
    EXPECT_EQ(Select({}),
              "a:1 a/b:2=b a/b/a:3=a a/b/a/b:4=b "
              "b:1 b/a:2=a b/a/b:3=b b/a/b/a:4=a");
}

TEST_F(SelectItemsTest, StopsInsideAFolderWhenItIsCancelled) {
    TreeItem root;
    for (int i = 0; i < 1000; ++i) root.Children.push_back({.Uid = {u"item"}});
    tree = std::make_shared<ItemTree>(std::move(root));
    int opened = 0;
    // This only sets the canceller and throws nothing, so the walk has to notice it by itself
    // before it opens an eleventh item.
    tree->OnCall = [&](const std::string& call) {
        opened += call == "Open item";
        if (opened == 10) canceller->Cancel();
    };
    const auto none = std::make_shared<PredicateNode>(AttributeExistsPredicateNode{"Size"});
    // Neither query can hand out a result early: the first refuses all items, the second needs all
    // the names before it can order them.
    const ItemQuery queries[] = {{.Where = {.TraversalFilter = none}}, {.Sort = ByPathSortRule()}};
    for (const ItemQuery& query : queries) {
        opened = 0;
        // A canceller that was used stays cancelled, so the second query needs its own.
        canceller = CreateStandardCanceller();
        EXPECT_EQ(ThrownError([&] { Select(query); }).GetMessage(), u"Canceled.");
        EXPECT_EQ(opened, 10);
    }
}

TEST_F(SelectItemsTest, ReadsWhatIsAskedForAndNoMore) {
    TreeItem root;
    for (int i = 0; i < 1000; ++i)
        root.Children.push_back({.Uid = {u"item"}, .Properties = Sized(i)});
    tree = std::make_shared<ItemTree>(std::move(root));
    int opened = 0;
    tree->OnCall = [&](const std::string& call) {
        opened += call == "Open item";
        // Here opening the tenth item fails by itself, without the canceller.
        if (opened == 10) throw Common::Error(Messages::Canceled);
    };

    auto items = SelectItems(*finder, tree->OpenRoot(), {}, {}, canceller);
    // Creating the enumerator may open what the first result needs, but not the whole folder.
    EXPECT_LE(opened, 2);
    const auto read_all = [&] {
        for (; items->IsValid(); items->MoveNext()) items->GetValue();
    };
    EXPECT_EQ(ThrownError(read_all).GetMessage(), u"Canceled.");
    EXPECT_EQ(opened, 10);
    // After the failure, nothing but the fixture may still hold the tree.
    items.reset();
    EXPECT_EQ(tree.use_count(), 1);
}

TEST_F(SelectItemsTest, FiltersResultsByTheirProperties) {
    const auto filter = [&](const Predicate& predicate) {
        // The predicate reads the properties of rank 0.
        const auto items = ApplyWhereFilter(
            SelectItems(*finder, tree->OpenRoot(), {}, {}, canceller), predicate, {{0}});
        std::string result;
        for (; items->IsValid(); items->MoveNext())
            result += Common::Utf8FromUtf16(items->GetValue().GetUid().FullPath) + ' ';
        return result;
    };
    EXPECT_EQ(filter(nullptr), "b b/2 b/1 b/1/x\\/y a ");
    // The item b/1 (20) is refused, but the one below it (30) stays: this filter judges each
    // result alone, unlike a traversal filter.
    EXPECT_EQ(filter(MakeAttributeGreaterPredicate("Size", 20)), "b/1/x\\/y a ");
    // These are known of every item, whatever was stored.
    EXPECT_EQ(filter(MakeItemTypePredicate(4)), "a ");
    EXPECT_EQ(filter(MakeAttributeGreaterPredicate("BackupTime", 5)), "b/2 ");
    // Comparing an attribute that an item lacks is an error here, not a refusal.
    EXPECT_EQ(ThrownError([&] { filter(MakeAttributeLessPredicate("Colour", 1)); }).GetMessage(),
              u"The required property 'Colour' is missing.");
}

}  // namespace
}  // namespace VizOdiziv
