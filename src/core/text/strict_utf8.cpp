#include "core/text/strict_utf8.h"

#include "core/common/error.h"
#include "core/text/messages.h"

namespace Common {

String ConvertFromUtf8(const std::string& text) {
    String converted;
    if (!ConvertUtf8ToUtf16(converted, text.data(), text.size()))
        throw Error(Messages::TextFromUtf8Failed);
    return converted;
}

}  // namespace Common

namespace VizOdiziv {

Common::String ConvertFromUtf8(const std::string& text) {
    Common::String converted;
    if (!Common::ConvertUtf8ToUtf16(converted, text.data(), text.size()))
        throw Common::Error(Messages::Utf8ToUcs2Failed);
    return converted;
}

}  // namespace VizOdiziv
