#include "io/buffer.h"

#include <algorithm>

#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

// Memory of its own that begins at a multiple of the alignment.
class AlignedBuffer final : public Buffer {
public:
    AlignedBuffer(uint64_t size, uint64_t alignment)
        : memory_(std::make_unique_for_overwrite<uint8_t[]>(
              std::max(size, size + alignment - 1))),  // the sum may wrap
          data_(memory_.get() + -uintptr_t(memory_.get()) % alignment),
          size_(size) {}

    uint8_t* GetData() override { return data_; }
    uint64_t GetDataSize() const override { return size_; }

private:
    const std::unique_ptr<uint8_t[]> memory_;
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

// The system reads a file fastest into memory that begins with a page. A small buffer doesn't waste
// one: it begins with a cache line.
std::unique_ptr<Buffer> CreateUninitializedBuffer(uint64_t size) {
    constexpr uint64_t kCacheLine = 64, kPage = 4096;
    return std::make_unique<AlignedBuffer>(size, size < 16 * kPage ? kCacheLine : kPage);
}

std::unique_ptr<Buffer> CreateBufferOverBlob(const std::vector<uint8_t>& blob) {
    const auto copy = std::make_shared<std::vector<uint8_t>>(blob);
    return std::make_unique<MemoryBuffer>(std::shared_ptr<uint8_t[]>(copy, GetBlobData(*copy)),
                                          copy->size());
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
