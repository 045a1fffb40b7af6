/*
 * Wraps a place so that reads opened with STREAM_CACHED go through a block cache, while its other
 * operations pass to the place beneath unchanged.
 */
#include "archive/places/cached_place.h"

#include "io/files/cached_ri_file.h"

namespace VizOdiziv {
namespace {

class ArchivePlaceWithCacheSupport final : public ArchivePlaceDelegate {
public:
    ArchivePlaceWithCacheSupport(std::shared_ptr<ArchivePlace> place,
                                 std::shared_ptr<BlockCache> cache)
        : ArchivePlaceDelegate(std::move(place)), cache_(std::move(cache)) {}

    std::shared_ptr<Common::ri_file> OpenForRead(const Common::String& name,
                                                 uint32_t flags) override {
        auto stream = place_->OpenForRead(name, flags);
        // The place beneath has opened the stream in either case, so its errors are the same with
        // and without the cache. Streams opened through this place share one cache.
        if (!(flags & STREAM_CACHED)) return stream;
        return CreateCachedRIFile(std::move(stream), cache_);
    }

private:
    const std::shared_ptr<BlockCache> cache_;
};

}  // namespace

std::unique_ptr<ArchivePlace> CreateArchivePlaceWithCacheSupport(
    std::shared_ptr<ArchivePlace> place, std::shared_ptr<BlockCache> cache) {
    return std::make_unique<ArchivePlaceWithCacheSupport>(std::move(place), std::move(cache));
}

}  // namespace VizOdiziv
