#pragma once

#include <memory>

#include "archive/format/units/unit.h"

namespace ArchiveApi {

// A place in data that is being written. Where it lies in the file is known once its unit has been
// placed there; until then Resolve gives false, and the others throw LibraryInternalError.
class Mark {
public:
    virtual ~Mark() = default;
    virtual bool Resolve() = 0;
    virtual uint64_t GetUnitOffset() = 0;
    virtual uint32_t GetUnitSize() = 0;
    virtual uint32_t GetOffsetInUnit() = 0;
};

}  // namespace ArchiveApi
