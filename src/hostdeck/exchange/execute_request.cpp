/*
 * Takes one waiting request from its file to its answer. ExecuteRequest reads and parses the file,
 * works out the kind of the request and gives up at once if the caller expected another. CarryOut
 * then finds the machine or container, marks what may run only once, and calls the handler under
 * the shared lock. Errors on the way mostly become part of the response; an exception that gets
 * out of here before the answer is written leaves the request in its folder.
 */
#include "hostdeck/exchange/execute_request.h"

#include <boost/algorithm/string/replace.hpp>

#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/text/string_utils.h"
#include "hostdeck/containers.h"
#include "hostdeck/exchange/exchange_folder.h"
#include "hostdeck/exchange/messages.h"
#include "hostdeck/messages.h"
#include "hostdeck/settings.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::Format;
using Common::String;
using Common::TraceErrorAtLevel4;
using Common::TraceTextAtLevel1;

namespace {

using enum RequestKind;

// Of a request or its failure: a customer may send as many as he likes.
constexpr size_t kLoggedText = 1024;

// The log and the panel get different texts about the same container: `trace` goes to the log,
// `answer` into the response.
HostdeckError Refuse(const Common::ErrorText& trace, Common::MessageId answer,
                     const std::string& container) {
    TraceErrorAtLevel4(Error(trace, container));
    return {kInternalError, Format(answer, container)};
}

// Nothing for one that can't be answered. It stays, but must not be listed again and again.
std::optional<JsonRpcRequest> ParseRequest(const Request& waiting, const RequestFile& file) {
    try {
        return JsonRpcRequest(file.text);
    } catch (const Json::Exception&) {
        TraceErrorAtLevel4(Common::ConvertAnyExceptionToError());
        MarkRequest(waiting.root, waiting.name, file, RequestMark::Unanswerable);
        return std::nullopt;
    }
}

// The machine or container that the root belongs to.
HostdeckError FindResource(const std::string& root, HostdeckResource& resource) {
    if (root == "/") {
        try {
            resource = MakeHostResource(GetMachineManagerInstanceId(), GetCurrentMachineId());
            return {};
        } catch (const Error& error) {
            // Thrown on through ExecuteRequest, so no answer is written. CarryOut hasn't marked
            // the request yet, so it can be listed and tried again.
            if (IsSettingMissing(error)) throw;  // the machine gets its ids later
            return HostdeckError(Error(Messages::CannotReadSettings).AddReason(error));
        }
    }
    const std::string container = GetContainerId(root);
    if (container.empty())
        return Refuse(Messages::ContainerEmpty, Messages::ContainerIdEmpty, container);

    // May take as long as the tool is allowed to, so CarryOut calls this before it takes the
    // handler's lock.
    const auto uuids = ListContainerUuids();
    if (!uuids) return HostdeckError(Error(Messages::ContainersNotListed));
    const auto found = uuids->find(container);
    if (found == uuids->end())
        return Refuse(Messages::ContainerNotFound, Messages::ContainerIdNotFound, container);
    resource = MakeContainerResource(found->second, container);
    return {};
}

// Traces write "UMount" for "unmount".
std::string GetTracedName(std::string method) {
    // "unmount" becomes "UMount"; for "mount" nothing is replaced and the capital below gives
    // "Mount".
    boost::replace_first(method, "unm", "UM");
    method[0] = static_cast<char>(std::toupper(method[0]));
    return method;
}

void Execute(HostdeckHandler& handler, const JsonRpcRequest& request,
             const HostdeckResource& resource, JsonRpcResponse& response) {
    const Method& method = *request.GetMethod();
    const auto trace = [&](const char16_t* event) {
        TraceTextAtLevel1(u"Hostdeck: HostdeckTask::On{0}: {1} requestId={2}",
                          GetTracedName(method.name), event, request.GetId());
    };
    trace(u"begin");
    // Checked before the operation is looked at, so the handler is never called for a container
    // with such a method. A method without an operation is answered with the instance's id alone.
    if (resource.IsContainer && method.only_machine) {
        const String name = Common::ToUpper(Common::Utf16FromUtf8(method.name));
        response.SetError(
            {kForbiddenForContainers, Format(Messages::ForbiddenForContainers, name)});
    } else if (method.operation) {
        (handler.*method.operation)(request, resource, response);
    } else {
        response.SetInstanceId(resource.InstanceId);
    }
    trace(u"end");
}

// A method that throws has failed, and is answered so.
void ExecuteSafely(HostdeckHandler& handler, const JsonRpcRequest& request,
                   const HostdeckResource& resource, JsonRpcResponse& response) {
    // Nothing may escape here: CarryOut still has to see whether the agent stops, and the panel
    // needs its answer. In the trace such a method has a "begin" but no "end".
    try {
        Execute(handler, request, resource, response);
    } catch (...) {
        const Error failure(Messages::ErrorInMethod, request.GetMethod()->name);
        TraceErrorAtLevel4(response.SetCaughtError(failure));
    }
}

HostdeckError MakeMayHaveBegun(const Method& method) {
    return {kMayHaveBegun, Format(Messages::MayHaveBegun, method.name)};
}

// A valid request. False when the agent stops and the request has to wait for its next start.
bool CarryOut(const Request& waiting, const RequestFile& file, HandlerAccess& access,
              const JsonRpcRequest& request, JsonRpcResponse& response) {
    const Method& method = *request.GetMethod();
    HostdeckResource resource;
    const HostdeckError result = FindResource(waiting.root, resource);
    if (result.HasError()) {
        response.SetError(result);
        return true;
    }
    // The mark comes before the lock, which holds up the agent's stop: the folder's disk may hang.
    // A stop between them leaves a mark on what hasn't begun, and the panel looks for itself.
    if (access.stop.stop_requested()) return false;
    // Without the mark, a request cut short by a kill would look new at the next start and run
    // twice. Other methods go unmarked and simply run again.
    if (method.only_once) MarkRequest(waiting.root, waiting.name, file, RequestMark::Begun);

    // Shared, so that requests can run side by side, while a thread that wants the mutex for
    // itself waits for them. The stop is looked at again because it may have come during the mark
    // or the wait, and the handler may be gone by now.
    const std::shared_lock lock(access.mutex);
    if (access.stop.stop_requested()) return false;
    ExecuteSafely(access.handler, request, resource, response);
    if (!access.stop.stop_requested()) return true;
    // Which may have spoilt the result.
    const bool has_failed = response.GetError().HasError();
    // After a stop, a success of an only_once method is answered as it is and its failure as
    // kMayHaveBegun. Of the others, a failed Mount is answered with its error; the rest, a Mount
    // that succeeded included, give false and wait for the next start.
    if (method.only_once && has_failed) response.SetError(MakeMayHaveBegun(method));
    return method.only_once || (method.kind == Mount && has_failed);
}

}  // namespace

