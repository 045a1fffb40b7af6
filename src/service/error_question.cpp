#include "service/error_question.h"

#include <sstream>

#include "core/common/messages.h"
#include "core/common/safe_assert.h"
#include "core/text/format.h"

namespace VizOdiziv {

using Common::ToUtf16String;

Core::NamedTexts ConvertErrorToMessage(const Common::Error& error, uint32_t actions) {
    const Common::String code = ToUtf16String(error.GetCode());
    Core::NamedTexts message = {{"Target", u"Messenger"},
                                {"Title", Common::Format(Messages::Error)},
                                {"Message", error.GetMessage()},
                                {"Actions", ToUtf16String(actions)},
                                {"Code", code},
                                {"Event", code}};
    if (const Common::Error reason = error.GetReason(); reason.GetCode() != 0)
        message["Details"] = reason.GetMessage();
    return message;
}

void MakeResponseMessage(uint32_t response, Core::NamedTexts& message) {
    message["Response"] = ToUtf16String(response);
}

uint32_t ConvertResponse(const Core::NamedTexts& message) {
    const auto found = message.find("Response");
    if (found == message.end()) {
        SAFE_ASSERT(!"Bad format of response!");
        return 0;
    }
    uint32_t response = 0;
    std::istringstream(Common::WideToAscii(found->second.c_str())) >> response;
    return response;
}

}  // namespace VizOdiziv
