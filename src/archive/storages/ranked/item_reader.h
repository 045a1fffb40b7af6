#pragma once

#include "archive/items/readers/reference_resolver.h"
#include "archive/storages/ranked/bunch_provider.h"

namespace VizOdiziv {

// A bunch as the readers of its items share it. They may be kept in any number: its files are open
// only as long as the provider keeps them. Any thread may use it.
class BunchItems {
public:
    // Without a version of the archive, or up to 2, names of properties are texts.
    BunchItems(std::shared_ptr<BunchProvider> bunches, uint64_t bunch,
               std::shared_ptr<LinkResolver> resolver, std::optional<uint32_t> archive_version);

    std::shared_ptr<ItemReadingDatabase> GetDatabase(uint32_t rank) const {
        return bunches_->GetBunch(bunch_).Items->Get(rank);
    }
    std::shared_ptr<PositionalReader> GetBlobReader() const {
        return bunches_->GetBunch(bunch_).BlobReader;
    }
    const LinkResolver& GetResolver() const { return *resolver_; }
    const PropertyNameEncoder* GetEncoder() const;

private:
    const std::shared_ptr<BunchProvider> bunches_;
    const uint64_t bunch_;
    const std::shared_ptr<LinkResolver> resolver_;
    const bool has_encoded_names_;
};

// A backup, whose row stands in the main database with that id. All below it is read as it is asked
// for.
std::shared_ptr<ItemReader> CreateSqliteHierarchicalItemReader(std::shared_ptr<BunchItems> bunch,
                                                               uint64_t item_id, uint32_t rank,
                                                               const ItemUid& uid);

}  // namespace VizOdiziv
