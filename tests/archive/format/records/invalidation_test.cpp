/*
 * Tests how item numbers are looked up in lists of ranges, how new invalidations are collected for
 * output, and how an input object combines both. The input starts with neither a session nor an
 * output. With a session it passes on what that one knows, and with an output it also takes
 * declarations, which then win over those of the session.
 */
#include "archive/format/records/invalidation.h"

#include <gtest/gtest.h>

#include "archive/format/messages.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

TEST(Invalidation, HandlerTakesListsInAnyOrder) {
    // Both ends belong to a range. {6, 6} lies inside {5, 7} and {8, 9} follows directly, so 5 to
    // 9 are covered while 4 and 10 are not.
    const InvalidateHandler handler(
        {{20, 20}, {5, 7}, {6, 6}, {8, 9}, {1'000'000, ITEM_ID_MAX}, {ITEM_ID_MAX, ITEM_ID_MAX}});
    for (const uint64_t id : {5, 6, 7, 8, 9, 20, 1'000'000, 2'000'000})
        EXPECT_TRUE(handler.IsItemInvalidated(id)) << id;
    EXPECT_TRUE(handler.IsItemInvalidated(ITEM_ID_MAX));
    for (const uint64_t id : {0, 4, 10, 19, 21, 999'999})
        EXPECT_FALSE(handler.IsItemInvalidated(id)) << id;
    EXPECT_FALSE(InvalidateHandler().IsItemInvalidated(0));
    EXPECT_TRUE(InvalidateHandler({{0, ITEM_ID_MAX}}).IsItemInvalidated(0));
}

TEST(Invalidation, OutputKeepsWhatWasDeclaredUntilItIsCleared) {
    OutputInvalidateSupp output;
    EXPECT_FALSE(output.HasChanges());
    output.SetAttributeCount(7, 0, 3);
    // A later count for the same attribute replaces the earlier one, so 2 is left.
    output.SetAttributeCount(7, 0, 2);
    output.SetAttributeCount(8, 1, 5);
    EXPECT_EQ(output.GetAttributeCount(7, 0), 2u);
    EXPECT_EQ(output.GetAttributeCount(7, 1), std::nullopt);
    EXPECT_EQ(output.IsItemInvalidated(7), ITEM_VALID);

    // Drops the counts kept for the item as well, so that only item 8 is left among the partial
    // ones.
    output.InvalidateItem(7);
    EXPECT_EQ(output.IsItemInvalidated(7), ITEM_INVALIDATED);
    EXPECT_EQ(output.GetPartialItems(), (PartialItems{{8, {{1, 5}}}}));
    EXPECT_EQ(output.GetInvalidatedItems(7), std::set<uint64_t>{7});
    EXPECT_TRUE(output.GetInvalidatedItems(8).empty());
    output.Clear();
    // Clear empties the lists, but the object still tells that there were changes.
    EXPECT_TRUE(output.HasChanges());
    EXPECT_TRUE(output.GetInvalidatedItems(0).empty() && output.GetPartialItems().empty());
}

TEST(Invalidation, InputAsksTheAppendedSessionFirst) {
    // Item 1 is in both lists. The first list decides, until the session itself invalidates the
    // item further down.
    InputSessionInvalidateSupp session(InvalidateHandler({{1, 1}}), InvalidateHandler({{1, 2}}),
                                       {{5, {{0, 10}}}});
    InputInvalidateSupp input;
    input.SetAttributeCount(5, 0, 1);  // nobody takes it
    EXPECT_EQ(ThrownError([&] { input.InvalidateItem(5); }).GetCode(),
              Messages::InvalidApiUsage.code);
    EXPECT_EQ(input.IsItemInvalidated(1), ITEM_VALID);
    EXPECT_EQ(input.GetAttributeCount(5, 0), std::nullopt);

    input.SetSession(&session);
    EXPECT_EQ(input.IsItemInvalidated(1), ITEM_INVALIDATED_BEFORE_CHECKPOINT);
    EXPECT_EQ(input.IsItemInvalidated(2), ITEM_INVALIDATED);
    EXPECT_EQ(input.IsItemInvalidated(3), ITEM_VALID);
    EXPECT_EQ(input.GetAttributeCount(5, 0), 10u);
    session.InvalidateItem(1);
    EXPECT_EQ(input.IsItemInvalidated(1), ITEM_INVALIDATED);

    OutputInvalidateSupp output;
    input.SetOutput(&output);
    input.InvalidateItem(3);
    input.SetAttributeCount(5, 0, 4);
    EXPECT_EQ(input.IsItemInvalidated(3), ITEM_INVALIDATED);
    EXPECT_EQ(input.IsItemInvalidated(2), ITEM_INVALIDATED);
    EXPECT_EQ(input.GetAttributeCount(5, 0), 4u);
    // Declaring through the input must not alter the session.
    EXPECT_EQ(session.IsItemInvalidated(3), ITEM_VALID);
}

}  // namespace
}  // namespace ArchiveApi
