/*
 * Runs queries against a small tree of items in memory and compares the names that come out, in
 * their order, with the expected text. The fixture builds a new processor for each call from
 * whatever tree and canceller it holds at that moment, so a test swaps the tree first and runs its
 * queries afterwards. Process gives one enumerator of items per query, Run takes the first of
 * them, and Aggregate reads the value out of the single item an aggregate yields. The last test
 * puts fake storages beside the tree to show how queries are handed out.
 */
#include "archive/items/query/query_processor.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "core/text/strict_utf8.h"
#include "io/enumerators.h"
#include "support/item_tree.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

// The properties go under rank 0, the set that the sorts and filters below read when a query names
// no ranks.
TreeItem MakeItem(Common::String name, PropertyTree properties) {
    return {.Uid = {std::move(name)}, .Properties = {{0, std::move(properties)}}};
}

// Uses the enumerator up. Names are joined by single blanks, so n names of one letter give 2n - 1
// characters, which a test below counts on.
std::string Walk(ItemNodeEnumerator& items) {
    std::string names;
    for (; items.IsValid(); items.MoveNext()) {
        if (!names.empty()) names += ' ';
        names += Common::Utf8FromUtf16(items.GetValue().GetUid().FullPath);
    }
    return names;
}

struct QueryProcessorTest : testing::Test {
    // A refused query fails the test but does not stop it. The result enumerates the answers to
    // the queries, not the items themselves.
    auto Process(const ItemSelection& selection) {
        const auto processor =
            CreateGenericQueryProcessor(std::make_shared<ItemByUidFinder>(), tree->OpenRoot());
        for (const ItemQuery& query : selection.Queries) EXPECT_TRUE(processor->AddQuery(query));
        return processor->Process(selection.Options, canceller);
    }
    // Only the answer to the first query is returned, and it has to stay usable after the outer
    // enumerator is gone.
    std::shared_ptr<ItemNodeEnumerator> Run(const ItemQuery& query) {
        return Process({{query}})->GetValue();
    }
    // An aggregate must give exactly one item: the value is read first, then one step has to reach
    // the end. The default filter is null and lets all items through.
    PropertyValueType Aggregate(const AggregateCommand& command, const Predicate& filter = {}) {
        const auto items = Run({.Where = {.ItemFilter = filter}, .Aggregate = command});
        const PropertyTree result =
            ReadItemProperties(*items->GetValue().Reader, kComputedPropertiesRank);
        items->MoveNext();
        EXPECT_FALSE(items->IsValid());
        return GetTreeProperty(result, "AggregationResult");
    }

    // The gaps are deliberate: c has no Size, and a and e share the Size 10, so that missing
    // values and ties both show in the results.
    std::shared_ptr<ItemTree> tree = std::make_shared<ItemTree>(
        TreeItem{.Children = {MakeItem(u"a", {{"Size", uint64_t{10}}, {"Kind", u"x"}}),
                              MakeItem(u"b", {{"Size", uint64_t{2}}, {"Kind", u"y"}}),
                              MakeItem(u"c", {{"Kind", u"y"}}),
                              MakeItem(u"d", {{"Size", uint64_t{7}}, {"Kind", u"x"}}),
                              MakeItem(u"e", {{"Size", uint64_t{10}}, {"Kind", u"y"}})}});
    std::shared_ptr<Canceller> canceller = CreateStandardCanceller();
};

