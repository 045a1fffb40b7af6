#pragma once

#include <libdeflate.h>

#include "io/files/file_delegate.h"

namespace VizOdiziv {

// The CRC-32 of zip and gzip, continued over more bytes; it starts with 0.
inline uint32_t UpdateCrc32Large(uint32_t crc, const void* data, uint64_t size) {
    return libdeflate_crc32(crc, data, size);
}

// Takes all that is written and keeps nothing.
class NullOFile : public Common::o_file {
public:
    void Write(const void*, size_t size, size_t& count) override { count = size; }
};

// Sums up the bytes that `Base`, a file of the kind `Interface`, takes, in the order in which they
// are written, wherever they land.
//
//     Crc32File<Common::o_file, NullOFile> sum;
template <class Interface, class Base>
class Crc32File : public Base {
    static_assert(std::is_base_of_v<Interface, Base>);

public:
    using Base::Base;

    void Write(const void* buffer, size_t size, size_t& count) override {
        Base::Write(buffer, size, count);
        // Without a buffer libdeflate would start anew.
        if (0 < count && count <= size) crc_ = UpdateCrc32Large(crc_, buffer, count);
    }

    uint32_t GetCrc32() const { return crc_; }

private:
    uint32_t crc_ = 0;
};

}  // namespace VizOdiziv
