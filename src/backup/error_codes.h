#pragma once

#include <cstdint>

// The errors of the backup streams. They have no text; the reason, where there is one, says more.
namespace VizOdiziv {

constexpr uint32_t kDecryptingFileFailed = 0x2070001;
constexpr uint32_t kCannotStartStream = 0x2070002;
constexpr uint32_t kVolumeIsMissing = 0x2070005;
constexpr uint32_t kCannotWriteSegment = 0x2070006;
constexpr uint32_t kStreamIsFinished = 0x2070007;
constexpr uint32_t kCannotSeekStream = 0x2070008;
constexpr uint32_t kInvalidStreamData = 0x2070009;
constexpr uint32_t kSegmentIsOpen = 0x207000B;
constexpr uint32_t kCannotCompress = 0x207000C;
constexpr uint32_t kCannotDecompress = 0x207000D;
constexpr uint32_t kNewerStreamVersion = 0x207000F;
constexpr uint32_t kOpenSslFailed = 0x20705DC;  // names the function and its result

}  // namespace VizOdiziv
