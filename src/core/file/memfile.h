#pragma once

#include <vector>

#include "core/file/buf_ifile.h"

namespace Common {

// A file whose contents lie in one piece of memory; at most 1 GiB. A write that reaches the limit
// is short, as on a full disk.
class MemoryFile final : public memory_reader<rio_file> {
public:
    // What lies between the end and a position past it becomes zeros.
    void Write(const void* buffer, size_t size, size_t& count) override;
    void Truncate(int64_t size) override;  // a longer file gets zeros

    // The contents until the next Write or Truncate; null for an empty file.
    const char* GetData() const { return bytes_.empty() ? nullptr : bytes_.data(); }

private:
    std::span<const char> GetBytes() const override { return bytes_; }
    bool Resize(size_t size, Here here = {});

    std::vector<char> bytes_;
};

}  // namespace Common
