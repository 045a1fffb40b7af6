#pragma once

#include "core/file/file.h"

namespace Common {

// Reads at given positions and leaves the position of the file alone. Several threads may read at
// once.
class pread_file {
public:
    virtual ~pread_file() = default;

    // Gives the number of bytes read, which may be fewer at the end of the data or with an error.
    virtual Error Pread(int64_t position, void* buffer, size_t size, size_t& count) = 0;
};

// Asks a file for its positional reader, which lives as long as the file.
struct PredIoctlRequest : IoctlRequest {
    PredIoctlRequest() : IoctlRequest("PRED") {}
    pread_file* reader = nullptr;  // out
};

}  // namespace Common
