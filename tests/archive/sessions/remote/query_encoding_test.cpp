/*
 * Checks how item queries and frames of items become bytes, and how they are read back. Encode and
 * Decode run a value through the serializer and the deserializer, and HexOf shows the fields
 * without the header. Two tests compare exact bytes. The others encode again what was decoded, and
 * give the reader records that are cut off, damaged or nested too deep.
 */
#include "archive/sessions/remote/query_encoding.h"

#include <gtest/gtest.h>

#include <random>

#include "support/hex.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Bytes = std::vector<uint8_t>;

template <class Value>
Bytes Encode(const Value& value) {
    // Format version 3, content version 17 and texts in UTF-8. The record is only readable if
    // Decode names the same kind of text.
    Serialization::FlatSerializer to(3, 17, Serialization::Utf8Strings);
    WriteFields(to, value);
    return to.TakeResult();
}

template <class Value>
Value Decode(const Bytes& record) {
    Serialization::FlatDeserializer from(record, Serialization::Utf8Strings);
    Value value;
    ReadFields(from, value);
    return value;
}

template <class Value>
std::string HexOf(const Value& value) {
    const Bytes record = Encode(value);
    // Leaves out the header: four fixed bytes, the format version and the content version.
    return Hex({record.begin() + 6, record.end()});
}

template <class Node>
Predicate Make(Node node) {
    return std::make_shared<const PredicateNode>(std::move(node));
}

TEST(QueryEncoding, WritesSelections) {
    ItemQuery query;
    query.What = {9, u"p", TraversalKind::Children, {{"H"}}, true};
    query.Where.ItemFilter = MakeNotPredicate(MakeAndPredicate(
        MakeAttributeLessPredicate("a", 1), Make(AttributeExistsPredicateNode{"b"})));
    query.Sort = ByAttributesSortRule{{{"S", false}}};
    query.Aggregate = SumCommand{"T"};
    query.Limit = {2, 3};
    // 258 is 0x0102 and comes out as 02 01 00 00, which shows the byte order; a number below 256
    // would show less. Texts given in UTF-16 are written in UTF-8 with their length first, so u"p"
    // is 01 70. An optional part starts with 89 01 when it is there and is just 89 00 when it is
    // not.
    EXPECT_EQ(HexOf(ItemSelection{{query}, {.PropertyRanks = {{258}}}}),
              "00 81 01 01 A3 01 00 81 02"  // one query
              // What
              " 00 81 01"
              " 00 81 01 01 89 01 02 84 09 00 00 00 00 00 00 00"
              " 02 AA 01 70"
              " 03 82 01 00 00 00"
              " 00 81 04 01 89 01 00 81 02 01 A3 01 02 AA 01 48"
              " 05 89 01"
              // Where: "not", "and", their operands
              " 00 81 02"
              " 00 81 01 01 89 01 00 81 02"
              " 01 81 03 00 81 02 00 81 01 01 81 01 00 81 02"
              " 00 81 01 01 81 04 00 81 02 01 AA 01 61 02 83 01 00 00 00 00 00 00 00"
              " 00 81 02 01 81 09 00 81 02 01 AA 01 62"
              " 00 81 02 01 89 00"
              // Sort
              " 00 81 03 00 81 01 01 89 01 00 81 02"
              " 01 81 02 00 81 02 01 A3 01 00 81 02 01 AA 01 53 02 89 00"
              // Aggregate
              " 00 81 04 00 81 01 01 89 01 00 81 02 01 81 02 00 81 02 01 AA 01 54"
              // Limit
              " 00 81 05 01 82 02 00 00 00 00 81 02 01 89 01 02 82 03 00 00 00"
              // AdditionalParameters
              " 00 81 06 01 89 01 00 81 02 01 A3 00"
              // Options
              " 00 81 02"
              " 00 81 01 01 89 01 00 81 02 01 A3 01 02 82 02 01 00 00"
              " 00 81 02 01 89 00"
              " 00 81 03 01 89 00");
}

