#include "serialization/por_serializer.h"

#include <gtest/gtest.h>

#include <functional>

#include "por/make_unit.h"
#include "por/units_text.h"
#include "serialization/por_deserializer.h"
#include "serialization/record.h"
#include "support/thrown_error.h"

using namespace Por;
using namespace Por::Serialization;
using ::Serialization::Deserializer;
using ::Serialization::FieldDescriptor;
using ::Serialization::Serializer;

namespace {

UnitPtr Written(const std::function<void(Serializer&)>& write) {
    UnitPtr unit = Make();
    write(*CreatePORSerializer(Factory(), unit));
    return unit;
}

void Write(Serializer& to, const char* name, uint32_t value) { to.Write({name}, value); }

}  // namespace

TEST(PORSerializer, MakesNodesWhatTheirPartsSay) {
    struct {
        const char* what;
        void (*write)(Serializer& to);
        const char* expected;
    } cases[] = {
        {"a value outside of nodes", [](auto& to) { Write(to, "x", 1); }, "1"},
        {"an empty node", [](auto& to) { to.BeginNode({"Root"}).EndNode({}); }, "{}"},
        {"a node with a value without a name",
         [](auto& to) {
             to.BeginNode({"Root", 3}).Write({}, uint32_t{5}).EndNode({});
         },
         "5<Version:3>"},
        {"fields, one of them twice",
         [](auto& to) {
             to.BeginNode({"Root"});
             Write(to, "a", 1);
             to.BeginNode({"b"}).EndNode({});
             Write(to, "a", 2);
             to.EndNode({});
         },
         "{a:2,b:{}}"},
        {"a field that is a container",
         [](auto& to) {
             to.BeginNode({"Root"}).BeginNode({"List"}).BeginNode({"vector"});
             to.BeginNode({"item"}).Write({}, uint32_t{1}).EndNode({});
             Write(to, "item", 2);
             to.EndNode({}).EndNode({}).EndNode({});
         },
         "{List:[1,2]<IsContainer:vector>}"},
        {"a polymorphic record",
         [](auto& to) {
             to.BeginNode({"Root"}).BeginNode({"Object"}).EndNode({});
             Write(to, "ClassID", 7);
             to.EndNode({});
         },
         "{}<IsPolymorph:7>"},
        {"a class id beside a plain value",
         [](auto& to) {
             to.BeginNode({"Root"});
             Write(to, "ClassID", 7);
             Write(to, "Object", 8);
             to.EndNode({});
         },
         "{ClassID:7,Object:8}"},
        {"a raw pointer",
         [](auto& to) {
             to.BeginNode({"raw_ptr"});
             Write(to, "ptr_mark", 1);
             Write(to, "ptr_value", 2);
             to.EndNode({});
         },
         "2<IsReference:raw_ptr><ptr_mark:1>"},
        {"a null pointer", [](auto& to) { to.BeginNode({"shared_ptr"}).EndNode({}); },
         "nil<IsReference:shared_ptr>"},
        {"a smart pointer with its class",
         [](auto& to) {
             to.BeginNode({"auto_ptr"});
             Write(to, "ClassID", 1);
             Write(to, "Object", 2);
             to.EndNode({});
         },
         "2<IsPolymorph:1><IsReference:auto_ptr>"},
        {"an optional value in an optional value",
         [](auto& to) {
             to.BeginNode({"optional"}).Write({"is_init"}, true).BeginNode({"value"});
             to.BeginNode({"optional"}).Write({"is_null"}, true).EndNode({});
             to.EndNode({}).EndNode({});
         },
         "{value:nil<IsOptional:optional><is_null:1>}<IsOptional:optional><IsRecursive:nil>"
         "<is_init:1>"},
    };
    for (const auto& c : cases) EXPECT_EQ(TextOf(*Written(c.write)), c.expected) << c.what;
}

TEST(PORSerializer, ReportsWhatMakesNoUnit) {
    struct {
        void (*write)(Serializer& to);
        uint32_t code;
    } cases[] = {
        {[](auto& to) { Write(to.BeginNode({"raw_ptr"}), "value", 1); }, 0xFA0019},
        {[](auto& to) { Write(to.BeginNode({"optional"}), "x", 1); }, 0xFA0019},
        {[](auto& to) { to.BeginNode({"optional"}).EndNode({}); }, 0xFA000B},
        {[](auto& to) { to.BeginNode({"raw_ptr"}).Write({"ptr_value"}, true).EndNode({}); },
         0xFA000B},
        {[](auto& to) {  // an exception closes the nodes around it
             const ::Serialization::WriteNodeScope root(to, {"Root"});
             to.BeginNode({"optional"}).Write({"value"}, true).EndNode({});
         },
         0xFA000B},
        {[](auto& to) { to.EndNode({}); }, 0xFA0019},
        {[](auto& to) { to.GetCurrentField(); }, 0xFA0019},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ThrownError([&] { Written(c.write); }).GetCode(), c.code) << &c - cases;
}

TEST(PORSerializer, TakesCopiesOfUnits) {
    const UnitPtr source = Composite("a", Make(uint32_t{1}));
    EXPECT_EQ(TextOf(*Written([&](Serializer& to) {
                  to.BeginNode({"Root"}).BeginNode({"Unit"});
                  WriteUnit(to, source.get());
                  to.EndNode({}).BeginNode({"None"});
                  WriteUnit(to, nullptr);
                  to.EndNode({}).EndNode({});
              })),
              "{None:nil<IsEmpty:nil>,Unit:{a:1}}");
}

