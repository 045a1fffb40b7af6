#include "core/uri/archive_uri.h"

namespace Common {

bool SplitArchiveUriFragment(const String& uri, String& before, String& after) {
    const size_t mark = uri.rfind(u'#');
    if (mark == uri.npos || mark == 0 || mark + 1 == uri.size()) return false;
    before = uri.substr(0, mark);
    after = uri.substr(mark + 1);
    return IsArlUri(after);
}

String SelectArchiveUri(const String& uri) {
    String place, archive;
    return SplitArchiveUriFragment(uri, place, archive) ? archive : uri;
}

}  // namespace Common
