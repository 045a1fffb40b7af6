#pragma once

#include <json/value.h>

#include <string>

#include "core/common/error.h"
#include "hostdeck/resource.h"

// What the requests carry, and what the operations of the add-on hand to one another. Texts are
// UTF-8 unless they are Common::String.
namespace VizOdiziv::Hostdeck {

// A member that is a text; "" when it is missing. One of another type throws an error that names
// it, and so do the parameters below.
std::string ReadText(const Json::Value& object, const char* name);

// Parameters of requests. A missing one is 0, false, "" or null.
int64_t GetRecoveryPoint(const Json::Value& params);  // a backup, by the time of its creation
bool GetIsEnabled(const Json::Value& params);
bool GetSearchByPrePost(const Json::Value& params);
// Without an empty schedule, which getBackupPlanInfo gives for a paused plan.
Json::Value GetPlan(const Json::Value& params);
std::string GetPanelType(const Json::Value& params);

// A backup by its URI, and the password of its archive.
struct SliceOptions {
    std::string Uri;
    std::string Password;
};
SliceOptions ReadSliceOptions(const Json::Value& params);

// A user of the cloud account.
struct CloudUserInfo {
    static constexpr int32_t kNotGiven = -1000;

    int32_t NotificationsBackup = kNotGiven;
    int32_t NotificationsManagement = kNotGiven;
    int32_t Privileged = kNotGiven;
    std::string Email;
    std::string Login;
    std::string FirstName;
    std::string LastName;
    std::string Uuid;
};
CloudUserInfo ParseCloudUserInfo(const Json::Value& user);

// A protection plan that is to be created or changed.
struct BackupPlanRequest {
    bool UsesPassword() const;   // for the archive
    bool KeepsPassword() const;  // that of the plan: it gives none, and doesn't refuse one
    void AppendNameSuffix(const std::string& suffix) { Name += '-' + suffix; }

    std::string Name = "hostdeck";
    Json::Value Plan = {};
    std::string PanelType = {};
};

// A machine or container that is to be recovered from a backup.
struct RecoverRequest {
    HostdeckResource Resource;
    std::string BackupId = {};
    Common::String ArchivePassword = {};
    Common::String StorageUser = {};
    Common::String StoragePassword = {};
};

// The state of a resource's backups.
class BackupInfo {
public:
    static constexpr int32_t kUnknown = -1, kSucceeded = 0, kRunning = 1, kFailed = 2;

    bool IsInProgress() const {
        return Status == kRunning || (!LastBackup && Status == kUnknown && NextBackup);
    }
    void RecordResult(const Common::Error& error);  // of the last one; a running one stays so
    void Reset();                                   // all but the name and the error

    int32_t Status = kUnknown;
    int64_t LastBackup = 0;  // 0: none
    int64_t NextBackup = 0;
    Common::String Name;
    Common::Error LastError;
};

// What the management server tells of a plan.
struct BackupPlanInfoRecord {
    std::string Id;
    std::string Name;
    Json::Value Schedule;
    Json::Value Cleanup;
    Json::Value Encryption;
};

}  // namespace VizOdiziv::Hostdeck
