#include "por/compare_units.h"

#include <gtest/gtest.h>

#include <cmath>

#include "make_unit.h"
#include "por/copy_unit.h"
#include "por/equal_units.h"
#include "units_text.h"

namespace Por {
namespace {

using namespace std::string_literals;
using Util::AreUnitsEqual;
using Util::CompareUnits;

Common::Guid MakeGuid(uint32_t first, uint16_t second, uint8_t last) {
    Common::Guid guid;
    guid.Data1 = first;
    guid.Data2 = second;
    guid.Data4[7] = last;
    return guid;
}

// Each unit against each, and against a copy of itself.
TEST(CompareUnits, SortsByKindThenValueThenTraits) {
    const UnitPtr ascending[] = {
        Make(),
        With(Make(), "B", Make(9)),
        With(Make(), "a", Make(1)),
        With(With(Make(), "a", Make(1)), "a", Make(2)),
        With(With(Make(), "a", Make(1)), "a", Make(3)),
        With(With(Make(), "a", Make(1)), "b", Make(2)),
        With(Make(), "a", Make(4)),
        With(Make(), "a", With(Make(4), "own", Make())),
        With(With(Make(), "a", Make(5)), "c", Make(1)),
        With(With(Make(), "a", Make(6)), "b", Make(1)),
        With(Make(), "aa", Make(1)),
        With(Make(), "b", Make(3)),
        Make(false),
        Make(true),
        Make(uint8_t{0}),
        Make(uint8_t{255}),
        Make(int8_t{-128}),
        Make(int8_t{127}),
        Make(uint16_t{65535}),
        Make(int16_t{-1}),
        Make(1u),
        Make(~0u),
        Make(-1),
        Make(1),
        Make(~uint64_t{0}),
        Make(int64_t{-1}),
        Make(-1.5),
        Make(0.0),
        Make(Blob{}),
        Make(Blob{0}),
        Make(Blob{1, 2}),
        Make(Blob{1, 2, 0}),
        Make(Blob{0x7F, 0xFF}),
        Make(Blob{0x80}),
        Make(MakeGuid(0, 0xFFFF, 0xFF)),
        Make(MakeGuid(1, 0, 0)),
        Make(MakeGuid(1, 0, 1)),
        Make(MakeGuid(1, 0x0100, 0)),
        Make(u""s),
        Make(u"Z"s),
        Make(u"a"s),
        Make(u"ab"s),
        Make(u"\U00010000"s),
        Make(u"\uFF00"s),
        Make(Common::Error()),
        Make(Common::Error(5)),
        Array(),
        Array(Make(9)),
        Array(Make(1), Make(2), Make(9)),
        Array(Make(1), Make(5), Make(0)),
        Array(Make(1), With(Make(5), "a", Make()), Make(0)),
        Composite(),
        Composite("a", Make(1)),
        Composite("a", Make(5), "z", Make(1)),
        Composite("a", Make(5), "z", Make(2)),
        Composite("a", Make(6), "z", Make(1)),
        Composite("b", Make(0)),
        Composite("b", With(Make(0), "a", Make())),
    };
    for (const UnitPtr& a : ascending)
        for (const UnitPtr& b : ascending) {
            const UnitPtr copy = Util::CopyUnit(*b, Factory());
            const int32_t expected = &a < &b ? -1 : &a > &b;
            EXPECT_EQ(CompareUnits(*a, *copy), expected) << TextOf(*a) << ' ' << TextOf(*b);
            EXPECT_EQ(AreUnitsEqual(*a, *copy), expected == 0) << TextOf(*a) << ' ' << TextOf(*b);
        }
}

TEST(CompareUnits, KeepsToItsOddRules) {
    const auto nan = [] { return Make(std::nan("")); };
    const struct {
        UnitPtr a, b;
        int32_t order, reverse;
        bool equal;
    } cases[] = {
        {Make(0.0), Make(-0.0), 0, 0, true},
        {Make(1.0), nan(), 1, 1, false},
        {nan(), nan(), 1, 1, false},
        {With(Make(), "x", nan()), With(Make(), "x", nan()), 1, 1, false},
        {Composite("", Make(0), "a", Make(1)), Composite("a", Make(1)), 0, 0, false},
        {Composite("", Make(0), "b", Make(0)), Composite("a", Make(0)), 1, 1, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(CompareUnits(*c.a, *c.b), c.order) << TextOf(*c.a) << ' ' << TextOf(*c.b);
        EXPECT_EQ(CompareUnits(*c.b, *c.a), c.reverse) << TextOf(*c.a) << ' ' << TextOf(*c.b);
        EXPECT_EQ(AreUnitsEqual(*c.a, *c.b), c.equal) << TextOf(*c.a) << ' ' << TextOf(*c.b);
        EXPECT_TRUE(CompareUnits(*c.a, *c.a) == 0 && AreUnitsEqual(*c.a, *c.a));
    }
}

TEST(EqualUnits, CountsTraitsEverywhereButAtTheTopOfAValue) {
    const UnitPtr plain = Array(Make(1));
    const UnitPtr marked = With(Array(Make(1)), "a", Make(2));
    EXPECT_FALSE(AreUnitsEqual(*plain, *marked));
    EXPECT_TRUE(Util::AreUnitValuesEqual(*plain, *marked));
    EXPECT_EQ(Util::CompareUnitValues(*plain, *marked), 0);
    EXPECT_FALSE(Util::AreUnitValuesEqual(*plain, *Array(With(Make(1), "a", Make(2)))));

    EXPECT_TRUE(Util::AreTraitsIncluded(*plain, *marked));
    EXPECT_FALSE(Util::AreTraitsIncluded(*marked, *plain));
    EXPECT_FALSE(Util::AreTraitsIncluded(*marked, *With(Make(), "a", Make(2u))));
}

// Nested traits must not double the work at each level.
TEST(EqualUnits, StandsDeeplyNestedTraits) {
    UnitPtr a = Make(), b = Make();
    for (int i = 0; i < 200; ++i) {
        a = With(Make(), "a", std::move(a));
        b = With(Make(), "a", std::move(b));
    }
    EXPECT_TRUE(AreUnitsEqual(*a, *b));
    EXPECT_EQ(CompareUnits(*a, *b), 0);
}

// Each level takes room on the stack.
TEST(EqualUnits, StandsDeeplyNestedComposites) {
    UnitPtr unit = Make();
    for (int i = 0; i < 2000; ++i) unit = Composite("a", std::move(unit));
    const UnitPtr copy = Util::CopyUnit(*unit, Factory());
    EXPECT_TRUE(AreUnitsEqual(*unit, *copy));
    EXPECT_EQ(CompareUnits(*unit, *copy), 0);
}

}  // namespace
}  // namespace Por
