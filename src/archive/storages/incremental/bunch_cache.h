#pragma once

#include "archive/places/archive_place.h"
#include "archive/storages/incremental/records.h"
#include "backup/crypt/secret.h"
#include "io/lazy_value.h"

namespace VizOdiziv::Incremental {

class BunchMetaReader;

Common::String GetMetaStreamName(uint64_t bunch);  // without it there is no bunch

// Reads the bunches of an open archive. Each stream is opened when it is needed first, and stays
// open. Any thread may use it.
class BunchCache {
public:
    BunchCache(std::shared_ptr<ArchivePlace> place, std::u16string_view password);

    uint64_t GetTotalSize(uint64_t bunch) const { return sizes_.Get(bunch); }
    Metadata ReadMeta(uint64_t bunch) const;

    // Throws PasswordRequired for an encrypted record when there is no password.
    ItemHeader ReadItem(uint64_t bunch, uint64_t record_offset) const;

    std::shared_ptr<RandomAccessInputStream> OpenBlob(uint64_t bunch,
                                                      const BlockRange& range) const;

private:
    const std::shared_ptr<ArchivePlace> place_;
    const Crypto::SecretText password_;
    const CachingRegistry<uint64_t, uint64_t> sizes_;
    const CachingRegistry<uint64_t, std::shared_ptr<const BunchMetaReader>> meta_readers_;
    const CachingRegistry<uint64_t, std::shared_ptr<PositionalReader>> blob_readers_;
};

}  // namespace VizOdiziv::Incremental
