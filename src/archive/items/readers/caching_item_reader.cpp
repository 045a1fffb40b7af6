/*
 * Remembers what a reader says about an item, and does so for a whole tree. CachingItemReader
 * fills its values on first use through lambdas that ask the wrapped reader. The storage reader
 * puts this cache around the root, and from there each child gets its own when it is opened.
 */
#include "archive/items/readers/caching_item_reader.h"

#include <algorithm>

#include "archive/items/readers/item_reader_decorators.h"
#include "io/lazy_value.h"

namespace VizOdiziv {
namespace {

class CachingItemReader final : public ItemReaderDelegate {
public:
    using ItemReaderDelegate::ItemReaderDelegate;

    std::vector<uint32_t> GetPropertyRanks() const override { return ranks_.Get(); }
    std::vector<BlockInfo> GetBlobs() const override { return blobs_.Get(); }
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        properties = *properties_.Get(rank);
    }
    bool HasProperties(uint32_t rank) const override {
        // Readers may have computed ones beside their list.
        if (rank > kLastStoredRank) return reader_->HasProperties(rank);
        const auto& ranks = ranks_.Get();
        return std::find(ranks.begin(), ranks.end(), rank) != ranks.end();
    }
    uint32_t GetRank() const override { return rank_.Get(); }
    ItemUid GetUid() const override { return uid_.Get(); }

private:
    using Properties = std::shared_ptr<const PropertyTree>;

    // The lambdas here hold this, so the object has to stay where it was built.
    const LazyValue<std::vector<uint32_t>> ranks_{[this] { return reader_->GetPropertyRanks(); }};
    const LazyValue<std::vector<BlockInfo>> blobs_{[this] { return reader_->GetBlobs(); }};
    const CachingRegistry<uint32_t, Properties> properties_{[this](uint32_t rank) {
        return std::make_shared<PropertyTree>(ReadItemProperties(*reader_, rank));
    }};
    const LazyValue<uint32_t> rank_{[this] { return reader_->GetRank(); }};
    const LazyValue<ItemUid> uid_{[this] { return reader_->GetUid(); }};
};

std::shared_ptr<ItemReader> CacheWithChildren(std::shared_ptr<ItemReader> reader) {
    // The cache is on the outside, and children come through the decorator inside it, which calls
    // this function again for each of them. A child that is opened twice gets two caches.
    return CreateCachingItemReader(
        std::make_shared<ChildrenDecoratingItemReader>(std::move(reader), CacheWithChildren));
}

class CachingItemStorageReader final : public ItemStorageReaderDelegate {
public:
    using ItemStorageReaderDelegate::ItemStorageReaderDelegate;

    std::shared_ptr<ItemReader> OpenRoot(const std::shared_ptr<LinkResolver>& resolver) override {
        auto root = reader_->OpenRoot(resolver);
        return root ? CacheWithChildren(std::move(root)) : nullptr;
    }
    std::optional<uint32_t> GetArchiveVersion(
        const std::shared_ptr<LinkResolver>& resolver) override {
        // The lock is held while the reader is asked, so a second thread waits for the answer
        // instead of asking as well. The first answer also serves later calls with another
        // resolver. If the reader throws, nothing is stored and the next call asks again.
        const std::lock_guard guard(mutex_);
        if (!version_) version_ = reader_->GetArchiveVersion(resolver);
        return *version_;
    }

private:
    std::mutex mutex_;
    // The inner value is the answer itself, so an archive without a version is remembered as well.
    std::optional<std::optional<uint32_t>> version_;  // nothing until it was asked for
};

}  // namespace

std::shared_ptr<ItemReader> CreateCachingItemReader(std::shared_ptr<ItemReader> reader) {
    return std::make_shared<CachingItemReader>(std::move(reader));
}

std::shared_ptr<ItemStorageReader> CreateCachingItemStorageReader(
    std::shared_ptr<ItemStorageReader> reader) {
    return std::make_shared<CachingItemStorageReader>(std::move(reader));
}

}  // namespace VizOdiziv
