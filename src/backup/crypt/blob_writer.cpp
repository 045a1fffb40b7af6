#include "backup/crypt/blob_writer.h"

#include "backup/crypt/crypt_wrapping.h"
#include "backup/error_codes.h"
#include "backup/file_requests.h"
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
        written_ += count;
    }

    void Flush() override {
        if (is_closed_ || HasError()) return;
        is_closed_ = true;
        WritePadding();
        FlenIoctlRequest request;
        OFileDelegate::IOCTL(request);
        OFileDelegate::Flush();
    }

    void IOCTL(IoctlRequest& request) override {
        if (!IsOpen()) return;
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
    Crypto::KeyInformation none;
    Crypto::KeyBlob used_key = key;
    uint32_t padding, alignment;
    auto file =
        WrapForEncrypting(std::move(target), {}, nullptr, 0, none, padding, alignment, used_key);
    return std::make_shared<SimpleEncryptor>(std::move(file), alignment);
}

}  // namespace VizOdiziv
