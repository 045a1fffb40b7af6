/*
 * Turns the queries of a selection into enumerators of results. A composite offers each query to
 * its processors in turn, has them all process what they took, and puts the answers back into the
 * order of the queries. The generic processor walks the items, filters them, then aggregates or
 * sorts, and cuts out the wanted part last. Around this it can translate property ranks, so that a
 * request for rank 258 is answered from what backups have under rank 0.
 */
#include "archive/items/query/query_processor.h"

#include <algorithm>

#include "archive/items/backup_properties.h"
#include "archive/items/query/aggregate_items.h"
#include "archive/items/query/sort_items.h"
#include "archive/items/query/walk_items.h"
#include "io/enumerators.h"

namespace VizOdiziv {
namespace {

// Shows what a backup's item has under rank 0 as rank 258.
class RankConvertingSessionItemReader final : public ItemReaderDelegate {
public:
    using ItemReaderDelegate::ItemReaderDelegate;

    // Has to agree with the two methods below: a rank listed here as 258 is read from rank 0
    // there.
    std::vector<uint32_t> GetPropertyRanks() const override {
        auto ranks = ItemReaderDelegate::GetPropertyRanks();
        std::ranges::replace(ranks, kBackupPropertiesRank, kClientBackupRank);
        return ranks;
    }
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        ItemReaderDelegate::ReadProperties(GetStoredRank(rank), properties);
    }
    bool HasProperties(uint32_t rank) const override {
        return ItemReaderDelegate::HasProperties(GetStoredRank(rank));
    }

private:
    // 258 becomes 0, and other ranks stay as they are, 0 included.
    static uint32_t GetStoredRank(uint32_t rank) {
        return rank == kClientBackupRank ? kBackupPropertiesRank : rank;
    }
};

// Items that are not backups pass through unchanged, since only for backups does rank 0 stand in
// for 258.
ItemNodeData ConvertSessionItemRank(ItemNodeData item) {
    if (IsSessionItemUid(item.Reader->GetUid()))
        item.Reader = std::make_shared<RankConvertingSessionItemReader>(std::move(item.Reader));
    return item;
}

// An empty path is the root. From the backup's own item only Subtree and Item count, because
// Children and Descendants leave the start out of the results.
bool StartsAtBackup(const ItemQuery& query) {
    const WhatClause& what = query.What;
    return what.Path.empty() ||
           (what.Path == kSessionItemName &&
            (what.Traversal == TraversalKind::Subtree || what.Traversal == TraversalKind::Item));
}

// Makes a selection that asks only for rank 258 of backups ask for rank 0. True: its results have
// to be converted.
bool PrepareSessionRankConversion(ItemSelection& selection) {
    const SelectionOptions& options = selection.Options;
    // Only a set of exactly 258 qualifies. No set at all, or 258 together with another rank,
    // differs from it and leaves the selection untouched.
    if (options.PropertyRanks != std::set{kClientBackupRank}) return false;
    const bool finds_backups =
        (options.ItemRanks && options.ItemRanks->contains(kBackupPropertiesRank)) ||
        std::ranges::all_of(selection.Queries, StartsAtBackup);
    // The options are changed for the whole selection, so without rank 0 among the item ranks,
    // every query must start at a backup or the root. This also narrows the item ranks to 0.
    if (finds_backups) SetSessionPropertyRanks(selection, true);
    return finds_backups;
}

std::unique_ptr<ItemNodeEnumerator> RunItemQuery(ItemByUidFinder& finder,
                                                 const std::shared_ptr<ItemReader>& root,
                                                 const ItemQuery& query,
                                                 const SelectionOptions& options,
                                                 const std::shared_ptr<SelfCanceller>& canceller) {
    const auto& ranks = options.PropertyRanks;
    // Widened to 64 bits before the addition, so the sum of two 32-bit limits can't wrap. Offset
    // 20 and count 10 give end 30: sorting is told that 30 items matter, and the last step skips
    // 20 and passes on 10.
    const uint64_t offset = query.Limit.Offset;
    const uint64_t end = query.Limit.Count ? offset + *query.Limit.Count : ~uint64_t{0};

    // The check for a cancel sits below the filter, so a long walk in which nothing matches still
    // notices it.
    auto items = MakeCancelCheckingEnumerator(SelectItems(finder, root, query, options, canceller),
                                              canceller);
    items = ApplyWhereFilter(std::move(items), query.Where.ItemFilter, ranks);
    items = query.Aggregate  // no order changes it
                ? ApplyAggregation(std::move(items), query.Aggregate, ranks)
                : ApplyAttributeSorting(std::move(items), query.Sort, ranks, end);
    // The limit comes after filter, aggregation and sorting. Applied earlier, it would count items
    // that the filter rejects, and a count or sum would cover only part of the matches.
    return MakeLimitedEnumerator(std::move(items), offset, end - offset);
}

// Collects the queries first, because whether ranks are converted depends on all of them together.
class GenericQueryProcessor final : public BatchQueryProcessor {
public:
    GenericQueryProcessor(std::shared_ptr<ItemByUidFinder> finder, std::shared_ptr<ItemReader> root)
        : finder_(std::move(finder)), root_(std::move(root)) {}

