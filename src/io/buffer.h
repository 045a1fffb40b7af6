#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "io/pointer_variant.h"

namespace VizOdiziv {

// A block of bytes that is handed from one component to the next. The bytes may be written, their
// number never changes.
class Buffer {
public:
    virtual uint8_t* GetData() = 0;  // may be null where there are no bytes
    virtual uint64_t GetDataSize() const = 0;
    virtual ~Buffer() = default;
};

std::unique_ptr<Buffer> CreateEmptyBuffer();
std::unique_ptr<Buffer> CreateUninitializedBuffer(uint64_t size);
std::unique_ptr<Buffer> CreateBufferOverBlob(std::vector<uint8_t> blob);
std::unique_ptr<Buffer> ToBuffer(const void* data, uint64_t size);  // a copy

// The first bytes of another buffer, not a copy of them. Throws when it has fewer.
std::unique_ptr<Buffer> CreateBufferRegion(PointerVariant<Buffer> source, uint64_t size);

// The same, or the buffer itself when that is its size.
inline std::unique_ptr<Buffer> ShrinkBuffer(std::unique_ptr<Buffer> buffer, uint64_t size) {
    if (size == buffer->GetDataSize()) return buffer;
    return CreateBufferRegion(std::move(buffer), size);
}

// The first byte of a vector, and null for an empty one, which data() doesn't promise.
template <class Blob>
auto GetBlobData(Blob& blob) {
    return blob.empty() ? nullptr : blob.data();
}

}  // namespace VizOdiziv
