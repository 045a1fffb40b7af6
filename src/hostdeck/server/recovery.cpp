#include "core/common/tracing.h"
#include "hostdeck/json.h"
#include "hostdeck/server/management_server.h"
#include "hostdeck/server/messages.h"

// Recoveries are plans too: a draft is made, checked, turned into a plan, and that is run.
namespace VizOdiziv::Hostdeck {

using Common::Format;
using Common::TraceTextAtLevel1;

namespace {

constexpr char kDrafts[] = "api/xqv/recovery/plan_drafts";

Json::Value MakeRecoveryDraftJson(const RecoverRequest& request) {
    Json::Value draft;
    if (request.Resource.IsContainer) draft["recoveryType"] = "vm";
    draft["backupId"] = request.BackupId;
    draft["machineId"] = request.Resource.Id;
    return draft;
}

}  // namespace

HostdeckError TransportLayer::Recover(const RecoverRequest& request) {
    std::string draft;
    HostdeckError result = CreateRecoveryPlanDraft(request, draft);
    TraceTextAtLevel1(u"Hostdeck: TransportLayer::Recover: Draft id = {0}", draft);
    if (result.HasError()) return result;

    const std::string path = std::string(kDrafts) + '/' + draft;
    if (request.Resource.IsContainer) {
        result = PutJson(path + "/options", GetValueFromFile("hostdeck_recovery_options.json"));
        if (result.HasError()) return result;
        Json::Value destination;
        destination["destinationKey"] = request.Resource.Id;
        result = PutJson(path + "/vm_destination_existing", destination);
        if (result.HasError()) return result;
    }
    result = ValidateRecoveryPlanDraft(path);
    if (result.HasError()) return result;

    const RestResponse plan = Post(path);
    if (!plan.IsSuccess()) return plan.GetResult();
    Json::Value operation;
    operation["planId"] = ToText(plan["PlanID"]);
    operation["machineId"] = request.Resource.Id;
    TraceTextAtLevel1(u"Hostdeck: TransportLayer::Recover: Plan id = {0}",
                      operation["planId"].asString());
    return PostOnce("api/xqv/recovery/plan_operations/run?machineId=" + request.Resource.Id,
                    operation)
        .GetResult();
}

// The server may ask for the credentials of the location and for the password of the archive. It
// finds both in the profile of its user, so they are stored there before the next try.
HostdeckError TransportLayer::CreateRecoveryPlanDraft(const RecoverRequest& request,
                                                      std::string& draft_id) {
    std::string path = kDrafts;
    if (!request.Resource.IsContainer) path += "?machineId=" + request.Resource.Id;
    for (int tries = 1;; ++tries) {
        const RestResponse response = Post(path, MakeRecoveryDraftJson(request));
        if (response.IsSuccess()) draft_id = ToText(response["DraftID"]);
        const Common::String* missing = nullptr;  // the password that the server asks for
        if (tries == 1 && response.IsAccessDenied() && !request.StorageUser.empty())
            missing = &request.StoragePassword;
        else if (response.IsPasswordRequired())
            missing = &request.ArchivePassword;
        if (!missing) return response.GetResult();
        const auto stored = SetResourceCredentials(request, response.GetJson(), *missing);
        if (stored.HasError()) return stored;
        if (tries == 3) return response.GetResult();
    }
}

HostdeckError TransportLayer::SetResourceCredentials(const RecoverRequest& request,
                                                     const Json::Value& refusal,
                                                     const Common::String& password) {
    const Json::Value& context = GetMember(refusal, "context");
    Json::Value credentials;
    credentials["address"] = ToText(GetMember(context, "resourceAddress"));
    credentials["category"] = ToText(GetMember(context, "resourceType"));
    credentials["password"] = Common::Utf8FromUtf16(password);
    credentials["machineId"] = request.Resource.Id;
    if (request.StorageUser.empty())
        credentials["ignoreUserName"] = "1";
    else
        credentials["userName"] = Common::Utf8FromUtf16(request.StorageUser);
    return Post("api/xqv/user_profiles/current/credentials?machineId=" + request.Resource.Id,
                credentials)
        .GetResult();
}

HostdeckError TransportLayer::ValidateRecoveryPlanDraft(const std::string& path) {
    const RestResponse response = Get(path);
    if (!response.IsSuccess()) return response.GetResult();
    for (const Json::Value& part : response["data"]) {
        const Json::Value& state = GetMember(part, "state");
        if (ToBool(GetMember(state, "isValid"))) continue;
        const Json::Value& issue = GetFirst(GetMember(state, "issues"));
        return {kInternalError, Format(Messages::RecoveryDraftInvalid,
                                       ToText(GetMember(issue, "status", "cause")))};
    }
    return {};
}

}  // namespace VizOdiziv::Hostdeck
