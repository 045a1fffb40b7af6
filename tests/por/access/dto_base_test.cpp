#include "por/access/dto_base.h"

#include <gtest/gtest.h>

#include "por/memory/default_unit_factory.h"
#include "por/memory/static_instance.h"
#include "por/memory/unit_builder.h"
#include "por/traits_and_properties.h"

namespace Por {
namespace {

using Common::Error;

std::unique_ptr<Construction::Unit> BuildDefault() {
    return Util::CreateUnitBuilder(Util::GetDefaultUnitFactory())
        .BeginComposite()
        .BuildProperty("Size")
        .BuildUInt32(3)
        .BuildTrait("Nil")
        .BuildNil()
        .BuildEnd()
        .BuildEnd()
        .BuildProperty("Inner")
        .BeginComposite()
        .BuildProperty("Flag")
        .BuildBool(false)
        .BuildEnd()
        .BuildEnd()
        .BuildEnd()
        .BuildResult();
}

// A data-transfer object with one field, and one object inside it.
class Record : public BaseObject {
public:
    Record() : BaseObject(Binding(BuildDefault(), Util::GetDefaultUnitFactory())) {
        SetDefaultValueProvider(GetDefault);
    }

    bool HasSize() const { return IsNotNil(ConstDataAccessor(&Branch())["Size"]); }
    void SetSize(uint32_t size) {
        ClearNil(Branch(), "Size");
        Util::SetValue(Util::GetProperty(Branch(), "Size").Unit(), size);
    }
    BaseObject GetInner() const {
        return BaseObject(Binding(Root(), &Util::GetProperty(Branch(), "Inner").Unit(), Factory()));
    }

private:
    static const Construction::Unit* GetDefault() {
        static Util::StaticInstance instance(BuildDefault);
        return instance.Get();
    }
};

TEST(PlainObject, KeepsItsFieldsInItsTree) {
    auto record = std::make_unique<Record>();
    EXPECT_FALSE(record->HasSize());
    record->SetSize(9);
    EXPECT_TRUE(record->HasSize());

    const auto copy = record->CloneUnit();
    record->SetSize(10);
    EXPECT_EQ(ConstDataAccessor(copy.get())["Size"].GetValue<uint32_t>(), 9u);
    EXPECT_EQ(ConstDataAccessor(record->DefaultValue())["Size"].GetValue<uint32_t>(), 3u);
    EXPECT_EQ(record->DefaultValue(), Record().DefaultValue()) << "one for the whole type";

    const BaseObject inner = record->GetInner();
    record.reset();
    EXPECT_FALSE(ConstDataAccessor(&inner.Branch())["Flag"].GetValue<bool>());
    EXPECT_THROW(inner.DefaultValue(), Error);
}

TEST(PlainObject, ThrowsByDefaultForAFieldThatCannotBeRead) {
    const Record record;
    const auto throws = [](uint32_t code, const Common::String& text, auto call) {
        try {
            call();
            ADD_FAILURE();
        } catch (const Error& error) {
            EXPECT_EQ(error.GetCode(), code);
            EXPECT_EQ(error.GetMessage(), text);
        }
    };
    throws(0xfa000d, u"POR: Property 'X' cannot be found.",
           [&] { record.Handler().PropertyNotFound("X"); });
    throws(0xfa000a,
           u"POR: There is a mismatch in object property 'Size'. Expected property type is "
           u"'dword', actual property type is 'string'.",
           [&] {
               record.Handler().PropertyTypeMismatch("Size", ValueType::UInt32, ValueType::String);
           });
    throws(0xfa0001, u"POR: Property 'X' processing error has occurred.",
           [&] { record.Handler().PropertyProcessingError("X", Error(5)); });

    const BaseObject unbound(
        PlainObject::Binding(std::unique_ptr<Construction::Unit>(), Util::GetDefaultUnitFactory()));
    throws(0xfa0001, u"POR: There was an attempt to access an uninitialized object.",
           [&] { unbound.CloneUnit(); });
}

TEST(StaticInstance, TriesAgainAfterACreatorThatThrew) {
    static int calls = 0;
    Util::StaticInstance instance([]() -> std::unique_ptr<Construction::Unit> {
        if (++calls == 1) throw Error(5);
        return Util::GetDefaultUnitFactory().CreateNil();
    });
    EXPECT_THROW(instance.Get(), Error);
    const Construction::Unit* unit = instance.Get();
    EXPECT_NE(unit, nullptr);
    EXPECT_EQ(instance.Get(), unit);
    EXPECT_EQ(calls, 2);
}

}  // namespace
}  // namespace Por
