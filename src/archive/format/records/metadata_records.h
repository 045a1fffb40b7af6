#pragma once

#include <cstdint>

// What the metadata file holds; docs/archive_format.md has the whole table. Each backup appends a
// session:
//
//     SESSION_GUID SESSION_START ARCHIVE_OPTIONS | records of items ... | SESSION_END
//
// A record is a u16 tag and its data. Below 64 the tag fixes the size of the data; else its length
// stands in front as a u32, and readers skip what they don't know. A record never spans two units.
namespace ArchiveApi {

enum MetadataRecordTag : uint16_t {
    MD_SESSION_START = 1,
    MD_SESSION_END = 8,
    MD_SESSION_END_ERROR = 10,  // the data file could not be written to the end
    MD_SESSION_ABORT = 11,
    MD_SYNCHRO = 12,  // a later backup ended the session, which had no end
    MD_CHECKPOINT = 14,

    MD_TREE_ROOT = 64,
    MD_SESSION_GUID = 66,
    MD_ARCHIVE_OPTIONS = 67,
    MD_INVALIDATED_ITEMS = 72,
    MD_INVALIDATED_ITEMS_2 = 73,
    MD_PARTIALLY_INVALIDATED = 74,
    MD_LINKS = 80,
    MD_DATA_COUNTERS = 96,
    MD_UNIT_INFO = 112,
    MD_KEY_VALUE_STORAGE = 128,
    MD_DATA_END = 144,
};

constexpr uint16_t kFirstSizedTag = 64;

#pragma pack(push, 1)
struct SessionStart {
    uint16_t version;  // of the format; the major one is in the high byte
    uint64_t time;     // in milliseconds since 1970, UTC
    int16_t bias;      // UTC minus local time, in minutes
    uint16_t flag;     // 1
};
#pragma pack(pop)

constexpr uint16_t kDefaultFormatVersion = 0x205;
constexpr uint8_t kNewestMajorVersion = 2;

// In records: no offset in a unit.
constexpr uint32_t INVALID_BLOCK_OFFSET = ~uint32_t{0};

}  // namespace ArchiveApi
