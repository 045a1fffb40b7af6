#include "io/files/block_cache.h"

#include <cstring>
#include <limits>
#include <mutex>
#include <set>

#include "core/common/error.h"
#include "io/files/messages.h"
#include "io/generic_cache.h"

namespace VizOdiziv {
namespace {

using Common::Error;

constexpr uint32_t kLast = std::numeric_limits<uint32_t>::max();

class LruBlockCache final : public BlockCache {
public:
    LruBlockCache(uint64_t block_length, uint64_t capacity)
        : block_length_(block_length), blocks_(capacity) {
        if (block_length == 0) throw Error(Messages::IncorrectBlockLength);
    }

    uint64_t GetBlockLength() const override { return block_length_; }

    // The number above the greatest one in use, or the next free one. The last of all is no client.
    uint32_t RegisterClient() override {
        const std::lock_guard lock(mutex_);
        uint32_t client = clients_.empty() ? 0 : *clients_.rbegin() + 1;
        while (client == kLast || clients_.contains(client)) ++client;
        clients_.insert(client);
        return client;
    }

    void UnregisterClient(uint32_t client) override {
        const std::lock_guard lock(mutex_);
        blocks_.Erase({client, 0}, {client, kLast});
        clients_.erase(client);
    }

    bool ReadBlock(uint32_t client, uint32_t block, void* buffer, uint64_t offset,
                   uint64_t size) override {
        if (size == 0) return true;
        const std::lock_guard lock(mutex_);
        const std::unique_ptr<Buffer>* const found = blocks_.Find({client, block});
        if (!found) return false;
        Buffer& data = **found;
        if (offset > data.GetDataSize() || size > data.GetDataSize() - offset)
            throw Error(Messages::IncorrectBlockPosition);
        std::memcpy(buffer, data.GetData() + offset, size);
        return true;
    }

    void SaveBlock(uint32_t client, uint32_t block, std::unique_ptr<Buffer> data) override {
        if (data->GetDataSize() == 0) return;
        if (data->GetDataSize() > block_length_) throw Error(Messages::IncorrectBlockLength);
        const std::lock_guard lock(mutex_);
        blocks_.Put({client, block}, std::move(data));
    }

private:
    using BlockKey = std::pair<uint32_t, uint32_t>;  // the client and the number of the block

    const uint64_t block_length_;
    std::mutex mutex_;
    GenericCache<BlockKey, std::unique_ptr<Buffer>> blocks_;
    std::set<uint32_t> clients_;
};

}  // namespace

std::unique_ptr<BlockCache> CreateLruBlockCache(uint64_t block_length, uint64_t capacity) {
    return std::make_unique<LruBlockCache>(block_length, capacity);
}

}  // namespace VizOdiziv
