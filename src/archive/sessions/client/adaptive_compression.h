#pragma once

#include "archive/items/item_writer.h"

namespace VizOdiziv {

// Compresses the blobs that are written below this item, on the threads that write them: by the
// level (archive/items/open_parameters.cpp), or quickly where samples show that the data is
// compressed already.
std::shared_ptr<ItemWriter> CreateAdaptiveCompressingItemWriter(std::shared_ptr<ItemWriter> writer,
                                                                uint32_t compression_level);

// Shows what such blobs held, whatever level they were written with.
std::shared_ptr<DataReader> CreateDecompressingDataReader(std::shared_ptr<DataReader> reader);
std::unique_ptr<InputStream> DecorateInputStreamWithDecompression(
    std::shared_ptr<InputStream> stored);

}  // namespace VizOdiziv
