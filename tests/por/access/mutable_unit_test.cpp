#include "por/access/mutable_unit.h"

#include <gtest/gtest.h>

#include "por/access/unit_match.h"
#include "por/make_unit.h"
#include "por/units_text.h"

namespace Por {
namespace {

TEST(MutableUnit, WritesByNames) {
    Unit root;
    const Unit sibling = root["Options"];
    root["Options"]["Time.Out"] = uint32_t{30};
    EXPECT_TRUE(sibling.Exists());
    root["Options"]["Time.Out"] = uint32_t{31};
    root["Name"] = u"host";
    root["Id"] = NilTag();
    root["List"] = CompositeTag();
    root["List"] = ArrayTag();
    root["List"].Trait("Searchable") = "x";
    root["List"].Trait("Searchable") = u"x";
    root["List"].Trait("Searchable") = "y";
    EXPECT_EQ(TextOf(root.GetUnit()),
              "{Id:nil,List:[]<Searchable:x><Searchable:y>,Name:host,Options:{Time.Out:31}}");

    root = true;
    EXPECT_FALSE(sibling.Exists());
    EXPECT_EQ(TextOf(*root.Clone()), "1");
}

TEST(MutableUnit, TakesAUnitFromInsideTheOneThatItReplaces) {
    Unit root(Composite("a", Composite("b", Make(u"inner"))));
    root["a"].Put(root["a"]["b"].GetUnit());
    EXPECT_EQ(TextOf(root.GetUnit()), "{a:inner}");
    const auto shared = root["a"].GetShared();
    root = NilTag();
    EXPECT_EQ(TextOf(*shared), "inner");
}

TEST(MutableUnit, RefusesWhatItCannotWrite) {
    Unit root;
    EXPECT_EQ(CodeOf([&] { root["a"].Trait("Is") = "x"; }), 0xfa0001u);
    EXPECT_EQ(CodeOf([&] { root[""] = true; }), 0xfa0001u);
    EXPECT_EQ(CodeOf([&] { root.Match(nullptr); }), 0xfa0001u);
    EXPECT_FALSE(root.Exists());
    root["a"] = 5;
    EXPECT_EQ(CodeOf([&] { root["b"].Trait("Is") = "x"; }), 0xfa0001u);
    EXPECT_EQ(CodeOf([&] { root["a"]["b"] = 5; }), 0xfa0001u);
    EXPECT_EQ(CodeOf([&] { root["b"].GetUnit(); }), 0xfa0001u);
    EXPECT_EQ(TextOf(root.GetUnit()), "{a:5}");

    static_assert(!std::is_assignable_v<Unit, Unit>, "a[\"x\"] = b[\"y\"] stores nothing");
    static_assert(!std::is_assignable_v<Unit, const char*>, "a pointer is no bool");
}

TEST(MutableUnit, SortsByTheUnits) {
    const Unit one(Make(1)), two(Make(2));
    EXPECT_TRUE(one < two);
    EXPECT_FALSE(two < one);
    EXPECT_FALSE(one < Unit(*one.Clone()));
    EXPECT_TRUE(one["missing"] < two);
}

TEST(ValueConstraint, WritesPatternsThatMatch) {
    Unit pattern;
    pattern.Match(Is("Machine"));
    pattern.Match(Is(u"Machine"));
    pattern["Ids"] = true;
    pattern["Ids"].Match(ValueIncludedInArray(u"7"));
    EXPECT_EQ(TextOf(pattern.GetUnit()), "{Ids:[]<ValueIncludedInArray:7>}<Is:Machine>");

    Unit machine(CompositeTag{});
    machine["Ids"].Put(Array(Make(u"6"), Make(u"7")));
    EXPECT_FALSE(MatchUnit(machine.GetUnit(), pattern.GetUnit()));
    machine.Trait("Is") = "Machine";
    EXPECT_TRUE(MatchUnit(machine.GetUnit(), pattern.GetUnit()));

    Unit text(Make(u"text"));
    text.Match(Is("Machine"));
    EXPECT_EQ(TextOf(text.GetUnit()), "text<Is:Machine>");
}

}  // namespace
}  // namespace Por
