#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/common/error.h"
#include "core/common/guid.h"
#include "por/item_processor.h"
#include "por/title.h"

// The object model. A unit is one value of one of seventeen kinds with named traits: nil, ten
// scalars, blob, GUID, string, error, an array of units, or a composite of named properties.
//
// There are three levels of access, each of which extends the one before: View reads, Modification
// changes values in place, Construction changes the structure. The agent implements and calls
// these classes too, so the order of their virtual functions is part of the interface.
//
// A unit's kind is learned only by visiting it: VisitUnit in por/visit_unit.h.
//
// Each part of a tree has one owner. References into a tree last until that part is replaced or
// removed. One thread at a time uses a tree that changes.
namespace Por {

using Blob = std::vector<uint8_t>;

// A walk over the properties of a composite, which it must not outlive. Copies share one position.
template <class Item>
class Iterator {
public:
    class State {
    public:
        virtual ~State() = default;
        virtual Item& Current() = 0;  // throws OutOfRange once it is not valid
        virtual void Advance() = 0;
        virtual bool IsValid() const = 0;
    };

    explicit Iterator(std::shared_ptr<State> state) : state_(std::move(state)) {}

    Item& Current() const { return state_->Current(); }
    void Advance() const { state_->Advance(); }
    bool IsValid() const { return state_->IsValid(); }

private:
    std::shared_ptr<State> state_;
};

// What all interfaces have in common: they are destroyed through the base and never copied.
class Interface {
public:
    Interface() = default;
    Interface(const Interface&) = delete;
    Interface& operator=(const Interface&) = delete;
    virtual ~Interface() = default;
};

namespace View {

class UnitReader;
class Unit;
class Trait;
class Property;

class NilValue : public Interface {};

template <class T>
class ScalarValue : public Interface {
public:
    virtual T Get() const = 0;
};

template <class T>
class ComplexValue : public Interface {
public:
    virtual const T& Get() const = 0;
};

// Sorted by name and, for equal names, by the order of the units.
class Traits : public Interface {
public:
    virtual void ForEach(ItemProcessor<Trait const>& processor) const = 0;
    virtual void ForEach(const Title& name, ItemProcessor<Trait const>& processor) const = 0;
};

class Unit : public Interface {
public:
    virtual void Accept(UnitReader& reader) const = 0;
    virtual const View::Traits& Traits() const = 0;
};

class Trait : public Interface {
public:
    virtual const Title& Name() const = 0;
    virtual const View::Unit& Unit() const = 0;
};

class Property : public Interface {
public:
    virtual const Title& Name() const = 0;
    virtual const View::Unit& Unit() const = 0;
};

// Sorted by name.
class CompositeValue : public Interface {
public:
    virtual void ForEach(ItemProcessor<Property const>& processor) const = 0;

