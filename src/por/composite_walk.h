#pragma once

#include <cstddef>
#include <memory_resource>
#include <vector>

#include "por/for_each.h"

// Walks over two values of one kind side by side. The function gives true to end the walk.
namespace Por::Util {

// Calls the function with the elements at each index of two arrays of one size.
template <class Function>
void WalkElementPairs(const View::ArrayValue& a, const View::ArrayValue& b, Function function) {
    uint64_t index = 0;
    ForEach(a, [&](const View::Unit& left) {
        bool stop = false;
        auto call = [&](const View::Unit& right) { stop = function(left, right); };
        Detail::LambdaProcessor<const View::Unit, decltype(call)> processor(call);
        b.At(index++, processor);
        return stop;
    });
}

// The properties of a composite and a null at the end, on the stack unless there are many. To merge
// two such lists is quicker than to use iterators, which allocate.
class PropertyList {
public:
    explicit PropertyList(const View::CompositeValue& composite) {
        list_.reserve(kOnStack);
        ForEach(composite, [&](const View::Property& property) { list_.push_back(&property); });
        list_.push_back(nullptr);
    }

    const View::Property* const* begin() const { return list_.data(); }

private:
    static constexpr size_t kOnStack = 64;
    std::byte space_[kOnStack * sizeof(void*)];
    std::pmr::monotonic_buffer_resource memory_{space_, sizeof space_};
    std::pmr::vector<const View::Property*> list_{&memory_};
};

// Calls the function once for each name in two composites, in the order of the names, with the
// properties of that name; null where a composite has none.
template <class Function>
void WalkCompositeProperties(const View::CompositeValue& a, const View::CompositeValue& b,
                             Function function) {
    const PropertyList list_a(a), list_b(b);
    auto left = list_a.begin();
    auto right = list_b.begin();
    while (*left || *right) {
        const auto order = !*right  ? std::strong_ordering::less
                           : !*left ? std::strong_ordering::greater
                                    : (*left)->Name() <=> (*right)->Name();
        if (function(order <= 0 ? *left++ : nullptr, order >= 0 ? *right++ : nullptr)) return;
    }
}

}  // namespace Por::Util
