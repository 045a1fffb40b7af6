/*
 * Checks which selections ValidateItemSelection accepts and which error it throws for the others.
 * ErrorOf turns one query into an error code, with 0 for no error, and the tables compare these
 * codes. Some queries carry two faults, which fixes the order in which faults are looked for.
 */
#include "archive/items/query/validate_query.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

// A default query, good by itself, goes in front, so the fault has to be found beyond the first
// query.
uint32_t ErrorOf(const ItemQuery& query) {
    return ThrownError([&] { ValidateItemSelection({{{}, query}}); }).GetCode();
}

TEST(ValidateItemSelection, AcceptsWhatCanRun) {
    // An empty list of values and an empty pattern are allowed; it is the attribute name that may
    // not be empty.
    const auto any = MakeAttributeInPredicate("a", {});
    const auto like = std::make_shared<const PredicateNode>(AttributeLikePredicateNode{"a", u""});
    EXPECT_EQ(ErrorOf({}), 0u);
    EXPECT_EQ(ErrorOf({.What = {.Traversal = TraversalKind::Descendants},
                       .Where = {.ItemFilter = MakeOrPredicate(any, MakeNotPredicate(like))},
                       .Sort = ByAttributesSortRule{{{"a"}}},
                       .Aggregate = SumCommand{"a"}}),
              0u);
    EXPECT_EQ(ErrorOf({.Sort = ByPathSortRule(), .Aggregate = CountCommand()}), 0u);
}

TEST(ValidateItemSelection, NamesTheFirstFault) {
    // A selection without queries is a fault in itself.
    EXPECT_EQ(ThrownError([] { ValidateItemSelection({}); }).GetCode(), 0x15E000Du);

    const auto bad_traversal = static_cast<TraversalKind>(4);
    EXPECT_EQ(ThrownError([&] {
                  ValidateItemSelection({{{.What = {.Traversal = bad_traversal}}}});
              }).GetMessage(),
              u"The specified item traversal '4' is incorrect in the WHAT clause.");

    const auto good = MakeAttributeLessPredicate("a", 1);
    const auto unnamed = MakeAttributeLessPredicate("", 1);
    // A bad traversal is reported before a bad filter. A null operand is reported before the other
    // operand is looked into: an unnamed attribute beside null gives the code for null. Parameters
    // that are absent are a fault, while the default ones pass.
    const struct {
        ItemQuery query;
        uint32_t error;
    } cases[] = {
        {{.What = {.Traversal = bad_traversal}, .Where = {.ItemFilter = unnamed}}, 0x15E000B},
        {{.Where = {.ItemFilter = unnamed}}, 0x15E0011},
        {{.Where = {.TraversalFilter = MakeNotPredicate(unnamed)}}, 0x15E0011},
        {{.Where = {.TraversalFilter = MakeNotPredicate(nullptr)}}, 0x15E0010},
        {{.Where = {.ItemFilter = MakeOrPredicate(nullptr, good)}}, 0x15E0010},
        {{.Where = {.ItemFilter = MakeAndPredicate(unnamed, nullptr)}}, 0x15E0010},
        {{.Where = {.ItemFilter = MakeAndPredicate(good, unnamed)}}, 0x15E0011},
        {{.Sort = ByAttributesSortRule()}, 0x15E000F},
        {{.Sort = ByAttributesSortRule{{{"a"}, {""}}}}, 0x15E000E},
        {{.Aggregate = SumCommand()}, 0x15E000A},
        {{.AdditionalParameters = std::nullopt}, 0x15E000C},
    };
    // The difference of the pointers is the index of the failing case.
    for (const auto& c : cases) EXPECT_EQ(ErrorOf(c.query), c.error) << "case " << &c - cases;
}

}  // namespace
}  // namespace VizOdiziv
