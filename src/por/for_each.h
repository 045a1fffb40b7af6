#pragma once

#include <type_traits>

#include "por/unit.h"

namespace Por {
namespace Detail {

// A function that gives nothing sees every item; one that gives true ends the walk.
template <class Item, class Function>
class LambdaProcessor final : public ItemProcessor<Item> {
public:
    explicit LambdaProcessor(Function& function) : function_(function) {}

    bool Process(Item& item) override {
        if constexpr (std::is_void_v<std::invoke_result_t<Function&, Item&>>) {
            function_(item);
            return false;
        } else {
            return function_(item);
        }
    }

private:
    Function& function_;
};

template <class Item, class Range, class Function, class... Name>
auto Walk(Range& range, Function& function, const Name&... name) {
    LambdaProcessor<Item, Function> processor(function);
    return range.ForEach(name..., processor);
}

}  // namespace Detail

// Calls a function with each trait, property or element, or with those of one name, at the level of
// the range:
//
//     ForEach(composite, [&](const View::Property& property) { Print(property.Name()); });
//
// By name a composite tells whether it has such a property.
template <class Function>
void ForEach(const View::Traits& traits, Function function) {
    Detail::Walk<View::Trait const>(traits, function);
}
template <class Function>
void ForEach(const View::Traits& traits, const Title& name, Function function) {
    Detail::Walk<View::Trait const>(traits, function, name);
}
template <class Function>
void ForEach(const View::CompositeValue& composite, Function function) {
    Detail::Walk<View::Property const>(composite, function);
}
template <class Function>
bool ForEach(const View::CompositeValue& composite, const Title& name, Function function) {
    return Detail::Walk<View::Property const>(composite, function, name);
}
template <class Function>
void ForEach(Construction::CompositeValue& composite, Function function) {
    Detail::Walk<Construction::Property>(composite, function);
}
template <class Function>
bool ForEach(Construction::CompositeValue& composite, const Title& name, Function function) {
    return Detail::Walk<Construction::Property>(composite, function, name);
}
template <class Function>
void ForEach(const View::ArrayValue& array, Function function) {
    Detail::Walk<View::Unit const>(array, function);
}
template <class Function>
void ForEach(Construction::ArrayValue& array, Function function) {
    Detail::Walk<Construction::Unit>(array, function);
}

// The element at an index: ElementAt<const View::Unit>(array, 0). An index past the end throws
// OutOfRange.
template <class Unit, class ArrayValue>
Unit& ElementAt(ArrayValue& array, uint64_t index) {
    Unit* found = nullptr;
    auto keep = [&](Unit& element) { found = &element; };
    Detail::LambdaProcessor<Unit, decltype(keep)> processor(keep);
    array.At(index, processor);
    return *found;
}

// Whether the test holds for one of the items.
template <class Range, class Test>
bool AnyOf(const Range& range, Test test) {
    bool found = false;
    ForEach(range, [&](const auto& item) { return found = test(item); });
    return found;
}
template <class Test>
bool AnyOf(const View::Traits& traits, const Title& name, Test test) {
    bool found = false;
    ForEach(traits, name, [&](const View::Trait& trait) { return found = test(trait); });
    return found;
}

}  // namespace Por
