#include "backup/crypt/encrypt.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "backup/crypt/crypt_engine_aes.h"
#include "backup/ioctl_requests.h"
#include "core/common/random.h"
#include "io/files/file_delegate.h"

namespace Crypto {
namespace {

using namespace Common;
using namespace VizOdiziv;

constexpr size_t kBlockSize = CryptEngineAES::kBlockSize;

class FileEncryptor final : public OFileDelegate {
public:
    FileEncryptor(std::shared_ptr<o_file> file, std::span<const uint8_t> key)
        : OFileDelegate(std::move(file)), cipher_(key, CryptEngineAES::kEncrypt) {
        SetError(GetDelegatee().TakeError());
    }

    void Write(const void* buffer, size_t size, size_t& count) override;
    void Flush() override;
    void IOCTL(IoctlRequest& request) override;

private:
    void OpenChain(WpadIoctlRequest& request);
    void CloseChain(FlenIoctlRequest& request);
    void SetHeaderChange(HdchIoctlRequest& request);
    void SetBufferSize(uint32_t size);

    void WriteBulk(const uint8_t* data, size_t size, size_t& count);
    bool WriteBlock();
    bool WriteBelow(const uint8_t* data, size_t size);
    bool SendHeaderChange();
    bool SendIfSupported(IoctlRequest& request);

    CryptEngineAES cipher_;
    CryptEngineAES::Block chain_{};  // the cipher block written last
    uint64_t written_ = 0;           // where the file beneath ends

    // The last plain blocks are held back until it is known what follows them. A chain holds at
    // least one, so none means that no chain is open.
    uint8_t held_[2 * kBlockSize];
    size_t held_size_ = 0;

    // What the file beneath was told last about the kind of data, what holds for the two blocks
    // held back, and what for data to come. A block counts as the higher of its own kind and that
    // of the block behind it, which cannot be read without it.
    int32_t sent_ = 0, current_ = 0, next_ = 0, latest_ = 0;

