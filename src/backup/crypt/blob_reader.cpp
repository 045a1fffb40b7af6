/*
 * Presents a source encrypted with AES-CBC as a plain file that is read from front to back. Read
 * hands out plain bytes from one buffer and calls DecryptMore when they run out, which refills the
 * buffer through ReadSource and decrypts in place. The first block only becomes the chain, and the
 * last is held until the source has ended, when DecryptLastBlock checks and drops its padding. The
 * end of the data shows as a short count without an error.
 */
#include "backup/crypt/blob_reader.h"

#include <algorithm>

#include "backup/crypt/crypt_engine_aes.h"
#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using namespace Common;

constexpr size_t kBlockSize = Crypto::CryptEngineAES::kBlockSize;

class AESDecryptor final : public Detail::DelegateBase<i_file> {
public:
    AESDecryptor(std::shared_ptr<i_file> source, std::span<const uint8_t> key)
        : DelegateBase(std::move(source)), cipher_(key, Crypto::CryptEngineAES::kDecrypt) {
        SetError(GetDelegatee().TakeError());
    }

    void Read(void* buffer, size_t size, size_t& count) override;

private:
    void ReadSource();
    void DecryptMore();
    void DecryptLastBlock(std::span<uint8_t> block);

    Crypto::CryptEngineAES cipher_;
    Crypto::CryptEngineAES::Block chain_;
    bool has_chain_ = false;
    bool is_finished_ = false;
    // Kept apart from the error of this file, so that the bytes read before it are still decrypted
    // and handed out. Only EndOfFile allows the last block to be used.
    Error end_;  // what ended the source

    // Plain bytes from plain_start_ to plain_end_, then cipher bytes up to filled_.
    std::vector<uint8_t> buffer_ = std::vector<uint8_t>(0x10000);
    size_t plain_start_ = 0, plain_end_ = 0, filled_ = 0;
};

void AESDecryptor::Read(void* buffer, size_t size, size_t& count) {
    count = 0;
    while (count < size && IsOk()) {
        if (plain_start_ == plain_end_) {
            if (is_finished_) return;
            DecryptMore();
            continue;
        }
        const size_t piece = std::min(size - count, plain_end_ - plain_start_);
        std::copy_n(&buffer_[plain_start_], piece, static_cast<uint8_t*>(buffer) + count);
        plain_start_ += piece;
        count += piece;
    }
}

// Leaves the last block alone until the source has ended: it holds the padding.
void AESDecryptor::DecryptMore() {
    ReadSource();
    size_t start = 0;
    if (!has_chain_ && filled_ >= kBlockSize) {
        std::copy_n(buffer_.begin(), kBlockSize, chain_.begin());
        has_chain_ = true;
        start = kBlockSize;
    }
    plain_start_ = plain_end_ = start;
    const size_t left = filled_ - start;
    if (left > kBlockSize) {
        // Leaves 1 to 16 bytes behind: of 48 bytes 32 are decrypted, of 50 bytes 48.
        const size_t size = (left - 1) / kBlockSize * kBlockSize;
        SetError(cipher_.Process(chain_, &buffer_[start], &buffer_[start], size));
        if (IsOk()) plain_end_ += size;
    } else if (end_.GetCode() != Messages::EndOfFile.code) {
        SetError(end_);
    } else if (!has_chain_ || left != kBlockSize) {
        // Either the chain block is missing, as with an empty source, or what is left isn't
        // exactly one block.
        SetError(Error(kInvalidStreamData).AddReason(end_));
    } else {
        DecryptLastBlock({&buffer_[start], kBlockSize});
    }
}

// Gets more than two blocks, unless the source ends before.
void AESDecryptor::ReadSource() {
    // Moves the cipher bytes that are left to the front. The plain ones before them are
    // overwritten, so Read must have handed them out.
    std::copy(buffer_.begin() + plain_end_, buffer_.begin() + filled_, buffer_.begin());
    filled_ -= plain_end_;
    // From 33 bytes on, more than one block is left even after the chain block is taken off, so
    // DecryptMore gets at least one block done.
    while (!end_ && filled_ <= 2 * kBlockSize) {
        size_t read = 0;
        GetDelegatee().Read(&buffer_[filled_], buffer_.size() - filled_, read);
        filled_ += read;
        end_ = GetDelegatee().TakeError();
        if (!end_ && read == 0) end_ = Error(Messages::EndOfFile);
    }
}

void AESDecryptor::DecryptLastBlock(std::span<uint8_t> block) {
    SetError(cipher_.Process(chain_, block.data(), block.data(), kBlockSize));
    if (HasError()) return;
    const uint8_t padding = block.back();  // with 0, all of the block is data
    // The size is compared first, since last() must not be asked for more than the block holds.
    const bool is_valid =
        padding <= kBlockSize &&
        std::ranges::all_of(block.last(padding), [=](uint8_t byte) { return byte == padding; });
    if (!is_valid) return SetError(Error(kInvalidStreamData));
    plain_end_ += kBlockSize - padding;
    is_finished_ = true;
}

}  // namespace

std::shared_ptr<i_file> CreateAESDecryptingIFile(std::shared_ptr<i_file> source,
                                                 const Crypto::KeyBlob& key) {
    return std::make_shared<AESDecryptor>(std::move(source), Crypto::GetAesKey(key));
}

}  // namespace VizOdiziv
