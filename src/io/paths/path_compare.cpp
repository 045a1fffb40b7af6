/*
 * Brings both paths to one form and compares the texts. The reduction runs inside the explained
 * call, so a path that can't be reduced makes the comparison fail with CannotComparePaths instead
 * of answering false.
 */
#include "io/paths/path_compare.h"

#include "core/common/explain.h"
#include "core/text/string_utils.h"
#include "io/paths/messages.h"
#include "io/paths/path_resolving.h"

namespace VizOdiziv {

bool ComparePaths(const Common::String& first, const Common::String& second, uint32_t options,
                  Common::Here here) {
    const auto reduce = [&](const Common::String& path) {
        return options & CPO_RESOLVE ? ResolvePath(path, RT_DIRECTORY)
                                     : NormalizeDirectoryPath(path);
    };
    const auto compare = [&] {
        const Common::String reduced = reduce(first);
        const Common::String other = reduce(second);
        // Case is ignored only here, after the reduction: with CPO_RESOLVE each path is still
        // looked up as it is spelled.
        return options & CPO_IGNORE_CASE ? Common::EqualsIgnoreCase(reduced, other)
                                         : reduced == other;
    };
    return Common::Explain({Messages::CannotComparePaths, here}, compare, first, second);
}

}  // namespace VizOdiziv
