#include "io/buffer.h"

#include <algorithm>
#include <new>

#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

// The bytes stand behind the object in the same memory: a stream makes such a buffer for every
// read.
class OwnBuffer final : public Buffer {
public:
    static std::unique_ptr<Buffer> Create(uint64_t size) {
        if (size > PTRDIFF_MAX) throw std::bad_alloc();  // the sums below would wrap
        // The system reads a file fastest into memory that begins with a page. A small buffer
        // doesn't waste one: it begins with a cache line.
        const uint64_t alignment = size < (64 << 10) ? 64 : 4096;
        return std::unique_ptr<Buffer>(new (size + alignment) OwnBuffer(size, alignment));
    }

    static void operator delete(void* memory) { ::operator delete(memory); }

    uint8_t* GetData() override { return data_; }
    uint64_t GetDataSize() const override { return size_; }

private:
    OwnBuffer(uint64_t size, uint64_t alignment)
        : data_(reinterpret_cast<uint8_t*>(this + 1) + -uintptr_t(this + 1) % alignment),
          size_(size) {}

    static void* operator new(size_t object_size, uint64_t more) {
        return ::operator new(object_size + more);
    }

    uint8_t* const data_;
    const uint64_t size_;
};

// Bytes, and through the pointer whatever keeps them alive.
class MemoryBuffer final : public Buffer {
public:
    MemoryBuffer(std::shared_ptr<uint8_t[]> data, uint64_t size)
        : data_(std::move(data)), size_(size) {}

    uint8_t* GetData() override { return data_.get(); }
    uint64_t GetDataSize() const override { return size_; }

private:
    const std::shared_ptr<uint8_t[]> data_;
    const uint64_t size_;
};

}  // namespace

std::unique_ptr<Buffer> CreateEmptyBuffer() { return std::make_unique<MemoryBuffer>(nullptr, 0); }

std::unique_ptr<Buffer> CreateUninitializedBuffer(uint64_t size) { return OwnBuffer::Create(size); }

std::unique_ptr<Buffer> CreateBufferOverBlob(std::vector<uint8_t> blob) {
    const auto owner = std::make_shared<std::vector<uint8_t>>(std::move(blob));
    return std::make_unique<MemoryBuffer>(std::shared_ptr<uint8_t[]>(owner, GetBlobData(*owner)),
                                          owner->size());
}

std::unique_ptr<Buffer> ToBuffer(const void* data, uint64_t size) {
    Common::CheckExpression(data || !size, "data || !dataSize");
    auto buffer = CreateUninitializedBuffer(size);
    std::copy_n(static_cast<const uint8_t*>(data), size, buffer->GetData());
    return buffer;
}

std::unique_ptr<Buffer> CreateBufferRegion(PointerVariant<Buffer> source, uint64_t size) {
    Common::CheckExpression(size <= source->GetDataSize(),
                            "Size <= (Source->GetDataSize() - StartPosition)");
    uint8_t* const data = size ? source->GetData() : nullptr;
    return std::make_unique<MemoryBuffer>(std::shared_ptr<uint8_t[]>(std::move(source), data),
                                          size);
}

}  // namespace VizOdiziv
