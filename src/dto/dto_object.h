#pragma once

#include "por/access/dto_base.h"
#include "por/access/unit_value.h"
#include "por/memory/construction_registry.h"
#include "por/memory/default_unit_factory.h"
#include "por/memory/static_instance.h"
#include "por/memory/unit_builder.h"
#include "serialization/unit_conversion.h"

// Data-transfer objects have no fields of their own: each is a handle on a composite, whose
// properties they are. A class names its type and its properties, in order:
//
//     struct UplinkInfo : Por::DtoObject<Por::BaseObject, "Msp::Agent::Dto::UplinkInfo",
//                                        Por::Field<"Address", ServerAddress>,
//                                        Por::Field<"IsSuspended", bool>> {
//         using DtoObject::DtoObject;
//
//         ServerAddress Address() { return Get<ServerAddress>("Address"); }
//     };
//
// A new object has all properties, with empty values. A value carries the trait "Nil" until the
// field is first used, even if it is only read.
namespace Por {

// A text as a template argument.
template <size_t Size>
struct Literal {
    constexpr Literal(const char (&literal)[Size]) { std::copy_n(literal, Size, text); }
    char text[Size];
};

struct List {};  // the type of a field that is an array

// A field of a plain type, a List, a record, or another class of this kind. The mark is one more
// trait of its value.
template <Literal Name, class T, Literal Mark = "">
struct Field {
    static void Build(const Util::UnitBuilderHandle& builder) {
        builder.BuildProperty(Name.text);
        Construction::UnitFactory& factory = builder.GetBuilderFactory();
        if constexpr (std::is_same_v<T, List>)
            builder.BeginArray();
        else if constexpr (std::is_base_of_v<BaseObject, T>)
            T::BuildContent(builder.BeginComposite());
        else if constexpr (::Serialization::IsRecord<T>)
            builder.BuildUnit(*Serialization::ToUnit(T(), factory));
        else
            builder.BuildUnit(*Util::ValueToUnit(T(), factory));
        builder.BuildTrait("Nil").BuildNil().BuildEnd();
        if (*Mark.text) builder.BuildTrait(Mark.text).BuildNil().BuildEnd();
        builder.BuildEnd();
    }
};

// One more type name that the composite carries.
template <Literal Name>
struct Role {
    static void Build(const Util::UnitBuilderHandle& builder) {
        builder.BuildTrait("Is").BuildString(Common::AsciiToWide(Name.text)).BuildEnd();
    }
};

template <class Base, Literal TypeName, class... Parts>
class DtoObject : public Base {
public:
    using Binding = PlainObject::Binding;

    explicit DtoObject(Construction::UnitFactory& factory = Util::GetDefaultUnitFactory(),
                       ErrorHandler* errors = nullptr)
        : DtoObject(Binding(BuildDefault(factory), factory, errors)) {}

    // A handle on what exists, which may lie inside another object.
    explicit DtoObject(const Binding& binding) : Base(binding) {
        this->SetDefaultValueProvider(GetPrototype);
    }

    static Common::String GetTypeName() { return Common::AsciiToWide(TypeName.text); }

    // Adds the type's traits and empty properties to the open composite.
    static Util::UnitBuilderHandle BuildContent(const Util::UnitBuilderHandle& builder) {
        if constexpr (requires { Base::BuildContent(builder); }) Base::BuildContent(builder);
        Role<TypeName>::Build(builder);
        (Parts::Build(builder), ...);
        return builder;
    }

protected:
    // A field that is missing or has another kind of value is reported to the error handler, and
    // is empty if that returns. An object that is a field is a handle on it.
    template <class T>
    T Get(const Title& name) {
        this->ClearNil(this->Branch(), name);
        Construction::Property* property = Util::FindProperty(this->Branch(), name);
        if (!property) this->Handler().PropertyNotFound(name);

        if constexpr (std::is_base_of_v<BaseObject, T>) {
            if (!property) return T(this->Factory());
            return T(Binding(this->Root(), &property->Unit(), this->Factory(), &this->Handler()));
        } else if constexpr (::Serialization::IsRecord<T> || std::is_same_v<T, std::string>) {
            T value;
            try {
                if (property) Serialization::FromUnit(property->Unit(), value, this->Factory());
                return value;
            } catch (const Common::Error& error) {
                this->Handler().PropertyProcessingError(name, error);
                return T();
            }
        } else {
            if (!property) return T();
            return Util::GetValueOr<T>(property->Unit(), T(), name, this->Handler());
        }
    }

    template <class T>
    void Set(const Title& name, const T& value) {
        this->ClearNil(this->Branch(), name);
        Construction::Property* property = Util::FindProperty(this->Branch(), name);
        if constexpr (::Serialization::IsRecord<T>) {
            auto unit = Serialization::ToUnit(value, this->Factory());
            if (property) {  // its marks stay
                for (const char* trait : {"IsEmpty", "ptr_mark"})
                    Util::RemoveTraits(property->Unit(), trait);
                Util::ApplyTraits(property->Unit(), *unit, this->Factory());
            }
            Util::AddProperty(this->Branch(), name, std::move(unit), this->Factory());
        } else if (property) {
            Util::SetValue(property->Unit(), value);
        } else {
            Util::AddValueProperty(this->Branch(), name, value, this->Factory());
        }
    }

    bool Has(const Title& name) const {
        return this->IsNotNil(ConstDataAccessor(&this->Branch())[name]);
    }

private:
    static std::unique_ptr<Construction::Unit> BuildDefault(Construction::UnitFactory& factory) {
        return BuildContent(Util::CreateUnitBuilder(factory).BeginComposite())
            .BuildEnd()
            .BuildResult();
    }

    static const Construction::Unit* GetPrototype() {
        static Util::StaticInstance prototype(
            [] { return BuildDefault(Util::GetDefaultUnitFactory()); });
        return prototype.Get();
    }
};

// Tells the object model how units of these classes are built. Called while the module loads.
template <class... Classes>
bool RegisterDtoObjects() {
    (RegisterConstructionFunction(Classes::GetTypeName(), Classes::BuildContent), ...);
    return true;
}

}  // namespace Por
