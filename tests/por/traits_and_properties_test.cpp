#include "por/traits_and_properties.h"

#include <gtest/gtest.h>

#include <functional>

#include "por/array_utils.h"
#include "por/copy_unit.h"
#include "por/module_error.h"
#include "units_text.h"

namespace Por::Util {
namespace {

class UnitUtils : public testing::Test {
protected:
    const std::unique_ptr<Construction::UnitFactory> factory =
        Construction::CreateInMemoryUnitFactory();
    const std::unique_ptr<Construction::Unit> nil = factory->CreateNil();
    const std::unique_ptr<Construction::Unit> one = factory->CreateInt32(1);
    const std::unique_ptr<Construction::Unit> array = factory->CreateArray();
    const std::unique_ptr<Construction::Unit> composite = factory->CreateComposite();
};

TEST_F(UnitUtils, FindTraitsByNameAndValue) {
    EXPECT_FALSE(HasTraits(*nil));
    AddStringTrait(*one, "note", u"", *factory);
    AddTrait(*nil, "a", CopyUnit(*one, *factory), *factory);
    EXPECT_TRUE(HasTraits(*nil));
    EXPECT_TRUE(HasTraitWithValue(*nil, "a", *factory->CreateInt32(1)));
    EXPECT_FALSE(HasTraitWithValue(*nil, "a", *factory->CreateInt32(2)));
    EXPECT_EQ(TextOf(GetUniqueTraitByName(*nil, "a")), "1<note:>");
    EXPECT_EQ(CodeOf([&] { GetUniqueTraitByName(*nil, "b"); }), 0xfa001du);
    AddNilTrait(*nil, "a", *factory);
    EXPECT_EQ(CodeOf([&] { GetUniqueTraitByName(*nil, "a"); }), 0xfa001cu);
    EXPECT_EQ(RemoveTraits(*nil, "a"), 2u);
}

TEST_F(UnitUtils, ApplyOnlyTheTraitsThatAreMissing) {
    AddNilTrait(*nil, "a", *factory);
    AddTrait(*nil, "b", factory->CreateInt32(1), *factory);
    AddTrait(*one, "b", factory->CreateInt32(2), *factory);
    for (int i = 0; i < 2; ++i) {
        ApplyTraits(*nil, *one, *factory);
        EXPECT_EQ(TextOf(*one), "1<a:nil><b:1><b:2>");
    }
}

TEST_F(UnitUtils, FindAndCopyProperties) {
    AddStringProperty(*composite, "name", u"old", *factory);
    AddProperty(*composite, "name", *composite, *factory);
    EXPECT_EQ(TextOf(*composite), "{name:{name:old}}");
    EXPECT_TRUE(HasProperty(composite.get(), "name"));
    EXPECT_FALSE(HasProperty(composite.get(), "other"));
    EXPECT_FALSE(HasProperty(nullptr, "name"));
    EXPECT_EQ(CodeOf([&] { GetProperty(*composite, "other"); }), 0xfa000du);

    EXPECT_EQ(TextOf(*CopyCompositeOrCreate(composite.get(), *factory)), TextOf(*composite));
    EXPECT_EQ(TextOf(*CopyCompositeOrCreate(nullptr, *factory)), "{}");
}

TEST_F(UnitUtils, RefuseUnitsOfTheWrongKind) {
    const View::Unit& view = *array;
    const std::function<void()> calls[] = {
        [&] { FindProperty(view, "p"); },
        [&] { FindProperty(*array, "p"); },
        [&] { AddProperty(*array, "p", *nil, *factory); },
        [&] { DeleteProperty(*array, "p"); },
        [&] { GetArrayValue(*composite); },
        [&] { CopyCompositeOrCreate(array.get(), *factory); },
    };
    for (const auto& call : calls) EXPECT_EQ(CodeOf(call), 0xfa000au);
    EXPECT_EQ(TextOf(*array), "[]");
    try {
        FindProperty(*array, "p");
    } catch (const Common::Error& error) {
        EXPECT_EQ(Common::Utf8FromUtf16(error.GetMessage()),
                  "POR: There is a mismatch in object internal structure. Expected object type is "
                  "'composite', actual object type is 'array'.");
    }
}

TEST_F(UnitUtils, TellSearchableArrays) {
    EXPECT_FALSE(IsSearchable(*array));
    for (Construction::Unit* unit : {array.get(), composite.get()})
        AddNilTrait(*unit, "Searchable", *factory);
    EXPECT_TRUE(IsSearchable(*array));
    EXPECT_FALSE(IsSearchable(*composite));
}

TEST_F(UnitUtils, ReadArraysAndTakeOtherUnitsForEmptyOnes) {
    for (Construction::Unit* unit : {array.get(), composite.get()}) {
        AddArrayElement(*unit, factory->CreateInt32(1));
        AddArrayElement(*unit, factory->CreateInt32(2));
    }
    EXPECT_EQ(TextOf(*array) + TextOf(*composite), "[1,2]{}");
    EXPECT_EQ(GetArraySize(*array), 2u);
    EXPECT_EQ(GetArraySize(*composite), 0u);
    EXPECT_EQ(TextOf(*GetArrayElement(*array, 1)), "2");
    EXPECT_EQ(CodeOf([&] { GetArrayElement(*array, 2); }), 0xfa000fu);
    EXPECT_EQ(GetArrayElement(*composite, 2), nullptr);

    EXPECT_TRUE(IsIncludedInArray(*array, *one));
    EXPECT_FALSE(IsIncludedInArray(*composite, *one));
    AddNilTrait(*one, "t", *factory);
    EXPECT_FALSE(IsIncludedInArray(*array, *one));
    EXPECT_TRUE(IsValueIncludedInArray(*array, *one));
    EXPECT_FALSE(IsValueIncludedInArray(*array, *nil));
}

}  // namespace
}  // namespace Por::Util
