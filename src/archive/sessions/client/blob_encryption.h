#pragma once

#include "archive/items/item_writer.h"
#include "backup/crypt/key_blob.h"

// Each blob is encrypted by itself. One that is compressed, too, is compressed first.
namespace VizOdiziv {

std::shared_ptr<ItemWriter> CreateEncryptingItemWriter(std::shared_ptr<ItemWriter> writer,
                                                       const Crypto::KeyBlob& key);

std::shared_ptr<DataReader> CreateDecryptingDataReader(std::shared_ptr<DataReader> reader,
                                                       const Crypto::KeyBlob& key);

// The same for one blob. The first stream closes the stored one within its Close.
std::unique_ptr<OutputStream> DecorateOutputStreamWithEncryption(
    std::shared_ptr<OutputStream> stored, const Crypto::KeyBlob& key);
std::unique_ptr<InputStream> DecorateInputStreamWithDecryption(std::shared_ptr<InputStream> stored,
                                                               const Crypto::KeyBlob& key);

}  // namespace VizOdiziv
