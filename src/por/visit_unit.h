#pragma once

#include <optional>
#include <type_traits>

#include "por/visitor.h"

namespace Por {

// Several lambdas as one function object: the one that fits best is called.
template <class... Functions>
struct Overloaded : Functions... {
    using Functions::operator()...;
};
template <class... Functions>
Overloaded(Functions...) -> Overloaded<Functions...>;

namespace Detail {

template <class Unit>
using LevelOf = std::conditional_t<
    std::is_same_v<Unit, Construction::Unit>, ConstructionLevel,
    std::conditional_t<std::is_same_v<Unit, Modification::Unit>, ModificationLevel, ViewLevel>>;

// Calls a function object with whatever value a unit shows, and keeps its result.
template <class Interface, class Level, class Function>
class VisitorAdaptor final : public Interface {
public:
    using Result = std::invoke_result_t<Function&, typename Level::Nil&>;

    explicit VisitorAdaptor(Function& function) : function_(function) {}

    Result TakeResult() {
        if constexpr (!std::is_void_v<Result>) return std::move(*result_);
    }

    void Visit(typename Level::Nil& value) override { Call(value); }
    void Visit(typename Level::template Scalar<bool>& value) override { Call(value); }
    void Visit(typename Level::template Scalar<uint8_t>& value) override { Call(value); }
    void Visit(typename Level::template Scalar<int8_t>& value) override { Call(value); }
    void Visit(typename Level::template Scalar<uint16_t>& value) override { Call(value); }
    void Visit(typename Level::template Scalar<int16_t>& value) override { Call(value); }
    void Visit(typename Level::template Scalar<uint32_t>& value) override { Call(value); }
    void Visit(typename Level::template Scalar<int32_t>& value) override { Call(value); }
    void Visit(typename Level::template Scalar<uint64_t>& value) override { Call(value); }
    void Visit(typename Level::template Scalar<int64_t>& value) override { Call(value); }
    void Visit(typename Level::template Scalar<double>& value) override { Call(value); }
    void Visit(typename Level::template Complex<Blob>& value) override { Call(value); }
    void Visit(typename Level::template Complex<Common::Guid>& value) override { Call(value); }
    void Visit(typename Level::template Complex<Common::String>& value) override { Call(value); }
    void Visit(typename Level::template Complex<Common::Error>& value) override { Call(value); }
    void Visit(typename Level::Array& value) override { Call(value); }
    void Visit(typename Level::Composite& value) override { Call(value); }

private:
    template <class Value>
    void Call(Value& value) {
        if constexpr (std::is_void_v<Result>)
            function_(value);
        else
            result_.emplace(function_(value));
    }

    struct Nothing {};
    Function& function_;
    [[no_unique_address]] std::conditional_t<std::is_void_v<Result>, Nothing, std::optional<Result>>
        result_;
};

}  // namespace Detail

// Calls the function with the unit's value, as the interface of its kind, and gives the result,
// which is of one type for all kinds and no reference.
//
//     bool is_text = VisitUnit(unit, Overloaded{
//         [](const View::ComplexValue<Common::String>&) { return true; },
//         [](const auto&) { return false; }});
//
// The value can only be read, whatever the unit allows. To change it, name the level:
// VisitUnit<Construction::Unit>(unit, ...) gives a Construction::ArrayValue& and so on.
template <class Unit = const View::Unit, class Function>
auto VisitUnit(std::type_identity_t<Unit>& unit, Function&& function) {
    using Level = Detail::LevelOf<Unit>;
    Detail::VisitorAdaptor<typename Level::UnitVisitor, Level, std::remove_reference_t<Function>>
        visitor(function);
    unit.Accept(visitor);
    return visitor.TakeResult();
}

// Calls the function with the values of two units; the first may be of any level.
template <class Unit, class Function>
auto VisitUnits(Unit& a, const View::Unit& b, Function&& function) {
    return VisitUnit<Unit>(a, [&](auto& left) {
        return VisitUnit(b, [&](const auto& right) { return function(left, right); });
    });
}

}  // namespace Por
