#pragma once

#include <boost/container/small_vector.hpp>

#include "por/for_each.h"

// Walks over two values of one kind side by side. The function gives true to end the walk.
namespace Por::Util {

// Calls the function with the elements at each index of two arrays of one size.
template <class Function>
void WalkElementPairs(const View::ArrayValue& a, const View::ArrayValue& b, Function function) {
    uint64_t index = 0;
    ForEach(a, [&](const View::Unit& left) {
        return function(left, ElementAt<const View::Unit>(b, index++));
    });
}

// The names and units of a composite's properties, on the stack if they are few: walks over nested
// composites hold a list or two for each level, so a long one asks for memory, mostly once. To
// collect them first is quicker than to use iterators, which allocate, and the processor can fetch
// many units at once instead of waiting for each in turn.
class PropertyList {
public:
    struct Entry {
        const Title* name;
        const View::Unit* unit;
    };

    explicit PropertyList(const View::CompositeValue& composite) {
        ForEach(composite, [&](const View::Property& property) {
            const View::Unit& unit = property.Unit();
            __builtin_prefetch(&unit);
            if (list_.size() == list_.capacity()) list_.reserve(8 * list_.size());
            list_.push_back({&property.Name(), &unit});
        });
    }

    size_t size() const { return list_.size(); }
    auto begin() const { return list_.begin(); }
    auto end() const { return list_.end(); }

private:
    boost::container::small_vector<Entry, 8> list_;
};

// Calls the function once for each name in two composites, in the order of the names, with that
// name and the units of that name; null where a composite has none.
template <class Function>
void WalkCompositeProperties(const View::CompositeValue& a, const View::CompositeValue& b,
                             Function function) {
    const PropertyList list_a(a), list_b(b);
    auto left = list_a.begin();
    auto right = list_b.begin();
    while (left != list_a.end() || right != list_b.end()) {
        const auto order = right == list_b.end()  ? std::strong_ordering::less
                           : left == list_a.end() ? std::strong_ordering::greater
                                                  : *left->name <=> *right->name;
        const Title& name = order <= 0 ? *left->name : *right->name;
        const View::Unit* left_unit = order <= 0 ? left++->unit : nullptr;
        const View::Unit* right_unit = order >= 0 ? right++->unit : nullptr;
        if (function(name, left_unit, right_unit)) return;
    }
}

}  // namespace Por::Util
