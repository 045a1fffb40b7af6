#pragma once

#include "archive/format/messages.h"
#include "core/common/error.h"

namespace ArchiveApi {

// Data of an archive, read in order.
class SimpleInputStream {
public:
    virtual ~SimpleInputStream() = default;
    virtual size_t Read(void* buffer, size_t size) = 0;  // less only at the end or at a flaw
    virtual uint64_t Skip(uint64_t size) = 0;            // gives how much was left to skip
    virtual Common::Error GetError() = 0;                // why there was less
};

// Reads a record of a fixed size. Less throws ArchiveReadError, with the stream's error as its
// reason.
template <class T>
T ReadExact(SimpleInputStream& stream, Common::Here here = {}) {
    static_assert(std::is_trivially_copyable_v<T>);
    T value;
    if (stream.Read(&value, sizeof value) != sizeof value)
        throw Common::Error(Common::RaisedText(Messages::ArchiveReadError, here))
            .AddReason(stream.GetError());
    return value;
}

}  // namespace ArchiveApi
