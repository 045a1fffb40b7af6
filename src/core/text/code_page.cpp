#include "core/text/code_page.h"

#include <unicode/ucnv.h>
#include <unicode/unistr.h>

#include <cstring>

#include "core/common/message_catalogue.h"
#include "core/text/messages.h"

namespace Common {

bool OemToUtf16(String& out, const char* text, size_t size) {
    UErrorCode error = U_ZERO_ERROR;
    const std::string code_page = WideToAscii(GetMessageText(Messages::OemCodePage));
    const icu::LocalUConverterPointer converter(ucnv_open(code_page.c_str(), &error));

    error = U_ZERO_ERROR;  // in place of a missing converter ICU takes its default one
    const icu::UnicodeString converted(text, static_cast<int32_t>(strnlen(text, size)),
                                       converter.getAlias(), error);
    out.clear();
    if (U_FAILURE(error)) return false;
    out.assign(converted.getBuffer(), converted.length());
    return true;
}

}  // namespace Common
