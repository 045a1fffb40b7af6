/*
 * Builds the bytes of a unit around its packed data, and reads a unit's header back. Both sides
 * rely on the same word, with a size in the upper 24 bits and the types in the lowest byte. The
 * writer puts the header directly before the data, in the room left for it.
 */
#include "archive/format/units/unit.h"

#include <zlib.h>

#include <array>
#include <cstring>

#include "archive/format/messages.h"
#include "core/file/checked_operations.h"

namespace ArchiveApi {
namespace {

constexpr uint32_t kExtendedHeaderSize = 20;
// No block type joined with a known compression type gives this value, so it tells the two headers
// apart.
constexpr uint8_t kExtendedMark = 0x77;  // of the lowest byte

uint32_t ReadWord(const uint8_t* bytes) {
    uint32_t word;
    std::memcpy(&word, bytes, sizeof word);
    return word;
}

void WriteWord(uint8_t* bytes, uint32_t word) { std::memcpy(bytes, &word, sizeof word); }

// Of a header in which the checksum's own place counts as 0.
uint32_t GetChecksum(std::span<const uint8_t> header) {
    constexpr std::array<uint8_t, 4> kZeros{};
    uLong sum = crc32(0, header.data(), 4);
    sum = crc32(sum, kZeros.data(), kZeros.size());
    return crc32(sum, header.data() + 8, header.size() - 8);
}

}  // namespace

// The types use separate halves of the lowest byte: size 50 with 0xB0 and 0 gives 0x32B0.
uint32_t PackSizeAndType(uint8_t block_type, uint8_t compression_type, uint64_t size) {
    if (size > 0xFFFFFF) throw Common::Error(Messages::BlockTooBig).With("size", size);
    return size << 8 | block_type | compression_type;
}

std::span<const uint8_t> FinishUnit(std::vector<uint8_t>& buffer, size_t packed_size,
                                    BlockType type, CompressionType compression, uint32_t padding,
                                    uint16_t version) {
    const bool is_extended = IsMetadataBlock(type) && version >= kExtendedHeaderVersion;
    const uint32_t header_size = is_extended ? kExtendedHeaderSize : 4;
    // With 100 packed bytes, an extended header and a padding of 128, 124 is rounded up to 128.
    // The size is then 108: the data, 4 zeros and the end word.
    const uint64_t unit_size = RoundUp(header_size + packed_size + 4, padding);
    const uint32_t size = unit_size - header_size;
    const uint32_t word = PackSizeAndType(type, compression, size);

    // Resizing may move the buffer, so pointers into it are taken only afterwards.
    if (buffer.size() < kHeaderRoom + size) buffer.resize(kHeaderRoom + size);
    uint8_t* const data = buffer.data() + kHeaderRoom;
    std::memset(data + packed_size, 0, size - packed_size);
    WriteWord(data + size - 4, PackSizeAndType(BLOCK_TYPE_END, compression, size));
    uint8_t* const header = data - header_size;
    std::memset(header, 0, header_size);
    // Lies at the end of either header; the short one is nothing but this word.
    WriteWord(data - 4, word);
    if (is_extended) {
        WriteWord(header, kExtendedHeaderSize << 8 | kExtendedMark);
        // Comes last, since the checksum covers the words written above.
        WriteWord(header + 4, GetChecksum({header, header_size}));
    }
    return {header, unit_size};
}

std::optional<UnitHeader> ParseUnitHeader(std::span<const uint8_t> bytes) {
    if (bytes.size() < 4) return {};
    const uint32_t first = ReadWord(bytes.data());
    if ((first & 0xFF) != kExtendedMark) return UnitHeader{first};

    const uint32_t size = GetPackedSize(first);
    // The size is checked first, so that the checksum stays within the bytes.
    if (size < kExtendedHeaderSize || size > bytes.size() ||
        GetChecksum(bytes.first(size)) != ReadWord(&bytes[4]))
        return {};
    const uint32_t word = ReadWord(&bytes[size / 4 * 4 - 4]);
    // Counts the longer header in, so that GetUnitSize works for both kinds: 108 + 20 - 4 is 124,
    // and the unit has 128 bytes.
    const uint64_t whole = uint64_t{GetPackedSize(word)} + size - 4;
    if (whole > 0xFFFFFF) return {};
    return UnitHeader{uint32_t(whole << 8) | (word & 0xFF), size};
}

uint32_t GetPaddingSize(Common::file_object& file, uint32_t usual) {
    AgpiIoctlRequest request;
    Common::CheckedIoctlIfSupported(file, request);
    // The request starts with 0, so a file that doesn't set it gets the usual padding.
    return request.padding ? request.padding : usual;
}

}  // namespace ArchiveApi
