/*
 * Checks lookup by key in unit trees. FindMapElement works on one unit and gives null for a miss,
 * while ConstDataAccessor chains lookups and puts the error off until a value is read.
 */
#include "por/access/const_data_accessor.h"

#include <gtest/gtest.h>

#include "por/make_unit.h"
#include "por/units_text.h"

namespace Por {
namespace {

TEST(FindMapElement, ReadsCompositesAndArraysOfPairs) {
    const auto pair = [](const Common::String& key, int value) {
        return Composite("first", Make(key), "second", Make(value));
    };
    // An array serves as a map when its elements have "first" and "second"; others, such as 7, are
    // passed over. Keys are compared with their case. A number as "first" is found by the empty
    // key and not by its digits.
    struct {
        UnitPtr unit;
        const char* key;
        const char* found;
    } cases[] = {
        {Composite("a", Make(1)), "a", "1"},
        {Composite("a", Make(1)), "b", "none"},
        {Array(Make(7), Composite("second", Make(8)), pair(u"x", 1), pair(u"y", 2)), "y", "2"},
        {Array(pair(u"x", 1)), "X", "none"},
        {Array(Composite("first", Make(u"x")), pair(u"x", 5)), "x", "none"},  // the first decides
        {Array(Composite("first", Make(5), "second", Make(6))), "", "6"},
        {Array(Composite("first", Make(5), "second", Make(6))), "5", "none"},
        {Make(u"a"), "a", "none"},
        {nullptr, "a", "none"},
    };
    for (const auto& c : cases) {
        const View::Unit* found = FindMapElement(c.unit.get(), c.key);
        EXPECT_EQ(found ? TextOf(*found) : "none", c.found)
            << c.key << " in " << (c.unit ? TextOf(*c.unit) : "null");
    }
}

TEST(ConstDataAccessor, NamesTheFirstMissingKey) {
    const UnitPtr unit = Composite("a", Composite("b", Make(uint32_t{1})));
    const ConstDataAccessor root(unit.get());
    EXPECT_EQ(root["a"]["b"].GetValue<uint32_t>(), 1u);
    // The stored type must fit exactly: an unsigned 1 is not given as a signed one.
    EXPECT_EQ(CodeOf([&] { root["a"]["b"].GetValue<int32_t>(); }), 0xfa000au);
    // The lookup goes on after the miss, and the error still names 'c', where it began, and not
    // 'b'.
    const ConstDataAccessor missing = root["c"]["b"];
    EXPECT_FALSE(missing.IsValid());
    try {
        missing.GetValue<uint32_t>();
        ADD_FAILURE();
    } catch (const Common::Error& error) {
        EXPECT_EQ(error.GetCode(), 0xfa0020u);
        EXPECT_EQ(error.GetMessage(), u"POR: Element 'c' cannot be found.");
    }
}

}  // namespace
}  // namespace Por
