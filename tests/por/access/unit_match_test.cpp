#include "por/access/unit_match.h"

#include <gtest/gtest.h>

#include "por/make_unit.h"
#include "por/units_text.h"

namespace Por {
namespace {

// Patterns for each kind: their own value does not count.
UnitPtr Number(const Title& rule, UnitPtr operand) {
    return With(Make(0), rule, std::move(operand));
}
UnitPtr Text(const Title& rule, UnitPtr operand) {
    return With(Make(u""), rule, std::move(operand));
}
UnitPtr List(const Title& rule, UnitPtr operand) { return With(Array(), rule, std::move(operand)); }

UnitPtr Marked(UnitPtr unit) { return With(std::move(unit), "mark", Make()); }
UnitPtr Range(UnitPtr from, UnitPtr to) {
    return Composite("From", std::move(from), "To", std::move(to));
}
UnitPtr Searchable(UnitPtr unit) { return With(std::move(unit), "Searchable", Make()); }

struct Case {
    UnitPtr source;
    UnitPtr pattern;
    bool matches;
};

template <size_t Size>
void Check(const Case (&cases)[Size]) {
    for (const Case& c : cases)
        EXPECT_EQ(MatchUnit(*c.source, *c.pattern), c.matches)
            << TextOf(*c.source) << " and " << TextOf(*c.pattern);
}

TEST(MatchUnit, ComparesShapesAndValues) {
    const Case cases[] = {
        {Composite("a", Make(1)), Make(), true},
        {Make(), Make(), true},
        {Make(), With(Make(), "AnyValue", Make()), true},
        {Make(1), With(Make(), "AnyValue", Make()), false},
        {Marked(Make(1)), Make(1), true},
        {Make(1), Make(2), false},
        {Make(1), Make(1u), false},
        {Array(Make(1), Make(2)), Array(Make(1), Make(2)), true},
        {Array(Make(1), Make(2)), Array(Make(2), Make(1)), false},
        {Array(Marked(Make(1))), Array(Make(1)), false},
        {Composite("a", Make(1), "b", Make(2)), Composite(), true},
        {Composite("a", Make(1), "b", Make(2)), Composite("a", Make()), true},
        {Composite("b", Make(2)), Composite("a", Make()), false},
        {Composite("a", Composite("b", Make(1))), Composite("a", Composite("b", Make(2))), false},
    };
    Check(cases);
}

TEST(MatchUnit, AppliesEachRule) {
    const Case cases[] = {
        {Make(1), Number("AnyValue", Make()), true},
        {Marked(Make(1)), Number("EqualValue", Make(1)), true},
        {Make(2), Number("EqualValue", Make(1)), false},

        {Make(6), Number("Greater", Make(5)), true},
        {Make(5), Number("Greater", Make(5)), false},
        {Make(6), Number("Greater", Make(uint8_t{5})), false},
        {Make(5), Number("GreaterEqual", Make(5)), true},
        {Make(4), Number("GreaterEqual", Make(5)), false},
        {Make(4), Number("Less", Make(5)), true},
        {Make(5), Number("Less", Make(5)), false},
        {Make(4), Number("Less", Make(5u)), false},
        {Make(5), Number("LessEqual", Make(5)), true},
        {Make(6), Number("LessEqual", Make(5)), false},
        {Make(0), Number("Between", Range(Make(1), Make(3))), false},
        {Make(1), Number("Between", Range(Make(1), Make(3))), true},
        {Make(3), Number("Between", Range(Make(1), Make(3))), true},
        {Make(4), Number("Between", Range(Make(1), Make(3))), false},
        {Make(2), Number("Between", Range(Make(1u), Make(3u))), false},

        {Array(Make(1), Make(2)), List("IncludedInArray", Make(2)), true},
        {Array(Make(1), Marked(Make(2))), List("IncludedInArray", Make(2)), false},
        {Make(2), Number("IncludedInArray", Make(2)), false},
        {Array(Make(1), Marked(Make(2))), List("ValueIncludedInArray", Make(2)), true},
        {Array(Make(1)), List("ValueIncludedInArray", Make(2)), false},
        {Make(2), Number("In", Array(Make(1), Make(2))), true},
        {Marked(Make(2)), Number("In", Array(Make(1), Make(2))), false},
        {Make(2), Number("In", Make(2)), false},
        {Marked(Make(2)), Number("ValueIn", Array(Make(1), Make(2))), true},
        {Make(3), Number("ValueIn", Array(Make(1), Make(2))), false},
        {Array(Make(1), Make(2)), List("HasIntersection", Array(Make(3), Marked(Make(2)))), true},
        {Array(Make(1)), List("HasIntersection", Array()), false},

        {Make(u"abc"), Text("DirectRelative", Make(u"ab")), true},
        {Make(u"abc"), Text("DirectRelative", Make(u"")), true},
        {Make(u"a"), Text("DirectRelative", Make(u"ab")), false},
        {Make(1), Number("DirectRelative", Make(u"1")), false},
        {Make(u"abc"), Text("Like", Make(u"a%")), true},
        {Make(u"abc"), Text("Like", Make(u"%B%")), false},
        {Make(u"xy"), Text("Like", Make(u"_")), false},
        {Make(u"abc"), Text("Like", Make(u"")), true},
        {Make(1), Number("Like", Make(u"%")), false},
        {Searchable(Array(Make(u"x"), Make(5), Make(u"ya"))), List("Like", Make(u"y%")), true},
        {Searchable(Array(Make(u"x"), Make(5))), List("Like", Make(u"y%")), false},
        {Array(Make(u"ya")), List("Like", Make(u"y%")), false},
    };
    Check(cases);
}

TEST(MatchUnit, LooksAtTheTraitsOfTheSource) {
    for (const char* name : {"Is", "PrimaryKey", "ForeignKey", "Source"}) {
        const Case cases[] = {
            {With(Make(1), name, Marked(Make(u"x"))), Number(name, Make(u"x")), true},
            {With(Make(1), name, Make(u"y")), Number(name, Make(u"x")), false},
            {With(Make(1), "other", Make(u"x")), Number(name, Make(u"x")), false},
        };
        Check(cases);
    }
    const Case any_source[] = {
        {With(Make(1), "Source", Make(u"y")),
         Number("Source", With(Make(u"x"), "AnyValue", Make())), true},
        {Make(1), Number("Source", With(Make(u"x"), "AnyValue", Make())), false},
    };
    Check(any_source);
}

TEST(MatchUnit, NestsRules) {
    // A number that is neither below 10 nor 15, or is 3.
    const auto number = [] {
        return Number(
            "Or",
            Array(Number("Not", Number("Or", Array(Number("Less", Make(10)), Make(15)))), Make(3)));
    };
    const auto record = [](UnitPtr size) {
        return Composite("label", Make(u"abc"), "more", Make(), "size", std::move(size));
    };
    const auto pattern = [&] {
        return Composite("label", Text("Like", Make(u"a%")), "size", number());
    };
    const Case cases[] = {
        {Make(12), number(), true},
        {Make(15), number(), false},
        {Make(9), number(), false},
        {Make(3), number(), true},
        {Make(1), Number("Or", Array()), true},
        {Make(1), Number("Or", Make(2)), true},
        {Make(1), With(Number("Greater", Make(0)), "Less", Make(1)), false},  // all must hold
        {record(Make(12)), pattern(), true},
        {record(Make(9)), pattern(), false},
        {record(Make(12u)), pattern(), false},
        {Composite("size", Make(12)), pattern(), false},
        {record(Make(12)), With(Composite(), "Not", pattern()), false},
        {Array(record(Make(9))), List("IncludedInArray", record(Make(9))), true},
    };
    Check(cases);
}

TEST(MatchUnit, RefusesPatternsThatMakeNoSense) {
    struct {
        UnitPtr source;
        UnitPtr pattern;
        uint32_t code;
        const char* text;
    } cases[] = {
        {Make(1), Number("Bigger", Make(0)), 0xfa000e,
         "POR: Name 'Bigger' of the trait is not registered for pattern."},
        {Make(1), Number("Between", Range(Make(1), Make(3u))), 0xfa000e,
         "POR: Failed to check range inclusion."},
        {Make(1), Number("Between", Composite("From", Make(1))), 0xfa0020,
         "POR: Element 'To' cannot be found."},
        {Make(1), Number("Like", Make(1)), 0xfa000e, "POR: Object internal structure mismatch."},
        {Make(1), Number("DirectRelative", Make(1)), 0xfa000e,
         "POR: Object internal structure mismatch."},
        {Make(1), Number("HasIntersection", Array()), 0xfa000e,
         "POR: Object internal structure mismatch."},
        {Array(), List("HasIntersection", Make(1)), 0xfa000e,
         "POR: Object internal structure mismatch."},
    };
    for (const auto& c : cases) {
        try {
            MatchUnit(*c.source, *c.pattern);
            ADD_FAILURE() << TextOf(*c.pattern);
        } catch (const Common::Error& error) {
            EXPECT_EQ(error.GetCode(), c.code) << TextOf(*c.pattern);
            EXPECT_EQ(Common::Utf8FromUtf16(error.GetMessage()), c.text);
        }
    }
}

}  // namespace
}  // namespace Por