TEST(PORDeserializer, LeadsFromNameToNameAsItWasWritten) {
    const UnitPtr unit = Written([](Serializer& to) {
        to.BeginNode({"Root", 46}).BeginNode({"List"}).BeginNode({"vector"});
        for (uint32_t i : {5, 6}) Write(to, "item", i);
        to.EndNode({}).EndNode({});
        to.BeginNode({"Pointer"}).BeginNode({"shared_ptr"}).Write({"ClassID"}, uint32_t{7});
        to.BeginNode({"Object"}).Write({"Size"}, uint32_t{8}).EndNode({});
        to.EndNode({}).EndNode({});
        to.BeginNode({"Maybe"}).BeginNode({"optional"}).Write({"is_init"}, true);
        to.Write({"value"}, std::string("text")).EndNode({}).EndNode({});
        to.EndNode({});
    });
    const auto from = CreatePORDeserializer(unit.get(), 3, Factory());
    EXPECT_EQ(from->GetSubjectVersion(), 3u);
    from->BeginNode({"Any name"});
    EXPECT_EQ(from->GetSubjectVersion(), 46u);

    std::vector<uint32_t> list;
    from->BeginNode({"List"}).BeginNode({"vector"});
    while (from->GetCurrentField().Name == "item") from->Read({"item"}, list.emplace_back());
    EXPECT_EQ(list, (std::vector<uint32_t>{5, 6}));
    EXPECT_EQ(from->GetCurrentField().Name, "vector");
    uint32_t number = 0;
    EXPECT_EQ(CodeOf([&] { from->Read({"item"}, number); }), 0xfa000fu);
    from->EndNode({}).EndNode({});

    from->BeginNode({"Pointer"}).BeginNode({"shared_ptr"});
    EXPECT_EQ(from->GetCurrentField().Name, "ClassID");
    EXPECT_EQ(from->GetCurrentField().Name, "shared_ptr");
    from->Read({"ClassID"}, number);
    EXPECT_EQ(number, 7u);
    from->BeginNode({"Object"}).Read({"Size"}, number).EndNode({});
    EXPECT_EQ(number, 8u);
    from->EndNode({}).EndNode({});

    std::string text;
    from->BeginNode({"Maybe"}).BeginNode({"optional"}).Read({"value"}, text);
    EXPECT_EQ(text, "text");
}

TEST(PORDeserializer, SaysWhatIsMissing) {
    struct {
        void (*read)(Deserializer& from);
        const char16_t* message;
    } cases[] = {
        {[](auto& from) { from.BeginNode({"vector"}); },
         u"POR: An error occurred while deserializing the container value. Object 'Root' is not of "
         u"type 'Container'."},
        {[](auto& from) { from.BeginNode({"a"}).BeginNode({"b"}); },
         u"POR: An error occurred while deserializing the composite value. Object 'Root.a' is not "
         u"of type 'Composite'."},
        {[](auto& from) { from.BeginNode({}).BeginNode({"b"}); },
         u"POR: An error occurred while deserializing property 'b'. Object 'Root' does not have "
         u"such property."},
        {[](auto& from) { from.BeginNode({"a"}).BeginNode({"shared_ptr"}); },
         u"POR: An error occurred while deserializing the pointer value. Object 'Root.a' is not of "
         u"type 'Pointer'."},
        {[](auto& from) { from.BeginNode({"ClassID"}); },
         u"POR: An error occurred while deserializing trait 'IsPolymorph'. Object 'Root' does not "
         u"have such trait."},
        {[](auto& from) { from.BeginNode({"optional"}); },
         u"POR: An error occurred while deserializing the optional value. Object 'Root' is not of "
         u"type 'Optional'."},
    };
    const UnitPtr unit = Composite("a", With(Make(uint32_t{1}), "IsReference", Make(u"raw_ptr")),
                                   "p", Make(uint8_t{3}));
    for (const auto& c : cases) {
        const auto from = CreatePORDeserializer(unit.get(), 0, Factory());
        from->BeginNode({"Root"});
        EXPECT_EQ(ThrownError([&] { c.read(*from); }).GetMessage(), c.message);
    }
    const auto from = CreatePORDeserializer(unit.get(), 0, Factory());
    from->BeginNode({"Root"});
    uint32_t number = 5;
    EXPECT_EQ(CodeOf([&] { from->Read({"p"}, number); }), 0xfa000au);
    EXPECT_EQ(number, 5u);
    from->EndNode({});
    EXPECT_EQ(CodeOf([&] { from->EndNode({}); }), 0xfa001au);
    EXPECT_EQ(CodeOf([&] { CreatePORDeserializer(nullptr, 0, Factory())->BeginNode({"Root"}); }),
              0xfa001au);
}

TEST(PORDeserializer, GivesCopiesOfUnits) {
    const UnitPtr unit = Composite("a", With(Make(), "IsEmpty", Make()), "b", Make(uint8_t{3}));
    const auto from = CreatePORDeserializer(unit.get(), 0, Factory());
    auto* por_aware = Common::FindInterface<PorAwareDeserializer>(*from);
    ASSERT_TRUE(por_aware);
    por_aware->BeginNode({"Root"});
    UnitPtr copy = Make();
    por_aware->Read({"a"}, copy);
    EXPECT_FALSE(copy);
    por_aware->Read({"b"}, copy);
    EXPECT_EQ(TextOf(*copy), "3");
}
