/*
 * Finds the start item of a query and walks the tree below it depth first. SelectItems resolves
 * and filters the start, GetLevels turns the traversal kind into a range of levels, and ItemWalk
 * keeps a stack of child lists, each opened only when the walk goes below an item. The walk works
 * on the readers as they came; GetValue wraps the current one with added and hidden properties.
 * Beside the stack, places_ remembers which items on the way down have an actual uid.
 */
#include "archive/items/query/walk_items.h"

#include <algorithm>
#include <map>

#include "archive/items/query/messages.h"
#include "archive/items/readers/item_reader_decorators.h"
#include "archive/items/readers/reference_properties.h"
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

// Item gives {0, 1}, another kind that isn't recursive {1, 2}. With a depth of 2, Subtree gives
// {0, 2}, the start and its children, and Descendants {1, 3}. A Subtree without a path leaves the
// root out and gives {1, 3} too. A depth of 0 makes the range empty.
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
        sorted.emplace_back(item->GetUid().FullPath, std::move(item));
    }
    // Items of the same name keep their order both ways, since descending swaps the sides rather
    // than reversing the list.
    std::stable_sort(sorted.begin(), sorted.end(), [=](const Named& left, const Named& right) {
        return ascending ? left.first < right.first : right.first < left.first;
    });
    std::vector<std::shared_ptr<ItemReader>> result;
    for (Named& next : sorted) result.push_back(std::move(next.second));
    return MakeContainerEnumerator(std::move(result));
}

// Visits every item before those below it. Beside the current item it holds the lists on the way
// down to it, as far as something is left of them, but only one path: users make deep trees.
class ItemWalk final : public ItemNodeEnumerator {
public:
    ItemWalk(std::shared_ptr<ItemReader> start, const ItemQuery& query, const Levels& levels,
             DataFilter filter, std::shared_ptr<SelfCanceller> canceller)
        : query_(query),
          filter_(std::move(filter)),
          levels_(levels),
          canceller_(std::move(canceller)) {
        // lists_ stays empty then, so the walk is invalid from the beginning.
        if (levels_.first == levels_.end) return;
        if (const Common::String& path = query.What.Path; !path.empty())
            parent_ = CreatePathBuilder(path)->GetParentPath();
        // The start goes in as a list of one item. Its parent length of 0 is never read, since
        // this list runs out with the first MoveNext.
        Enter(0, 0, MakeContainerEnumerator(std::vector{std::move(start)}));
        TakeItem();
        if (levels_.first == 1) MoveNext();
    }

    bool IsValid() const override { return !lists_.empty(); }

    ItemNodeData GetValue() override {
        Detail::EnsureIsValid(IsValid());
        auto added = lists_.back().added;
        if (!places_.empty()) {
            // The tree is shared by the whole list, so the uid of a single item goes into a copy.
            auto with_uid = std::make_shared<PropertyTree>(*added);
            SetActualUid(GetActualUid(), *with_uid);
            added = std::move(with_uid);
        }

        auto item = item_;
        if (!added->empty())
            item = CreateAttributesOverridingItemReader(item, kComputedPropertiesRank,
                                                        std::move(added));
        // Hiding comes last, so that it also covers the properties added above.
        if (const auto& hidden = query_.What.HiddenAttributes)
            item = CreateAttributeFilteringItemReader(item, *hidden);
        return {std::move(item), parent_};
    }

    void MoveNext() override {
        Detail::EnsureIsValid(IsValid());
        // Everything about the current item is read first: MayEnter, ListChildren and GetPath use
        // item_, parent_ and the last list, which change below.
        const uint64_t next_level = lists_.back().level + 1;
        std::unique_ptr<ItemReaderEnumerator> children;
        if (next_level < levels_.end && MayEnter()) children = ListChildren();
        const bool enters = children && children->IsValid();
        if (enters) parent_ = CreatePathBuilder(GetPath());

        // Lists that have run out go before a new one is entered, so a chain of single children
        // never holds more than one list.
        lists_.back().items->MoveNext();
        const size_t list_count = lists_.size();
        while (!lists_.empty() && !lists_.back().items->IsValid()) lists_.pop_back();
        // After going back up, the path above is cut out of the old one: from a parent_ of 12
        // characters, a list with a parent_length of 5 takes the first 5. While the walk stays in
        // the same list, parent_ stays too.
        if (enters)
            Enter(next_level, parent_->GetPath().size(), std::move(children));
        else if (lists_.empty())
            return;
        else if (lists_.size() != list_count)
            parent_ = CreatePathBuilder(parent_->GetPath().substr(0, lists_.back().parent_length));
        TakeItem();
    }

private:
    struct List {
        uint64_t level;
        size_t parent_length;  // of the path to the item above
        std::unique_ptr<ItemReaderEnumerator> items;
        std::shared_ptr<const PropertyTree> added;  // to the computed properties of its items
    };

    // An item that says where it really is, and with it all that is below.
    struct Place {
        ItemUid uid;
        size_t path_length;
    };

    // All items of a list are on the same level, so they share one tree with their depth. TakeItem
    // has to follow, with parent_ already set.
    void Enter(uint64_t level, size_t parent_length, std::unique_ptr<ItemReaderEnumerator> items) {
        PropertyTree added;
        if (IsRecursive(query_.What.Traversal)) added["QueryResultDepth"] = level;
        lists_.push_back({level, parent_length, std::move(items),
                          std::make_shared<PropertyTree>(std::move(added))});
    }

