#include "core/text/case_mapping.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

namespace Common {
namespace {

// An ICU string over the same units, without a copy.
icu::UnicodeString View(const String& text) {
    return icu::UnicodeString(false, text.data(), static_cast<int32_t>(text.size()));
}

bool Replace(String& text, const icu::UnicodeString& mapped) {
    if (mapped.isBogus()) return false;
    text.assign(mapped.getBuffer(), mapped.length());
    return true;
}

}  // namespace

bool ToUpperCase(String& text) { return Replace(text, View(text).toUpper(icu::Locale::getRoot())); }

bool ToLowerCase(String& text) { return Replace(text, View(text).toLower(icu::Locale::getRoot())); }

}  // namespace Common
