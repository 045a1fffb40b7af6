#include "core/text/pattern.h"

namespace Common {

bool MatchLikePattern(const String& text, const String& pattern, char16_t any_run,
                      char16_t any_one) {
    if (pattern.empty()) return true;

    // Only the last run may have to take in more: what stands before it has matched already.
    size_t after_run = String::npos;
    size_t run_end = 0;
    size_t p = 0;
    for (size_t t = 0; t < text.size();) {
        if (p < pattern.size() && pattern[p] == any_run) {
            after_run = ++p;
            run_end = t;
        } else if (p < pattern.size() && (pattern[p] == any_one || pattern[p] == text[t])) {
            ++p;
            ++t;
        } else if (after_run != String::npos) {
            p = after_run;
            t = ++run_end;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of(any_run, p) == String::npos;
}

}  // namespace Common
