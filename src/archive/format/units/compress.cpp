/*
 * Packs the data of units into zlib streams with libdeflate, and unpacks them. Pack tries samples
 * of large data first, and only stores what hardly shrinks. It keeps its compressors and the
 * sample buffer for later calls, so two threads must not share an object. UnpackWhole needs the
 * exact length, while UnpackBeginning turns to zlib, which also gives what comes before a cut or a
 * damaged place.
 */
#include "archive/format/units/compress.h"

#include <libdeflate.h>
#include <zlib.h>

#include "archive/format/messages.h"

namespace ArchiveApi {
namespace {

using Common::Error;

// The library's levels for ours. The lower ones are of little use there.
constexpr int kLevels[] = {0, 4, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
// Pack takes the level as index: level 1 becomes 4 of the library, 3 becomes 1, and 11 becomes 9.
static_assert(std::size(kLevels) == kMostCompressionLevel + 1);

constexpr uint32_t kStoringLevel = 2, kSamplingLevel = 3;

}  // namespace

UnitCompressor::UnitCompressor() = default;
UnitCompressor::~UnitCompressor() = default;

void UnitCompressor::Deleter::operator()(libdeflate_compressor* compressor) const {
    libdeflate_free_compressor(compressor);
}

size_t UnitCompressor::Pack(uint32_t level, std::span<const uint8_t> data,
                            std::vector<uint8_t>& buffer) {
    const auto pack = [&](uint32_t at_level, std::span<const uint8_t> input,
                          std::vector<uint8_t>& output, size_t room) {
        // A compressor is made when its level is first used. Level 1 has the first place, as level
        // 0 never gets here.
        auto& compressor = compressors_[at_level - 1];
        if (!compressor) compressor.reset(libdeflate_alloc_compressor(kLevels[at_level]));
        if (!compressor) throw std::bad_alloc();
        // The bound covers the worst case, and `room` bytes stay free in front. The buffer only
        // grows, so its size says nothing about the packed data.
        const size_t bound = room + libdeflate_zlib_compress_bound(compressor.get(), input.size());
        if (output.size() < bound) output.resize(bound);
        return libdeflate_zlib_compress(compressor.get(), input.data(), input.size(),
                                        output.data() + room, bound - room);
    };
    if (level == 0 || level > kMostCompressionLevel) throw Error(Messages::LibraryInternalError);

    // Much of what is backed up is compressed already, by sessions (adaptive_compression.cpp) too.
    // Samples tell that for a fraction of the time.
    constexpr size_t kSamples = 8, kSampleSize = 4096;
    // From 131072 bytes on, where the samples are at most a quarter of the data.
    if (level != kStoringLevel && data.size() >= 4 * kSamples * kSampleSize) {
        size_t packed = 0;
        // The samples are spread from the first byte to the last: in 1000000 bytes they start at
        // 0, 142272 and so on up to 995904.
        for (size_t i = 0; i < kSamples; ++i)
            packed +=
                pack(kSamplingLevel,
                     data.subspan(i * (data.size() - kSampleSize) / (kSamples - 1), kSampleSize),
                     sample_, 0);
        // Samples of 32768 bytes that still take more than 32112 are not worth the time.
        if (packed > kSamples * kSampleSize * 98 / 100) level = kStoringLevel;
    }
    const size_t size = pack(level, data, buffer, kHeaderRoom);
    if (size == 0) throw Error(Messages::CompressionError);
    return size;
}

bool UnpackWhole(std::span<const uint8_t> packed, std::span<uint8_t> data) {
    struct Deleter {
        void operator()(libdeflate_decompressor* decompressor) const {
            libdeflate_free_decompressor(decompressor);
        }
    };
    thread_local const std::unique_ptr<libdeflate_decompressor, Deleter> decompressor(
        libdeflate_alloc_decompressor());
    if (!decompressor) throw std::bad_alloc();
    // Without a place for the actual length, the library also fails when the stream gives less
    // than the buffer holds.
    return libdeflate_zlib_decompress(decompressor.get(), packed.data(), packed.size(), data.data(),
                                      data.size(), nullptr) == LIBDEFLATE_SUCCESS;
}

UnpackedBeginning UnpackBeginning(std::span<const uint8_t> packed, std::span<uint8_t> data) {
    z_stream stream{};
    stream.next_in = const_cast<Bytef*>(packed.data());
    stream.avail_in = packed.size();
    stream.next_out = data.data();
    stream.avail_out = data.size();
    if (inflateInit(&stream) != Z_OK) throw std::bad_alloc();
    const int result = inflate(&stream, Z_SYNC_FLUSH);
    inflateEnd(&stream);
    if (result == Z_MEM_ERROR) throw std::bad_alloc();
    // Z_BUF_ERROR only says that input or room ran out. With 400 of 1000 bytes of room left, the
    // size is 600.
    return {data.size() - stream.avail_out, result < 0 && result != Z_BUF_ERROR};
}

}  // namespace ArchiveApi
