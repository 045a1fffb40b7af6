/*
 * Encrypts blobs with an AES key, either through a file or from memory at once.
 * CreateSimpleEncryptingOFile lets WrapForEncrypting lay the encrypting file over the target and
 * puts a SimpleEncryptor on top, which counts the bytes written and pads them on Flush.
 * EncryptBuffer builds its blob in one buffer: a block that starts the chain, the data, and the
 * padding.
 */
#include "backup/crypt/blob_writer.h"

#include <algorithm>

#include "backup/crypt/crypt_engine_aes.h"
#include "backup/crypt/crypt_with_password.h"
#include "backup/error_codes.h"
#include "backup/ioctl_requests.h"
#include "core/common/exception.h"
#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using namespace Common;

class SimpleEncryptor final : public OFileDelegate {
public:
    SimpleEncryptor(std::shared_ptr<o_file> encrypting_file, uint32_t alignment)
        : OFileDelegate(std::move(encrypting_file)), alignment_(alignment) {}

    void Write(const void* buffer, size_t size, size_t& count) override {
        count = 0;
        if (!IsOpen()) return;
        OFileDelegate::Write(buffer, size, count);
        // Counts what was taken, not what was offered, because the padding is worked out from it.
        written_ += count;
    }

    void Flush() override {
        if (is_closed_ || HasError()) return;
        // Set before the padding is written, so a second Flush can't add more, even if this one
        // fails. WritePadding goes past the Write above, which would refuse by now.
        is_closed_ = true;
        WritePadding();
        FlenIoctlRequest request;
        OFileDelegate::IOCTL(request);
        OFileDelegate::Flush();
    }

    void IOCTL(IoctlRequest& request) override {
        if (!IsOpen()) return;
        // WrapForEncrypting has sent this request already, before the first data.
        if (request.tag == IoctlRequest("WPAD").tag) return SetNotSupported();
        OFileDelegate::IOCTL(request);
    }

private:
    bool IsOpen() {
        if (is_closed_ && IsOk()) SetError(Error(kStreamIsFinished));
        return IsOk();
    }

    // Fills the last block up, or adds one: each byte tells how many there are.
    void WritePadding() {
        // With an alignment of 16, 20 bytes get 12 more of the value 12, and 32 bytes get 16 of
        // the value 16. The alignment must fit into a byte.
        const uint8_t size = alignment_ - written_ % alignment_;
        const std::vector<uint8_t> padding(size, size);
        size_t count;
        OFileDelegate::Write(padding.data(), size, count);
        if (IsOk() && count != size) SetError(Error(kCannotWriteSegment));
    }

    const uint32_t alignment_;
    uint64_t written_ = 0;
    bool is_closed_ = false;
};

}  // namespace

std::shared_ptr<o_file> CreateSimpleEncryptingOFile(std::shared_ptr<o_file> target,
                                                    const Crypto::KeyBlob& key) {
    // With a password nothing would be encrypted, and nobody could read the blob.
    Crypto::GetAesKey(key);
    Crypto::KeyInformation none;
    // A copy, as WrapForEncrypting takes a key that it may fill in. Since this one isn't empty,
    // neither the password nor the algorithm is used.
    Crypto::KeyBlob used_key = key;
    uint32_t padding, alignment;
    auto file =
        WrapForEncrypting(std::move(target), {}, nullptr, 0, none, padding, alignment, used_key);
    return std::make_shared<SimpleEncryptor>(std::move(file), alignment);
}

std::unique_ptr<Buffer> EncryptBuffer(std::span<const uint8_t> data, const Crypto::KeyBlob& key) {
    constexpr size_t kBlockSize = Crypto::CryptEngineAES::kBlockSize;
    Crypto::CryptEngineAES cipher(Crypto::GetAesKey(key), Crypto::CryptEngineAES::kEncrypt);

    const size_t in_whole_blocks = data.size() / kBlockSize * kBlockSize;
    // 20 bytes of data take 16 + 16 + 16 = 48 bytes, and 32 take 16 + 32 + 16 = 64.
    auto blob = CreateUninitializedBuffer(kBlockSize + in_whole_blocks + kBlockSize);
    uint8_t* to = blob->GetData();
    Crypto::CryptEngineAES::Block chain{}, block{};
    // The chain and the output position carry over from call to call, so the order of the calls is
    // the layout of the blob.
    const auto encrypt = [&](const uint8_t* from, size_t size) {
        ThrowIfError(cipher.Process(chain, from, to, size));
        to += size;
    };
    encrypt(block.data(), kBlockSize);  // only starts the chain
    encrypt(data.data(), in_whole_blocks);
    const auto rest = data.subspan(in_whole_blocks);
    // The data goes over the padding, so the fill must come first. With 4 bytes left, 12 bytes of
    // the value 12 remain behind them.
    block.fill(kBlockSize - rest.size());
    std::ranges::copy(rest, block.begin());
    encrypt(block.data(), kBlockSize);
    return blob;
}

}  // namespace VizOdiziv
