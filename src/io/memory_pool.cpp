#include "io/memory_pool.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>

#include "core/threads/system_info.h"
#include "io/messages.h"

namespace VizOdiziv::Concurrency {
namespace {

constexpr uint64_t kMiB = 1 << 20;

// Lists, since a block moves from one to another without an allocation that may fail.
using Blocks = std::list<std::unique_ptr<uint8_t[]>>;

class MemoryPoolChunkImpl;

// What the pool holds, and what it has promised:
//
//     |<--------------- limit_ --------------->|<- overhead_limit_ ->|
//     | used_           | free blocks |        | overhead_    |
//     | reserved_: all buffers and what is left of the chunks |
//
// Small buffers go to the overhead first, so that they drive out no free blocks. All that is
// reserved would fit below the limit, if need be without free blocks.
class MemoryPoolImpl final : public MemoryPool,
                             public std::enable_shared_from_this<MemoryPoolImpl> {
public:
    MemoryPoolImpl(uint64_t block_size, uint32_t limit_percentage, uint64_t minimum,
                   uint64_t maximum)
        : block_size_(block_size),
          limit_percentage_(std::clamp(limit_percentage, 5u, 100u)),
          maximum_(std::max(maximum, 10 * kMiB)),
          minimum_(std::min(minimum, maximum_)) {}

    std::shared_ptr<Chunk> Reserve(uint64_t size) override { return DoReserve(size, true); }
    std::shared_ptr<Chunk> TryReserve(uint64_t size) override { return DoReserve(size, false); }
    void Terminate(const Common::Error& error) override;

    // For chunks and buffers. The new buffer takes its bytes from one chunk and leaves them to
    // another, which may be the same.
    std::shared_ptr<Buffer> ObtainBuffer(uint64_t size, MemoryPoolChunkImpl& source,
                                         std::shared_ptr<MemoryPoolChunkImpl> heir);
    void ReleaseBuffer(Blocks& block, uint64_t size, bool is_overhead, MemoryPoolChunkImpl& heir);
    void RemitChunk(uint64_t size);

private:
    std::shared_ptr<Chunk> DoReserve(uint64_t size, bool wait);
    void AdjustLimit(uint64_t size);
    bool EnsureFreeMemory(uint64_t size);
    uint64_t GetFootprint() const { return used_ + block_size_ * free_blocks_.size(); }

    const uint64_t block_size_;
    const uint32_t limit_percentage_;
    const uint64_t maximum_;
    const uint64_t minimum_;

    std::mutex mutex_;                 // guards all below, and what is left of each chunk
    std::condition_variable changed_;  // reserved_ or error_
    uint64_t limit_ = 0;
    uint64_t overhead_limit_ = 0;
    uint32_t requests_since_adjustment_ = 0;
    uint64_t reserved_ = 0;
    uint64_t used_ = 0;
    uint64_t overhead_ = 0;
    Blocks free_blocks_;  // the one used last comes first
    Common::Error error_;
};

class MemoryPoolChunkImpl final : public MemoryPool::Chunk,
                                  public std::enable_shared_from_this<MemoryPoolChunkImpl> {
public:
    MemoryPoolChunkImpl(std::shared_ptr<MemoryPoolImpl> pool, uint64_t size)
        : pool(std::move(pool)), left(size) {}
    ~MemoryPoolChunkImpl() override {
        if (left) pool->RemitChunk(left);
    }

    std::shared_ptr<Buffer> ObtainBuffer(uint64_t size) override {
        return pool->ObtainBuffer(size, *this, shared_from_this());
    }
    std::shared_ptr<Buffer> ObtainDetachedBuffer(uint64_t size) override {
        return pool->ObtainBuffer(size, *this, std::make_shared<MemoryPoolChunkImpl>(pool, 0));
    }

    const std::shared_ptr<MemoryPoolImpl> pool;
    uint64_t left;  // of the reservation, without the chunk's buffers
};

class BufferImpl final : public Buffer {
public:
    BufferImpl(Blocks&& block, uint64_t size, bool is_overhead,
               std::shared_ptr<MemoryPoolChunkImpl>&& chunk)
        : block_(std::move(block)),
          size_(size),
          is_overhead_(is_overhead),
          chunk_(std::move(chunk)) {}
    ~BufferImpl() override { chunk_->pool->ReleaseBuffer(block_, size_, is_overhead_, *chunk_); }

