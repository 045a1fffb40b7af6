/*
 * Goes through a block once, writing nothing: it steps forward until bytes recur that the table
 * has seen, then follows the repeat to its end and adds its length, less a little, to the count.
 */
#include "backup/compression/compressibility.h"

#include <array>
#include <bit>
#include <cstring>
#include <utility>

namespace resizer {

// The search of an LZ4 encoder, which counts what it finds.
uint64_t EstimateCompressibility(const void* source, uint64_t size, uint64_t limit) {
    // Keeps size - 8 from wrapping around, and leaves at least position 1 to search.
    if (size < 9) return 0;
    const auto* const bytes = static_cast<const uint8_t*>(source);
    const uint64_t last = size - 8;  // where 8 bytes can be read
    const auto load = [&]<class Integer>(uint64_t position, Integer value) {
        std::memcpy(&value, bytes + position, sizeof value);
        return value;
    };

    // Takes down the place of the bytes at a position, and gives the last one that looked the same.
    std::array<uint32_t, 4096> places{};
    // An unused slot gives 0, like a real position; matches compares the bytes themselves and so
    // sorts it out.
    const auto exchange_place = [&](uint64_t position) -> uint64_t {
        const uint64_t hash = load(position, uint64_t{}) * 889523592379 >> 28;
        return std::exchange(places[hash % places.size()], position);
    };
    const auto matches = [&](uint64_t position, uint64_t other) {
        return position - other <= 32768 && load(position, uint32_t{}) == load(other, uint32_t{});
    };

    uint64_t count = 0;
    uint64_t position = 0;
    exchange_place(position);
    while (true) {
        const uint64_t anchor = position;
        uint64_t other;
        // The step is 1 at first, 2 from the 64th miss and 3 from the 128th.
        for (uint64_t misses = 0;; position += ++misses >> 6) {  // ever faster
            if (++position > last) return count;
            other = exchange_place(position);
            if (matches(position, other)) break;
        }
        for (uint64_t back = 1; position - back >= anchor && back <= other &&
                                bytes[position - back] == bytes[other - back];
             ++back)
            ++count;

        // Going forward, 21 equal bytes count 2 + 8 + 8 + 0 = 18.
        do {
            position += 5;
            other += 5;
            count += 2;
            int equal = 8;
            while (equal == 8 && position <= last) {
                // On a little-endian machine the lowest differing bit lies in the first differing
                // byte: an XOR of 0x050000 gives 16 / 8 = 2 equal bytes.
                equal = std::countr_zero(load(position, uint64_t{}) ^ load(other, uint64_t{})) / 8;
                position += equal;
                other += equal;
                count += equal;
            }
            // Past last, exchange_place would read beyond the block.
            if (count >= limit || position > last) return count;
            exchange_place(position - 2);
            other = exchange_place(position);
        } while (matches(position, other));
    }
}

}  // namespace resizer
