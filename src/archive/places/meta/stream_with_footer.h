#pragma once

#include <span>
#include <vector>

#include "core/file/file.h"

// Records that are found from the end of a file:
//
//     ... | record | u64 length of the record
//
// Whatever stands before one may end in another.
namespace VizOdiziv {

// Leaves the file at the record's first byte and gives its length. Throws 0x40005 when the file is
// too short for it, and the file's error.
uint64_t SeekFooter(Common::ri_file& file);

std::vector<uint8_t> ReadFooter(Common::ri_file& file);
void WriteFooter(Common::o_file& file, std::span<const uint8_t> record);

// Tells the layers below that what follows frames data; those that don't know it may say so.
void SendHdchRequest(Common::file_object& file, uint32_t parameter, Common::Here here = {});

}  // namespace VizOdiziv
