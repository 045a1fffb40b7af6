/*
 * Answers a query with a lazy walk through the item tree. SelectItems finds the start item, tests
 * it where the traversal includes it, and hands it to a walk that lists children only when it
 * moves on from their parent. The traversal filter prunes whole branches during the walk, while
 * ApplyWhereFilter drops single results afterwards and leaves those below them.
 */
#include "archive/query/select_items.h"

#include <algorithm>

#include "archive/query/messages.h"
#include "archive/storage/item_reader_decorators.h"
#include "archive/storage/item_reference.h"
#include "archive/storage/propagate_actual_uid.h"
#include "io/enumerators.h"

namespace VizOdiziv {
namespace {

// The levels of the tree that a query visits. The start item is on level 0.
struct Levels {
    uint64_t first;
    uint64_t end;  // not visited
};

bool IsRecursive(TraversalKind traversal) {
    return traversal == TraversalKind::Subtree || traversal == TraversalKind::Descendants;
}

// Subtree without a path begins on level 1, as the root is no result. A traversal that isn't
// recursive covers one level: {0, 1} for Item, {1, 2} for the children. Descendants with a depth
// of 2 gives {1, 3}, and a depth of 0 gives an empty range. Recursive queries must carry
// AdditionalParameters, which are read unchecked.
Levels GetLevels(const ItemQuery& query) {
    const TraversalKind traversal = query.What.Traversal;
    const bool shows_start = traversal == TraversalKind::Item ||
                             (traversal == TraversalKind::Subtree && !query.What.Path.empty());
    const uint64_t first = shows_start ? 0 : 1;
    if (!IsRecursive(traversal)) return {first, first + 1};
    const auto depth = GetTopDownVisitingDepth(*query.AdditionalParameters);
    return {first, depth ? first + *depth : ~uint64_t{0}};
}

std::unique_ptr<ItemReaderEnumerator> SortByName(ItemReaderEnumerator& items, bool ascending) {
    using Named = std::pair<Common::String, std::shared_ptr<ItemReader>>;
    std::vector<Named> sorted;
    for (; items.IsValid(); items.MoveNext()) {
        auto item = items.GetValue();
        // std::move is only a cast here: the item is moved when the pair is built, after GetUid
        // has been called on it.
        sorted.emplace_back(item->GetUid().FullPath, std::move(item));
    }
    // Items with equal paths keep their order in both directions, because descending swaps the
    // operands instead of reversing the result.
    std::stable_sort(sorted.begin(), sorted.end(), [=](const Named& left, const Named& right) {
        return ascending ? left.first < right.first : right.first < left.first;
    });
    return MakeContainerEnumerator(std::views::values(std::move(sorted)));
}

// Visits every item before those below it. Beside the current item it holds the lists on the way
// down to it, as far as something is left of them.
class ItemWalk final : public ItemNodeEnumerator {
public:
    ItemWalk(std::shared_ptr<ItemReader> start, const ItemQuery& query, DataFilter filter)
        : query_(query),
          filter_(std::move(filter)),
          levels_(GetLevels(query)),
          item_(std::move(start)),
          actual_uid_(PropagateActualUid(*item_, {})) {
        // With a depth of 0 there is no list, so the walk is at its end from the start.
        if (levels_.first == levels_.end) return;
        // The start gets a list of its own on level 0, so that MoveNext can treat it like any
        // other item.
        lists_.push_back({{}, {}, 0, MakeContainerEnumerator(std::vector{item_})});
        if (const Common::String& path = query.What.Path; !path.empty())
            lists_.back().parent = CreatePathBuilder(path)->GetParentPath();
        if (levels_.first == 1) MoveNext();
    }

    bool IsValid() const override { return !lists_.empty(); }

    ItemNodeData GetValue() override {
        Detail::EnsureIsValid(IsValid());
        PropertyTree added;
        if (actual_uid_) SetActualUid(*actual_uid_, added);
        if (IsRecursive(query_.What.Traversal)) added["QueryResultDepth"] = lists_.back().level;

        auto item = item_;
        // Wraps a copy of the pointer; item_ stays bare, since MoveNext reads its children and
        // properties.
        if (!added.empty())
            item = CreateAttributesOverridingItemReader(item, kComputedPropertiesRank,
                                                        std::move(added));
        if (const auto& hidden = query_.What.HiddenAttributes)
            item = CreateAttributeFilteringItemReader(item, *hidden);
        return {std::move(item), lists_.back().parent};
    }

