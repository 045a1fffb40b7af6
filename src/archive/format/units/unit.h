#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "core/file/file.h"

// Both files of an archive are rows of units. A unit holds a piece of data, stored or as one zlib
// stream, and takes whole multiples of the padding, where there is one:
//
//     | word | packed data ... | zeros | end word |
//     | 0x1477 | CRC-32 | u64 0 | word | packed data ... | zeros | end word |      extended header
//
//     word        size << 8 | block type | compression type
//     end word    the same size | 0x70 | compression type
//     size        of all that follows the word, in bytes
//     CRC-32      of the 20 bytes of the header, with 0 in its own place
//
// The data, unpacked, is a u32 with its length and then so many bytes; offsets in a unit count from
// there. Numbers are little-endian.
namespace ArchiveApi {

enum BlockType : uint8_t {
    BLOCK_TYPE_REVERT = 0x10,  // takes back the metadata unit before it
    BLOCK_TYPE_FILLER = 0x40,  // leads to the next multiple of the padding
    BLOCK_TYPE_FILLER_NEXT = 0x50,
    BLOCK_TYPE_GATHERED = 0x60,  // several small streams
    BLOCK_TYPE_END = 0x70,
    BLOCK_TYPE_METADATA = 0x80,
    BLOCK_TYPE_SINGLE = 0x90,  // a whole stream
    BLOCK_TYPE_FIRST = 0xA0,   // a stream in several units, one behind the other
    BLOCK_TYPE_MIDDLE = 0xB0,  // also the word before each part of a stream within the data
    BLOCK_TYPE_LAST = 0xC0,
    BLOCK_TYPE_ENCRYPTION_INFO = 0xE0,  // no unit: the word before the key record of a file
};

enum CompressionType : uint8_t { COMPRESSION_STORED = 0, COMPRESSION_ZLIB = 8 };

constexpr bool IsMetadataBlock(uint8_t type) {
    return type == BLOCK_TYPE_METADATA || type == BLOCK_TYPE_REVERT;
}

// Throws BlockTooBig for a size of more than 24 bits.
uint32_t PackSizeAndType(uint8_t block_type, uint8_t compression_type, uint64_t size);
constexpr uint8_t GetBlockType(uint32_t word) { return word & 0xF0; }
constexpr uint8_t GetCompressionTypeOfWord(uint32_t word) { return word & 0x0F; }
constexpr uint32_t GetPackedSize(uint32_t word) { return word >> 8; }

// The first version of archives whose metadata units have the extended header, and the first whose
// all do.
constexpr uint16_t kExtendedHeaderVersion = 0x202, kOnlyExtendedHeaderVersion = 0x204;

// ---- Writing

// The room that a buffer needs in front of the packed data.
constexpr size_t kHeaderRoom = 20;

// Makes a unit of a buffer with kHeaderRoom bytes and then the packed data, whose length is
// `packed_size`; what comes behind is overwritten. Gives the unit's bytes in the buffer.
std::span<const uint8_t> FinishUnit(std::vector<uint8_t>& buffer, size_t packed_size,
                                    BlockType type, CompressionType compression, uint32_t padding,
                                    uint16_t version);

// ---- Reading

struct UnitHeader {
    uint32_t word = 0;  // its size is that of the whole unit but for 4 bytes, whatever the header
    uint32_t size = 4;  // of the header
    uint64_t GetUnitSize() const { return uint64_t{GetPackedSize(word)} + 4; }
    bool IsExtended() const { return size != 4; }
};

// The header at the beginning of these bytes, if there can be one.
std::optional<UnitHeader> ParseUnitHeader(std::span<const uint8_t> bytes);

// ---- Positions

constexpr uint64_t kNoOffset = ~uint64_t{0};

// A place in the unpacked data of a unit.
struct UnitPosition {
    uint64_t unit_offset = kNoOffset;
    uint32_t offset_in_unit = ~uint32_t{0};

    bool IsValid() const { return *this != UnitPosition(); }
    auto operator<=>(const UnitPosition&) const = default;
};

// What the metadata keeps of each data unit, 16 bytes. Sorted by the offset.
struct CommonUnitInfo {
    uint64_t unit_offset;
    uint32_t word;
    uint32_t unpacked_size;  // without the length in front

    auto operator<=>(const CommonUnitInfo&) const = default;
};

class UnitsIterator {
public:
    virtual ~UnitsIterator() = default;
    virtual const CommonUnitInfo& GetCurrent() = 0;
    virtual void Next() = 0;
    virtual bool IsValid() = 0;
};

// Data of items and what belongs to the archive itself are counted apart.
enum DataType : uint32_t { TYPE_DATA_NON_RESIDENT = 0, TYPE_DATA_SERVICE = 1 };

// ---- What the library asks of its files

// The padding of units; 0 leaves it to the library.
struct AgpiIoctlRequest : Common::IoctlRequest {
    AgpiIoctlRequest() : IoctlRequest("AGPI") {}
    uint32_t padding = 0;  // out
};

// The offset of the first unit.
struct GdspIoctlRequest : Common::IoctlRequest {
    GdspIoctlRequest() : IoctlRequest("GDSP") {}
    uint64_t data_start = 0;  // out
};

// The padding that the file asks for, or else the usual one. Throws the file's errors.
uint32_t GetPaddingSize(Common::file_object& file, uint32_t usual);

constexpr uint32_t kCipherBlock = 16;  // of encrypted files, and so the padding of their units

constexpr uint64_t RoundUp(uint64_t value, uint32_t padding) {
    return padding ? (value + padding - 1) / padding * padding : value;
}

}  // namespace ArchiveApi
