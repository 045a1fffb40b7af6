#pragma once

#include <cstdint>

// What the writer and the reader of flat records have in common.
namespace Serialization {

constexpr uint32_t kSignature = 0xA8FE76A5;
constexpr uint8_t kNewestFormat = 3;
constexpr uint8_t kTypeMask = 0x1F;  // of a type marker; two bits above it are the size class

}  // namespace Serialization
