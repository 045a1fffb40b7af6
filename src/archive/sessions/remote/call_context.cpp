/*
 * Answers what the work on a remote call asks of its context, though no user is there. Questions
 * get a fixed answer, and the versions of the call are given as properties. What would need a user
 * or a handler is refused: by an exception, a returned error or a mere trace.
 */
#include "archive/sessions/remote/call_context.h"

#include "core/common/tracing.h"
#include "io/messages.h"
#include "service/error_question.h"

namespace VizOdiziv {

using Common::Error;

constexpr uint32_t kDefaultResponse = 0x20000;

void SimpleOperationalContext::GetProperties(Core::NamedTexts& properties) const {
    properties = {{"RequestFormatVersion", Common::ToUtf16String(format_version_)},
                  {"RequestContentVersion", Common::ToUtf16String(content_version_)}};
}

const Core::UserInfo& SimpleOperationalContext::GetUserInfo() const {
    throw Error(Messages::StreamOperationNotSupported);
}

Error SimpleOperationalContext::HandleEvent(const Core::NamedTexts&, uint32_t& answer,
                                            Core::NamedTexts& response) {
    // The event isn't looked at. The empty error tells the asker that the question was answered.
    answer = 0;
    MakeResponseMessage(kDefaultResponse, response);
    return {};
}

void SimpleOperationalContext::SetProgress(const Core::OperationalProgress&) {
    throw Error(Messages::StreamOperationNotSupported);
}

void SimpleOperationalContext::SetOperationalHandler(std::shared_ptr<Core::OperationalHandler>) {
    Common::TraceErrorAtLevel1(Error(Messages::StreamOperationNotSupported));
}

Error SimpleOperationalContext::AddSessionHandler(void*, void*) {
    return Error(Messages::StreamOperationNotSupported);
}

}  // namespace VizOdiziv
