#pragma once

#include "core/file/file.h"
#include "io/pointer_variant.h"

namespace VizOdiziv {

// Shows `size` bytes of a file, from `offset` on, as a file of their own. Only these can be read;
// a seek out of them fails. Nobody else may move the position of the file beneath in the meantime.
// Throws when the window isn't one, and the error of the file if it can't be sought.
std::unique_ptr<Common::ri_file> CreateLimitedRiFile(PointerVariant<Common::ri_file> file,
                                                     int64_t offset, int64_t size);

}  // namespace VizOdiziv
