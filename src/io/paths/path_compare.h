#pragma once

#include "core/common/source_location.h"
#include "core/text/utf16.h"

namespace VizOdiziv {

enum ComparePathsOptions : uint32_t {
    CPO_IGNORE_CASE = 1,
    CPO_RESOLVE = 2,  // both must be there, as directories reached without links
};

// Whether two paths name the same directory. By default only the texts decide: "a/../b" is "b",
// but a symbolic link is not its target.
bool ComparePaths(const Common::String& first, const Common::String& second, uint32_t options = 0,
                  Common::Here here = {});

}  // namespace VizOdiziv
