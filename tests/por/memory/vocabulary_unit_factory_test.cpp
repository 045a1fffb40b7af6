#include "por/memory/vocabulary_unit_factory.h"

#include <gtest/gtest.h>

#include "por/access/unit_value.h"
#include "por/traits_and_properties.h"
#include "por/units_text.h"

namespace Por::Construction {
namespace {

const Common::String& StringOf(const View::Unit& unit) {
    return Util::GetValue<Common::String>(unit);
}

TEST(VocabularyUnitFactory, SharesNamesAndCommonTexts) {
    auto factory = CreateVocabularyUnitFactory();
    for (const std::string name : {"Is", "NotInTheVocabulary"}) {
        const auto trait = factory->CreateTrait(name, factory->CreateNil());
        const auto property = factory->CreateProperty(name.c_str(), factory->CreateNil());
        EXPECT_EQ(&trait->Name() == &property->Name(), name == "Is");
        EXPECT_EQ(trait->Name(), Title(name));
        EXPECT_EQ(property->Name(), Title(name));
    }

    const auto unit = factory->CreateString(u"Configuration::Option");
    const auto other = factory->CreateString(u"Configuration::Option");
    EXPECT_EQ(&StringOf(*unit), &StringOf(*other));
    Util::SetValue(*unit, Common::String(u"changed"));
    factory.reset();
    EXPECT_EQ(StringOf(*unit), u"changed");
    EXPECT_EQ(StringOf(*other), u"Configuration::Option") << "also without the factory";
}

TEST(VocabularyUnitFactory, RefusesTraitsAndPropertiesWithoutAUnit) {
    UnitFactory& factory = GetDefaultVocabularyUnitFactory();
    EXPECT_EQ(CodeOf([&] { factory.CreateTrait("Is", nullptr); }), 0xfa000bu);
    EXPECT_EQ(CodeOf([&] { factory.CreateProperty("Is", nullptr); }), 0xfa000bu);
}

}  // namespace
}  // namespace Por::Construction