    // Offers the property of that name, if there is one, and tells whether there is.
    virtual bool ForEach(const Title& name, ItemProcessor<Property const>& processor) const = 0;
    virtual Iterator<Property const> Properties() const = 0;
};

// An index past the end, and the first or last element of an empty array, throw OutOfRange.
class ArrayValue : public Interface {
public:
    virtual bool IsEmpty() const = 0;
    virtual uint64_t Size() const = 0;
    virtual void First(ItemProcessor<Unit const>& processor) const = 0;
    virtual void Last(ItemProcessor<Unit const>& processor) const = 0;
    virtual void At(uint64_t index, ItemProcessor<Unit const>& processor) const = 0;
    virtual void ForEach(ItemProcessor<Unit const>& processor) const = 0;
};

}  // namespace View

namespace Modification {

class UnitWriter;

class NilValue : public View::NilValue {};

template <class T>
class ScalarValue : public View::ScalarValue<T> {
public:
    virtual void Set(T value) = 0;
};

template <class T>
class ComplexValue : public View::ComplexValue<T> {
public:
    virtual void Set(const T& value) = 0;
};

class Traits : public View::Traits {};

class Unit : public View::Unit {
public:
    using View::Unit::Accept;
    virtual void Accept(UnitWriter& writer) = 0;
};

class Property : public View::Property {
public:
    using View::Property::Unit;
    virtual Modification::Unit& Unit() = 0;
};

class CompositeValue : public View::CompositeValue {
public:
    using View::CompositeValue::ForEach;
    virtual void ForEach(ItemProcessor<Property>& processor) = 0;
    virtual bool ForEach(const Title& name, ItemProcessor<Property>& processor) = 0;
};

// Stores deep copies of the units that it is given.
class ArrayValue : public View::ArrayValue {
public:
    using View::ArrayValue::At;
    using View::ArrayValue::First;
    using View::ArrayValue::ForEach;
    using View::ArrayValue::Last;
    virtual void Clear() = 0;
    virtual void Insert(uint64_t index, const View::Unit& unit) = 0;
    virtual void Remove(uint64_t index) = 0;
    virtual void First(ItemProcessor<Unit>& processor) = 0;
    virtual void Last(ItemProcessor<Unit>& processor) = 0;
    virtual void PushBack(const View::Unit& unit) = 0;
    virtual void PushFront(const View::Unit& unit) = 0;
    virtual void PopBack() = 0;  // of an empty array: nothing, here and below
    virtual void PopFront() = 0;
    virtual void At(uint64_t index, ItemProcessor<Unit>& processor) = 0;
    virtual void ForEach(ItemProcessor<Unit>& processor) = 0;
};

}  // namespace Modification

// The operations that take an owning pointer throw NullUnit for an empty one and change nothing.
namespace Construction {

class UnitBuilder;

class NilValue : public Modification::NilValue {};

template <class T>
class ScalarValue : public Modification::ScalarValue<T> {};

template <class T>
class ComplexValue : public Modification::ComplexValue<T> {};

class Traits : public Modification::Traits {
public:
    virtual void Add(std::unique_ptr<View::Trait> trait) = 0;  // drops one that is there already
    virtual uint32_t Remove(const Title& name) = 0;            // gives the number removed
};

class Unit : public Modification::Unit {
public:
    using Modification::Unit::Accept;
    using Modification::Unit::Traits;
    virtual void Accept(UnitBuilder& builder) = 0;
    virtual Construction::Traits& Traits() = 0;
};

class Property : public Modification::Property {
public:
    using Modification::Property::Unit;
    Construction::Unit& Unit() override = 0;
};

class CompositeValue : public Modification::CompositeValue {
public:
    using Modification::CompositeValue::ForEach;
    using Modification::CompositeValue::Properties;
    virtual void ForEach(ItemProcessor<Property>& processor) = 0;
    virtual bool ForEach(const Title& name, ItemProcessor<Property>& processor) = 0;
    virtual void Set(std::unique_ptr<Property> property) = 0;  // replaces one of the same name
    virtual void Remove(const Title& name) = 0;
    virtual Iterator<Property> Properties() = 0;
};

// Takes over the units that it is given.
class ArrayValue : public Modification::ArrayValue {
public:
    using Modification::ArrayValue::At;
    using Modification::ArrayValue::First;
    using Modification::ArrayValue::ForEach;
    using Modification::ArrayValue::Insert;
    using Modification::ArrayValue::Last;
    using Modification::ArrayValue::PushBack;
    using Modification::ArrayValue::PushFront;
    virtual void Insert(uint64_t index, std::unique_ptr<Unit> unit) = 0;
    virtual void First(ItemProcessor<Unit>& processor) = 0;
    virtual void Last(ItemProcessor<Unit>& processor) = 0;
    virtual void PushBack(std::unique_ptr<Unit> unit) = 0;
    virtual void PushFront(std::unique_ptr<Unit> unit) = 0;
    virtual void At(uint64_t index, ItemProcessor<Unit>& processor) = 0;
    virtual void ForEach(ItemProcessor<Unit>& processor) = 0;
};

}  // namespace Construction
}  // namespace Por
