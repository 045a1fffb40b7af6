/*
 * Supplies the encryption that the generic blob coding wrappers apply, with one key for all blobs
 * of a writer or reader. Streams are turned into files, since the ciphers work on these, and the
 * result is turned back into a stream. Writing and reading need the same key.
 */
#include "archive/sessions/client/blob_encryption.h"

#include "archive/sessions/client/blob_coding.h"
#include "backup/crypt/blob_reader.h"
#include "backup/crypt/blob_writer.h"
#include "io/streams/files_over_streams.h"
#include "io/streams/input_streams.h"
#include "io/streams/output_streams.h"

namespace VizOdiziv {
namespace {

class Encryptor final : public BlobEncoder {
public:
    explicit Encryptor(const Crypto::KeyBlob& key) : key_(key) {}

    std::shared_ptr<Buffer> Encode(Buffer& data) const override {
        // Must give what the decrypting stream can read, as the reader uses one decoder for blobs
        // of both Encode methods.
        return EncryptBuffer({data.GetData(), data.GetDataSize()}, key_);
    }
    std::unique_ptr<OutputStream> Encode(std::shared_ptr<OutputStream> stored) const override {
        return DecorateOutputStreamWithEncryption(std::move(stored), key_);
    }

private:
    const Crypto::KeyBlob key_;
};

}  // namespace

std::unique_ptr<OutputStream> DecorateOutputStreamWithEncryption(
    std::shared_ptr<OutputStream> stored, const Crypto::KeyBlob& key) {
    // The stored stream is passed twice, to take the encrypted data and to be closed at the end.
    // So it isn't moved: arguments are evaluated in no fixed order, and the other use could find
    // it empty.
    return CreateOutputStreamOverOFile(
        CreateSimpleEncryptingOFile(CreateOFileOverOutputStream(stored), key), stored);
}

std::unique_ptr<InputStream> DecorateInputStreamWithDecryption(std::shared_ptr<InputStream> stored,
                                                               const Crypto::KeyBlob& key) {
    return CreateInputStreamOverIFile(
        CreateAESDecryptingIFile(CreateIFileOverInputStream(std::move(stored)), key));
}

std::shared_ptr<ItemWriter> CreateEncryptingItemWriter(std::shared_ptr<ItemWriter> writer,
                                                       const Crypto::KeyBlob& key) {
    return CreateEncodingItemWriter(std::move(writer), std::make_shared<Encryptor>(key));
}

std::shared_ptr<DataReader> CreateDecryptingDataReader(std::shared_ptr<DataReader> reader,
                                                       const Crypto::KeyBlob& key) {
    // The key is captured by value because the decoder outlives this call, and maybe the caller's
    // key.
    return CreateDecodingDataReader(std::move(reader), [key](std::shared_ptr<InputStream> stored) {
        return DecorateInputStreamWithDecryption(std::move(stored), key);
    });
}

}  // namespace VizOdiziv
