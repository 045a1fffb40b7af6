#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "archive/format/units/marks.h"

// What items hold. Small attributes are resident: their bytes lie in the item's record, in the
// metadata file. Large ones are non-resident: their bytes lie in the data file, in parts, and the
// record says where. The record begins with both, and with the place of the digests:
//
//     u32 count | resident attributes:        u32 id | u16 size | data
//     u32 size  | non-resident attributes:    u32 id | u32 size | parts | u32 size | key points
//     u32 offset in unit | u64 unit offset | u32 size of the units        or 0xFFFFFFFF alone
//
//     part         u64 unit offset | u32 offset in unit | u32 bytes | u32 size of the units
//     key point    u64 offset in the attribute | u64 unit offset | u32 offset in unit
//
// Of an attribute that the archive stores once for all items, the record has the 16-byte key.
namespace ArchiveApi {

class SimpleOutputStream;

constexpr uint64_t ITEM_ID_ROOT = 0;
constexpr uint64_t ITEM_ID_MAX = ~uint64_t{0};  // no item

// A flag in an attribute's id: a resident attribute that the archive stores once for all items.
constexpr uint32_t DEDUBLICATED_RESIDENT = 0x800000;
constexpr uint32_t ClearDedublicatedFlag(uint32_t value) { return value & ~DEDUBLICATED_RESIDENT; }
constexpr uint32_t ApplyDedublicatedFlag(uint32_t type, uint32_t id) {
    return (type & DEDUBLICATED_RESIDENT) | id;
}

// Links between items. A new version of an item links to the one before it.
enum LinkPolicy : uint16_t { LINK_VERSION = 1, LINK_PROTOTYPE = 2 };

constexpr size_t kMostResidentSize = 0xFFFF;

struct ResidentAttribute {
    uint32_t id;  // with the flag
    std::vector<uint8_t> data{};
};

// A run of an attribute's bytes. The marks are the first byte and the end of the unit with the
// last.
struct NonresidentPart {
    std::shared_ptr<Mark> begin, end;
    uint32_t size = 0;
};

struct NonresidentAttribute {
    uint32_t id;
    std::vector<NonresidentPart> parts{};
    std::map<uint64_t, std::shared_ptr<Mark>> key_points{};  // places to read from, by offset
};

// Both marks must be known, else LibraryInternalError is thrown and nothing written.
void WriteNonresidentToStream(SimpleOutputStream& stream, const NonresidentPart& part);

}  // namespace ArchiveApi
