#pragma once

#include <functional>

#include "archive/items/item_storage.h"
#include "archive/items/query/visited_item.h"
#include "archive/items/readers/item_by_uid_finder.h"
#include "archive/items/readers/reference_resolver.h"
#include "tasks/canceller.h"

namespace VizOdiziv {

// Answers the queries of one selection: all are offered with AddQuery, then Process is called once.
// One thread at a time. Results live on without the processor.
class BatchQueryProcessor {
public:
    // False leaves the query to another processor. ItemsView throws when none takes it.
    virtual bool AddQuery(const ItemQuery& query) = 0;

    // The results of each query that it took, in the order in which it took them. What has to see
    // all items (an order by attributes, an aggregate) reads them here, the rest is read while the
    // caller walks. Once the canceller is cancelled, either throws "Canceled.".
    virtual std::unique_ptr<DataEnumerator<std::shared_ptr<ItemNodeEnumerator>>> Process(
        const SelectionOptions& options, const std::shared_ptr<SelfCanceller>& canceller) = 0;

    virtual ~BatchQueryProcessor() = default;
};

// Makes the processor of one selection.
using BatchQueryProcessorFactory = std::function<std::shared_ptr<BatchQueryProcessor>()>;

// Takes every query and walks the items below the root for it. Without a root nothing is found.
std::unique_ptr<BatchQueryProcessor> CreateGenericQueryProcessor(
    std::shared_ptr<ItemByUidFinder> finder, std::shared_ptr<ItemReader> root);

// Gives each query to the first processor that takes it.
std::unique_ptr<BatchQueryProcessor> CreateCompositeBatchQueryProcessor(
    std::vector<std::shared_ptr<BatchQueryProcessor>> processors);

// For an archive of several storages: their own processors first, then the generic one below the
// resolver's root.
BatchQueryProcessorFactory CreateMultiStorageQueryProcessorFactory(
    std::vector<std::shared_ptr<ItemStorageReader>> storages,
    std::shared_ptr<LinkResolver> resolver, std::shared_ptr<ItemByUidFinder> finder);

}  // namespace VizOdiziv
