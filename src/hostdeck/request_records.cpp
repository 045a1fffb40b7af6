#include "hostdeck/request_records.h"

#include <functional>

#include "hostdeck/json.h"
#include "hostdeck/messages.h"

namespace VizOdiziv::Hostdeck {
namespace {

template <class Convert>
auto Read(const Json::Value& object, const char* name, Convert convert) {
    try {
        return std::invoke(convert, GetMember(object, name));
    } catch (const Json::Exception& error) {
        throw Common::Error(Messages::WrongValue, name, error.what());
    }
}

int32_t GetNumberOr(const Json::Value& object, const char* name, int32_t missing) {
    return GetMember(object, name).isNull() ? missing : Read(object, name, &Json::Value::asInt);
}

}  // namespace

std::string ReadText(const Json::Value& object, const char* name) {
    return Read(object, name, ToText);
}

int64_t GetRecoveryPoint(const Json::Value& params) {
    return Read(params, "recoveryPoint", &Json::Value::asInt64);
}
bool GetIsEnabled(const Json::Value& params) { return ToBool(GetMember(params, "isEnabled")); }
bool GetSearchByPrePost(const Json::Value& params) {
    return ToBool(GetMember(params, "searchByPrePost"));
}
Json::Value GetPlan(const Json::Value& params) {
    Json::Value plan = GetMember(params, "plan");
    if (GetMember(plan, "scheme", "schedule") == "") {
        plan["scheme"]["schedule"] = Json::Value();
        RemoveNulls(plan);
    }
    return plan;
}
std::string GetPanelType(const Json::Value& params) { return ReadText(params, "panelType"); }

SliceOptions ReadSliceOptions(const Json::Value& params) {
    return {ReadText(params, "sliceURI"), ReadText(params, "password")};
}

CloudUserInfo ParseCloudUserInfo(const Json::Value& user) {
    return {
        GetNumberOr(user, "notifications_backup", CloudUserInfo::kNotGiven),
        GetNumberOr(user, "notifications_management", CloudUserInfo::kNotGiven),
        GetNumberOr(user, "privileged", CloudUserInfo::kNotGiven),
        ReadText(user, "email"),
        ReadText(user, "login"),
        ReadText(user, "firstname"),
        ReadText(user, "lastname"),
        ReadText(user, "uuid"),
    };
}

bool BackupPlanRequest::UsesPassword() const {
    return ToBool(GetMember(Plan, "options", "archiveProtection", "value", "usePassword"));
}

bool BackupPlanRequest::KeepsPassword() const {
    const Json::Value& value = GetMember(Plan, "options", "archiveProtection", "value");
    const Json::Value& password = GetMember(value, "password");
    return (UsesPassword() || !HasMember(value, "usePassword")) &&
           (password.isNull() || password == "");
}

void BackupInfo::RecordResult(const Common::Error& error) {
    LastError = error;
    if (Status != kRunning) Status = error ? kFailed : kSucceeded;
}

void BackupInfo::Reset() {
    Status = kUnknown;
    LastBackup = NextBackup = 0;
}

}  // namespace VizOdiziv::Hostdeck
