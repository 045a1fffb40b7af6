/*
 * Sorts a query's items by attribute values without holding all of them when the caller needs few.
 * Each item is read once and its values are laid beside it in the order of the rule's attributes,
 * so the comparer never goes back to the reader. The collected items are sorted and cut now and
 * then, and the last kept one becomes the bar for those that follow.
 */
#include "archive/items/query/sort_items.h"

#include <algorithm>
#include <boost/container/small_vector.hpp>
#include <deque>

#include "io/enumerators.h"

namespace VizOdiziv {
namespace {

struct SortedItem {
    ItemNodeData item;
    boost::container::small_vector<std::optional<PropertyValueType>, 1> values;  // of the rule
};

bool GoesBefore(const std::optional<PropertyValueType>& left,
                const std::optional<PropertyValueType>& right) {
    return left && (!right || ComparePropertyValues(*left, *right));
}

bool AreEqual(const std::optional<PropertyValueType>& left,
              const std::optional<PropertyValueType>& right) {
    // Two missing values count as equal, so the next attribute decides between the items.
    return left && right ? AreEqualPropertyValues(*left, *right) : !left && !right;
}

// Values of mixed types may have no consistent order.
struct AttributeSortComparer {
    const std::vector<SortAttribute>& attributes;

    bool operator()(const SortedItem& left, const SortedItem& right) const {
        for (size_t i = 0; i < attributes.size(); ++i) {
            if (AreEqual(left.values[i], right.values[i])) continue;
            return attributes[i].Ascending ? GoesBefore(left.values[i], right.values[i])
                                           : GoesBefore(right.values[i], left.values[i]);
        }
        return false;
    }
};

}  // namespace

std::unique_ptr<ItemNodeEnumerator> ApplyAttributeSorting(
    std::unique_ptr<ItemNodeEnumerator> items, const SortClause& clause,
    const std::optional<std::set<uint32_t>>& ranks, uint64_t count) {
    const auto* const rule = clause ? std::get_if<ByAttributesSortRule>(&*clause) : nullptr;
    if (!rule) return items;
    const AttributeSortComparer goes_before{rule->Attributes};
    // At least one item is kept even for a count of 0, so that the index kept_count - 1 below
    // can't wrap around.
    const uint64_t kept_count = std::max<uint64_t>(count, 1);

    std::deque<SortedItem> sorted;
    const auto keep_first = [&] {
        std::stable_sort(sorted.begin(), sorted.end(), goes_before);
        if (sorted.size() > kept_count) sorted.resize(kept_count);
    };

    // Whenever there are far more items than are needed, the last ones go. From then on an item has
    // to go before the last one that was kept.
    bool is_cut = false;
    for (; items->IsValid(); items->MoveNext()) {
        SortedItem next{items->GetValue(), {}};
        const PropertyTree properties = GatherItemProperties(*next.item.Reader, ranks);
        for (const SortAttribute& attribute : rule->Attributes) {
            const auto found = properties.find(attribute.Name);
            // An empty value is added even when the attribute is missing, so that values[i] stays
            // in step with attributes[i].
            next.values.emplace_back();
            if (found != properties.end()) next.values.back() = found->second;
        }
        // An item equal to the last kept one goes too: it came later, so the stable sort would put
        // it behind.
        if (is_cut && !goes_before(next, sorted[kept_count - 1])) continue;
        sorted.push_back(std::move(next));
        // With a count of 10 the first cut comes at 1000 items, with 600 at 1200. Halving the size
        // instead of doubling the count avoids an overflow for a huge count.
        if (sorted.size() < 1000 || sorted.size() / 2 < kept_count) continue;
        keep_first();
        is_cut = true;
    }
    keep_first();
    std::vector<ItemNodeData> result;
    for (SortedItem& next : sorted) result.push_back(std::move(next.item));
    return MakeContainerEnumerator(std::move(result));
}

}  // namespace VizOdiziv