TEST_F(QueryProcessorTest, OrdersByAttributes) {
    // A missing value counts as greater than a present one: c is last when Size ascends and first
    // when it descends. Ties stay in tree order both ways, a before e. With Kind and then Size
    // descending, x gives a (10), d (7), and y gives c (none), e (10), b (2). An attribute that no
    // item has leaves the tree order as it was.
    const struct {
        std::vector<SortAttribute> attributes;
        std::string expected;
    } cases[] = {
        {{{"Size"}}, "b d a e c"},
        {{{"Size", false}}, "c a e d b"},
        {{{"Kind"}, {"Size", false}}, "a d c e b"},
        {{{"Kind", false}, {"Size"}}, "b e c d a"},
        {{{"Other"}}, "a b c d e"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Walk(*Run({.Sort = ByAttributesSortRule{c.attributes}})), c.expected);
}

TEST_F(QueryProcessorTest, FiltersThenOrdersThenLimits) {
    // Kind y leaves b (2), c (no Size) and e (10), which sort to b e c. Offset and Count then
    // apply to that list, not to the tree.
    const auto run = [&](LimitClause limit) {
        return Walk(*Run({.Where = {.ItemFilter = MakeAttributeEqualsPredicate("Kind", u"y")},
                          .Sort = ByAttributesSortRule{{{"Size"}}},
                          .Limit = limit}));
    };
    EXPECT_EQ(run({}), "b e c");
    EXPECT_EQ(run({.Offset = 1}), "e c");
    EXPECT_EQ(run({.Offset = 1, .Count = 1}), "e");
    // An offset past the end gives an empty result and no error.
    EXPECT_EQ(run({.Offset = 5}), "");
    // A count of 0 means no items; leaving it out is what means no limit.
    EXPECT_EQ(run({.Count = 0}), "");
}

// An order holds back all items, but not more of them than the limit lets through.
TEST_F(QueryProcessorTest, KeepsOnlyWhatTheLimitNeeds) {
    std::vector<TreeItem> items;
    // Halving gives two neighbours the same Size, 6 and 7 both 3 for example, so the limited and
    // the unlimited run must also agree on the order of ties.
    for (uint64_t i = 0; i < 10000; ++i)
        items.push_back(MakeItem(Common::ConvertFromUtf8(std::to_string(i)), {{"Size", i / 2}}));
    // The generator has its default seed, so the shuffled order is the same each time the test
    // runs.
    std::shuffle(items.begin(), items.end(), std::mt19937());
    tree = std::make_shared<ItemTree>(TreeItem{.Children = std::move(items)});

    ItemQuery query{.Sort = ByAttributesSortRule{{{"Size"}}}};
    const auto all = Run(query);
    // 1000 + 500 means that at most the first 1500 items of the order matter to this query.
    query.Limit = {.Offset = 1000, .Count = 500};
    const auto some = Run(query);
    // The tree's use count serves as the measure of how many items are held open. It is taken
    // before anything is stepped over, while both results are still full.
    const auto held = tree.use_count();
    // Brings the unlimited result to where the limited one starts.
    for (int i = 0; i < 1000; ++i) all->MoveNext();
    for (int i = 0; i < 500; ++i, all->MoveNext(), some->MoveNext())
        ASSERT_EQ(some->GetValue().GetUid().FullPath, all->GetValue().GetUid().FullPath);
    EXPECT_FALSE(some->IsValid());
    // The unlimited query may hold its 10000 items and the limited one about 1500. Had the limited
    // one kept everything too, the count would be near 20000.
    EXPECT_LT(held, 13000);
    while (all->IsValid()) all->MoveNext();
    EXPECT_LT(tree.use_count(), 10) << "what the caller has passed is closed";
}

// 9 goes before 10, 10 before "5" and "5" before 9.
TEST_F(QueryProcessorTest, KeepsAllItemsWhereValuesHaveNoConsistentOrder) {
    const PropertyValueType values[] = {uint64_t{9}, uint64_t{10}, u"5"};
    std::vector<TreeItem> items;
    // The square leaves a remainder of 0 or 1, so the first thousand items hold only 9 and 10,
    // which do have an order. The value "5" turns up in the second thousand.
    for (int i = 0; i < 1000; ++i) items.push_back(MakeItem(u"i", {{"Size", values[i * i % 3]}}));
    for (int i = 0; i < 1000; ++i) items.push_back(MakeItem(u"i", {{"Size", values[i % 3]}}));
    tree = std::make_shared<ItemTree>(TreeItem{.Children = std::move(items)});
    // No order is expected here, only that nothing is lost or doubled: 2000 letters and 1999
    // blanks.
    EXPECT_EQ(Walk(*Run({.Sort = ByAttributesSortRule{{{"Size"}}}})).size(), 2 * 2000 - 1u);
}

TEST_F(QueryProcessorTest, Aggregates) {
    // Kind x selects a and d, which both have a Size: 10 + 7 = 17.
    const auto with_size = MakeAttributeInPredicate("Kind", {u"x"});
    // An empty list of values matches no item, which gives the aggregates an empty input.
    const auto none = MakeAttributeInPredicate("Kind", {});
    EXPECT_EQ(Aggregate(CountCommand()), PropertyValueType(uint64_t{5}));
    EXPECT_EQ(Aggregate(CountCommand(), none), PropertyValueType(uint64_t{0}));
    EXPECT_EQ(Aggregate(SumCommand{"Size"}, with_size), PropertyValueType(uint64_t{17}));
    EXPECT_EQ(Aggregate(SumCommand{"Size"}, none), PropertyValueType(uint64_t{0}));
    EXPECT_EQ(Aggregate(IsEmptyCommand()), PropertyValueType(false));
    EXPECT_EQ(Aggregate(IsEmptyCommand(), none), PropertyValueType(true));
    // Without the filter the sum meets c, and a missing Size is an error, not a zero.
    EXPECT_EQ(ThrownError([&] { Aggregate(SumCommand{"Size"}); }).GetMessage(),
              u"The required property 'Size' is missing.");

    const auto result = Run({.Aggregate = CountCommand()})->GetValue();
    EXPECT_EQ(result.GetUid().FullPath, u"");
    EXPECT_EQ(result.Reader->GetPropertyRanks(), std::vector{kComputedPropertiesRank});
    // The limit applies to the one item that holds the count, not to the items counted, so an
    // offset of 1 leaves nothing.
    EXPECT_FALSE(Run({.Aggregate = CountCommand(), .Limit = {.Offset = 1}})->IsValid());
}

TEST_F(QueryProcessorTest, StopsWhenItIsCancelled) {
    // Opened before the cancellation, so the error has to come from the next step.
    const auto lazy = Run({});
    canceller->Cancel();
    const auto error_of = [](auto call) { return ThrownError(call).GetCode(); };
    EXPECT_EQ(error_of([&] { lazy->MoveNext(); }), 0x4000Fu);

    EXPECT_EQ(error_of([&] { Run({}); }), 0u);  // reads nothing yet
    // These must look at items before they know their first result, so the error already comes out
    // of Run. The filter, for one, refuses a (10) and has to move on to b (2).
    const ItemQuery reading[] = {
        {.Where = {.ItemFilter = MakeAttributeLessPredicate("Size", 5)}},
        {.Sort = ByAttributesSortRule{{{"Size"}}}},
        {.Aggregate = CountCommand()},
        {.Limit = {.Offset = 1}},
    };
    for (const ItemQuery& query : reading) EXPECT_EQ(error_of([&] { Run(query); }), 0x4000Fu);
}

// Storages keep under rank 0 what clients ask of a backup as rank 258.
TEST_F(QueryProcessorTest, ShowsTheStoredPropertiesOfBackupsUnderTheirRank) {
    tree = std::make_shared<ItemTree>(TreeItem{
        .Children = {{.Uid = {kSessionItemName, kSessionItemType, 5},
                      .Properties = {{0, {{"BackupTime", uint64_t{5}}}}, {7, {}}},
                      .Children = {{.Uid = {u"disk"}, .Properties = {{0, {}}, {258, {}}}}}}}});
    const ItemQuery all, session{.What = {.Path = u"Session", .Traversal = TraversalKind::Item}},
        below{.What = {.Path = u"Session", .Traversal = TraversalKind::Children}};
    // Looks only at the first item of the first query, the session; the second query and the
    // options are what vary.
    const auto is_converted = [&](const ItemSelection& selection) {
        return Process(selection)->GetValue()->GetValue().Reader->HasProperties(258);
    };
    EXPECT_TRUE(is_converted({{all, session}, {.PropertyRanks = {{258}}}}));
    EXPECT_TRUE(is_converted({{all, below}, {.PropertyRanks = {{258}}, .ItemRanks = {{0, 7}}}}));
    EXPECT_FALSE(is_converted({{all, below}, {.PropertyRanks = {{258}}, .ItemRanks = {{7}}}}));
    // Asking for 0 and 258 together, or for no ranks at all, shows the ranks as they are stored.
    EXPECT_FALSE(is_converted({{all}, {.PropertyRanks = {{0, 258}}}}));
    EXPECT_FALSE(is_converted({{all}}));

    // The query itself looks at what is stored.
    ItemQuery by_time;
    // BackupTime is stored under rank 0, and the filter must find it although the caller asks only
    // for rank 258.
    by_time.Where.ItemFilter = MakeAttributeEqualsPredicate("BackupTime", uint64_t{5});
    by_time.What.Traversal = TraversalKind::Children;
    const auto item = Process({{by_time}, {.PropertyRanks = {{258}}}})->GetValue()->GetValue();
    // Rank 258 stands in the place of 0, and rank 7 stays although it was not asked for.
    EXPECT_EQ(item.Reader->GetPropertyRanks(), (std::vector<uint32_t>{258, 7}));
    // The one property is the stored BackupTime, now read under the new rank.
    EXPECT_EQ(ReadItemProperties(*item.Reader, 258).size(), 1u);

    // The second item is the disk below the session. It is no backup, so its own rank 0 must still
    // be listed.
    const auto items = Process({{all}, {.PropertyRanks = {{258}}}})->GetValue();
    items->MoveNext();
    const auto disk_ranks = items->GetValue().Reader->GetPropertyRanks();
    EXPECT_NE(std::ranges::find(disk_ranks, 0u), disk_ranks.end());
}

// Takes the queries of one path, and answers each with an item named after it and their number.
class PathProcessor final : public BatchQueryProcessor {
public:
    explicit PathProcessor(Common::String path) : path_(std::move(path)) {}

    // Only queries that are taken count, so the number of results later matches the number of
    // accepted queries.
    bool AddQuery(const ItemQuery& query) override {
        count_ += query.What.Path == path_;
        return query.What.Path == path_;
    }
    std::unique_ptr<DataEnumerator<std::shared_ptr<ItemNodeEnumerator>>> Process(
        const SelectionOptions&, const std::shared_ptr<SelfCanceller>&) override {
        std::vector<std::shared_ptr<ItemNodeEnumerator>> results;
        // The digit is made by adding to the character 1, which holds for up to nine queries: two
        // on path x give x1 and x2.
        for (char16_t i = 0; i < count_; ++i) {
            const auto name = path_ + char16_t(u'1' + i);
            const auto item = std::make_shared<ItemTree>(TreeItem{.Uid = {name}});
            results.push_back(MakeContainerEnumerator(
                std::vector{ItemNodeData{item->OpenRoot(), CreatePathBuilder({})}}));
        }
        return MakeContainerEnumerator(std::move(results));
    }

private:
    const Common::String path_;
    int count_ = 0;
};

TEST_F(QueryProcessorTest, GivesEachQueryToTheFirstStorageThatTakesIt) {
    // It opens no root, so it can answer only through the processor it creates.
    struct Storage final : ItemStorageReader {
        std::shared_ptr<ItemReader> OpenRoot(const std::shared_ptr<LinkResolver>&) override {
            return nullptr;
        }
        std::shared_ptr<BatchQueryProcessor> CreateBatchQueryProcessor() override {
            return std::make_shared<PathProcessor>(path);
        }
        Common::String path;
    };
    const auto x = std::make_shared<Storage>(), y = std::make_shared<Storage>();
    x->path = u"x";
    y->path = u"y";
    const auto finder = std::make_shared<ItemByUidFinder>();
    const auto resolver = std::make_shared<LinkResolver>(finder);
    const auto root = tree->OpenRoot();
    resolver->SetRoot(root);

    // The tree stands before y and yet must not keep the query for y from reaching it. Neither x
    // nor y takes the path a, which is left to the tree.
    const auto create = CreateMultiStorageQueryProcessorFactory({x, tree, y}, resolver, finder);
    const auto processor = create();
    for (const auto* const path : {u"x", u"y", u"a", u"x"})
        EXPECT_TRUE(processor->AddQuery({.What = {.Path = path}}));
    std::string found;
    const auto results = processor->Process({}, canceller);
    for (; results->IsValid(); results->MoveNext()) found += Walk(*results->GetValue()) + ' ';
    // Answers come in the order of the queries and are not grouped by storage: the second query
    // for x is answered last.
    EXPECT_EQ(found, "x1 y1 a x2 ");

    // Another call of the factory gives a new processor, which knows nothing of the four queries
    // above and so has no results.
    EXPECT_FALSE(create()->Process({}, canceller)->IsValid());
    EXPECT_FALSE(CreateCompositeBatchQueryProcessor({})->AddQuery({}));
}

}  // namespace
}  // namespace VizOdiziv
