#pragma once

#include "archive/items/item_writer.h"
#include "archive/items/open_parameters.h"
#include "archive/items/readers/link_resolver.h"

namespace VizOdiziv {

// Copies properties and blobs of items from earlier backups of the archive, each compressed and
// encrypted as its backup was, into one that is written with these parameters. One thread at a
// time.
class ItemDataCopier {
public:
    virtual void Copy(const ItemUid& uid, const std::shared_ptr<DataReader>& source,
                      const std::shared_ptr<ItemWriter>& target) = 0;
    virtual ~ItemDataCopier() = default;
};

// The parameters have write options.
std::shared_ptr<ItemDataCopier> CreateBlobAdaptingItemCopier(
    std::shared_ptr<LinkResolver> resolver, const ArchiveOpenParameters& parameters);

}  // namespace VizOdiziv
