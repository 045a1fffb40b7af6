#pragma once

#include <cstdint>
#include <memory>
#include <vector>

namespace resizer {

// Compresses whole blocks of memory, one at a time. Nothing that archives store goes through here:
// their streams have compressing_stream.h, the units of the archive format a compressor of their
// own.
class Compressor {
public:
    virtual ~Compressor() = default;

    // Gives the number of bytes written. Throws when they don't fit; GetMaxCompressedSize(size)
    // bytes are always enough.
    virtual uint64_t Process(const void* source, uint64_t size, void* destination,
                             uint64_t capacity) = 0;
    virtual uint64_t GetMaxCompressedSize(uint64_t size) const = 0;

    // The same into a buffer, which grows if it may be too small.
    uint64_t CompressToBuffer(const void* source, uint64_t size, std::vector<uint8_t>& buffer) {
        const uint64_t capacity = GetMaxCompressedSize(size);
        if (buffer.size() < capacity) buffer.resize(capacity);
        return Process(source, size, buffer.data(), buffer.size());
    }
};

// The algorithms 1 to 12 write zlib data (RFC 1950):
//
//     0          a copy, behind it its Adler-32
//     1          stored
//     2 to 10    deflate of the levels 1 to 9
//     11         Huffman codes alone
//     12         the fast encoder
//
// With a filter ratio, in percent, the algorithms 2 to 10 and 12 store a block that doesn't seem to
// shrink by that much.
std::unique_ptr<Compressor> CreateCompressor(uint32_t algorithm, uint32_t filter_ratio = 0);

}  // namespace resizer
