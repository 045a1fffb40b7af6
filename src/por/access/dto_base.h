#pragma once

#include <memory>

#include "por/access/const_data_accessor.h"
#include "por/field_error_handler.h"
#include "por/unit_factory.h"

namespace Serialization {

// A mark of data-transfer objects, which nothing reads so far.
class CategoryHolder {};

}  // namespace Serialization

namespace Por {

// The base of data-transfer objects. They keep no fields of their own: each is bound to a composite
// inside a unit tree, whose properties are its fields. Objects bound into one tree share it and
// keep it alive, so an object inside another one reads and writes the other's fields; one thread at
// a time uses them all.
class PlainObject : public Interface {
public:
    using DefaultValueProvider = const Construction::Unit*();

    // What an object is bound to. Without an error handler, missing and unfit fields throw.
    struct Binding {
        // A tree of its own.
        Binding(std::unique_ptr<Construction::Unit> tree, Construction::UnitFactory& unit_factory,
                ErrorHandler* errors = nullptr);
        // A branch of an existing tree.
        Binding(std::shared_ptr<Construction::Unit> tree, Construction::Unit* tree_branch,
                Construction::UnitFactory& unit_factory, ErrorHandler* errors = nullptr);
        // The same as another object, with this error handler if there is one.
        Binding(const Binding& other, ErrorHandler* errors);

        std::shared_ptr<Construction::Unit> root;
        Construction::Unit* branch;
        Construction::UnitFactory* factory;  // outlives the object, as the error handler does
        ErrorHandler* error_handler;
        DefaultValueProvider* default_value = nullptr;
    };

    virtual std::unique_ptr<Construction::Unit> CloneUnit() const = 0;

    // They throw UninitializedObject for what the object is not bound to.
    Construction::UnitFactory& Factory() const;
    Construction::Unit& Branch() const;
    const std::shared_ptr<Construction::Unit>& Root() const;
    ErrorHandler& Handler() const;

    // Each class sets its own in its constructors, so that of the most derived one counts.
    void SetDefaultValueProvider(DefaultValueProvider* provider) {
        binding_.default_value = provider;
    }

    // An optional field that was never set carries the trait "Nil". Each access through the field's
    // accessors removes it, even one that only reads.
    static void ClearNil(Construction::Unit& unit, const Title& name);
    static bool IsNotNil(const ConstDataAccessor& field);

protected:
    explicit PlainObject(const Binding& binding) : binding_(binding) {}

    const Binding& GetBinding() const { return binding_; }

private:
    Binding binding_;
};

class BaseObject : public PlainObject, public ::Serialization::CategoryHolder {
public:
    explicit BaseObject(const Binding& binding) : PlainObject(binding) {}

    // A copy that belongs to the caller alone.
    std::unique_ptr<Construction::Unit> CloneUnit() const override;

    // The default unit of the object's type; shared, never changed. Throws InternalPorError without
    // one.
    virtual const Construction::Unit* DefaultValue() const;
};

}  // namespace Por
