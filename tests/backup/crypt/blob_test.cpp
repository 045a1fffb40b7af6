/*
 * Encrypts data into blobs of 16 bytes of initialization vector followed by padded AES-CBC blocks,
 * and reads them back. The writer is checked against the reader with pieces of several sizes,
 * against the function that works on a buffer, and against openssl. Then blobs are cut at every
 * length or altered, to see how much is still delivered and which error follows. The last test
 * covers calls after the end and unusable keys.
 */
#include <fstream>

#include "backup/crypt/blob_reader.h"
#include "backup/crypt/blob_writer.h"
#include "backup/error_codes.h"
#include "backup/ioctl_requests.h"
#include "core/file/memory_file.h"
#include "core/file/posix_folder.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace Common;

// One byte more than the 16 of an AES-128 key. Since all are equal, the openssl command below can
// spell the key as sixteen times 01.
const Crypto::KeyBlob kKey(17, 1);

std::string Encrypt(const std::string& data) {
    const auto target = std::make_shared<MemoryFile>();
    const auto file = CreateSimpleEncryptingOFile(target, kKey);
    Write(*file, data.data(), data.size());
    file->Flush();
    // A second flush must add nothing. The exact size that the tests expect of a blob would reveal
    // another block.
    file->Flush();
    EXPECT_TRUE(file->IsOk());
    return {target->GetData(), target->GetSize()};
}

// Gives also the error that ends the reading.
std::string Decrypt(const std::string& blob, size_t piece, Error& error) {
    const auto source = std::make_shared<MemoryFile>();
    Write(*source, blob.data(), blob.size());
    // Writing has left the position at the end, where the reader would find nothing.
    source->Seek(0);
    const auto file = CreateAESDecryptingIFile(source, kKey);
    std::string data, buffer(piece, 0);
    size_t count;
    do {
        file->Read(buffer.data(), piece, count);
        data.append(buffer, 0, count);
    } while (count != 0 && file->IsOk());
    error = file->TakeError();
    return data;
}

class EncryptedBlob : public PosixFolder {};

TEST_F(EncryptedBlob, ReadsBackInPiecesOfAnySize) {
    for (const size_t size : {0, 1, 15, 16, 17, 1000, 200'000}) {
        std::string data(size, 0);
        for (size_t i = 0; i < size; ++i) data[i] = char(i * 7);
        const std::string blob = Encrypt(data);
        // The padding takes at least one byte, so a full last block is followed by another: 15
        // bytes give a blob of 32, 16 bytes one of 48.
        EXPECT_EQ(blob.size(), 16 + (size / 16 + 1) * 16);
        const auto buffer = EncryptBuffer({reinterpret_cast<uint8_t*>(data.data()), size}, kKey);
        // Both ways must agree in every byte, so the vector at the front can't be random.
        EXPECT_EQ(std::string(buffer->GetData(), buffer->GetData() + buffer->GetDataSize()), blob);
        for (const size_t piece : {1, 17, 5000, 300'000}) {
            Error error;
            EXPECT_EQ(Decrypt(blob, piece, error), data);
            EXPECT_FALSE(error);
        }
        std::ofstream(path_ + "/blob") << blob;
        // The first 16 bytes go to openssl as the vector, and the rest from byte 17 on is the
        // encrypted data.
        EXPECT_EQ(
            Shell("tail -c +17 blob | openssl enc -d -aes-128-cbc -iv $(head -c16 blob | xxd -p)"
                  " -K 01010101010101010101010101010101"),
            data);
    }
}

TEST_F(EncryptedBlob, GivesWhatIsLeftOfADamagedOne) {
    const std::string data(100, 'a'), blob = Encrypt(data);
    for (size_t size = 0; size < blob.size(); ++size) {
        Error error;
        const std::string read = Decrypt(blob.substr(0, size), 7, error);
        EXPECT_EQ(error.GetCode(), kInvalidStreamData) << size;
        const bool has_last_block = size >= 32 && size % 16 == 0;  // what it holds is no padding
        EXPECT_EQ(bool(error.FindByCode(Messages::EndOfFile.code)), !has_last_block) << size;
        // The last whole block is held back, because it could be the padding. From 48 bytes only
        // the first 16 of data come out, and at 49 the next block is released, which makes 32.
        EXPECT_EQ(read, data.substr(0, size < 32 ? 0 : (size - 17) / 16 * 16)) << size;
    }
    std::string damaged = blob;
    // In CBC a flipped bit garbles its own block and flips the same bit in the next one. The
    // padding of 100 bytes is 12, and 12 ^ 32 is 44, more than a block can have. Only the size is
    // compared, since the block before is garbled.
    damaged[blob.size() - 17] ^= 32;  // changes the last byte, the length of the padding
    Error error;
    EXPECT_EQ(Decrypt(damaged, 1000, error).size(), 96u);
    EXPECT_EQ(error.GetCode(), kInvalidStreamData);
}

TEST(EncryptedBlobs, RefuseMisuse) {
    const auto target = std::make_shared<MemoryFile>();
    const auto file = CreateSimpleEncryptingOFile(target, kKey);
    WpadIoctlRequest request;
    file->IOCTL(request);
    EXPECT_EQ(file->TakeError().GetCode(), Messages::NotSupported.code);
    file->Flush();
    Write(*file, "a", 1);
    // Once the flush has completed the blob, no more data is accepted.
    EXPECT_EQ(file->TakeError().GetCode(), kStreamIsFinished);

    // The keys are empty, begin with 0, or begin as kKey does but are too short for it.
    for (const Crypto::KeyBlob& key : {Crypto::KeyBlob(), {0, 'a'}, {1, 2, 3}}) {
        EXPECT_EQ(ThrownError([&] { CreateAESDecryptingIFile(target, key); }).GetCode(),
                  kInvalidStreamData);
        EXPECT_EQ(ThrownError([&] { CreateSimpleEncryptingOFile(target, key); }).GetCode(),
                  kInvalidStreamData);
        EXPECT_EQ(ThrownError([&] { EncryptBuffer({}, key); }).GetCode(), kInvalidStreamData);
    }
}

}  // namespace
}  // namespace VizOdiziv
