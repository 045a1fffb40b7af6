#pragma once

#include "archive/places/archive_place.h"
#include "io/streams/positional_reader.h"

// The blobs of a bunch, one behind the other in a stream for each rank: that of "rank_2_blob" is
// "bunch_7_rank_2_blob". Any thread may use them. Their bytes have checksums of their own, which
// the client makes and checks: backup/compression/decompressing_file.h.
namespace VizOdiziv {

// Opens each stream when it is asked for first, and keeps it.
std::shared_ptr<PositionalReader> CreateMultiFilePositionalReader(
    std::shared_ptr<ArchivePlace> place, uint64_t bunch);

// Goes on at the end of streams that are there.
std::shared_ptr<PositionalWriter> CreateMultiFilePositionalWriter(
    std::shared_ptr<ArchivePlace> place, uint64_t bunch);

}  // namespace VizOdiziv
