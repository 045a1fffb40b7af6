#include "backup/compression/fast_zip.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace VizOdiziv {
namespace {

constexpr size_t kLongestMatch = 258;
constexpr size_t kLargestStoredBlock = 65535;

template <class Integer>
Integer Load(const uint8_t* from) {
    Integer value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

// ---- The fixed codes of RFC 1951. Huffman codes go out from their top bit down, all else from the
// lowest bit up, so they are kept reversed.

struct Code {
    uint32_t bits;
    uint32_t count;
};

constexpr uint32_t Reverse(uint32_t code, uint32_t count) {
    uint32_t reversed = 0;
    for (uint32_t i = 0; i < count; ++i) reversed |= (code >> i & 1) << (count - 1 - i);
    return reversed;
}

constexpr auto kLiterals = [] {
    std::array<Code, 256> codes{};
    for (uint32_t i = 0; i < 256; ++i)
        codes[i] = i < 144 ? Code{Reverse(0x30 + i, 8), 8} : Code{Reverse(0x190 + i - 144, 9), 9};
    return codes;
}();

// With the extra bits, by length - 3.
constexpr auto kLengths = [] {
    std::array<Code, 256> codes{};
    uint32_t length = 0;
    for (uint32_t symbol = 257; symbol < 285; ++symbol) {
        const uint32_t extra = symbol < 265 ? 0 : (symbol - 261) / 4;
        const Code code = symbol < 280 ? Code{Reverse(symbol - 256, 7), 7}
                                       : Code{Reverse(0xC0 + symbol - 280, 8), 8};
        for (uint32_t i = 0; i < 1u << extra; ++i, ++length)
            codes[length] = {code.bits | i << code.count, code.count + extra};
    }
    codes[255] = {Reverse(0xC5, 8), 8};
    return codes;
}();

// By the index of the distance - 1.
struct DistanceCode {
    uint16_t base;
    uint8_t bits;
    uint8_t extra;
};
constexpr uint32_t GetDistanceIndex(uint32_t distance) {
    return distance < 256 ? distance : 256 + (distance >> 7);
}
constexpr auto kDistances = [] {
    std::array<DistanceCode, 512> codes{};
    uint32_t distance = 0;
    for (uint32_t symbol = 0; symbol < 30; ++symbol) {
        const uint32_t extra = symbol < 4 ? 0 : symbol / 2 - 1;
        const DistanceCode code{static_cast<uint16_t>(distance),
                                static_cast<uint8_t>(Reverse(symbol, 5)),
                                static_cast<uint8_t>(extra)};
        for (const uint32_t end = distance + (1u << extra); distance < end; ++distance)
            codes[GetDistanceIndex(distance)] = code;
    }
    return codes;
}();

// ---- The encoder

// Bits on their way to memory. At least 8 bytes from the next whole byte on are writable.
class BitWriter {
public:
    explicit BitWriter(uint8_t* output) : next_(output) {}

    void Put(uint64_t bits, uint32_t count) {
        bits_ |= bits << count_;
        count_ += count;
        std::memcpy(next_, &bits_, sizeof bits_);
        next_ += count_ / 8;
        bits_ >>= count_ & ~7u;
        count_ &= 7;
    }

    void TakeBack(size_t count) {
        const size_t missing = count - count_;
        next_ -= (missing + 7) / 8;
        count_ = -missing & 7;
        bits_ = *next_ & ((1u << count_) - 1);
    }

    uint8_t* GetEnd() const { return next_ + (count_ != 0); }
    uint8_t* GetNext() const { return next_; }

private:
    uint8_t* next_;
    uint64_t bits_ = 0;
    uint32_t count_ = 0;
};

// The first byte that isn't the same as the one `distance` before it.
inline const uint8_t* FindDifference(const uint8_t* p, const uint8_t* const end, size_t distance) {
    for (; end - p >= 8; p += 8) {
        const uint64_t difference = Load<uint64_t>(p) ^ Load<uint64_t>(p - distance);
        if (difference) return p + std::countr_zero(difference) / 8;
    }
    while (p < end && *p == *(p - distance)) ++p;
    return p;
}

// Writes all input as one block; null once the output reaches the limit. Up to 7 bytes behind the
// limit may be written.
//
// A hash table has the last place of each three bytes. A match found there also grows backwards,
// over what has been written already: those symbols are taken back out of the output. So the table
// needs only some of the places inside a long match.
uint8_t* FastZipEncode(const uint8_t* const begin, const uint8_t* const end, uint8_t* const output,
                       const uint8_t* const limit, bool is_last) {
    // Offsets from the beginning are kept by their low bits: nothing farther away is of use.
    std::array<uint16_t, 16384> places{};
    const auto get_place = [&](uint32_t three_bytes) -> uint16_t& {
        return places[three_bytes * 0x9E3779B1 >> 18];
    };
    const auto remember = [&](const uint8_t* p) {
        get_place(Load<uint32_t>(p) << 8) = static_cast<uint16_t>(p - begin);
    };

    struct Symbol {
        uint16_t bits, length;
    };
    std::array<Symbol, 256> symbols;  // the last ones written, by the offset of their end

    BitWriter writer(output);
    const uint8_t* p = begin;
    const auto put = [&](uint64_t bits, uint32_t count, size_t length) {
        writer.Put(bits, count);
        p += length;
        symbols[static_cast<uint8_t>(p - begin)] = {static_cast<uint16_t>(count),
                                                    static_cast<uint16_t>(length)};
    };
    const auto put_literal = [&] { put(kLiterals[*p].bits, kLiterals[*p].count, 1); };

    writer.Put(0b010 | is_last, 3);  // a block with fixed codes
    put_literal();
    while (end - p >= 3) {
        if (writer.GetNext() >= limit) return nullptr;

        const uint32_t bytes = Load<uint32_t>(p - 1);
        uint32_t distance = 1;
        if (bytes != std::rotl(bytes, 8)) {
            uint16_t& place = get_place(bytes & ~0xFFu);
            distance = static_cast<uint16_t>(p - begin - place - 1) + 1;
            place = static_cast<uint16_t>(p - begin);
            const bool differs = (Load<uint32_t>(p - distance) ^ bytes >> 8) << 8;
            if (differs | (distance - 2 > 32766)) {
                put_literal();
                continue;
            }
        }

        const uint8_t* const match_end =
            FindDifference(p + 3, p + std::min<size_t>(end - p, kLongestMatch), distance);
        const uint8_t* const lowest =
            std::max<ptrdiff_t>(distance, match_end - begin - ptrdiff_t{kLongestMatch}) + begin;
        size_t taken_back = 0;
        while (p > lowest && p[-1] == *(p - 1 - distance)) {
            const Symbol symbol = symbols[static_cast<uint8_t>(p - begin)];
            const uint8_t* const start = p - symbol.length;
            if (start < lowest || FindDifference(start, p, distance) != p) break;
            taken_back += symbol.bits;
            p = start;
        }
        if (taken_back) writer.TakeBack(taken_back);

        const size_t length = match_end - p;
        if (length == 3 && distance > 16384) {
            put_literal();
            continue;
        }
        const Code& length_code = kLengths[length - 3];
        const DistanceCode& code = kDistances[GetDistanceIndex(distance - 1)];
        const uint64_t distance_bits = code.bits | (distance - 1 - code.base) << 5;
        put(length_code.bits | distance_bits << length_code.count,
            length_code.count + 5 + code.extra, length);

        if (end - p < 3) break;
        for (const uint8_t* i = p - length; p - i > 4; i += 4) {
            remember(i);
            remember(i + 1);
        }
        for (int i = 4; i > 0; --i) remember(p - i);
    }
    if (writer.GetNext() >= limit) return nullptr;

    uint64_t bits = 0;
    uint32_t count = 0;
    for (; p < end; ++p) {
        bits |= uint64_t{kLiterals[*p].bits} << count;
        count += kLiterals[*p].count;
    }
    writer.Put(bits, count + 7);  // with the code for the end of the block
    if (is_last) return writer.GetEnd();

    // An empty stored block brings what follows to a whole byte.
    writer.Put(0, 3);
    constexpr uint8_t kEmpty[] = {0, 0, 0xFF, 0xFF};
    return std::copy_n(kEmpty, sizeof kEmpty, writer.GetEnd());
}

// Zlib data around the deflate data of another encoder.
template <class Encode>
size_t WrapAsZlib(const uint8_t* input, size_t size, uint8_t* output, Encode encode) {
    output[0] = 0x78;
    output[1] = 0x01;
    const size_t written = 2 + encode(input, size, output + 2, true);
    const uint32_t checksum = __builtin_bswap32(adler32_z(1, input, size));
    std::memcpy(output + written, &checksum, sizeof checksum);
    return written + sizeof checksum;
}

}  // namespace

size_t FastZipCompress(const uint8_t* input, size_t size, uint8_t* output, bool is_last) {
    if (size != 0) {
        // The bound has room for what the encoder writes behind the limit.
        const uint8_t* const limit = output + FastZipBound(size) - (is_last ? 7 : 12);
        if (const uint8_t* end = FastZipEncode(input, input + size, output, limit, is_last))
            return end - output;
    }
    return StoreDeflate(input, size, output, is_last);
}

size_t StoreDeflate(const uint8_t* input, size_t size, uint8_t* output, bool is_last) {
    if (size == 0) {
        output[0] = 0x03;  // an empty block with fixed codes
        output[1] = 0x00;
        return 2;
    }
    const uint8_t* const begin = output;
    while (size != 0) {
        const uint16_t length = std::min(size, kLargestStoredBlock);
        const uint16_t complement = ~length;
        size -= length;
        *output++ = is_last && size == 0;
        std::memcpy(output, &length, 2);
        std::memcpy(output + 2, &complement, 2);
        output = std::copy_n(input, length, output + 4);
        input += length;
    }
    return output - begin;
}

size_t FastZipCompressZlib(const uint8_t* input, size_t size, uint8_t* output) {
    return WrapAsZlib(input, size, output, FastZipCompress);
}

size_t StoreDeflateZlib(const uint8_t* input, size_t size, uint8_t* output) {
    return WrapAsZlib(input, size, output, StoreDeflate);
}

}  // namespace VizOdiziv
