#include "io/files/cached_ri_file.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <set>

#include "core/file/checked_operations.h"
#include "core/file/file_error.h"
#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using namespace Common;

// Blocks behind so many others in a row don't go into the cache: they would push all others out and
// be gone themselves before anybody comes back. One piece of memory does for all of them, which the
// processor then has at hand.
constexpr uint64_t kLongRow = 32;

class CachedRIFileImpl final : public RIFileDelegate {
public:
    CachedRIFileImpl(PointerVariant<ri_file> file, std::shared_ptr<BlockCache> cache)
        : RIFileDelegate(std::move(file)),
          cache_(std::move(cache)),
          block_length_(cache_->GetBlockLength()),
          size_(RIFileDelegate::GetSize()),
          client_(cache_->RegisterClient()) {}
    ~CachedRIFileImpl() override { cache_->UnregisterClient(client_); }

    void Read(void* buffer, size_t size, size_t& count) override {
        count = 0;
        if (size == 0 || HasError()) return;
        if (position_ < 0) return SetError(Error(Messages::CannotSeekFile));
        while (count < size && position_ < size_) {
            const uint64_t block = position_ / block_length_, offset = position_ % block_length_;
            const size_t chunk =
                std::min({size - count, block_length_ - offset, uint64_t(size_ - position_)});
            if (!ReadChunk(block, offset, static_cast<char*>(buffer) + count, chunk)) return;
            count += chunk;
            position_ += chunk;
        }
    }

    uint64_t GetSize() override { return size_; }
    void Rewind() override { Seek(0); }
    uint64_t Seek(int64_t position) override { return position_ = position; }
    uint64_t SeekRel(int64_t distance) override { return Seek(uint64_t(position_) + distance); }
    uint64_t SeekEnd(int64_t distance) override { return Seek(uint64_t(size_) + distance); }

private:
    // Gives false, and has an error, when the file doesn't hold what its size promised.
    bool ReadChunk(uint64_t block, uint64_t offset, void* buffer, size_t size) {
        // The cache counts no further; what lies behind is read as it is asked for.
        if (block > std::numeric_limits<uint32_t>::max() || failures_.count(block) > 1)
            return ReadFile(position_, buffer, size);
        if (uncached_ && block == last_block_) {
            std::memcpy(buffer, uncached_->GetData() + offset, size);
            return true;
        }
        if (cache_->ReadBlock(client_, block, buffer, offset, size)) return true;

        const uint64_t start = block * block_length_;
        const uint64_t length = std::min(block_length_, size_ - start);
        auto data = std::move(uncached_);
        if (!data || data->GetDataSize() != length) data = CreateUninitializedBuffer(length);
        if (!ReadFile(start, data->GetData(), length)) {
            const Error error = TakeError();
            if (size < length && MayBeBadSector(error)) {
                failures_.insert(block);
                if (ReadFile(position_, buffer, size)) return true;
                failures_.insert(block);
                return false;
            }
            SetError(error);
            return false;
        }
        failures_.erase(block);
        std::memcpy(buffer, data->GetData() + offset, size);

        row_ = block == last_block_ + 1 ? row_ + 1 : 0;
        last_block_ = block;
        if (row_ < kLongRow)
            cache_->SaveBlock(client_, block, std::move(data));
        else
            uncached_ = std::move(data);
        return true;
    }

    bool ReadFile(int64_t position, void* buffer, size_t size) {
        Error error;
        CheckedSeek(GetDelegatee(), position, error);
        CheckedRead(GetDelegatee(), buffer, size, error);
        if (error.GetReason().GetCode() == Messages::EndOfFile.code)
            error = Error(Messages::CannotReadFile);
        SetError(std::move(error));
        return IsOk();
    }

    const std::shared_ptr<BlockCache> cache_;
    const uint64_t block_length_;
    const int64_t size_;
    const uint32_t client_;
    int64_t position_ = 0;

    // Blocks, once for each failure since they were last read whole. One may be a network error,
    // which passes. Two tell of a bad sector, which leaves others that can be read.
    std::multiset<uint64_t> failures_;
    uint64_t last_block_ = 0;           // that was read from the file
    uint64_t row_ = 0;                  // how many were before it, one behind the other
    std::unique_ptr<Buffer> uncached_;  // the last block, unless the cache has got it
};

}  // namespace

std::unique_ptr<ri_file> CreateCachedRIFile(PointerVariant<ri_file> file,
                                            std::shared_ptr<BlockCache> cache) {
    return std::make_unique<CachedRIFileImpl>(std::move(file), std::move(cache));
}

}  // namespace VizOdiziv
