/*
 * Decrypts AES-CBC files in place of the file beneath, with random access and plain bytes at the
 * same positions as their cipher bytes. A block needs only the cipher block before it, so Read
 * fetches that one first, or reuses the one kept from the read before. Pread does the same with a
 * buffer, chain and cipher of its own and leaves the state of Read alone. Requests are passed down
 * with their ranges widened to whole blocks plus the one before, and answers are adjusted on the
 * way back. WrapForDecryption adds all this only for an AES key.
 */
#include "backup/crypt/decrypt.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <mutex>
#include <new>

#include "backup/crypt/crypt_engine_aes.h"
#include "backup/ioctl_requests.h"
#include "core/common/safe_assert.h"
#include "core/file/pread_file.h"
#include "io/files/file_delegate.h"

namespace Crypto {
namespace {

using namespace Common;
using namespace VizOdiziv;

constexpr int64_t kBlockSize = CryptEngineAES::kBlockSize;

// Works since the block size is a power of two: 37 becomes 32 here and 48 in AlignUp, while 48
// stays 48 in both.
constexpr int64_t AlignDown(int64_t position) { return position & -kBlockSize; }
constexpr int64_t AlignUp(int64_t position) { return AlignDown(position + (kBlockSize - 1)); }

// The end is exclusive. A fresh range is empty, which here stands for none.
struct Range {
    int64_t start = 0, end = 0;
    bool IsEmpty() const { return start >= end; }
};

class FileDecryptor final : public RIFileDelegate, public pread_file {
public:
    FileDecryptor(std::shared_ptr<ri_file> file, std::span<const uint8_t> key)
        : RIFileDelegate(std::move(file)),
          cipher_(key, CryptEngineAES::kDecrypt),
          pread_cipher_(key, CryptEngineAES::kDecrypt) {
        SetError(GetDelegatee().TakeError());
    }

    void Read(void* buffer, size_t size, size_t& count) override;
    Error Pread(int64_t position, void* buffer, size_t size, size_t& count) override;
    void LockShared(uint64_t, uint64_t, bool) override { SetNotSupported(); }
    void Unlock(uint64_t, uint64_t) override { SetNotSupported(); }
    void IOCTL(IoctlRequest& request) override;

private:
    size_t ReadDecrypted(int64_t position, uint8_t* to, size_t size);
    size_t ReadFromVolumeStart(int64_t position, uint8_t* to, size_t size);
    bool ReadChain(int64_t position);
    bool ReadPlainBlock();
    bool Decrypt(uint8_t* data, size_t size);
    size_t ReadRaw(int64_t position, uint8_t* to, size_t size);

    void GetReader(PredIoctlRequest& request);
    void ReadAhead(const PrldIoctlRequest& request);
    void SkipChainStart(IoctlRequest& request);
    void FindVolume(GvbnIoctlRequest& request);
    void FindAvailableSize(AaivIoctlRequest& request);

    Range FindNeeded(uint64_t position, uint64_t size) const;
    void Advise(Range range);

    CryptEngineAES cipher_;

    // The cipher block at a position, from which the next one can be decrypted. After a read that
    // ended inside it, its plain form is kept too.
    CryptEngineAES::Block chain_;
    // Is -1 when no block is held. FindNeeded then compares 15 with a multiple of 16, so it can't
    // match by accident.
    int64_t chain_position_ = -1;
    uint8_t plain_[kBlockSize];
    bool has_plain_ = false;

    // From the start of a volume, that FindVolume has found, to its first block that needs no other
    // volume to be decrypted.
    Range volume_head_;

    // What the file beneath was last told to expect. ReadRaw moves the start along, so reads in
    // sequence need no new advice until the range is used up.
    Range advised_;
    bool takes_advice_ = true;

