/*
 * Carries out one waiting request, from its file to the written answer. ExecuteRequest takes the
 * file, parses it and looks up the method in kEntries. If the request needs another kind of worker
 * than it waited for, it is given back with that kind and nothing else is done. Otherwise the root
 * is resolved to the machine or a container, the handler's operation fills the response, and the
 * answer is written, for failures too.
 */
#include "hostdeck/exchange/request_task.h"

#include <algorithm>
#include <map>
#include <sstream>

#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/process/command.h"
#include "hostdeck/exchange/exchange_folder.h"
#include "hostdeck/exchange/messages.h"
#include "hostdeck/settings.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::Format;
using Common::String;
using Common::TraceErrorAtLevel4;
using Common::TraceTextAtLevel1;

namespace {

using enum RequestKind;

// What a method is carried out by.
struct Entry {
    Method method;
    const char16_t* name;  // in traces
    // A pointer to a virtual member, so the call reaches the handler's own version.
    HostdeckHandler::Operation HostdeckHandler::*operation;
    // Compared with the kind that the request waited as; if they differ, it goes back to wait as
    // this one.
    RequestKind kind;
    // Null where containers may ask. Otherwise a container's request counts as a quick one, since
    // it only gets this text.
    const char16_t* forbidden = nullptr;  // what containers are told, which may not ask
    bool is_unrepeatable = false;         // must not be carried out twice
};

constexpr bool kUnrepeatable = true;

// Of a request or its failure: a customer may send as many as he likes.
constexpr size_t kLoggedText = 1024;

// A valid method without a row here is answered with the id of the resource, as getInstanceInfo
// is. Any other method therefore needs a row.
constexpr Entry kEntries[] = {
    {Method::GetRecoveryPoints, u"OnGetRecoveryPoints", &HostdeckHandler::GetRecoveryPoints, Slow},
    {Method::Mount, u"OnMount", &HostdeckHandler::Mount, Mount},
    {Method::Unmount, u"OnUMount", &HostdeckHandler::UMount, Mount},
    {Method::UnmountAll, u"OnUMountAll", &HostdeckHandler::UmountAll, Mount},
    {Method::GetBackupInfo, u"OnGetBackupInfo", &HostdeckHandler::GetBackupInfo, Slow},
    {Method::RecoverMachine, u"OnRecoverMachine", &HostdeckHandler::Recover, Slow, nullptr,
     kUnrepeatable},
    {Method::RunBackup, u"OnRunBackup", &HostdeckHandler::RunBackup, Slow, nullptr, kUnrepeatable},
    {Method::GetPermissions, u"OnGetPermissions", &HostdeckHandler::GetPermissions, Quick},
    {Method::ConfigureBackup, u"OnConfigureBackup", &HostdeckHandler::ConfigureBackup, Slow,
     nullptr, kUnrepeatable},
    {Method::ConfigureAAVBPlan, u"OnConfigureAAVBPlan", &HostdeckHandler::ConfigureBackup, Slow,
     nullptr, kUnrepeatable},
    {Method::GetCloudArchivesTotalSize, u"OnGetCloudArchivesTotalSize",
     &HostdeckHandler::GetCloudArchivesTotalSize, Quick},
    {Method::GetBackupPlanInfo, u"OnGetBackupPlanInfo", &HostdeckHandler::GetBackupPlanInfo, Slow},
    {Method::GetBackupProgress, u"OnGetBackupProgress", &HostdeckHandler::GetBackupProgress, Slow},
    {Method::GetBackupConsoleSsoUrl, u"OnGetBackupConsoleSsoUrl",
     &HostdeckHandler::GetBackupConsoleSsoUrl, Slow,
     u"GETBACKUPCONSOLESSOURL forbidden for containers"},
    {Method::GetCloudGroupInfo, u"OnGetCloudGroupInfo", &HostdeckHandler::GetCloudGroupInfo, Slow,
     u"GETCLOUDGROUPINFO forbidden for containers"},
    {Method::GetCloudUserInfo, u"OnGetCloudUserInfo", &HostdeckHandler::GetCloudUserInfo, Slow,
     u"GETCLOUDUSERINFO forbidden for containers"},
    {Method::SetCloudUserInfo, u"OnSetCloudUserInfo", &HostdeckHandler::SetCloudUserInfo, Slow,
     u"SETCLOUDUSERINFO forbidden for containers", kUnrepeatable},
    {Method::GetPanelMetaData, u"OnGetPanelMetaData", &HostdeckHandler::GetPanelMetaData, Slow},
    {Method::EditBackupPlan, u"OnEditBackupPlan", &HostdeckHandler::EditBackupPlan, Slow, nullptr,
     kUnrepeatable},
};

// Two texts for one failure: the first goes to the trace, the second to the panel.
HostdeckError Refuse(const Common::ErrorText& trace, Common::MessageId answer,
                     const std::string& container) {
    TraceErrorAtLevel4(Error(trace, container));
    return {kInternalError, Format(answer, container)};
}

// One that can't be answered stays, but must not be listed again and again.
JsonRpcRequest ParseRequest(const Request& waiting, const RequestFile& file) {
    try {
        // Throws when, for example, the id is a text such as "x" that can't become a number.
        return JsonRpcRequest(file.text);
    } catch (const Json::Exception&) {
        MarkRequestAsBegun(waiting.root, waiting.name, file);
        // Leaves ExecuteRequest as well, so no answer is written.
        throw;
    }
}

// The containers of "prlctl list -o envid,uuid": their UUIDs by their ids.
std::map<std::string, std::string> ParseContainerUuids(const std::string& output) {
    std::map<std::string, std::string> uuids;
    std::istringstream lines(output);
    std::string line;
    std::getline(lines, line);  // the header
    while (std::getline(lines, line)) {
        // From "101  {ab12}" come open = 5 and close = 10, thus the id 101 and the four characters
        // from 6 on, "ab12". Without an opening brace the second search starts at npos and finds
        // nothing, so the line is skipped.
        const size_t open = line.find('{'), close = line.find('}', open);
        std::string container;
        std::istringstream(line) >> container;
        if (close != line.npos) uuids.emplace(container, line.substr(open + 1, close - open - 1));
    }
    return uuids;
}

// The machine or container that the root belongs to.
HostdeckError FindResource(const std::string& root, HostdeckResource& resource) {
    if (root == "/") {
        resource = MakeHostResource(GetMachineManagerInstanceId(), GetCurrentMachineId());
        return {};
    }
    // The last part of the path: "/vz/root/101" gives "101". A path that ends in a slash gives an
    // empty name, which is refused.
    const std::string container = root.substr(root.rfind('/') + 1);
    if (container.empty())
        return Refuse(Messages::ContainerEmpty, Messages::ContainerIdEmpty, container);

    std::string output;
    std::map<std::string, std::string> uuids;
    // Runs for each container request that gets this far. When the command fails, the map stays
    // empty and the container is refused as not found.
    if (Common::RunCommandCaptureOutput(output, "prlctl list -o envid,uuid --vmtype ct") == 0)
        uuids = ParseContainerUuids(output);
    if (!uuids.contains(container))
        return Refuse(Messages::ContainerNotFound, Messages::ContainerIdNotFound, container);
    // Only after the check above, since this operator would add an empty entry for an unknown
    // container.
    std::string uuid = uuids[container];
    // The parameter is an unsigned char because toupper isn't defined for negative values, which a
    // plain char may have.
    std::ranges::transform(uuid, uuid.begin(), [](unsigned char c) { return std::toupper(c); });
    resource = MakePcsResource(uuid, container);
    return {};
}

void Execute(const Entry& entry, HostdeckHandler& handler, const JsonRpcRequest& request,
             const HostdeckResource& resource, JsonRpcResponse& response) {
    const auto trace = [&](const char16_t* event) {
        TraceTextAtLevel1(u"Hostdeck: HostdeckTask::{0}: {1} requestId={2}", entry.name, event,
                          request.GetId());
    };
    trace(u"begin");
    // The operation isn't called at all for a container that may not ask.
    if (resource.IsContainer && entry.forbidden)
        response.SetError({kForbiddenForContainers, entry.forbidden});
    else
        (handler.*entry.operation)(request, resource, response);
    // Not reached when the operation throws: then the trace has a begin without an end, and the
    // failure traced by ExecuteSafely.
    trace(u"end");
}

// A method that throws has failed, and is answered so.
void ExecuteSafely(const Entry& entry, HostdeckHandler& handler, const JsonRpcRequest& request,
                   const HostdeckResource& resource, JsonRpcResponse& response) {
    Error failure(Messages::ErrorInMethod, request.GetMethodName());
    try {
        // Returns from here on success, so that only a caught exception gets to the trace at the
        // end.
        return Execute(entry, handler, request, resource, response);
    } catch (const HostdeckError& error) {
        failure.AddReason(error.Error);
        response.SetError(error);
    } catch (const Error& error) {
        failure.AddReason(error);
        response.SetError(HostdeckError(error));
    } catch (...) {
        // Made before the reason is added, so that the customer doesn't read the details of an
        // unexpected exception. They go to the trace alone.
        response.SetError(HostdeckError(failure));
        failure.AddReason(Common::ConvertAnyExceptionToError());
    }
    TraceErrorAtLevel4(failure);
}

}  // namespace