    uint8_t* GetData() override { return block_.front().get(); }
    uint64_t GetDataSize() const override { return size_; }

private:
    Blocks block_;  // one
    const uint64_t size_;
    const bool is_overhead_;
    const std::shared_ptr<MemoryPoolChunkImpl> chunk_;
};

std::shared_ptr<MemoryPool::Chunk> MemoryPoolImpl::DoReserve(uint64_t size, bool wait) {
    std::unique_lock lock(mutex_);
    while (true) {
        if (error_) throw error_;
        AdjustLimit(size);
        if (size <= limit_ - reserved_) break;
        if (!wait) return nullptr;
        changed_.wait_for(lock, std::chrono::seconds(10));  // the machine's memory tells nobody
    }
    auto chunk = std::make_shared<MemoryPoolChunkImpl>(shared_from_this(), size);
    reserved_ += size;
    return chunk;
}

void MemoryPoolImpl::AdjustLimit(uint64_t size) {
    if (size <= limit_ - reserved_ && requests_since_adjustment_++ < 10) return;
    requests_since_adjustment_ = 0;

    const uint64_t obtainable = std::max(Common::GetMemoryStatus().available / 2, 64 * kMiB);
    const uint64_t budget = std::min(GetFootprint() + overhead_ + obtainable, maximum_);
    const uint64_t target = std::max(budget * limit_percentage_ / 100, minimum_);
    const uint64_t spare = block_size_ ? target / 20 : 0;

    // The spare part is for the overhead, unless this request needs it. A request that won't be
    // granted raises no limit, or others would use it.
    limit_ = std::max(target - spare, reserved_);
    if (reserved_ == 0 || (reserved_ <= target && size <= target - reserved_))
        limit_ = std::max(limit_, reserved_ + size);
    overhead_limit_ = limit_ < target ? std::min(spare, target - limit_) : 0;
    while (GetFootprint() > limit_) free_blocks_.pop_back();
}

void MemoryPoolImpl::Terminate(const Common::Error& error) {
    std::lock_guard lock(mutex_);
    if (!error_) error_ = error;
    changed_.notify_all();
}

std::shared_ptr<Buffer> MemoryPoolImpl::ObtainBuffer(uint64_t size, MemoryPoolChunkImpl& source,
                                                     std::shared_ptr<MemoryPoolChunkImpl> heir) {
    std::lock_guard lock(mutex_);
    if (size > source.left) throw Common::Error(Messages::ReservationExhausted);

    Blocks block;
    bool is_overhead = false;
    if (size == block_size_ && !free_blocks_.empty()) {
        block.splice(block.begin(), free_blocks_, free_blocks_.begin());
    } else {
        is_overhead = EnsureFreeMemory(size);
        block.push_back(std::make_unique_for_overwrite<uint8_t[]>(size));
    }
    auto buffer =
        std::make_shared<BufferImpl>(std::move(block), size, is_overhead, std::move(heir));

    // Nothing is counted before all memory is there.
    source.left -= size;
    (is_overhead ? overhead_ : used_) += size;
    return buffer;
}

// True when the memory is to be counted as overhead.
bool MemoryPoolImpl::EnsureFreeMemory(uint64_t size) {
    if (size == block_size_) return false;  // comes here only when no block is free
    const bool fits_overhead = overhead_ + size <= overhead_limit_;
    if (fits_overhead && (size < block_size_ || size > limit_ - GetFootprint())) return true;
    while (size > limit_ - GetFootprint()) free_blocks_.pop_back();
    return false;
}

void MemoryPoolImpl::ReleaseBuffer(Blocks& block, uint64_t size, bool is_overhead,
                                   MemoryPoolChunkImpl& heir) {
    std::lock_guard lock(mutex_);
    if (size == block_size_)
        free_blocks_.splice(free_blocks_.begin(), block);
    else
        block.clear();
    (is_overhead ? overhead_ : used_) -= size;
    heir.left += size;
}

void MemoryPoolImpl::RemitChunk(uint64_t size) {
    std::lock_guard lock(mutex_);
    reserved_ -= size;
    changed_.notify_all();
}

}  // namespace

std::shared_ptr<MemoryPool> CreateMemoryPool(uint64_t block_size, uint32_t limit_percentage,
                                             uint64_t minimum, uint64_t maximum) {
    return std::make_shared<MemoryPoolImpl>(block_size, limit_percentage, minimum, maximum);
}

}  // namespace VizOdiziv::Concurrency
