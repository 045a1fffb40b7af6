#pragma once

#include "archive/items/item_writer.h"

// The properties of blobs have a rank of their own: 255 in archives since version 3, 0x10001 for
// older clients. These show and take them as such a client knows them, for the item and all below.
namespace VizOdiziv {

std::shared_ptr<ItemReader> CreateConvertingBlobMetaRankItemReader(
    std::shared_ptr<ItemReader> item);
std::shared_ptr<ItemWriter> CreateConvertingBlobMetaRankItemWriter(
    std::shared_ptr<ItemWriter> item);

}  // namespace VizOdiziv