// Gives the kind that the request turned out to be. The same kind as it waited for means that it
// is done, another one that RequestList::Finish has to let it wait again.
RequestKind ExecuteRequest(const Request& waiting, HostdeckHandler& handler) {
    const auto& [root, name, kind] = waiting;
    const std::optional<RequestFile> file = TakeRequest(root, name);
    // There is nothing to carry out, so it counts as done.
    if (!file) return kind;

    const JsonRpcRequest request = ParseRequest(waiting, *file);
    const bool is_valid = request.GetResult().IsOk();
    const auto entry = std::ranges::find(kEntries, request.GetMethod(), &Entry::method);
    const bool has_operation = is_valid && entry != std::end(kEntries);
    // Judged by the root alone, because the resource isn't known yet and finding it may take a
    // command.
    const bool is_refused = has_operation && entry->forbidden && root != "/";
    // What is invalid, refused or has no operation needs just an answer, and so no slow worker.
    const RequestKind found = has_operation && !is_refused ? entry->kind : Quick;
    // A mount is first taken as Quick, found to be Mount and returned here. Taken again as Mount,
    // it passes. Nothing has been marked, traced or answered before this point, so the second
    // round starts afresh.
    if (found != kind) return found;

    // Cut after the conversion, so the limit counts UTF-16 units and no UTF-8 character is split.
    const String text = Common::Utf16FromUtf8(request.GetTraceText()).substr(0, kLoggedText);
    // For an invalid request it holds the error already, and the block below is skipped.
    JsonRpcResponse response(request);
    if (is_valid) {
        HostdeckResource resource;
        const HostdeckError result = FindResource(root, resource);
        TraceTextAtLevel1(u"Hostdeck: HostdeckTask::StateExec: request '{0}'", text);
        // Without a resource the operation isn't called, and the request isn't marked as begun
        // either.
        if (result.HasError()) {
            response.SetError(result);
        } else if (!has_operation) {
            response.SetInstanceId(resource.InstanceId);  // all that getInstanceInfo asks for
        } else {
            // Marked before the operation starts, so that the mark is there even if the operation
            // never comes to its end.
            if (entry->is_unrepeatable) MarkRequestAsBegun(root, name, *file);
            ExecuteSafely(*entry, handler, request, resource, response);
        }
    }
    if (const HostdeckError& error = response.GetError(); error.HasError()) {
        // The message of a parse error may quote the request itself, where no secrets could be
        // hidden. The trace gets the length instead.
        const String shown = error.Code == kParseError ? text : error.Message;
        TraceErrorAtLevel4(Error(Messages::RequestFailed, shown.substr(0, kLoggedText)));
    }
    WriteAnswer(root, name, *file, response.Serialize());
    return kind;
}

}  // namespace VizOdiziv::Hostdeck
