#pragma once

#include <memory>

#include "core/file/file.h"

// Files for places that need one where there is none.
namespace VizOdiziv {

// Refuses every write.
std::unique_ptr<Common::o_file> CreateOFileStub();

// An empty file that can be read but not written, or one that refuses everything.
std::unique_ptr<Common::rio_file> CreateRioFileStub(bool empty);

// Holds the same byte `size` times.
std::unique_ptr<Common::i_file> CreatePredefinedFile(uint8_t fill, uint64_t size);

}  // namespace VizOdiziv
