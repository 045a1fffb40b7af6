#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <span>

namespace Common {

// Bytes that several owners share and nobody changes.
struct SharedBlob {
    SharedBlob() = default;
    explicit SharedBlob(std::span<const uint8_t> bytes) : size(bytes.size()) {
        if (bytes.empty()) return;
        const auto copy = std::make_shared_for_overwrite<uint8_t[]>(bytes.size());
        std::copy(bytes.begin(), bytes.end(), copy.get());
        data = copy;
    }

    std::span<const uint8_t> GetBytes() const { return {data.get(), size}; }

    std::shared_ptr<const uint8_t[]> data;  // null where there are no bytes
    uint64_t size = 0;
};

}  // namespace Common