TEST(QueryEncoding, WritesFrames) {
    ItemData item{3, {u"ab", 7, 9}, 5, {{0, {{"A", true}}}}, {{1, 2}}};
    const ItemFrame frame{{std::move(item)}};
    EXPECT_EQ(HexOf(frame),
              "00 81 01 01 A3 01 00 81 02"
              " 01 83 03 00 00 00 00 00 00 00"
              " 00 81 02 01 AA 02 61 62 02 82 07 00 00 00 03 84 09 00 00 00 00 00 00 00"
              " 03 82 05 00 00 00"
              " 00 81 04 01 A3 01 00 81 02 01 82 00 00 00 00 00 81 02 01 89 01 00 81 02"
              " 01 A3 01 00 81 02 01 AA 01 41 00 81 02 01 81 01 02 89 01"
              " 00 81 05 01 A3 01 00 81 02 01 81 01 02 82 02 00 00 00");
    // Comparing a second encoding with the first covers each field that is written, with no need
    // for a comparison of the items themselves.
    EXPECT_EQ(Encode(Decode<ItemFrame>(Encode(frame))), Encode(frame));
}

// One of every kind.
ItemSelection MakeSelection() {
    const auto numbers =
        MakeAndPredicate(MakeAttributeLessPredicate("a", 1), MakeAttributeGreaterPredicate("b", 2));
    const auto texts = MakeOrPredicate(Make(AttributeLikePredicateNode{"c", u"*", true}),
                                       MakeAttributeInPredicate("d", {uint64_t{4}, u"x"}));
    const auto rest =
        MakeNotPredicate(MakeOrPredicate(Make(AttributeExistsPredicateNode{"e"}),
                                         MakeAttributeEqualsPredicate("f", Common::Guid())));
    ItemQuery first{.Where = {numbers, texts}, .Sort = ByPathSortRule{false}};
    ItemQuery second{.Where = {{}, rest}, .Aggregate = IsEmptyCommand()};
    // WritesSelections shows the default: present, with an empty list. Only this query assigns {}
    // instead.
    second.AdditionalParameters = {};
    ItemQuery third{.Sort = ByAttributesSortRule{{{"g"}, {"h", false}}},
                    .Aggregate = CountCommand()};
    // All three parts of the options are filled here, while WritesSelections leaves two of them
    // absent.
    return {{first, second, third}, {{{1, 2}}, {{3}}, {{{"i", true}}}}};
}

TEST(QueryEncoding, SurvivesDamage) {
    const Bytes good = Encode(MakeSelection());
    EXPECT_EQ(Encode(Decode<ItemSelection>(good)), good);

    const auto read = [](const Bytes& record) {
        return ThrownError([&] { Decode<ItemSelection>(record); });
    };
    // Each shorter record has to be refused, from the empty one to the one that lacks just its
    // last byte.
    for (size_t size = 0; size < good.size(); ++size)
        EXPECT_TRUE(read({good.begin(), good.begin() + size})) << size;
    // The fixed seed makes a failure repeatable. A round overwrites one to three bytes, perhaps
    // with the value they had, so a damaged record may still be readable. Hence the outcome isn't
    // checked: reading only has to end, with a value or with an Error.
    std::minstd_rand random(7);
    for (int i = 0; i < 5000; ++i) {
        Bytes bad = good;
        for (int flips = 1 + random() % 3; flips > 0; --flips)
            bad[random() % bad.size()] = random();
        read(bad);
    }
}

TEST(QueryEncoding, RefusesPredicatesThatAreMissingOrNestedTooDeep) {
    ItemQuery query{.Where = {.ItemFilter = MakeNotPredicate(nullptr)}};
    // An operand that is null is already refused while writing, so no record of it comes to exist.
    EXPECT_EQ(ThrownError([&] { Encode(ItemSelection{{query}}); }).GetCode(), 0x15E00CFu);

    query.Where.ItemFilter = Make(AttributeExistsPredicateNode{"a"});
    // The limit on depth is the reader's. Encode stands outside ThrownError and has to manage the
    // 2000 levels, whereas Decode must give an error before its recursion uses up the stack.
    for (int i = 0; i < 2000; ++i)
        query.Where.ItemFilter = MakeNotPredicate(std::move(query.Where.ItemFilter));
    const Bytes record = Encode(ItemSelection{{query}});
    EXPECT_EQ(ThrownError([&] { Decode<ItemSelection>(record); }).GetCode(), 0x15D001Fu);
}

}  // namespace
}  // namespace VizOdiziv
