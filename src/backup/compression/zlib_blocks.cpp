/*
 * Compresses blocks of memory behind one interface, with an algorithm picked by number.
 * CreateCompressor turns the number into a plain function inside a BlockCompressor or into a
 * ZLibCompressor, which keeps one zlib stream and resets it for the next block. With a filter
 * ratio it puts a CompressionFilter in front, which estimates how far a block would shrink and
 * passes it either to the chosen compressor or to a storing one. Callers size the destination with
 * GetMaxCompressedSize before they call Process; output that doesn't fit ends in an internal
 * error.
 */
#include "backup/compression/zlib_blocks.h"

#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "backup/compression/compressibility.h"
#include "backup/compression/compressing_stream.h"
#include "backup/compression/fast_zip.h"
#include "backup/messages.h"
#include "core/common/error.h"

namespace resizer {
namespace {

using Common::Error;

constexpr uint32_t kInternalError = 0x70001;

[[noreturn]] void ThrowInternalError(const std::string& what, Common::Here here = {}) {
    throw Error(Common::ErrorCode(kInternalError, here), ("Internal error: " + what).c_str());
}

// Appends the Adler-32 in the byte order of the machine. The sum starts at 1, so an empty block
// gives just the four bytes of the number 1.
size_t CopyWithChecksum(const uint8_t* source, size_t size, uint8_t* destination) {
    const uint32_t checksum = adler32_z(1, source, size);
    std::memcpy(std::copy_n(source, size, destination), &checksum, sizeof checksum);
    return size + sizeof checksum;
}

// What an algorithm without state is.
struct BlockFunction {
    const char* name;
    // Isn't told the capacity, so BlockCompressor compares it with get_max_size before the call.
    size_t (*compress)(const uint8_t* source, size_t size, uint8_t* destination);
    size_t (*get_max_size)(size_t size);
};
constexpr BlockFunction kUncompressed = {"UncompressedCompressor", CopyWithChecksum,
                                         [](size_t size) { return size + 4; }};
constexpr BlockFunction kUncompressedZip = {
    "UncompressedZipCompressor", VizOdiziv::StoreDeflateZlib, VizOdiziv::ZlibStoredBound};
constexpr BlockFunction kFastZip = {"FastZipCompressor", VizOdiziv::FastZipCompressZlib,
                                    VizOdiziv::ZlibStoredBound};

class BlockCompressor final : public Compressor {
public:
    explicit BlockCompressor(const BlockFunction& function) : function_(function) {}

    uint64_t Process(const void* source, uint64_t size, void* destination,
                     uint64_t capacity) override {
        if (capacity < GetMaxCompressedSize(size))
            ThrowInternalError(std::string(function_.name) + " destination buffer too small");
        return function_.compress(static_cast<const uint8_t*>(source), size,
                                  static_cast<uint8_t*>(destination));
    }
    uint64_t GetMaxCompressedSize(uint64_t size) const override {
        return function_.get_max_size(size);
    }

private:
    // Only a reference, so the description must outlive the compressor. The constants above last
    // as long as the program.
    const BlockFunction& function_;
};

class ZLibCompressor final : public Compressor {
public:
    ZLibCompressor(int level, int strategy) {
        Check(deflateInit2(&stream_, level, Z_DEFLATED, MAX_WBITS, 8, strategy), "deflateInit");
    }
    // The state inside zlib points back to its z_stream, so an object with a copied stream
    // wouldn't work.
    ZLibCompressor(const ZLibCompressor&) = delete;
    ZLibCompressor& operator=(const ZLibCompressor&) = delete;
    ~ZLibCompressor() override { deflateEnd(&stream_); }

