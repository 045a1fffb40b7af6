/*
 * Checks reading through ConstUnit, which goes down a tree by name, path or index and remembers
 * the way for its error messages. A step to something missing does not fail by itself; the call at
 * the end decides between a default, false and an error. The tests also pin down the message texts
 * and codes, and how long a tree lives.
 */
#include "por/access/const_unit.h"

#include <gtest/gtest.h>

#include "por/make_unit.h"
#include "por/units_text.h"

namespace Por {
namespace {

template <class Function>
std::string ErrorOf(Function function) {
    try {
        function();
        return "";
    } catch (const Common::Error& error) {
        return Common::Utf8FromUtf16(error.GetMessage());
    }
}

TEST(ConstUnit, ReadsByNamesAndPaths) {
    const ConstUnit root(Composite("Period", Composite("Start", Make(uint32_t{5})), "a.b", Make(1),
                                   "List", Array(Make(u"x"), Make(u"y")), "Plan",
                                   With(Make(), "Is", Make(u"type"))));
    EXPECT_EQ(root["Period"]["Start"].GetValue<uint32_t>(), 5u);
    // A leading dot makes the text a path that is split at its dots. Without it, "a.b" below is
    // one name, and ".a.b" looks for b inside a.
    EXPECT_EQ(root[".Period.Start"].GetValue<uint32_t>(7), 5u);
    EXPECT_EQ(root["Period"]["End"].GetValue<uint32_t>(7), 7u);
    EXPECT_EQ(root["a.b"].GetValue<int32_t>(), 1);
    EXPECT_FALSE(root[".a.b"].Exists());
    // The caret leads to what With attached to the unit, not to a child.
    EXPECT_EQ(root["Plan"]["^Is"].GetValue<std::string>(), "type");
    // An empty name stays at the same unit.
    EXPECT_EQ(&root["Period"][""].GetUnit(), &root["Period"].GetUnit());

    EXPECT_TRUE(root["List"].IsArray());
    EXPECT_EQ(root["List"].Size(), 2u);
    EXPECT_EQ(root["List"][0].GetValue<std::string>(), "x");
    // Index 2 is just past the two elements and counts as missing, so the default is given.
    EXPECT_EQ(root["List"][2].GetValue<std::string>("none"), "none");
    EXPECT_TRUE(ConstUnit(root["List"][1]).Exists());
    EXPECT_FALSE(ConstUnit(root["List"][2]).Exists());
    EXPECT_TRUE(root["List"].ContainsValue(u"y"));
    EXPECT_FALSE(root["List"].ContainsValue(u"z"));
}

TEST(ConstUnit, SaysWhereAReadFailed) {
    const ConstUnit root(Composite("a", Make(), "l", Array(Make(u"x"), Make(5))));
    EXPECT_EQ(ErrorOf([&] { root["b"].GetUnit(); }), "POR: Cannot access property by path '.b'.");
    EXPECT_EQ(ErrorOf([&] { root["a"].Size(); }),
              "POR: Expected that path '.a' contains an array.");
    // Indexing a unit that is there but is no array makes even Exists throw, unlike a missing
    // name.
    EXPECT_EQ(ErrorOf([&] { root["a"][0].Exists(); }),
              "POR: Expected that path '.a' contains an array.");
    EXPECT_EQ(ErrorOf([&] { root["a"][3].GetUnit(); }),
              "POR: Cannot access array unit at '.a' by index '3'.");
    EXPECT_EQ(ErrorOf([&] { root["b"][0].GetUnit(); }), "POR: There is no unit at '.b'.");
    EXPECT_EQ(ErrorOf([&] { ConstUnit()["b"][0].GetUnit(); }),
              "POR: Cannot access unit at '.b'. Unit holder is empty.");
    EXPECT_EQ(ErrorOf([&] { root["l"][2].GetUnit(); }), "POR: Out of range.");
    // The search stops at the first match, so x is found before the number 5 is looked at. The
    // search for y reaches 5, which cannot be read as text, and fails.
    EXPECT_TRUE(root["l"].ContainsValue(u"x"));
    EXPECT_EQ(CodeOf([&] { root["l"].ContainsValue(u"y"); }), 0xfa000au);

    // Both reads fail with the same outer code and message form; only the reason tells a wrong
    // type from a missing unit.
    const std::pair<const char*, uint32_t> reasons[] = {{"a", 0xfa000a}, {"b", 0xfa0001}};
    for (const auto& [name, reason] : reasons) {
        try {
            root[name].GetValue<int64_t>();
            ADD_FAILURE();
        } catch (const Common::Error& error) {
            EXPECT_EQ(error.GetCode(), 0xfa0018u);
            EXPECT_EQ(Common::Utf8FromUtf16(error.GetMessage()),
                      std::string("Failed to convert unit at '.") + name + "'");
            EXPECT_EQ(error.GetReason().GetCode(), reason);
        }
    }
    // A default stands in for a missing unit only. One that is there with the wrong type is still
    // an error.
    EXPECT_EQ(CodeOf([&] { root["a"].GetValue<int64_t>(1); }), 0xfa0018u);
}

TEST(ConstUnit, GivesNothingWhereThereIsNothing) {
    // An empty holder and a missing child must behave alike.
    for (const ConstUnit& none : {ConstUnit(), ConstUnit(Composite())["a"]}) {
        EXPECT_FALSE(none.Exists());
        EXPECT_FALSE(none.GetShared());
        EXPECT_FALSE(none.Clone());
    }
}

TEST(ConstUnit, SharedUnitsKeepTheTree) {
    // Outlives the root, so the shared pointer alone must keep the tree alive when the text is
    // made.
    std::shared_ptr<const View::Unit> first;
    {
        const ConstUnit root(Composite("l", Array(Composite("a", Make(1)))));
        first = root["l"][0].GetShared();
    }
    EXPECT_EQ(TextOf(*first), "{a:1}");
}

}  // namespace
}  // namespace Por
