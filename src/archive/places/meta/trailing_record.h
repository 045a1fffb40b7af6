#pragma once

#include <span>
#include <vector>

#include "core/file/file.h"

// Records that are found from the end, since their length (u64) stands behind them. Streams end in
// such ones: stream_format.h has the picture.
namespace VizOdiziv {

// Leaves the file at the record's first byte and gives its length. Throws CannotSeekFile when the
// file is too short for it.
uint64_t SeekFooter(Common::ri_file& file);

// No record gets near this size. Files may be made up, and sparse: a long one costs nothing.
constexpr uint64_t kLargestRecord = 256 << 20;

// A record of more than `limit` bytes throws FileCorrupted.
std::vector<uint8_t> ReadFooter(Common::ri_file& file, uint64_t limit = kLargestRecord);

// Throws before it writes a record that nobody could read again.
void WriteFooter(Common::o_file& file, std::span<const uint8_t> record);

// Tells the layers below what follows; to those that don't know the request it makes no difference.
constexpr uint32_t kFrames = 3;  // no data, but what frames it
void SendHdchRequest(Common::file_object& file, uint32_t parameter, Common::Here here = {});

}  // namespace VizOdiziv
