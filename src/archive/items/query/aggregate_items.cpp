#include "archive/items/query/aggregate_items.h"

#include "archive/items/readers/item_reader_decorators.h"
#include "archive/items/readers/null_item_reader.h"
#include "io/enumerators.h"

namespace VizOdiziv {
namespace {

struct Aggregator {
    ItemNodeEnumerator& items;
    const std::optional<std::set<uint32_t>>& ranks;

    PropertyValueType operator()(const CountCommand&) const {
        uint64_t count = 0;
        for (; items.IsValid(); items.MoveNext()) ++count;
        return count;
    }
    PropertyValueType operator()(const SumCommand& command) const {
        uint64_t sum = 0;  // wraps
        for (; items.IsValid(); items.MoveNext()) {
            const PropertyTree properties = GatherItemProperties(*items.GetValue().Reader, ranks);
            sum += GetTreeProperty<uint64_t>(properties, command.Attribute);
        }
        return sum;
    }
    PropertyValueType operator()(const IsEmptyCommand&) const { return !items.IsValid(); }
};

}  // namespace

std::unique_ptr<ItemNodeEnumerator> ApplyAggregation(
    std::unique_ptr<ItemNodeEnumerator> items, const AggregateClause& clause,
    const std::optional<std::set<uint32_t>>& ranks) {
    if (!clause) return items;
    const PropertyTree result{
        {"AggregationResult", std::visit(Aggregator{*items, ranks}, *clause)}};
    auto item = CreateAttributesOverridingItemReader(CreateNullItemReader(),
                                                     kComputedPropertiesRank, result);
    return MakeContainerEnumerator(std::vector{ItemNodeData{std::move(item), nullptr}});
}

}  // namespace VizOdiziv
