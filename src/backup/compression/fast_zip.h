#pragma once

#include <cstddef>
#include <cstdint>

// A deflate encoder (RFC 1951) that goes for speed: one block with the fixed codes, or stored
// blocks where those are smaller. Any inflater reads what it writes. It takes no memory beyond the
// stack.
//
// Each function gives the number of bytes written.
namespace VizOdiziv {

// `output` needs room for FastZipBound(size) bytes. Behind a piece that isn't the last, and isn't
// empty, goes the output of the next one.
size_t FastZipCompress(const uint8_t* input, size_t size, uint8_t* output, bool is_last = true);
size_t StoreDeflate(const uint8_t* input, size_t size, uint8_t* output, bool is_last = true);
constexpr size_t FastZipBound(size_t size) { return size + (size + 65534) / 65535 * 5 + 4; }

// The same as zlib data (RFC 1950); `output` needs room for ZlibStoredBound(size) bytes.
size_t FastZipCompressZlib(const uint8_t* input, size_t size, uint8_t* output);
size_t StoreDeflateZlib(const uint8_t* input, size_t size, uint8_t* output);
constexpr size_t ZlibStoredBound(size_t size) { return size + size / 13107 + 11; }

}  // namespace VizOdiziv
