/*
 * Evaluates predicate trees against one fixed set of properties. The first test goes through a
 * table of leaves and their combinations, each with its expected result. The second covers
 * evaluations that must throw, and tells a missing property from one that has no numeric form.
 */
#include "archive/items/query/evaluate_predicate.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

const Common::Guid kGuid{1};
// The 3 is held as a number in Size and as text in Text, so the cases below depend on conversion
// between types.
const PropertyTree kItem{
    {"Size", uint64_t{3}}, {"Text", u"3"},   {"Name", u"ABC.txt"},
    {"Flag", true},        {"Id", kGuid},    {"Empty", u""},
    {"Twice", "abab"},     {"Narrow", "ab"}, {"Greek", u"\u039A\u03A9\u03A3\u03A4\u0391\u03A3"}};

Predicate Exists(std::string attribute) {
    return std::make_shared<const PredicateNode>(
        AttributeExistsPredicateNode{std::move(attribute)});
}

Predicate Like(std::string attribute, Common::String pattern, bool is_case_sensitive = false) {
    return std::make_shared<const PredicateNode>(
        AttributeLikePredicateNode{std::move(attribute), std::move(pattern), is_case_sensitive});
}

TEST(EvaluatePredicate, ComparesPropertiesOfTheItem) {
    const auto yes = Exists("Empty");
    const auto no = Exists("Missing");
    // Evaluating this throws. It stands on the right of an And whose left side is false and of an
    // Or whose left side is true, so those cases pass only if the right side is skipped.
    const auto fails = MakeAttributeLessPredicate("Missing", 1);
    // Membership uses comparison across types: the text "3" matches the number 3, while a guid
    // simply doesn't match. Capital sigma has two small forms, one of them for the end of a word,
    // so ignoring case must not depend on where a text or pattern ends. In "abab" the pattern
    // u"*ab" stops at the first "ab" and leaves two characters over, hence false.
    const struct {
        Predicate predicate;
        bool expected;
    } cases[] = {
        {yes, true},
        {no, false},
        {MakeAttributeLessPredicate("Size", 4), true},
        {MakeAttributeLessPredicate("Size", 3), false},
        {MakeAttributeGreaterPredicate("Text", 2), true},
        {MakeAttributeGreaterPredicate("Text", 3), false},
        {MakeAttributeEqualsPredicate("Text", uint64_t{3}), true},
        {MakeAttributeEqualsPredicate("Size", u"4"), false},
        {MakeAttributeInPredicate("Size", {u"2", "3"}), true},
        {MakeAttributeInPredicate("Size", {uint64_t{2}, uint64_t{4}}), false},
        {MakeAttributeInPredicate("Size", {kGuid}), false},
        {MakeAttributeInPredicate("Size", {}), false},
        {Like("Name", u"a*.TXT"), true},
        {Like("Name", u"a*.TXT", true), false},
        {Like("Name", u"A*.t?t", true), true},
        {Like("Greek", u"\u039A\u03A9\u03A3*"), true},  // the pattern ends with a sigma, ...
        {Like("Greek", u"*\u0391\u03C3"), true},        // ... or the text does
        {Like("Flag", u"1"), true},
        {Like("Narrow", u"*ab"), true},
        {Like("Twice", u"*ab"), false},  // "*" is taken to the first "ab"
        {MakeNotPredicate(no), true},
        {MakeAndPredicate(yes, yes), true},
        {MakeAndPredicate(yes, no), false},
        {MakeAndPredicate(no, fails), false},
        {MakeOrPredicate(no, no), false},
        {MakeOrPredicate(no, yes), true},
        {MakeOrPredicate(yes, fails), true},
    };
    // Binding by reference is needed for the case number, which is the distance of c from the
    // start of the array.
    for (const auto& c : cases)
        EXPECT_EQ(EvaluatePredicate(*c.predicate, kItem), c.expected) << "case " << &c - cases;
}

TEST(EvaluatePredicate, ThrowsWhereAPropertyIsMissingOrNoNumber) {
    const auto error_of = [](const Predicate& predicate) {
        return ThrownError([&] { EvaluatePredicate(*predicate, kItem); }).GetCode();
    };
    const auto fails = MakeAttributeLessPredicate("Missing", 1);
    // The left side is evaluated first, so its error comes out even though the right side is
    // false.
    EXPECT_EQ(error_of(MakeAndPredicate(fails, Exists("Missing"))), 0x15E0003u);
    // The property is looked up before the set is considered, so even an empty set throws here.
    EXPECT_EQ(error_of(MakeAttributeInPredicate("Missing", {})), 0x15E0003u);
    EXPECT_EQ(error_of(Like("Missing", u"*")), 0x15E0003u);
    EXPECT_EQ(error_of(MakeAttributeGreaterPredicate("Id", 1)), 0x15E0002u);
    EXPECT_EQ(error_of(MakeAttributeGreaterPredicate("Name", 1)), 0x15E0002u);
}

}  // namespace
}  // namespace VizOdiziv
