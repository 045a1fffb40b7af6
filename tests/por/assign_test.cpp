#include "por/assign.h"

#include <gtest/gtest.h>

#include "make_unit.h"
#include "units_text.h"

namespace Por {
namespace {

using namespace std::string_literals;

TEST(Assign, SetsValuesAndKeepsTheRest) {
    const struct {
        UnitPtr target, source;
        const char* expected;
    } cases[] = {
        {Make(), Make(), "nil"},
        {With(With(Make(5), "a", Make(1)), "b", Make(2)), With(Make(7), "b", Make(2)),
         "7<a:1><b:2>"},
        {Make(u"old"s), Make(u"new"s), "new"},
        {Make(Common::Error(5)), Make(Common::Error(7)), "7"},
        {Array(Make(true), Make(true)), Array(Make(3), Make(u"x"s), Composite("a", Make(4))),
         "[3,x,{a:4}]"},
        {Array(Composite("a", Make(1), "b", Make(2))), Array(Composite("a", Make(3))), "[{a:3}]"},
        {Array(Make(1)), Array(), "[]"},
        {Composite("a", Make(1), "b", Composite("c", Make(2), "d", Make(3))),
         Composite("b", Composite("d", Make(4))), "{a:1,b:{c:2,d:4}}"},
    };
    for (const auto& c : cases) {
        const std::string source = TextOf(*c.source);
        Util::Assign(*c.target, *c.source, Factory());
        EXPECT_EQ(TextOf(*c.target), c.expected);
        EXPECT_EQ(TextOf(*c.source), source);
    }
}

TEST(Assign, RefusesUnitsOfAnotherShapeBeforeAnyChange) {
    const struct {
        UnitPtr target, source;
        uint32_t code;
    } cases[] = {
        {Make(int64_t{1}), Make(1), 0xfa0011},
        {Make(), Make(1), 0xfa0011},
        {Make(1), Make(), 0xfa0011},
        {Make(1), Array(Make(1)), 0xfa0011},
        {Make(1), With(Make(u"x"s), "a", Make()), 0xfa0012},  // traits before kinds
        {With(Make(1), "a", Make(5)), With(Make(2), "a", Make(6)), 0xfa0012},
        {Composite("a", Make(1), "b", Make(1)), Composite("a", Make(2), "B", Make(2)), 0xfa0010},
        {Composite("a", Make(1), "b", Composite("c", Make(1))),
         Composite("a", Make(2), "b", Composite("c", Make(u"x"s))), 0xfa0011},
    };
    for (const auto& c : cases) {
        const std::string target = TextOf(*c.target);
        EXPECT_EQ(CodeOf([&] { Util::Assign(*c.target, *c.source, Factory()); }), c.code);
        EXPECT_EQ(TextOf(*c.target), target);
    }
}

TEST(Assign, TakesASourceFromInsideTheTargetOrAroundIt) {
    const auto nested = [] {
        return Composite("a", Composite("a", Composite("b", Make(9)), "b", Make(5)), "b", Make(7));
    };
    const UnitPtr outer = nested();
    Util::Assign(*outer, Util::GetProperty(*outer, "a").Unit(), Factory());
    EXPECT_EQ(TextOf(*outer), "{a:{a:{b:9},b:9},b:5}");

    const UnitPtr array = Array(Array(Make(1), Make(2)));
    Util::Assign(*array, *GetArrayElement(std::as_const(*array), 0), Factory());
    EXPECT_EQ(TextOf(*array), "[1,2]");

    Util::Assign(*array, *array, Factory());
    EXPECT_EQ(TextOf(*array), "[1,2]");

    const UnitPtr around = Array(Array(Make(1)), Make(2));
    Util::Assign(*GetArrayElement(*around, 0), *around, Factory());
    EXPECT_EQ(TextOf(*around), "[[[1],2],2]");
}

}  // namespace
}  // namespace Por