    uint64_t Process(const void* source, uint64_t size, void* destination,
                     uint64_t capacity) override {
        constexpr uint64_t kMost = 0x40000000;  // zlib counts in 32 bits
        // Begins a new zlib stream but keeps the memory, level and strategy from the constructor.
        // A block can therefore also follow one that failed.
        Check(deflateReset(&stream_), "deflateReset");
        stream_.next_in = static_cast<Bytef*>(const_cast<void*>(source));
        stream_.next_out = static_cast<Bytef*>(destination);
        const Bytef* const source_end = stream_.next_in + size;
        const Bytef* const destination_end = stream_.next_out + capacity;
        int result;
        do {
            const uint64_t left = source_end - stream_.next_in;
            stream_.avail_in = std::min(left, kMost);
            stream_.avail_out = std::min<uint64_t>(destination_end - stream_.next_out, kMost);
            // Z_FINISH has to wait for the last piece: 2.5 GiB go in as 1 GiB, 1 GiB and 0.5 GiB
            // as long as the output has room. Once the destination is full, avail_out is 0 and
            // deflate answers Z_BUF_ERROR, which ends the loop and throws below.
            result = deflate(&stream_, left <= kMost ? Z_FINISH : Z_NO_FLUSH);
        } while (result == Z_OK);
        Check(result == Z_STREAM_END ? Z_OK : result, "deflate");
        return stream_.next_out - static_cast<Bytef*>(destination);
    }
    uint64_t GetMaxCompressedSize(uint64_t size) const override { return size + size / 1000 + 12; }

private:
    static void Check(int result, const char* function) {
        if (result == Z_MEM_ERROR) throw Error(Messages::NotEnoughMemory);
        if (result != Z_OK) ThrowInternalError(std::string(function) + " failed");
    }

    // Zeroed because deflateInit2 looks at the allocator fields; null there means zlib's own.
    z_stream stream_{};
};

class CompressionFilter final : public Compressor {
public:
    // The ratio must not be 0, which CreateCompressor sees to. A ratio of 30 gives the divisor 3,
    // so a block of 3000 bytes has the limit 1000. The division drops the remainder: 26 to 33 act
    // alike, and from 51 on the divisor is 1.
    CompressionFilter(std::unique_ptr<Compressor> compressor, uint32_t ratio)
        : compressor_(std::move(compressor)), divisor_(100 / std::min(ratio, 100u)) {}

    uint64_t Process(const void* source, uint64_t size, void* destination,
                     uint64_t capacity) override {
        const uint64_t limit = size / divisor_;
        Compressor& compressor =
            EstimateCompressibility(source, size, limit) < limit ? storing_ : *compressor_;
        return compressor.Process(source, size, destination, capacity);
    }
    uint64_t GetMaxCompressedSize(uint64_t size) const override {
        return compressor_->GetMaxCompressedSize(size);
    }

private:
    const std::unique_ptr<Compressor> compressor_;
    const uint32_t divisor_;
    BlockCompressor storing_{kUncompressedZip};
};

}  // namespace

std::unique_ptr<Compressor> CreateCompressor(uint32_t algorithm, uint32_t filter_ratio) {
    std::unique_ptr<Compressor> compressor;
    switch (algorithm) {
        case 0:
            return std::make_unique<BlockCompressor>(kUncompressed);
        case 1:
            return std::make_unique<BlockCompressor>(kUncompressedZip);
        case 11:
            return std::make_unique<ZLibCompressor>(1, Z_HUFFMAN_ONLY);
        case 12:
            compressor = std::make_unique<BlockCompressor>(kFastZip);
            break;
        default:
            // The numbers 2 to 10 arrive here. Only they and 12 go on to the filter below, as 0, 1
            // and 11 have returned already.
            if (algorithm > 12)
                ThrowInternalError("unknown compression algorithm in CreateCompressor");
            compressor = std::make_unique<ZLibCompressor>(
                VizOdiziv::GetZlibCompressionLevel(algorithm), Z_DEFAULT_STRATEGY);
    }
    if (filter_ratio == 0) return compressor;
    return std::make_unique<CompressionFilter>(std::move(compressor), filter_ratio);
}

}  // namespace resizer
