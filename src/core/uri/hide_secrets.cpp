#include "core/uri/hide_secrets.h"

#include "core/uri/uri_escaping.h"

namespace Common {

std::string HideSecretsInUris(std::string_view text, size_t limit) {
    const auto is_separator = [&](size_t position) {
        return position < text.size() && IsPathSeparator(text[position]);
    };
    std::string shown;
    size_t begin = 0;  // of what isn't shown yet
    for (size_t start = 0; (start = text.find(':', start)) != text.npos;) {
        ++start;
        if (!is_separator(start) || !is_separator(start + 1)) continue;
        // The logon may hold all other characters; that of a Windows domain has a backslash.
        const char* const end = text.compare(start, 2, "//") == 0 ? "/\n" : "/\\\n";
        start += 2;
        const std::string_view server = text.substr(start, text.find_first_of(end, start) - start);
        const size_t at = server.rfind('@');
        if (at == server.npos) continue;
        // A sentence may go on from a server to somebody's e-mail address.
        const std::string_view logon = server.substr(0, at);
        if (logon.find(' ') != logon.npos && logon.find(':') == logon.npos) continue;
        shown += text.substr(begin, start - begin);
        shown += kHidden;
        begin = start + at;
    }
    shown += text.substr(begin);
    return shown.substr(0, limit);
}

}  // namespace Common
