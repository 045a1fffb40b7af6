/*
 * Checks how ready-made queries and predicates are put together, mostly by taking their nodes
 * apart. Sets of values are normalized when the predicate is built, and backups can be sought by
 * time or by id. The rest covers the choice of property ranks and the reading of optional
 * settings.
 */
#include "archive/items/query/item_query.h"

#include <gtest/gtest.h>

#include "archive/items/query/evaluate_predicate.h"

namespace VizOdiziv {
namespace {

TEST(ItemQuery, HoldsEachValueOfASetOnceAndInOrder) {
    const auto predicate = MakeAttributeInPredicate(
        "Size", {uint64_t{7}, u"5", uint64_t{5}, uint64_t{6}, "7", uint64_t{5}});
    // Equality here goes across types, and of equal values the first one given stays: the text
    // u"5" is kept over the number 5, and the number 7 over the text "7".
    const auto& values = std::get<AttributeInPredicateNode>(*predicate).Values;
    EXPECT_EQ(values, (std::vector<PropertyValueType>{u"5", uint64_t{6}, uint64_t{7}}));
}

TEST(ItemQuery, FindsBackupsByTimeAndId) {
    const auto by_time = MakeSessionByBackupTimeQuery(-1);
    EXPECT_EQ(by_time.What.Path, u"Session");
    EXPECT_EQ(by_time.What.BackupTime, -1);
    EXPECT_EQ(by_time.What.Traversal, TraversalKind::Item);
    const auto& time_filter = std::get<AndPredicateNode>(*by_time.Where.ItemFilter);
    EXPECT_EQ(std::get<AttributeEqualsPredicateNode>(*time_filter.Left).Value,
              PropertyValueType(uint64_t{0x80000001}));
    // The time -1 is compared as an unsigned 64-bit value, which has all bits set.
    EXPECT_EQ(std::get<AttributeEqualsPredicateNode>(*time_filter.Right).Value,
              PropertyValueType(~uint64_t{0}));

    const Common::Guid id{1};
    const auto by_id = MakeSessionByBackupIdQuery(id);
    EXPECT_EQ(by_id.What.Traversal, TraversalKind::Children);
    EXPECT_EQ(by_id.Limit.Count, 1u);
    const auto& id_filter = std::get<AndPredicateNode>(*by_id.Where.ItemFilter);
    EXPECT_EQ(std::get<AttributeEqualsPredicateNode>(*id_filter.Right).Value,
              PropertyValueType(id));
    // An item of the right type that has no backup id must come out as no match, without an error
    // for the missing property.
    EXPECT_FALSE(EvaluatePredicate(*by_id.Where.ItemFilter, {{"ItemType", uint64_t{0x80000001}}}));

    ItemSelection selection;
    selection.Options.PropertyRanks = {5u, 6u};
    // The ranks 5 and 6 are replaced, not extended.
    SetSessionPropertyRanks(selection, false);
    EXPECT_EQ(selection.Options.PropertyRanks, std::set<uint32_t>{258});
    EXPECT_EQ(selection.Options.ItemRanks, std::set<uint32_t>{0});
    SetSessionPropertyRanks(selection, true);
    EXPECT_EQ(selection.Options.PropertyRanks, std::set<uint32_t>{0});
}

TEST(ItemQuery, ReadsItsOptions) {
    SelectionOptions options;
    EXPECT_FALSE(IsNonCachingItemsCursor(options));
    options.Parameters = {{"NonCachingItemsCursor", true}};
    EXPECT_TRUE(IsNonCachingItemsCursor(options));
    EXPECT_EQ(GetTopDownVisitingDepth({}), std::nullopt);
    // A depth of 0 is a real setting and has to stay distinct from none.
    EXPECT_EQ(GetTopDownVisitingDepth({{"TopDownVisitingDepth", uint64_t{0}}}), 0u);
}

}  // namespace
}  // namespace VizOdiziv
