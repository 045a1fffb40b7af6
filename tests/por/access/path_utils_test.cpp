#include "por/access/path_utils.h"

#include <gtest/gtest.h>

#include "por/make_unit.h"
#include "por/units_text.h"

namespace Por::Util {
namespace {

UnitPtr MakeTree() {
    return Composite("Options", Composite("Command", Make(u"run")), "Items",
                     Array(Make(10), Make(11)), "Plan",
                     With(Composite("Is", Make(u"property")), "Is", Make(u"trait")), "a.b", Make(1),
                     "x^y", Make(2), "c..d", Make(3));
}

TEST(UnitPath, FindsUnits) {
    const UnitPtr tree = MakeTree();
    const View::Unit* root = tree.get();
    struct {
        const char* path;
        const char* found;  // null for none
        const char* found_for_changes;
    } cases[] = {
        {".Options.Command", "run", "run"},
        {"Options.Command", "run", "run"},
        {".Options.Command.", "run", "run"},
        {".Options.Other", nullptr, nullptr},
        {".Options.Command.Other", nullptr, nullptr},
        {".Other.Command", nullptr, nullptr},
        {".Items.1", "11", "11"},
        {".Items.0x1", "11", "11"},
        {".Items.x", nullptr, nullptr},
        {".Plan.Is", "property", "property"},
        {".Plan^Is", "trait", "property"},
        {".a&d;b", "1", "1"},
        {".a.b", nullptr, nullptr},
        {".x&r;y", "2", "2"},
        {".c..d", "3", "3"},
    };
    for (const auto& c : cases) {
        const View::Unit* found = FindUnitByPath(c.path, root);
        EXPECT_EQ(found ? TextOf(*found) : "none", c.found ? c.found : "none") << c.path;
        const Construction::Unit* changeable = FindUnitByPath(c.path, tree.get());
        EXPECT_EQ(changeable ? TextOf(*changeable) : "none",
                  c.found_for_changes ? c.found_for_changes : "none")
            << c.path;
    }
    EXPECT_EQ(FindUnitByPath("", root), root);
    EXPECT_EQ(FindUnitByPath(".a", static_cast<View::Unit*>(nullptr)), nullptr);
    EXPECT_EQ(CodeOf([&] { FindUnitByPath(".Items.2", root); }), 0xfa000fu);
    EXPECT_EQ(CodeOf([&] { FindUnitByPath(".Plan^Other", root); }), 0xfa001du);
}

TEST(UnitPath, EscapesSeparatorsInNames) {
    std::string path = ".Options";
    AppendToPath(path, "a.b^c");
    EXPECT_EQ(path, ".Options.a&d;b&r;c");
    EXPECT_EQ(PopLastToken(path), Title("a.b^c"));
    EXPECT_EQ(path, ".Options");
}

TEST(UnitPath, GivesUpItsLastToken) {
    struct {
        std::string path;
        const char* token;
        const char* rest;
        bool is_trait;
    } cases[] = {
        {".a.b", "b", ".a", false},   {".a^b", "b", ".a", true},  {"abc", "abc", "", false},
        {".", "", ".", false},        {"", "", "", false},        {".a", "a", "", false},
        {".a..b", "a..b", "", false}, {"a.b.", "b.", "a", false},
    };
    for (auto& c : cases) {
        const std::string path = c.path;
        bool is_trait = !c.is_trait;
        EXPECT_EQ(PopLastToken(c.path, &is_trait), Title(c.token)) << path;
        EXPECT_EQ(c.path, c.rest) << path;
        EXPECT_EQ(is_trait, c.is_trait) << path;
    }
}

TEST(UnitPath, PlacesUnits) {
    struct {
        const char* path;
        const char* result;  // in the tree {a:{b:1},l:[5]}
    } cases[] = {
        {".a.b", "{a:{b:new},l:[5]}"},
        {".a.c", "{a:{b:1,c:new},l:[5]}"},
        {".a..c", "{a:{b:1,c:new},l:[5]}"},
        {".a", "{a:new,l:[5]}"},
        {".x.y.z", "{a:{b:1},l:[5],x:{y:{z:new}}}"},
        {"", "new"},
        {".a^b", "{a:{b:1},a^b:new,l:[5]}"},
        {".p&d;q", "{a:{b:1},l:[5],p.q:new}"},
    };
    for (const auto& c : cases) {
        const auto root =
            PutUnitInLocation(Composite("a", Composite("b", Make(1)), "l", Array(Make(5))),
                              Make(u"new"), c.path, Factory());
        EXPECT_EQ(TextOf(*root), c.result) << c.path;
    }
    EXPECT_EQ(TextOf(*PutUnitInLocation(nullptr, Make(1), ".a.b", Factory())), "{a:{b:1}}");
}

TEST(UnitPath, KeepsTheTreeWhenAUnitCannotBePlaced) {
    const std::shared_ptr<Construction::Unit> root =
        Composite("a", Composite("b", Make(1)), "l", Array(Composite("x", Make(5))));
    struct {
        const char* path;
        uint32_t code;
        const char* text;
    } cases[] = {
        {"a", 0xfa0001, "POR: Beginning of unit path 'a' contains an incorrect symbol."},
        {"^a", 0xfa0001, "POR: Beginning of unit path '^a' contains an incorrect symbol."},
        {".", 0xfa0001, "POR: Unit path '.' contains an empty token."},
        {".a.", 0xfa0001, "POR: There is an invalid separator at the end of path '.a.'."},
        {".a.b.c", 0xfa0001, "POR: An internal error has occurred."},
        {".l.0", 0xfa000a,
         "POR: There is a mismatch in object internal structure. Expected object type is "
         "'composite', actual object type is 'array'."},
        {".l.0.x", 0xfa0001, "POR: An internal error has occurred."},
        {".l.1", 0xfa000f, "POR: Out of range."},
    };
    for (const auto& c : cases) {
        try {
            PutUnitInLocation(root, Make(2), c.path, Factory());
            ADD_FAILURE() << c.path;
        } catch (const Common::Error& error) {
            EXPECT_EQ(error.GetCode(), c.code) << c.path;
            EXPECT_EQ(Common::Utf8FromUtf16(error.GetMessage()), c.text);
        }
        EXPECT_EQ(TextOf(*root), "{a:{b:1},l:[{x:5}]}") << c.path;
    }
    EXPECT_EQ(CodeOf([&] { PutUnitInLocation(root, nullptr, ".a.b", Factory()); }), 0xfa000bu);
    EXPECT_EQ(CodeOf([&] { PutUnitInLocation(Array(), Make(2), ".0", Factory()); }), 0xfa000fu);
    EXPECT_EQ(TextOf(*root), "{a:{b:1},l:[{x:5}]}");
}

TEST(UnitPath, RemovesProperties) {
    const UnitPtr root =
        Composite("a", Composite("b", Make(1), "c.d", Make(2)), "l", Array(Make(5)));
    for (const char* path : {".a.b", ".a.c&d;d", ".a.x", ".x.y", ""}) RemoveUnitAtPath(*root, path);
    EXPECT_EQ(TextOf(*root), "{a:{},l:[5]}");
    EXPECT_EQ(CodeOf([&] { RemoveUnitAtPath(*root, ".l.0"); }), 0xfa000au);
    EXPECT_EQ(TextOf(*root), "{a:{},l:[5]}");
}

}  // namespace
}  // namespace Por::Util
