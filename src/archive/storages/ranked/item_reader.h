#pragma once

#include "archive/items/readers/reference_resolver.h"
#include "archive/storages/ranked/bunch_provider.h"
#include "io/lazy_value.h"

namespace VizOdiziv {

class ItemReadingDatabase;

// What the readers of a bunch's items share. Any thread may use it.
class BunchItems {
public:
    // Without a version of the archive, or up to 2, names of properties are texts.
    BunchItems(BunchAccess access, std::shared_ptr<LinkResolver> resolver,
               std::optional<uint32_t> archive_version);

    // Opened when it is asked for first.
    std::shared_ptr<ItemReadingDatabase> GetDatabase(uint32_t rank) const;

    const std::shared_ptr<PositionalReader>& GetBlobReader() const { return access_.BlobReader; }
    const std::shared_ptr<LinkResolver>& GetResolver() const { return resolver_; }

private:
    const BunchAccess access_;
    const std::shared_ptr<LinkResolver> resolver_;
    const CachingRegistry<uint32_t, std::shared_ptr<ItemReadingDatabase>> databases_;
};

// A backup, whose row stands in the main database with that id. All below it is read as it is asked
// for.
std::shared_ptr<ItemReader> CreateSqliteHierarchicalItemReader(std::shared_ptr<BunchItems> bunch,
                                                               uint64_t item_id, uint32_t rank,
                                                               const ItemUid& uid);

}  // namespace VizOdiziv
