/*
 * Compresses and decompresses whole streams between spans and new buffers. CompressBuffer writes
 * an LZ4 frame, or deflate data with a Trailer behind it, and TryDecompressBuffer picks the
 * decoder by the look of the stream. Except in CompressLz4, results are made in a work buffer and
 * copied out at their exact size. The kept buffer and the libdeflate and LZ4 objects belong to the
 * thread, so they need no locks.
 */
#include "backup/compression/compressed_buffer.h"

#include <libdeflate.h>

#include <algorithm>
#include <cstring>
#include <new>

#include "backup/compression/decompressing_file.h"
#include "backup/compression/fast_zip.h"
#include "backup/compression/lz4_preferences.h"
#include "backup/error_codes.h"
#include "core/common/error.h"

namespace VizOdiziv {
namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t kPieceSize = 0x100000;  // what the fast encoder gets at once
constexpr size_t kKeptSize = 4 * kPieceSize;

// How large a result is shows at its end, so it grows here first. Asking the system for new memory
// each time would cost as much as copying twice.
std::shared_ptr<Buffer> ObtainWorkBuffer(size_t size) {
    if (size > kKeptSize) return CreateUninitializedBuffer(size);
    // Each call on this thread gets this same buffer, so a result has to be copied out before the
    // next one asks for it.
    thread_local const std::shared_ptr<Buffer> kept = CreateUninitializedBuffer(kKeptSize);
    return kept;
}

template <auto kFree, class Object>
struct Deleter {
    void operator()(Object* object) const { kFree(object); }
};
template <class Object, auto kFree>
using Owned = std::unique_ptr<Object, Deleter<kFree, Object>>;

// ---- Deflate

struct Trailer {
    uint32_t has_checksum = 1;
    uint32_t checksum;
};

// A piece may grow, so the growth of a full one is added for each: 2.5 MiB count as 2 + 1 = 3
// pieces. Empty data still counts as one.
size_t FastZipBoundOfPieces(size_t size) {
    return size + (size / kPieceSize + 1) * (FastZipBound(kPieceSize) - kPieceSize);
}

size_t FastZipCompressPieces(Bytes data, uint8_t* output) {
    size_t written = 0;
    // Runs once even for empty data, so that the encoder gets a call which says that nothing
    // follows.
    do {
        const Bytes piece = data.first(std::min(data.size(), kPieceSize));
        data = data.subspan(piece.size());
        written += FastZipCompress(piece.data(), piece.size(), output + written, data.empty());
    } while (!data.empty());
    return written;
}

// The last one that this thread has used, or a new one for another level.
libdeflate_compressor* ObtainCompressor(int level) {
    thread_local Owned<libdeflate_compressor, libdeflate_free_compressor> kept;
    thread_local int kept_level;
    if (!kept || kept_level != level) {
        kept.reset(libdeflate_alloc_compressor(level));
        if (!kept) throw std::bad_alloc();
        // Set only now: after a failed allocation kept is null, and the next call tries again.
        kept_level = level;
    }
    return kept.get();
}

std::unique_ptr<Buffer> Deflate(Bytes data, CompressionLevel level) {
    std::shared_ptr<Buffer> output;
    size_t size;
    if (UsesFastZip(level)) {
        output = ObtainWorkBuffer(FastZipBoundOfPieces(data.size()) + sizeof(Trailer));
        size = FastZipCompressPieces(data, output->GetData());
    } else {
        libdeflate_compressor* const compressor = ObtainCompressor(GetZlibCompressionLevel(level));
        const size_t bound = libdeflate_deflate_compress_bound(compressor, data.size());
        output = ObtainWorkBuffer(bound + sizeof(Trailer));
        // The encoder is told only of bound, so the bytes added for the trailer stay free.
        size = libdeflate_deflate_compress(compressor, data.data(), data.size(), output->GetData(),
                                           bound);
        if (size == 0) throw Common::Error(kCannotCompress);
    }
    const Trailer trailer{.checksum = libdeflate_crc32(0, data.data(), data.size())};
    std::memcpy(output->GetData() + size, &trailer, sizeof trailer);
    return ToBuffer(output->GetData(), size + sizeof trailer);
}

std::unique_ptr<Buffer> TryInflate(Bytes stream) {
    thread_local const Owned<libdeflate_decompressor, libdeflate_free_decompressor> decompressor(
        libdeflate_alloc_decompressor());
    if (!decompressor) throw std::bad_alloc();

    const auto output = ObtainWorkBuffer(kKeptSize);
    size_t used, size;
    // Fails also when the data outgrows the 4 MiB of the work buffer. On success `used` tells
    // where the deflate data ends, and there the trailer begins.
    if (libdeflate_deflate_decompress_ex(decompressor.get(), stream.data(), stream.size(),
                                         output->GetData(), kKeptSize, &used,
                                         &size) != LIBDEFLATE_SUCCESS)
        return nullptr;
    Trailer trailer;
    if (stream.size() - used < sizeof trailer) return nullptr;
    std::memcpy(&trailer, stream.data() + used, sizeof trailer);
    if (!trailer.has_checksum || trailer.checksum != libdeflate_crc32(0, output->GetData(), size))
        return nullptr;
    return ToBuffer(output->GetData(), size);
}

// ---- LZ4

std::unique_ptr<Buffer> CompressLz4(Bytes data) {
    const LZ4F_preferences_t preferences = MakeLz4Preferences(true);
    const size_t bound = LZ4F_compressFrameBound(data.size(), &preferences);
    auto output = CreateUninitializedBuffer(bound);
    const size_t size =
        LZ4F_compressFrame(output->GetData(), bound, data.data(), data.size(), &preferences);
    if (LZ4F_isError(size)) throw Common::Error(kCannotCompress);
    return ShrinkBuffer(std::move(output), size);
}

std::unique_ptr<Buffer> TryDecompressLz4(Bytes frame) {
    // If this throws, the variable stays uninitialized and the thread's next call tries again.
    thread_local const Owned<LZ4F_dctx, LZ4F_freeDecompressionContext> context([] {
        LZ4F_dctx* created = nullptr;
        if (LZ4F_isError(LZ4F_createDecompressionContext(&created, LZ4F_VERSION)))
            throw std::bad_alloc();
        return created;
    }());
    // The call before may have stopped in the middle of a frame.
    LZ4F_resetDecompressionContext(context.get());
    const auto output = ObtainWorkBuffer(kKeptSize);
    size_t used = frame.size(), size = kKeptSize;
    // stableDst promises that output already written stays in place, so LZ4 can look back into it
    // without keeping a copy.
    const LZ4F_decompressOptions_t options{
        .stableDst = 1, .skipChecksums = 0, .reserved1 = 0, .reserved0 = 0};
    const size_t missing =
        LZ4F_decompress(context.get(), output->GetData(), &size, frame.data(), &used, &options);
    // Only 0 means a frame decoded to its end; an error, a cut frame and data that doesn't fit all
    // give something else. Bytes behind the frame are refused too.
    if (missing != 0 || used != frame.size()) return nullptr;
    return ToBuffer(output->GetData(), size);
}

}  // namespace

std::unique_ptr<Buffer> CompressBuffer(Bytes data, CompressionLevel level,
                                       CompressionMethod method) {
    // The level has no effect on LZ4.
    return method == CompressionMethod::Lz4 ? CompressLz4(data) : Deflate(data, level);
}

std::unique_ptr<Buffer> TryDecompressBuffer(Bytes stream) {
    return IsLz4Frame(stream) ? TryDecompressLz4(stream) : TryInflate(stream);
}

}  // namespace VizOdiziv
