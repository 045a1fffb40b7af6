#pragma once

#include "archive/items/item_writer.h"
#include "backup/crypt/encrypt.h"

// Each blob is encrypted by itself. One that is compressed, too, is compressed first.
namespace VizOdiziv {

std::shared_ptr<ItemWriter> CreateEncryptingItemWriter(std::shared_ptr<ItemWriter> writer,
                                                       const Crypto::KeyBlob& key);

std::shared_ptr<DataReader> CreateDecryptingDataReader(std::shared_ptr<DataReader> reader,
                                                       const Crypto::KeyBlob& key);

}  // namespace VizOdiziv
