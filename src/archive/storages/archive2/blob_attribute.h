#pragma once

#include "archive/storages/archive2/archive_accessor.h"
#include "io/streams/stream.h"

// Blobs, each a non-resident attribute of an item.
namespace VizOdiziv {

// Begins the blob anew. It is complete once the stream is closed; one that is dropped before that
// leaves no blob. Other items may be written meanwhile.
std::shared_ptr<RandomAccessOutputStream> CreateBlobAttribute(
    std::shared_ptr<ArchiveApi::Item> item, uint32_t id, const ArchiveMutex& mutex);

// The attribute on which the enumerator stands. Keeps `archive` open.
std::shared_ptr<RandomAccessInputStream> OpenBlobAttribute(
    std::shared_ptr<const void> archive, std::shared_ptr<ArchiveApi::AttributeEnumerator> attribute,
    const ArchiveMutex& mutex);

}  // namespace VizOdiziv
