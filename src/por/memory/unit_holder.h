#pragma once

#include <utility>

#include "por/memory/traits_holder.h"
#include "por/visitor.h"

namespace Por {

// A unit in memory: the value of its kind, which the holder implements, and its traits, all in one
// allocation.
template <class ValueHolder>
class Object final : public Construction::Unit {
public:
    template <class... Value>
    explicit Object(Value&&... value) : value_(std::forward<Value>(value)...) {}

    void Accept(View::UnitReader& reader) const override { reader.Visit(value_); }
    void Accept(Modification::UnitWriter& writer) override { writer.Visit(value_); }
    void Accept(Construction::UnitBuilder& builder) override { builder.Visit(value_); }

    const View::Traits& Traits() const override { return traits_; }
    Construction::Traits& Traits() override { return traits_; }

private:
    ValueHolder value_;
    TraitsHolder traits_;
};

// A property and its unit in one allocation.
template <class ValueHolder>
class PropertyObject final : public Construction::Property {
public:
    template <class Value>
    PropertyObject(const Title& name, const Value& value) : name_(name), unit_(value) {}

    const Title& Name() const override { return name_; }
    const View::Unit& Unit() const override { return unit_; }
    Construction::Unit& Unit() override { return unit_; }

private:
    const Title name_;
    Object<ValueHolder> unit_;
};

class NilValueHolder final : public Construction::NilValue {};

template <class T>
class ScalarValueHolder final : public Construction::ScalarValue<T> {
public:
    explicit ScalarValueHolder(T value) : value_(value) {}

    T Get() const override { return value_; }
    void Set(T value) override { value_ = value; }

private:
    T value_;
};

template <class T>
class ComplexValueHolder final : public Construction::ComplexValue<T> {
public:
    explicit ComplexValueHolder(const T& value) : value_(value) {}

    const T& Get() const override { return value_; }
    void Set(const T& value) override { value_ = value; }

private:
    T value_;
};

}  // namespace Por
