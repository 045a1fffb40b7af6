#pragma once

#include "core/common/guid.h"
#include "core/file/file.h"

// The requests that the layers of a backup stream send down to each other. A file that does not
// know one answers "The operation is not supported." Some are only answered here: the agent's other
// modules send them. Requests to the file system stand in core/file: posix_file.h, punch_holes.h.
namespace VizOdiziv {

// Begins encrypted data at `offset`. Layers that fill up to their blocks say how much they wrote.
struct WpadIoctlRequest : Common::IoctlRequest {
    WpadIoctlRequest() : IoctlRequest("WPAD") {}
    uint64_t offset = 0;        // in
    uint64_t padding_size = 0;  // out: each layer adds its own
    uint32_t alignment = 1;     // out
    uint8_t flag = 0;
};

// Makes an encrypting layer fill its last block and write it.
struct FlenIoctlRequest : Common::IoctlRequest {
    FlenIoctlRequest() : IoctlRequest("FLEN") {}
    uint64_t filler_size = 0;  // out
};

// Says what the data that follows is: 0 for data, 2 and 3 for what frames it.
struct HdchIoctlRequest : Common::IoctlRequest {
    explicit HdchIoctlRequest(uint32_t value) : IoctlRequest("HDCH"), parameter(value) {}
    uint32_t parameter;
};

// Sets the size of the buffer of an encrypting layer; at least 32.
struct CrbfIoctlRequest : Common::IoctlRequest {
    explicit CrbfIoctlRequest(uint32_t buffer_size) : IoctlRequest("CRBF"), size(buffer_size) {}
    uint32_t size;
};

// Reads a region ahead.
struct PrldIoctlRequest : Common::IoctlRequest {
    PrldIoctlRequest() : IoctlRequest("PRLD") {}
    uint64_t region_offset = 0;
    uint64_t region_size = 0;
    uint32_t result = 0;
};

// Says which range is read next. Decrypting layers pass on the kind 1 alone.
struct AdvsIoctlRequest : Common::IoctlRequest {
    AdvsIoctlRequest() : IoctlRequest("ADVS") {}
    uint64_t offset = 0;
    uint64_t size = 0;
    uint32_t kind = 1;
};

// Asks how far a file that still grows can be read.
struct AaivIoctlRequest : Common::IoctlRequest {
    AaivIoctlRequest() : IoctlRequest("AAIV") {}
    uint64_t value = 0;  // out
};

// Asks for the size of the blocks of a file.
struct GebsIoctlRequest : Common::IoctlRequest {
    GebsIoctlRequest() : IoctlRequest("GEBS") {}
    uint32_t block_size = 0;  // out
};

// Looks for a volume: the one that holds an offset, or else that of a number.
struct GvinIoctlRequest : Common::IoctlRequest {
    static constexpr uint64_t kNoOffset = ~uint64_t{0};
    static constexpr uint32_t kNoNumber = ~uint32_t{0};

    GvinIoctlRequest() : IoctlRequest("GVIN") {}
    uint64_t volume_start = 0;           // out
    uint64_t volume_size = 0;            // out
    uint64_t query_offset = kNoOffset;   // in
    uint32_t volume_number = kNoNumber;  // in and out
};

// Asks for the number of volumes.
struct GvcnIoctlRequest : Common::IoctlRequest {
    GvcnIoctlRequest() : IoctlRequest("GVCN") {}
    uint32_t count = 0;  // out
};

// Says which backup is about to be written, and which one it continues: the null GUID for none.
struct PtnfIoctlRequest : Common::IoctlRequest {
    PtnfIoctlRequest(const Common::Guid& backup, const Common::Guid& ancestor)
        : IoctlRequest("PTNF"), backup_id(backup), ancestor_id(ancestor) {}
    Common::Guid backup_id, ancestor_id;
};

// Asks for the volume that holds the current position.
struct GvbnIoctlRequest : Common::IoctlRequest {
    GvbnIoctlRequest() : IoctlRequest("GVBN") {}
    uint64_t volume_start = 0;  // out
    uint64_t volume_size = 0;   // out
};

}  // namespace VizOdiziv
