#include <gtest/gtest.h>

#include <functional>

#include "por/array_utils.h"
#include "por/copy_unit.h"
#include "por/delegating_unit.h"
#include "por/memory/vocabulary_unit_factory.h"
#include "por/module_error.h"
#include "por/traits_and_properties.h"
#include "por/unit_factory.h"
#include "units_text.h"

namespace Por {
namespace {

using namespace Util;
using Owned = std::unique_ptr<Construction::Unit>;

class Units : public testing::Test {
protected:
    Owned Number(int32_t value) { return factory->CreateInt32(value); }

    Owned Numbers(std::initializer_list<int32_t> values) {
        Owned array = factory->CreateArray();
        for (const int32_t value : values) AddArrayElement(*array, Number(value));
        return array;
    }

    const std::unique_ptr<Construction::UnitFactory> factory =
        Construction::CreateInMemoryUnitFactory();
};

TEST_F(Units, ShowTheirKindAndValueAtEachLevel) {
    const struct {
        Owned unit;
        ValueType type;
        const char* text;
    } cases[] = {
        {factory->CreateNil(), ValueType::Nil, "nil"},
        {factory->CreateBool(true), ValueType::Bool, "1"},
        {factory->CreateUInt8(255), ValueType::UInt8, "255"},
        {factory->CreateInt8(-1), ValueType::Int8, "-1"},
        {factory->CreateUInt16(65535), ValueType::UInt16, "65535"},
        {factory->CreateInt16(-2), ValueType::Int16, "-2"},
        {factory->CreateUInt32(4294967295), ValueType::UInt32, "4294967295"},
        {factory->CreateInt32(-3), ValueType::Int32, "-3"},
        {factory->CreateUInt64(18446744073709551615u), ValueType::UInt64, "18446744073709551615"},
        {factory->CreateInt64(-4), ValueType::Int64, "-4"},
        {factory->CreateDouble(0.5), ValueType::Double, "0.500000"},
        {factory->CreateBlob({'a', 'b'}), ValueType::Blob, "ab"},
        {factory->CreateGuid({}), ValueType::Guid, "guid"},
        {factory->CreateString(u"text"), ValueType::String, "text"},
        {factory->CreateError(Common::Error(0x10)), ValueType::Error, "16"},
        {factory->CreateError({}), ValueType::Error, "0"},
        {factory->CreateArray(), ValueType::Array, "[]"},
        {factory->CreateComposite(), ValueType::Composite, "{}"},
    };
    const auto type = [](const auto& value) { return TypeOfValue(value); };
    for (const auto& [unit, expected, text] : cases) {
        EXPECT_EQ(TextOf(*unit), text);
        EXPECT_EQ(VisitUnit(static_cast<const View::Unit&>(*unit), type), expected) << text;
        EXPECT_EQ(VisitUnit(static_cast<Modification::Unit&>(*unit), type), expected) << text;
        EXPECT_EQ(VisitUnit(*unit, type), expected) << text;
    }
}

TEST_F(Units, KeepErrorsApartFromTheirMaker) {
    const Common::Error error = Common::Error(0x10).AddReason(Common::Error(0x20));
    const Owned unit = factory->CreateError(error);
    const Common::Error& kept = FindValue<Construction::ComplexValue<Common::Error>>(*unit)->Get();
    EXPECT_EQ(kept.GetReason().GetCode(), 0x20u);
    EXPECT_NE(kept.GetRecord(), error.GetRecord());
}

TEST_F(Units, RefuseMissingParts) {
    const Owned composite = factory->CreateComposite();
    const Owned array = Numbers({1});
    Construction::ArrayValue& elements = GetArrayValue(*array);
    const std::function<void()> calls[] = {
        [&] { factory->CreateTrait("t", nullptr); },
        [&] { factory->CreateProperty("p", nullptr); },
        [&] { composite->Traits().Add(nullptr); },
        [&] { GetCompositeValue(*composite).Set(nullptr); },
        [&] { elements.PushBack(Owned()); },
        [&] { elements.PushFront(Owned()); },
        [&] { elements.Insert(0, Owned()); },
    };
    for (const auto& call : calls) EXPECT_THROW(call(), ModuleError);
    EXPECT_EQ(CodeOf(calls[0]), 0xfa000bu);
    EXPECT_EQ(TextOf(*composite) + TextOf(*array), "{}[1]");
}

TEST_F(Units, SortTheirTraitsAndKeepEachOnce) {
    const Owned unit = factory->CreateNil();
    EXPECT_EQ(unit->Traits().Remove("b"), 0u);
    for (const int32_t value : {2, 1, 2, 3}) AddTrait(*unit, "b", Number(value), *factory);
    AddNilTrait(*unit, "c", *factory);
    AddNilTrait(*unit, "a", *factory);
    EXPECT_EQ(TextOf(*unit), "nil<a:nil><b:1><b:2><b:3><c:nil>");

    std::string seen;
    ForEach(unit->Traits(), "b", [&](const View::Trait& trait) {
        seen += TextOf(trait.Unit());
        return seen == "12";
    });
    EXPECT_EQ(seen, "12");

    EXPECT_EQ(unit->Traits().Remove("b"), 3u);
    EXPECT_EQ(TextOf(*unit), "nil<a:nil><c:nil>");
}

TEST_F(Units, SortTheirPropertiesAndReplaceByName) {
    const Owned unit = factory->CreateComposite();
    Construction::CompositeValue& composite = GetCompositeValue(*unit);
    EXPECT_FALSE(composite.Properties().IsValid());
    for (const char* name : {"b", "a", "d", "B", "c", "a"})
        AddProperty(*unit, name, Number(static_cast<int32_t>(composite.Properties().IsValid())),
                    *factory);
    EXPECT_EQ(TextOf(*unit), "{B:1,a:1,b:0,c:1,d:1}");

    DeleteProperty(*unit, "c");
    DeleteProperty(*unit, "bb");
    DeleteProperty(*unit, "e");
    EXPECT_EQ(TextOf(*unit), "{B:1,a:1,b:0,d:1}");

    int calls = 0;
    EXPECT_TRUE(ForEach(composite, "a", [&](Construction::Property&) { ++calls; }));
    EXPECT_FALSE(ForEach(composite, "aa", [&](Construction::Property&) { ++calls; }));
    EXPECT_EQ(calls, 1);
    ForEach(composite, [&](const Construction::Property&) { return ++calls == 3; });
    EXPECT_EQ(calls, 3);
}

TEST_F(Units, IterateWithASharedPosition) {
    const Owned unit = factory->CreateComposite();
    AddProperty(*unit, "a", Number(1), *factory);
    const auto iterator = GetCompositeValue(*unit).Properties();
    const auto copy = iterator;
    EXPECT_EQ(iterator.Current().Name(), "a");
    copy.Advance();
    EXPECT_FALSE(iterator.IsValid());
    EXPECT_EQ(CodeOf([&] { iterator.Current(); }), 0xfa000fu);
    iterator.Advance();
    AddProperty(*unit, "b", Number(2), *factory);
    EXPECT_EQ(iterator.Current().Name(), "b");
}

TEST_F(Units, ChangeArraysByPosition) {
    const Owned unit = factory->CreateArray();
    Construction::ArrayValue& array = GetArrayValue(*unit);
    array.PopBack();
    array.PopFront();
    array.PushFront(Number(1));
    array.PushBack(Number(2));
    array.PushFront(*Number(3));
    array.Insert(3, *Number(4));
    array.Insert(1, Number(5));
    EXPECT_EQ(TextOf(*unit), "[3,5,1,2,4]");
    array.Remove(1);
    array.PopFront();
    array.PopBack();
    EXPECT_EQ(TextOf(*unit), "[1,2]");

    std::string seen;
    const auto see = [&](const View::Unit& element) { seen += TextOf(element); };
    Por::Detail::LambdaProcessor<View::Unit const, decltype(see)> processor(see);
    const View::ArrayValue& view = array;
    view.Last(processor);
    view.First(processor);
    view.At(1, processor);
    EXPECT_EQ(seen, "212");

    const std::function<void()> calls[] = {
        [&] { view.At(2, processor); },
        [&] { view.At(~0ull, processor); },
        [&] { array.Remove(2); },
        [&] { array.Insert(3, Number(1)); },
        [&] { array.Insert(~0ull, *unit); },
    };
    for (const auto& call : calls) EXPECT_EQ(CodeOf(call), 0xfa000fu);
    EXPECT_EQ(TextOf(*unit), "[1,2]");

    array.Clear();
    EXPECT_EQ(CodeOf([&] { view.First(processor); }), 0xfa000fu);
    EXPECT_EQ(CodeOf([&] { view.Last(processor); }), 0xfa000fu);
}

TEST_F(Units, AreCopiedToTheLastTrait) {
    const Owned source = factory->CreateComposite();
    Owned list = Numbers({2, 1});
    Owned mark = factory->CreateString(u"mark");
    AddNilTrait(*mark, "deep", *factory);
    AddTrait(*list, "note", std::move(mark), *factory);
    AddProperty(*source, "list", std::move(list), *factory);
    AddNilTrait(*source, "top", *factory);

    const Owned copy = CopyUnit(*source, *factory);
    const std::string text = "{list:[2,1]<note:mark<deep:nil>>}<top:nil>";
    EXPECT_EQ(TextOf(*copy), text);

    // An array can take a copy of what it is a part of, or of itself.
    Construction::Unit& elements = GetProperty(*copy, "list").Unit();
    GetArrayValue(elements).PushBack(*copy);
    RemoveTraits(elements, "note");
    EXPECT_EQ(TextOf(*copy), "{list:[2,1," + text + "]}<top:nil>");
    EXPECT_EQ(TextOf(*source), text);
}

// The in-memory factory makes these properties in a way of its own, other factories in their usual.
TEST_F(Units, HoldPlainValuesLikeAnyOtherUnit) {
    const Common::Error error(0x10);
    for (auto* made_by : {factory.get(), &Construction::GetDefaultVocabularyUnitFactory()}) {
        const Owned unit = made_by->CreateCompositeOfSize(1);
        AddValueProperty(*unit, "text", Common::String(u"old"), *made_by);
        AddValueProperty(*unit, "number", uint8_t{5}, *made_by);
        AddValueProperty(*unit, "blob", Blob{'a', 'b'}, *made_by);
        AddValueProperty(*unit, "error", error, *made_by);
        AddStringProperty(*unit, "text", u"new", *made_by);
        AddNilTrait(GetProperty(*unit, "number").Unit(), "Nil", *made_by);

        const std::string text = "{blob:ab,error:16,number:5<Nil:nil>,text:new}";
        EXPECT_EQ(TextOf(*unit), text);
        const Owned copy = CopyUnit(*unit, *made_by);
        const View::Unit& kept = GetProperty(*copy, "error").Unit();
        EXPECT_NE(FindValue<const View::ComplexValue<Common::Error>>(kept)->Get().GetRecord(),
                  error.GetRecord());
        DeleteProperty(*unit, "number");
        EXPECT_EQ(TextOf(*copy), text);
    }
}

TEST_F(Units, HideTraitsBehindViews) {
    const Owned unit = factory->CreateComposite();
    AddProperty(*unit, "p", Number(1), *factory);
    AddNilTrait(GetProperty(*unit, "p").Unit(), "IsEmpty", *factory);
    const View::ExcludeTraitUnit outer(*unit, "IsEmpty");
    const View::ExcludeTraitUnit both(outer, "Version");
    const View::SieveTraitsUnit only(*unit, "IsEmpty", false);
    AddNilTrait(*unit, "IsEmpty", *factory);
    AddTrait(*unit, "Version", Number(1), *factory);
    AddTrait(*unit, "Version", Number(2), *factory);

    const std::string value = "{p:1<IsEmpty:nil>}";
    EXPECT_EQ(TextOf(outer), value + "<Version:1><Version:2>");
    EXPECT_EQ(TextOf(both), value);
    EXPECT_EQ(TextOf(only), value + "<IsEmpty:nil>");
    EXPECT_FALSE(HasTrait(outer, "IsEmpty"));
    EXPECT_TRUE(HasTrait(outer, "Version"));
    EXPECT_FALSE(HasTrait(only, "Version"));

    int seen = 0;
    ForEach(outer.Traits(), [&](const View::Trait&) { return ++seen == 1; });
    EXPECT_EQ(seen, 1);
}

}  // namespace
}  // namespace Por
