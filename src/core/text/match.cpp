#include "core/text/match.h"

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

}  // namespace Common
