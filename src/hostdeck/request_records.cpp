#include "hostdeck/request_records.h"

#include <algorithm>
#include <functional>

#include "hostdeck/json.h"
#include "hostdeck/messages.h"
#include "por/for_each.h"
#include "por/utils.h"

namespace VizOdiziv::Hostdeck {
namespace {

using Common::String;

template <class Convert>
auto Read(const Json::Value& object, const char* name, Convert convert) {
    try {
        return std::invoke(convert, GetMember(object, name));
    } catch (const Json::Exception& error) {
        throw Common::Error(Messages::WrongValue, name, error.what());
    }
}

int32_t GetNumberOr(const Json::Value& object, const char* name, int32_t missing) {
    return HasMember(object, name) ? Read(object, name, &Json::Value::asInt) : missing;
}

// Whether the test holds for the texts of a pair.
template <class Test>
bool AnyPair(const Por::ConstUnit& pairs, Test test) {
    if (!pairs.Exists()) return false;
    return Por::AnyOf(pairs.GetArray(), [&](const Por::View::Unit& pair) {
        const auto text = [&](const char* name) {
            const Por::View::Property* property = Por::Util::FindProperty(pair, name);
            return property ? Por::Util::GetValueOr<String>(property->Unit(), {}) : String();
        };
        return test(text("first"), text("second"));
    });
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
const Json::Value& GetPlan(const Json::Value& params) { return GetMember(params, "plan"); }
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
    const Json::Value& protection = GetMember(GetMember(Plan, "options"), "archiveProtection");
    return ToBool(GetMember(GetMember(protection, "value"), "usePassword"));
}

void BackupInfo::RecordResult(const Common::Error& error) {
    LastError = error;
    if (Status != kRunning) Status = error ? kFailed : kSucceeded;
}

void BackupInfo::Reset() {
    Status = kUnknown;
    LastBackup = NextBackup = 0;
}

Por::ConstUnit FindItemByCreationTime(const std::vector<Por::ConstUnit>& rows, int64_t time) {
    const auto found = std::ranges::find_if(rows, [&](const Por::ConstUnit& row) {
        return row["Attributes"]["CreationTime"].GetValue<int64_t>(0) == time;
    });
    return found == rows.end() ? Por::ConstUnit() : *found;
}

String GetMetaValue(const Por::ConstUnit& pairs, const String& key) {
    String value;
    AnyPair(pairs, [&](const String& first, const String& second) {
        if (first != key) return false;
        value = second;
        return true;
    });
    return value;
}

bool HasMetaPair(const Por::ConstUnit& pairs, const String& key, const String& value) {
    return AnyPair(pairs, [&](const String& first, const String& second) {
        return first == key && second == value;
    });
}

bool IsInArchive(const Por::ConstUnit& row, const String& uri) {
    return GetMetaValue(row[".Attributes.MetaInformation"], u"slice-stream-name") == uri;
}

bool HasSupportedPanel(const std::set<std::string>& applications) {
    return std::ranges::any_of(std::initializer_list<const char*>{"Plesk", "cPanel", "DirectAdmin",
                                                                  "VirtualMin", "ISPManager"},
                               [&](const char* panel) { return applications.contains(panel); });
}

}  // namespace VizOdiziv::Hostdeck
