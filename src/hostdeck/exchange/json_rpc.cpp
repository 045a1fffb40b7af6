/*
 * Reads the text of a request into its id, method and parameters, and builds the text of its
 * answer. Parsing happens within the constructor of the request and stops at the first thing that
 * is wrong, which becomes the request's result. The response takes over the id and that result.
 * Its setters for results each start from an empty object and fill in the members that panels
 * read. At the end Serialize writes either the error or the result.
 */
#include "hostdeck/exchange/json_rpc.h"

#include <algorithm>
#include <mutex>

#include "core/common/exception.h"
#include "hostdeck/exchange/exchange_folder.h"
#include "hostdeck/exchange/messages.h"
#include "hostdeck/exchange/methods.h"
#include "hostdeck/json.h"

namespace VizOdiziv::Hostdeck {
namespace {

// What stands in answers and traces of a text that may be of any length.
constexpr size_t kShownText = 64 * 1024;

// More than any panel needs. The largest request could hold so many that they take 100 MB of
// memory, and many customers may ask at once.
constexpr size_t kMostValues = 10'000;

// In JSON a comma or an opening bracket precedes each value but the outermost, or the name that
// the value belongs to, so these can be counted before any memory is spent on parsing.
// {"id":7,"params":{"a":[1,2]}} has five of them and five values within it. Those inside strings
// count as well, so the number may be too high, but not too low. Exactly kMostValues still pass.
bool IsTooLarge(std::span<const char> text) {
    const auto precedes_value = [](char c) { return c == ',' || c == '[' || c == '{'; };
    return text.size() > kLargestRequest ||
           std::ranges::count_if(text, precedes_value) > ptrdiff_t{kMostValues};
}

// Answers whose metadata is larger than this are written one at a time, see Serialize.
constexpr size_t kLargeMetadata = 1 << 20;  // bytes

// Null stands for a number that isn't known.
Json::Value NullIf(bool is_unknown, const Json::Value& value) {
    return is_unknown ? Json::Value() : value;
}

}  // namespace

// Parse also sets the other members while result_ is being initialized. That works because result_
// is declared last: declared before them, it would have its work undone by their own initializers.
JsonRpcRequest::JsonRpcRequest(std::span<const char> text) : result_(Parse(text)) {}

HostdeckError JsonRpcRequest::Parse(std::span<const char> text) {
    Json::Value request;
    // Stands until the text has been parsed, since secrets can't be found in what is no JSON.
    trace_text_ = std::to_string(text.size()) + " bytes";
    if (IsTooLarge(text))
        return {kParseError,
                Common::Format(Messages::RequestTooLarge, kLargestRequest, kMostValues)};
    if (!ParseJson({text.data(), text.size()}, request)) {
        // The span need not end in a null, so the length is always given along.
        const std::string shown(text.data(), std::min(text.size(), kShownText));
        return {kParseError, Common::Format(Messages::CannotParseJsonRpc, shown)};
    }
    // Has to precede the checks below, whose messages quote it.
    trace_text_ = WriteStyledJson(HideSecrets(request), kShownText);
    const auto refuse = [&](int32_t code, Common::MessageId text) {
        return HostdeckError(code, Common::Format(text, trace_text_));
    };

    if (!HasMember(request, "id")) return refuse(kInvalidRequest, Messages::IdAbsent);
    // Read before the other checks, so that their refusals bear the id of the request. What fails
    // earlier is answered with id 0.
    id_ = GetMember(request, "id").asInt();
    if (!HasMember(request, "method")) return refuse(kInvalidRequest, Messages::MethodAbsent);
    const Method* const method = FindMethod(ToText(GetMember(request, "method")));
    if (!method) return refuse(kMethodNotFound, Messages::MethodUndefined);
    if (!HasMember(request, "params")) return refuse(kInvalidRequest, Messages::ParamsAbsent);
    params_ = GetMember(request, "params");
    // Done before the parameters are checked, so that one given as null counts as absent.
    RemoveNulls(params_);
    // The first one that is absent decides the answer. Parameters that the method doesn't list are
    // passed on unchecked.
    for (const auto& [absent, name, other_name] : method->parameters)
        if (!HasMember(params_, name) && !HasMember(params_, other_name))
            return refuse(kInvalidRequest, absent);
    // Set last, so that a request refused above has no method.
    method_ = method;
    return {};
}

// Customers read it, and the logon to a share is the provider's.
void JsonRpcResponse::SetError(HostdeckError error) {
    error.Message = HideSecretsInUris(error.Message, std::string::npos);
    // A result set earlier stays, but Serialize leaves it out as soon as there is an error.
    error_ = std::move(error);
}

// Throws the current exception again to sort it by type, so outside a catch block it would end the
// process.
Common::Error JsonRpcResponse::SetCaughtError(Common::Error failure) {
    try {
        throw;
    } catch (const HostdeckError& error) {
        SetError(error);
        failure.AddReason(error.Error);
    } catch (const Common::Error& error) {
        SetError(HostdeckError(error));
        failure.AddReason(error);
    } catch (...) {
        // The answer is made before the reason is added: the customer reads only the general
        // failure, while the caller gets the details as well.
        SetError(HostdeckError(failure));
        failure.AddReason(Common::ConvertAnyExceptionToError());
    }
    return failure;
}

void JsonRpcResponse::SetRecoveryPoints(const RecoveryPointLocations& locations) {
    SetEmptyResult();
    locations.WriteTo(result_);
}

void JsonRpcResponse::SetMountPaths(const std::vector<std::string>& paths) {
    SetEmptyResult();
    // Made an array at once, so that no paths give [] and not null.
    Json::Value& written = result_["pathes"] = Json::arrayValue;
    for (const std::string& path : paths) written.append(path);
}

void JsonRpcResponse::SetBackupInfo(const BackupInfo& info, bool is_enabled, int32_t progress) {
    // Comes first because it empties the result; further down it would drop the members set here.
    SetBackupProgress(progress);
    result_["name"] = Common::Utf8FromUtf16(info.Name);
    result_["status"] = NullIf(info.Status == BackupInfo::kUnknown, info.Status);
    // A time of 0 stands for none and is written as null, here and in the next line.
    result_["lastBackup"] = NullIf(!info.LastBackup, Json::Int64{info.LastBackup});
    result_["nextBackup"] = NullIf(!info.NextBackup, Json::Int64{info.NextBackup});
    result_["isEnabled"] = is_enabled;
}

void JsonRpcResponse::SetBackupProgress(int32_t progress) {
    SetEmptyResult();
    // Progress 0 is written as 0; only -1 becomes null.
    result_["backupProgress"] = NullIf(progress == -1, progress);
}

void JsonRpcResponse::SetCloudArchivesTotalSize(uint64_t size) {
    SetEmptyResult();
    result_["cloudArchivesTotalSize"] = Json::UInt64{size};
}

void JsonRpcResponse::SetUrl(const std::string& url) {
    SetEmptyResult();
    result_["url"] = url;
}

void JsonRpcResponse::SetCloudGroupInfo(const std::string& usage, const std::string& privileges) {
    SetEmptyResult();
    // Both texts become part of the answer as JSON, not as strings: a usage of {"used":5} gives
    // "usage":{"used":5}. The pairs hold pointers to spare a copy of the texts.
    for (const auto& [name, text] : {std::pair("usage", &usage), {"privileges", &privileges}}) {
        result_[name] = Json::objectValue;
        ParseJson(*text, result_[name]);
    }
}

void JsonRpcResponse::SetCloudUserInfo(const CloudUserInfo& user) {
    SetEmptyResult();
    result_["notifications_backup"] = user.NotificationsBackup;
    result_["notifications_management"] = user.NotificationsManagement;
    result_["privileged"] = user.Privileged;
    result_["email"] = user.Email;
    result_["login"] = user.Login;
    result_["firstname"] = user.FirstName;
    result_["lastname"] = user.LastName;
    result_["uuid"] = user.Uuid;
}

void JsonRpcResponse::SetPermissions(bool run, bool configure) {
    SetEmptyResult();
    result_["backup"]["run"] = run;
    result_["backup"]["configure"] = configure;
}

void JsonRpcResponse::SetBackupPlanInfo(const BackupPlanInfoRecord& plan) {
    SetEmptyResult();
    result_["name"] = plan.Name;
    result_["id"] = plan.Id;
    result_["schedule"] = plan.Schedule;
    result_["cleanup"] = plan.Cleanup;
    result_["encryption"] = plan.Encryption;
}

void JsonRpcResponse::SetInstanceId(const std::string& id) {
    SetEmptyResult();
    result_["id"] = id;
}

void JsonRpcResponse::SetMetadata(const std::string& metadata) {
    SetEmptyResult();
    // Serialize looks for this very name to find out how large the answer is.
    result_["metadata"] = metadata;
}

std::string JsonRpcResponse::Serialize() const {
    // Metadata of 16 MiB needs 250 MB on its way: not for many customers at once.
    static std::mutex metadata_mutex;
    // Taken only for large metadata, so that small answers never wait. It is held until the
    // function returns, and so covers the copy of the result as well as the writing.
    std::unique_lock lock(metadata_mutex, std::defer_lock);
    if (ToText(GetMember(result_, "metadata")).size() > kLargeMetadata) lock.lock();

    Json::Value response;
    response["jsonrpc"] = "2.0";
    response["id"] = id_;
    if (error_.IsOk()) {
        response["result"] = result_;
    } else {
        response["error"]["code"] = error_.Code;
        response["error"]["message"] = Common::Utf8FromUtf16(error_.Message);
    }
    return WriteJson(response);
}

}  // namespace VizOdiziv::Hostdeck
