#pragma once

#include <vector>

#include "core/common/guid.h"
#include "core/text/utf16.h"

namespace VizOdiziv {

// The backups of archives on a tape.
class TapeSliceEnumerator {
public:
    // Adds their ids to the list and sorts it.
    virtual void GetSliceIds(const Common::String& archive_name,
                             std::vector<Common::Guid>& ids) = 0;
    virtual ~TapeSliceEnumerator() = default;
};

}  // namespace VizOdiziv