    void TakeItem() {
        const uint64_t level = lists_.back().level;
        item_ = lists_.back().items->GetValue();
        // Places on this level or deeper belong to items that the walk has left; what remains are
        // those above the new item. Otherwise emplace would keep the old place of the level.
        places_.erase(places_.lower_bound(level), places_.end());
        if (auto uid = ReadActualUid(*item_))
            places_.emplace(level, Place{std::move(*uid), GetPath().size()});
    }

    Common::String GetPath() const { return ItemNodeData{item_, parent_}.GetUid().FullPath; }

    // As PropagateActualUid gives it.
    ItemUid GetActualUid() const {
        // The deepest place counts, so there must be one. If it was reached at A/B, 3 characters
        // long, and its uid says Z, the item at A/B/C gets Z/C, with its own type but the backup
        // time of the place.
        const auto& [level, place] = *places_.rbegin();
        if (level == lists_.back().level) return place.uid;
        const ItemUid own = ItemNodeData{item_, parent_}.GetUid();
        return {place.uid.FullPath + own.FullPath.substr(place.path_length), own.ItemType,
                place.uid.BackupTime};
    }

    // No reference is entered below itself: one to a folder above it would lead down for ever.
    // Where the query stops at references, it still enters one that is no result, but the start.
    bool MayEnter() const {
        const uint64_t level = lists_.back().level;
        const auto place = places_.find(level);
        PropertyTree computed;
        if (place == places_.end() ||
            !TryReadItemProperties(*item_, kComputedPropertiesRank, computed) ||
            !IsReference(computed))
            return true;
        if (query_.What.StopAtReferences && level >= levels_.first) return false;
        // places_ is ordered by level, so this range holds just the places above the current item.
        // A reference to a plain folder above is entered once; below it the same reference meets
        // its own uid and stops.
        return std::none_of(places_.begin(), place, [&](const auto& above) {
            return above.second.uid == place->second.uid;
        });
    }

    std::unique_ptr<ItemReaderEnumerator> ListChildren() const {
        // Old backups may have items without a name, which no path leads to.
        auto children = MakeFilteringEnumerator(item_->GetChildren(), [](const auto& child) {
            return !child->GetUid().FullPath.empty();
        });
        const auto* const order =
            query_.Sort ? std::get_if<ByPathSortRule>(&*query_.Sort) : nullptr;
        // The check sits beneath the filter and the sorting, as these may take many children in
        // one step.
        if (order || query_.Where.TraversalFilter)  // may read a whole folder at once
            children = MakeCancelCheckingEnumerator(std::move(children), canceller_);
        // What the filter drops is neither given nor entered, so all below it is gone too. The
        // lambda holds this, so the walk must stay at its address while lists_ has such
        // enumerators.
        if (query_.Where.TraversalFilter)
            children = MakeFilteringEnumerator(
                std::move(children), [this](const auto& child) { return filter_(*child); });
        return order ? SortByName(*children, order->Ascending) : std::move(children);
    }

    const ItemQuery query_;
    const DataFilter filter_;
    const Levels levels_;
    const std::shared_ptr<SelfCanceller> canceller_;
    std::shared_ptr<ItemReader> item_;           // the current one
    std::shared_ptr<const PathBuilder> parent_;  // the path to the item above; null above the root
    std::vector<List> lists_;
    std::map<uint64_t, Place> places_;  // by level, down to the current item
};

}  // namespace

std::unique_ptr<ItemNodeEnumerator> SelectItems(ItemByUidFinder& finder,
                                                const std::shared_ptr<ItemReader>& root,
                                                const ItemQuery& query,
                                                const SelectionOptions& options,
                                                std::shared_ptr<SelfCanceller> canceller) {
    const WhatClause& what = query.What;
    auto start = root;
    if (start && !what.Path.empty()) {
        start =
            finder.Find(root, {.FullPath = what.Path, .BackupTime = what.BackupTime.value_or(0)});
        ApplyRankFilter(start, options.ItemRanks);
    }
    if (!start) return MakeEmptyEnumerator<ItemNodeData>();

    const Levels levels = GetLevels(query);
    DataFilter filter(query.Where.TraversalFilter, options.PropertyRanks);
    // The walk filters only children, so a start that is itself a result is tested here. One that
    // isn't a result is entered even where the filter would refuse it.
    if (levels.first == 0 && !filter(*start)) {
        if (what.Traversal == TraversalKind::Item) throw Common::Error(Messages::TreeEmpty);
        return MakeEmptyEnumerator<ItemNodeData>();
    }
    return std::make_unique<ItemWalk>(std::move(start), query, levels, std::move(filter),
                                      std::move(canceller));
}

std::unique_ptr<ItemNodeEnumerator> ApplyWhereFilter(
    std::unique_ptr<ItemNodeEnumerator> items, const Predicate& predicate,
    const std::optional<std::set<uint32_t>>& ranks) {
    if (!predicate) return items;
    return MakeFilteringEnumerator(std::move(items), DataFilter(predicate, ranks));
}

}  // namespace VizOdiziv
