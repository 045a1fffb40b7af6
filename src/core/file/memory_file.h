#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "core/file/file.h"

namespace Common {

// Reading and seeking of the files that lie in memory, for any file interface. Every position may
// be sought, before the start and past the end too; there is nothing to read there.
template <class Interface>
class memory_reader : public Interface {
public:
    void Read(void* buffer, size_t size, size_t& count) override {
        count = 0;
        const std::span<const char> bytes = GetBytes();
        if (this->HasError() || position_ >= bytes.size()) return;
        count = std::min<size_t>(size, bytes.size() - position_);
        std::copy_n(bytes.begin() + position_, count, static_cast<char*>(buffer));
        position_ += count;
    }

    uint64_t Seek(int64_t position) override { return position_ = position; }
    uint64_t SeekRel(int64_t distance) override { return position_ += distance; }
    uint64_t SeekEnd(int64_t distance) override { return position_ = GetBytes().size() + distance; }

protected:
    virtual std::span<const char> GetBytes() const = 0;

    uint64_t position_ = 0;  // one before the start counts as far past the end
};

// Shows bytes in memory as a file.
class buf_ifile final : public memory_reader<ri_file> {
public:
    // Without a copy the bytes must stay as they are while the file is used.
    buf_ifile(const void* data, size_t size, bool copies = false)
        : bytes_(static_cast<const char*>(data), size) {
        if (!copies) return;
        copy_.assign(bytes_.begin(), bytes_.end());
        bytes_ = copy_;
    }
    buf_ifile(const buf_ifile&) = delete;
    buf_ifile& operator=(const buf_ifile&) = delete;

private:
    std::span<const char> GetBytes() const override { return bytes_; }

    std::vector<char> copy_;
    std::span<const char> bytes_;
};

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
