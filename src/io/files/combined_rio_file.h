#pragma once

#include "core/file/file.h"
#include "io/pointer_variant.h"

namespace VizOdiziv {

// Makes one file of a reader and a writer. The reader has the position and the size; what is
// written lands where the writer stands. Neither can truncate or lock exclusively.
std::unique_ptr<Common::rio_file> CreateCombinedRioFile(PointerVariant<Common::ri_file> reader,
                                                        PointerVariant<Common::o_file> writer);

}  // namespace VizOdiziv
