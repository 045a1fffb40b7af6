#pragma once

#include "archive/items/item_writer.h"
#include "archive/items/readers/reference_resolver.h"
#include "archive/storages/ranked/bunch_provider.h"

namespace VizOdiziv {

// The root below which a backup is written into a bunch. Its Close writes what is left of the
// items, then notes in the main database which times the bunch covers now, and which ranks have
// blobs.
//
// Several threads may write different items at once, but the blobs of a rank lie in one stream, one
// behind the other. So as long as a blob isn't complete, no other one of its rank may be written:
// the next write of the first would throw BlobInterleavingNotSupported, and that blob is lost.
std::shared_ptr<ItemWriter> CreateSqliteRankedRootWriter(
    const WritableBunchAccess& access, const Data::Database& main_database, uint64_t bunch,
    const std::shared_ptr<LinkResolver>& resolver, uint32_t archive_version);

}  // namespace VizOdiziv