RequestKind ExecuteRequest(const Request& waiting, HandlerAccess& access) {
    const auto& [root, name, kind] = waiting;
    const std::optional<RequestFile> file = TakeRequest(root, name);
    // Gone, or a directory: there is nothing to answer, and the caller's own kind tells it that no
    // other turn is needed.
    if (!file) return kind;
    const std::optional<JsonRpcRequest> request = ParseRequest(waiting, *file);
    if (!request) return kind;

    const Method* const method = request->GetMethod();
    const bool is_refused = !method || (method->only_machine && root != "/");
    const bool has_begun = method && method->only_once && file->has_begun;
    // What is answered without running its method is Quick, whatever the method's kind. A Mount
    // that waits as Quick is given back as Mount, untouched; if it had only_machine and came from
    // a container, it would be refused right here.
    const RequestKind found = is_refused || has_begun ? Quick : method->kind;
    if (found != kind) return found;

    // Cut after the conversion, so that the limit can't split a UTF-8 sequence.
    const String text = Common::Utf16FromUtf8(request->GetTraceText()).substr(0, kLoggedText);
    if (method) TraceTextAtLevel1(u"Hostdeck: HostdeckTask::StateExec: request '{0}'", text);
    JsonRpcResponse response(*request);
    // A request without a known method goes on with the response as it was made from the request.
    // When CarryOut gives false, the file stays and nothing is written.
    if (has_begun)
        response.SetError(MakeMayHaveBegun(*method));
    else if (method && !CarryOut(waiting, *file, access, *request, response))
        return kind;
    if (const HostdeckError& error = response.GetError(); error.HasError()) {
        const String shown = error.Code == kParseError ? text : error.Message;
        TraceErrorAtLevel4(Error(Messages::RequestFailed, shown.substr(0, kLoggedText)));
    }
    if (WriteAnswer(root, name, *file, response.Serialize())) return kind;
    response.SetError({kInternalError, Format(Messages::AnswerNotWritten)});
    // The first try has already deleted the request, so there is nothing to come back to: if this
    // shorter answer doesn't fit either, the panel gets none.
    WriteAnswer(root, name, *file, response.Serialize());
    return kind;
}

}  // namespace VizOdiziv::Hostdeck