    void MoveNext() override {
        Detail::EnsureIsValid(IsValid());
        const uint64_t next_level = lists_.back().level + 1;
        std::unique_ptr<ItemReaderEnumerator> children;
        // Has to happen before the current list moves on, because MayEnter and the path below
        // still need its level and parent.
        if (next_level < levels_.end && MayEnter()) children = ListChildren();

        std::shared_ptr<const PathBuilder> path;
        if (children && children->IsValid())
            path = ItemNodeData{item_, lists_.back().parent}.GetPath();

        // Used-up lists go before the children are pushed. Below the last of several siblings
        // their list is gone already, so the height of the stack doesn't tell the level, and each
        // list stores its own.
        lists_.back().items->MoveNext();
        while (!lists_.empty() && !lists_.back().items->IsValid()) lists_.pop_back();
        // actual_uid_ still belongs to the item just left, which is the parent of these children.
        if (path) lists_.push_back({path, actual_uid_, next_level, std::move(children)});
        if (lists_.empty()) return;

        item_ = lists_.back().items->GetValue();
        actual_uid_ = PropagateActualUid(*item_, lists_.back().parent_uid);
    }

private:
    struct List {
        std::shared_ptr<const PathBuilder> parent;  // null above the root
        std::optional<ItemUid> parent_uid;
        uint64_t level;
        std::unique_ptr<ItemReaderEnumerator> items;
    };

    // A reference is entered where it is no result itself, but the start of what is below it.
    bool MayEnter() const {
        // With Descendants, a start that is a reference has level 0, below the first level 1, and
        // is entered; a reference on level 1 is not. An item whose properties can't be read counts
        // as no reference.
        PropertyTree computed;
        return !query_.What.StopAtReferences || lists_.back().level < levels_.first ||
               !TryReadItemProperties(*item_, kComputedPropertiesRank, computed) ||
               !IsReference(computed);
    }

    std::unique_ptr<ItemReaderEnumerator> ListChildren() const {
        auto children = item_->GetChildren();
        // A rejected child isn't listed, so nothing below it is visited either. The lambda holds
        // this, so the walk must stay where it is while its lists live.
        if (query_.Where.TraversalFilter)
            children = MakeFilteringEnumerator(
                std::move(children), [this](const auto& child) { return filter_(*child); });
        // Sorts among siblings only; any other sort rule leaves the children in the order in which
        // they come.
        const auto* const order =
            query_.Sort ? std::get_if<ByPathSortRule>(&*query_.Sort) : nullptr;
        return order ? SortByName(*children, order->Ascending) : std::move(children);
    }

    const ItemQuery query_;
    const DataFilter filter_;
    const Levels levels_;
    // Must be declared before actual_uid_, whose initializer reads it.
    std::shared_ptr<ItemReader> item_;   // the current one
    std::optional<ItemUid> actual_uid_;  // its own, or derived from the items above
    std::vector<List> lists_;
};

}  // namespace

std::unique_ptr<ItemNodeEnumerator> SelectItems(ItemByUidFinder& finder,
                                                const std::shared_ptr<ItemReader>& root,
                                                const ItemQuery& query,
                                                const SelectionOptions& options) {
    const WhatClause& what = query.What;
    auto start = root;
    if (start && !what.Path.empty()) {
        start =
            finder.Find(root, {.FullPath = what.Path, .BackupTime = what.BackupTime.value_or(0)});
        ApplyRankFilter(start, options.ItemRanks);
    }
    if (!start) return MakeEmptyEnumerator<ItemNodeData>();

    // The filter sees the start of a subtree even if that is the root, which is no result.
    DataFilter filter(query.Where.TraversalFilter, options.PropertyRanks);
    // For the other traversals the start is only the way to the results, so the filter isn't asked
    // about it.
    const bool is_start_tested =
        what.Traversal == TraversalKind::Subtree || what.Traversal == TraversalKind::Item;
    // Asking for one item that the filter rejects is an error, while a rejected subtree is just an
    // empty result. A start that wasn't found gives an empty result in both cases.
    if (is_start_tested && !filter(*start)) {
        if (what.Traversal == TraversalKind::Item) throw Common::Error(Messages::TreeEmpty);
        return MakeEmptyEnumerator<ItemNodeData>();
    }
    return std::make_unique<ItemWalk>(std::move(start), query, std::move(filter));
}

std::unique_ptr<ItemNodeEnumerator> ApplyWhereFilter(
    std::unique_ptr<ItemNodeEnumerator> items, const Predicate& predicate,
    const std::optional<std::set<uint32_t>>& ranks) {
    if (!predicate) return items;
    return MakeFilteringEnumerator(std::move(items), DataFilter(predicate, ranks));
}

}  // namespace VizOdiziv
