#include "core/uri/hide_secrets.h"

namespace Common {

std::string HideSecretsInUris(std::string_view text) {
    constexpr size_t kShownText = 1024;
    std::string shown;
    size_t begin = 0;  // of what isn't shown yet
    for (size_t start = 0; (start = text.find("://", start)) != text.npos;) {
        start += 3;
        const std::string_view server =
            text.substr(start, text.find_first_of("/?# \t\n\"", start) - start);
        const size_t at = server.rfind('@');
        if (at == server.npos) continue;
        shown += text.substr(begin, start - begin);
        shown += kHidden;
        begin = start + at;
    }
    shown += text.substr(begin);
    return shown.substr(0, kShownText);
}

}  // namespace Common
