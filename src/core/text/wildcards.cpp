#include "core/text/wildcards.h"

#include <algorithm>

namespace Common {

bool MatchPattern(std::u16string_view pattern, std::u16string_view text) {
    size_t position = 0;  // in the text; "?" may lead past its end
    bool after_run = false;
    bool escaped = false;
    while (!pattern.empty()) {
        const size_t special = std::min(pattern.find_first_of(u"*?\\"), pattern.size());
        const auto token = pattern.substr(0, std::max<size_t>(special, 1));
        pattern.remove_prefix(token.size());
        if (special == 0 && !escaped) {
            if (token == u"*") after_run = true;
            if (token == u"?") ++position;
            escaped = token == u"\\";
            continue;
        }
        if (after_run) position = text.find(token, position);
        if (position > text.size() || !text.substr(position).starts_with(token)) return false;
        position += token.size();
        after_run = escaped = false;
    }
    return after_run ? position <= text.size() : position == text.size();
}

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