    bool AddQuery(const ItemQuery& query) override {
        selection_.Queries.push_back(query);
        return true;
    }

    std::unique_ptr<DataEnumerator<std::shared_ptr<ItemNodeEnumerator>>> Process(
        const SelectionOptions& options, const std::shared_ptr<SelfCanceller>& canceller) override {
        selection_.Options = options;
        // Must run before the loop, as it rewrites the options that the queries are run with. It
        // works on the processor's own copy, so the caller's options stay as they were.
        const bool converts_ranks = PrepareSessionRankConversion(selection_);
        std::vector<std::shared_ptr<ItemNodeEnumerator>> results;
        for (const ItemQuery& query : selection_.Queries) {
            auto items = RunItemQuery(*finder_, root_, query, selection_.Options, canceller);
            // Conversion wraps the finished results, so filter, aggregation and sorting still see
            // the properties under rank 0, the rank that the rewritten options name.
            if (converts_ranks)
                items = MakeTransformingEnumerator(std::move(items), ConvertSessionItemRank);
            results.push_back(std::move(items));
        }
        return MakeContainerEnumerator(std::move(results));
    }

private:
    const std::shared_ptr<ItemByUidFinder> finder_;
    const std::shared_ptr<ItemReader> root_;
    ItemSelection selection_;
};

class CompositeBatchQueryProcessor final : public BatchQueryProcessor {
public:
    explicit CompositeBatchQueryProcessor(
        std::vector<std::shared_ptr<BatchQueryProcessor>> processors)
        : processors_(std::move(processors)) {}

    bool AddQuery(const ItemQuery& query) override {
        // The search has a side effect: a processor that answers true has taken the query. find_if
        // stops there, so no second processor gets it too.
        const auto owner = std::ranges::find_if(
            processors_, [&](const auto& processor) { return processor->AddQuery(query); });
        if (owner == processors_.end()) return false;
        owners_.push_back(owner - processors_.begin());
        return true;
    }

    std::unique_ptr<DataEnumerator<std::shared_ptr<ItemNodeEnumerator>>> Process(
        const SelectionOptions& options, const std::shared_ptr<SelfCanceller>& canceller) override {
        std::vector<std::unique_ptr<DataEnumerator<std::shared_ptr<ItemNodeEnumerator>>>> answers;
        // Processors that took no query are called as well, which keeps the index in answers equal
        // to the one stored in owners_.
        for (const auto& processor : processors_)
            answers.push_back(processor->Process(options, canceller));
        std::vector<std::shared_ptr<ItemNodeEnumerator>> results;
        // Each answer lists results in the order in which its processor took the queries, so
        // stepping through it once is enough. With owners 1, 0, 1 the results are the first of
        // answer 1, the first of answer 0 and the second of answer 1.
        for (const size_t owner : owners_) {
            results.push_back(answers[owner]->GetValue());
            answers[owner]->MoveNext();
        }
        return MakeContainerEnumerator(std::move(results));
    }

private:
    const std::vector<std::shared_ptr<BatchQueryProcessor>> processors_;
    std::vector<size_t> owners_;  // the processor of each query
};

}  // namespace

std::unique_ptr<BatchQueryProcessor> CreateGenericQueryProcessor(
    std::shared_ptr<ItemByUidFinder> finder, std::shared_ptr<ItemReader> root) {
    return std::make_unique<GenericQueryProcessor>(std::move(finder), std::move(root));
}

std::unique_ptr<BatchQueryProcessor> CreateCompositeBatchQueryProcessor(
    std::vector<std::shared_ptr<BatchQueryProcessor>> processors) {
    return std::make_unique<CompositeBatchQueryProcessor>(std::move(processors));
}

BatchQueryProcessorFactory CreateMultiStorageQueryProcessorFactory(
    std::vector<std::shared_ptr<ItemStorageReader>> storages,
    std::shared_ptr<LinkResolver> resolver, std::shared_ptr<ItemByUidFinder> finder) {
    // A storage that makes no processor is dropped once, here, so the factory below can add what
    // it gets without testing for null.
    std::erase_if(storages,
                  [](const auto& storage) { return !storage->CreateBatchQueryProcessor(); });
    // The factory may be called for many selections, so it copies its captures instead of moving
    // them, and makes new processors each time, as these collect queries.
    return [storages = std::move(storages), resolver = std::move(resolver),
            finder = std::move(finder)] {
        std::vector<std::shared_ptr<BatchQueryProcessor>> processors;
        for (const auto& storage : storages)
            processors.push_back(storage->CreateBatchQueryProcessor());
        // The generic processor takes whatever it is offered, so it must be last; further ahead it
        // would keep queries from the storages behind it. The root is asked for anew with each
        // selection.
        processors.push_back(CreateGenericQueryProcessor(finder, resolver->GetRoot()));
        return CreateCompositeBatchQueryProcessor(std::move(processors));
    };
}

}  // namespace VizOdiziv