    size_t buffer_size_ = 0x4000;
    std::unique_ptr<uint8_t[]> buffer_{new uint8_t[buffer_size_]};
};

void FileEncryptor::Write(const void* buffer, size_t size, size_t& count) {
    count = 0;
    if (HasError() || size == 0) return;
    if (held_size_ == 0) return SetError(Error(Messages::InvalidUsage));
    if (current_ < latest_ && held_size_ < sizeof held_) current_ = latest_;
    if (next_ < latest_ || held_size_ <= kBlockSize) next_ = latest_;

    const auto* const data = static_cast<const uint8_t*>(buffer);
    while (true) {
        const size_t piece = std::min(sizeof held_ - held_size_, size - count);
        std::memcpy(held_ + held_size_, data + count, piece);
        held_size_ += piece;
        count += piece;
        if (count == size || !SendHeaderChange()) return;

        const bool is_uniform = current_ == next_ && next_ == latest_;
        if (is_uniform && size - count >= sizeof held_)
            return WriteBulk(data + count, size - count, count);
        if (!WriteBlock()) return;
    }
}

// Encrypts straight from the caller's data, but for one to two blocks at its end.
void FileEncryptor::WriteBulk(const uint8_t* data, size_t size, size_t& count) {
    size_t left = size - size % kBlockSize - kBlockSize;
    size_t filled = sizeof held_;
    Error error = cipher_.Process(chain_, held_, buffer_.get(), filled);
    held_size_ = 0;  // a failure ends the chain
    while (left != 0 && !error) {
        const size_t piece = std::min(left, buffer_size_ - filled);
        error = cipher_.Process(chain_, data, buffer_.get() + filled, piece);
        if (error || !WriteBelow(buffer_.get(), filled + piece)) break;
        data += piece;
        count += piece;
        left -= piece;
        filled = 0;
    }
    if (error) SetError(std::move(error));
    if (HasError()) return;

    held_size_ = kBlockSize + size % kBlockSize;
    std::memcpy(held_, data, held_size_);
    count += held_size_;
}

// Writes the first of the blocks held back. After a failure it is still there.
bool FileEncryptor::WriteBlock() {
    CryptEngineAES::Block chain = chain_;
    uint8_t block[kBlockSize];
    if (Error error = cipher_.Process(chain, held_, block, kBlockSize)) {
        SetError(std::move(error));
        return false;
    }
    if (!WriteBelow(block, kBlockSize)) return false;

    chain_ = chain;
    held_size_ -= kBlockSize;
    std::memmove(held_, held_ + kBlockSize, held_size_);
    current_ = next_;
    next_ = latest_;
    return true;
}

bool FileEncryptor::WriteBelow(const uint8_t* data, size_t size) {
    Forward([&](o_file& file) { Common::Write(file, data, size); });
    if (HasError()) return false;
    written_ += size;
    return true;
}

bool FileEncryptor::SendHeaderChange() {
    if (sent_ == current_) return true;
    HdchIoctlRequest request(current_);
    if (!SendIfSupported(request)) return false;
    sent_ = current_;
    return true;
}

bool FileEncryptor::SendIfSupported(IoctlRequest& request) {
    OFileDelegate::IOCTL(request);
    Error error = TakeError();
    if (error.GetCode() != Messages::NotSupported.code) SetError(std::move(error));
    return IsOk();
}

void FileEncryptor::Flush() {
    if (HasError()) return;
    if (held_size_ != 0) return SetError(Error(Messages::InvalidUsage));
    OFileDelegate::Flush();
}

void FileEncryptor::IOCTL(IoctlRequest& request) {
    if (HasError()) return;
    switch (request.tag) {
        case IoctlRequest("WPAD").tag:
            return OpenChain(static_cast<WpadIoctlRequest&>(request));
        case IoctlRequest("FLEN").tag:
            return CloseChain(static_cast<FlenIoctlRequest&>(request));
        case IoctlRequest("HDCH").tag:
            return SetHeaderChange(static_cast<HdchIoctlRequest&>(request));
        case IoctlRequest("CRBF").tag:
            return SetBufferSize(static_cast<CrbfIoctlRequest&>(request).size);
        default:
            OFileDelegate::IOCTL(request);
    }
}

void FileEncryptor::OpenChain(WpadIoctlRequest& request) {
    if (held_size_ != 0 && request.offset == written_ + held_size_) {
        request.padding_size = 0;  // the open chain goes on
    } else {
        if (!SendIfSupported(request)) return;
        written_ = request.offset + request.padding_size;
        const size_t filler = -written_ % kBlockSize;
        held_size_ = 0;
        GetRandomBytes(held_, kBlockSize + filler, false);
        if (filler != 0 && !WriteBelow(held_ + kBlockSize, filler)) return;

        // The first block is its own initialisation vector. So a zero block is encrypted: all
        // chains of a key begin alike, and those with equal data go on so.
        std::memcpy(chain_.data(), held_, kBlockSize);
        held_size_ = kBlockSize;
        request.padding_size += filler + kBlockSize;
        current_ = next_ = 0;
    }
    request.alignment = kBlockSize;
    request.flag = 0;
}

void FileEncryptor::CloseChain(FlenIoctlRequest& request) {
    if (held_size_ == 0) return;
    request.filler_size = -held_size_ % kBlockSize;
    std::memset(held_ + held_size_, 0, request.filler_size);
    held_size_ += request.filler_size;
    while (held_size_ != 0)
        if (!SendHeaderChange() || !WriteBlock()) return;
    current_ = next_ = latest_;
    SendHeaderChange();
}

void FileEncryptor::SetHeaderChange(HdchIoctlRequest& request) {
    if (held_size_ == 0) {
        OFileDelegate::IOCTL(request);
        if (HasError()) return;
        sent_ = current_ = next_ = request.parameter;
    }
    latest_ = request.parameter;
}

void FileEncryptor::SetBufferSize(uint32_t size) {
    if (size < sizeof held_) return SetError(Error(Messages::InvalidUsage));
    size -= size % kBlockSize;
    std::unique_ptr<uint8_t[]> buffer(new (std::nothrow) uint8_t[size]);
    if (!buffer) return SetError(Error(Messages::OutOfMemory));
    buffer_ = std::move(buffer);
    buffer_size_ = size;
}

}  // namespace

Error WrapForEncryption(std::shared_ptr<o_file>& file, const KeyBlob& key) {
    if (!file) return Error(Messages::CannotOpenFile);
    if (!IsValidKeyBlob(key)) return Error(Messages::FileCorrupted);
    if (key[0] == kAesKey) file = std::make_shared<FileEncryptor>(file, std::span(key).subspan(1));
    return {};
}

}  // namespace Crypto
