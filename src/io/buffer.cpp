#include "io/buffer.h"

#include <algorithm>

#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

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

// The bytes begin with a cache line: the system reads a file into such memory a tenth faster.
std::unique_ptr<Buffer> CreateUninitializedBuffer(uint64_t size) {
    constexpr uint64_t kCacheLine = 64;
    const uint64_t with_gap = std::max(size, size + kCacheLine - 1);  // the sum may wrap
    const std::shared_ptr<uint8_t[]> memory = std::make_unique_for_overwrite<uint8_t[]>(with_gap);
    uint8_t* const data = memory.get() + -uintptr_t(memory.get()) % kCacheLine;
    return std::make_unique<MemoryBuffer>(std::shared_ptr<uint8_t[]>(memory, data), size);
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

std::unique_ptr<Buffer> ShrinkBuffer(std::unique_ptr<Buffer> buffer, uint64_t size) {
    if (size == buffer->GetDataSize()) return buffer;
    return CreateBufferRegion(std::move(buffer), size);
}

}  // namespace VizOdiziv