    // Set by GetReader before it hands out this object as a reader; Pread relies on that.
    pread_file* reader_ = nullptr;  // of the file beneath
    std::mutex pread_mutex_;        // guards pread_cipher_
    CryptEngineAES pread_cipher_;
};

void FileDecryptor::Read(void* buffer, size_t size, size_t& count) {
    count = 0;
    if (HasError() || size == 0) return;
    const int64_t position = SeekRel(0);
    if (HasError() || position < 0) return;
    // The first block has none before it to start from, so it can't be decrypted.
    if (position < kBlockSize) return SetError(Error(Messages::InvalidUsage));

    auto* const to = static_cast<uint8_t*>(buffer);
    count = position < volume_head_.end ? ReadFromVolumeStart(position, to, size)
                                        : ReadDecrypted(position, to, size);

    // The reads have moved the file beneath to block borders and elsewhere, so its position is put
    // right behind the bytes handed out. An error from the read itself takes precedence over one
    // from this seek.
    GetDelegatee().Seek(position + count);
    Error error = GetDelegatee().TakeError();
    if (IsOk()) SetError(std::move(error));
}

size_t FileDecryptor::ReadDecrypted(int64_t position, uint8_t* to, size_t size) {
    const Range needed = FindNeeded(position, size);
    // Advice goes out only when this read doesn't continue the range advised before. A file
    // beneath that doesn't support it isn't asked again, and that error is dropped; others end the
    // read.
    if (takes_advice_ && (needed.start != advised_.start || advised_.IsEmpty())) {
        Advise(needed);
        Error error = TakeError();
        takes_advice_ = error.GetCode() != Messages::NotSupported.code;
        if (error && takes_advice_) {
            SetError(std::move(error));
            return 0;
        }
    }

    size_t count = 0;
    // For 50 bytes at 37, the chain block at 16 is read and the block at 32 goes through plain_,
    // giving 11 bytes. The 32 bytes from 48 are decrypted right in the caller's buffer, and the
    // last 7 come from the block at 80 through plain_. That block stays, so a read at 87 begins
    // without touching the file.
    while (count < size && IsOk()) {
        const int64_t next = position + count;
        if (has_plain_ && AlignDown(next) == chain_position_) {
            const size_t skipped = next % kBlockSize;
            const size_t piece = std::min<size_t>(kBlockSize - skipped, size - count);
            std::memcpy(to + count, plain_ + skipped, piece);
            count += piece;
            continue;
        }
        if (!ReadChain(AlignDown(next) - kBlockSize)) break;

        const size_t whole = AlignDown(size - count);
        if (next % kBlockSize != 0 || whole == 0) {
            if (!ReadPlainBlock()) break;
            continue;
        }
        // A partial block at the end of the file can't be decrypted and is dropped.
        const size_t read = AlignDown(ReadRaw(next, to + count, whole));
        if (read == 0 || !Decrypt(to + count, read)) break;
        count += read;
        if (read < whole) break;
    }
    return count;
}

// The first bytes of a volume share a block with the last ones of the volume before, which may have
// to be fetched. So all that this volume holds is read first.
size_t FileDecryptor::ReadFromVolumeStart(int64_t position, uint8_t* to, size_t size) {
    // Taken out at once, so the detour is made only for the first read after FindVolume.
    const Range head = std::exchange(volume_head_, {});
    const int64_t shared = AlignDown(head.start);
    const int64_t end = position + size;
    // There is nothing to gain if the read ends before the shared block, and the detour is
    // impossible if no block lies before that one.
    if (end <= shared || shared < kBlockSize) return ReadDecrypted(position, to, size);

    // A volume that starts at 100 has its head from 100 to 128 and shares the block at 96, so 4
    // bytes belong to others and 28 are its own. For 60 bytes at 90, it reads 100 to 128, then 128
    // to 150, and only then 90 to 96 and the missing 96 to 100.
    uint8_t blocks[2 * kBlockSize];  // from the shared one to the end of the head
    const size_t others = head.start - shared, own = head.end - head.start;
    const bool is_whole = ReadRaw(head.start, blocks + others, own) == own;
    if (HasError()) return 0;
    if (!is_whole) return ReadDecrypted(position, to, size);

    size_t count_behind = 0;
    if (end > head.end) {
        // The last 16 bytes of the head are the chain for what follows it, so that part needs
        // nothing from the volume before.
        std::memcpy(chain_.data(), blocks + others + own - kBlockSize, kBlockSize);
        chain_position_ = head.end - kBlockSize;
        has_plain_ = false;
        count_behind = ReadDecrypted(head.end, to + (head.end - position), end - head.end);
        if (HasError()) return 0;
    }

    size_t count = 0;
    if (position < shared) {
        const size_t before = shared - position;
        count = ReadDecrypted(position, to, before);
        // After a gap the bytes behind can't be counted, although they are in the buffer already.
        if (HasError() || count < before) return count;
    }
    if (!ReadChain(shared - kBlockSize) || ReadRaw(shared, blocks, others) != others ||
        HasError() || !Decrypt(blocks, others + own))
        return count;
    const size_t in_head = std::min(end, head.end) - position - count;
    // Position plus count is where the output goes on: the shared block, or the position itself if
    // it lies inside the head.
    std::memcpy(to + count, blocks + (position + count - shared), in_head);
    return count + in_head + count_behind;
}

// Forgets the old block before it reads, as a failed read leaves chain_ half overwritten.
bool FileDecryptor::ReadChain(int64_t position) {
    if (chain_position_ == position) return true;
    chain_position_ = -1;
    has_plain_ = false;
    if (ReadRaw(position, chain_.data(), kBlockSize) != kBlockSize || HasError()) return false;
    chain_position_ = position;
    return true;
}

// The block behind the chain block, which it then becomes.
bool FileDecryptor::ReadPlainBlock() {
    has_plain_ = false;
    // Decrypt clears has_plain_, so the flag has to be set from the result afterwards.
    has_plain_ = ReadRaw(chain_position_ + kBlockSize, plain_, kBlockSize) == kBlockSize &&
                 Decrypt(plain_, kBlockSize);
    return has_plain_;
}

// Decrypts what lies behind the chain block, in place.
bool FileDecryptor::Decrypt(uint8_t* data, size_t size) {
    has_plain_ = false;
    if (Error error = cipher_.Process(chain_, data, data, size)) {
        // After a failure chain_ may already hold a later block, so it must not be used again.
        chain_position_ = -1;
        SetError(std::move(error));
        return false;
    }
    // Process has left the last cipher block in chain_, which lies exactly this far on.
    chain_position_ += size;
    return true;
}

// Fewer bytes than asked are the end of the file.
size_t FileDecryptor::ReadRaw(int64_t position, uint8_t* to, size_t size) {
    size_t count = 0;
    Forward([&](ri_file& file) {
        file.Seek(position);
        // Starts at 1 only to enter the loop. A read may give fewer bytes than asked, so just a
        // count of 0 or an error ends it.
        for (size_t piece = 1; piece != 0 && count < size && file.IsOk(); count += piece)
            file.Read(to + count, size - count, piece);
    });
    // A read from elsewhere breaks the advised order, so the advice is dropped and the next
    // ReadDecrypted gives it anew.
    if (position == advised_.start)
        advised_.start += count;
    else
        advised_ = {};
    return count;
}

Error FileDecryptor::Pread(int64_t position, void* buffer, size_t size, size_t& count) {
    count = 0;
    if (position < 0 || size == 0) return {};
    if (position < kBlockSize) return Error(Messages::InvalidUsage);

    // For 50 bytes at 37, it starts at 16, skips 21 bytes and needs 80. The first 16 are the
    // chain, the other 64 are decrypted, and the 50 are copied from offset 21.
    const int64_t start = AlignDown(position) - kBlockSize;
    const size_t skipped = position - start;
    const size_t needed = AlignUp(skipped + size);
    const std::unique_ptr<uint8_t[]> blocks(new (std::nothrow) uint8_t[needed]);
    if (!blocks) return Error(Messages::OutOfMemory);
    size_t read = 0;
    Error error = reader_->Pread(start, blocks.get(), needed, read);
    read = AlignDown(read);
    // Not a single byte asked for has arrived. Otherwise an error from below is returned together
    // with the bytes that came before it.
    if (read <= skipped) return error;

    CryptEngineAES::Block chain;
    std::memcpy(chain.data(), blocks.get(), kBlockSize);
    uint8_t* const data = blocks.get() + kBlockSize;
    {
        // Only the cipher is shared between callers, so the reads themselves can run side by side.
        const std::lock_guard lock(pread_mutex_);
        if (Error failure = pread_cipher_.Process(chain, data, data, read - kBlockSize))
            return failure;
    }
    count = std::min(read - skipped, size);
    std::memcpy(buffer, blocks.get() + skipped, count);
    return error;
}

void FileDecryptor::IOCTL(IoctlRequest& request) {
    if (HasError()) return;
    // The tag tells the real type of the request, which the casts rely on.
    switch (request.tag) {
        case IoctlRequest("PRED").tag:
            return GetReader(static_cast<PredIoctlRequest&>(request));
        case IoctlRequest("PRLD").tag:
            return ReadAhead(static_cast<PrldIoctlRequest&>(request));
        case IoctlRequest("STNF").tag:
            return SkipChainStart(request);
        case IoctlRequest("GVBN").tag:
            return FindVolume(static_cast<GvbnIoctlRequest&>(request));
        case IoctlRequest("REAS").tag:
            return SetNotSupported();
        case IoctlRequest("GEBS").tag:
            static_cast<GebsIoctlRequest&>(request).block_size = kBlockSize;
            return;
        case IoctlRequest("ADVS").tag: {
            const auto& advice = static_cast<AdvsIoctlRequest&>(request);
            // Other kinds of advice are dropped without an error.
            if (advice.kind == 1) Advise(FindNeeded(advice.offset, advice.size));
            return;
        }
        case IoctlRequest("AAIV").tag:
            return FindAvailableSize(static_cast<AaivIoctlRequest&>(request));
        default:
            RIFileDelegate::IOCTL(request);
    }
}

void FileDecryptor::GetReader(PredIoctlRequest& request) {
    if (!reader_) {
        PredIoctlRequest below;
        RIFileDelegate::IOCTL(below);
        if (HasError()) return;
        if (!below.reader) return SetNotSupported();
        reader_ = below.reader;
    }
    request.reader = this;
}

// The blocks that a range touches and the one before them. Both ends stay within what a file can
// have.
Range Widen(uint64_t position, uint64_t size) {
    // The last block border in the range of int64_t. AlignUp adds 15 to it at most, which gives
    // exactly the largest value and doesn't overflow. In the common case, 50 bytes at 37 become 16
    // to 96.
    constexpr uint64_t kEnd = AlignDown(std::numeric_limits<int64_t>::max());
    position = std::min(position, kEnd);
    const int64_t end = position + std::min(size, kEnd - position);
    return {std::max<int64_t>(AlignDown(position) - kBlockSize, 0), AlignUp(end)};
}

void FileDecryptor::ReadAhead(const PrldIoctlRequest& request) {
    const Range range = Widen(request.region_offset, request.region_size);
    PrldIoctlRequest below;
    below.region_offset = range.start;
    below.region_size = range.end - range.start;
    RIFileDelegate::IOCTL(below);
}

// Behind the filler and the first block of a chain that begins where the file beneath has gone.
void FileDecryptor::SkipChainStart(IoctlRequest& request) {
    RIFileDelegate::IOCTL(request);
    const int64_t position = SeekRel(0);
    // From 100 this goes to 128: filler up to 112, then the chain block. FindVolume finds the end
    // of a volume's head in the same way.
    if (IsOk()) Seek(AlignUp(position + kBlockSize));
}

// Answers with the part of the volume, around the position, that can be read without a look at
// other volumes, or else with the blocks that it shares with the one before or behind it.
void FileDecryptor::FindVolume(GvbnIoctlRequest& request) {
    volume_head_ = {};
    RIFileDelegate::IOCTL(request);
    if (HasError()) return;

    const int64_t start = request.volume_start, end = start + request.volume_size;
    // A volume from 100 to 300 gives 128 and 288. Positions before 128 get the range 96 to 128,
    // those from 288 on get 288 to 320, and the rest get what lies between. The volume behind,
    // from 300, answers 288 to 320 for its own head, so both sides agree on the shared blocks.
    const int64_t lbound = AlignUp(start + kBlockSize), rbound = AlignDown(end);
    SAFE_ASSERT(lbound < rbound);
    if (lbound > rbound) return;

    volume_head_ = {start, lbound};
    const int64_t position = SeekRel(0);
    const Range answer = position < lbound   ? Range{AlignDown(start), lbound}
                         : position < rbound ? Range{lbound, rbound}
                                             : Range{rbound, AlignUp(end + kBlockSize)};
    request.volume_start = answer.start;
    request.volume_size = answer.end - answer.start;
    SAFE_ASSERT(answer.start <= position && position < answer.end);
}

void FileDecryptor::FindAvailableSize(AaivIoctlRequest& request) {
    RIFileDelegate::IOCTL(request);
    // The error is taken off first, so that a file beneath that can't answer doesn't leave this
    // one failed; its size then serves instead.
    Error error = TakeError();
    if (error.GetCode() == Messages::NotSupported.code)
        request.value = GetSize();
    else
        SetError(std::move(error));
    request.value = AlignDown(request.value);
}

// What must be read to decrypt a range, without the blocks that are held already.
Range FileDecryptor::FindNeeded(uint64_t position, uint64_t size) const {
    Range range = Widen(position, size);
    const int64_t first = AlignDown(position);
    // The block at the position is at hand in plain form, and its cipher form is the chain for the
    // next. If the read ends inside it, the range is empty and Advise does nothing.
    if (has_plain_ && chain_position_ == first)
        range.start = first + kBlockSize;
    else if (chain_position_ + kBlockSize == first)
        range.start = first;
    return range;
}

void FileDecryptor::Advise(Range range) {
    if (range.IsEmpty()) return;
    AdvsIoctlRequest request;
    request.offset = range.start;
    request.size = range.end - range.start;
    RIFileDelegate::IOCTL(request);
    // After a failure no range is remembered, so ReadDecrypted won't take the advice as given.
    advised_ = IsOk() ? range : Range{};
}

}  // namespace

Error WrapForDecryption(std::shared_ptr<ri_file>& file, const KeyBlob& key) {
    if (!file) return Error(Messages::CannotOpenFile);
    if (!IsValidKeyBlob(key)) {
        SAFE_ASSERT(false);
        return Error(Messages::FileCorrupted);
    }
    // The first byte tells the kind of key and the rest is the AES key. With another kind the file
    // stays as it is, without an error.
    if (key[0] == kAesKey) file = std::make_shared<FileDecryptor>(file, std::span(key).subspan(1));
    return {};
}

}  // namespace Crypto
