#pragma once

#include "core/common/message_id.h"
#include "hostdeck/exchange/json_rpc.h"
#include "hostdeck/exchange/request_list.h"
#include "hostdeck/resource.h"

namespace VizOdiziv::Hostdeck {

// Carries out the requests of panels. A method fails by setting the response's error, or by
// throwing. Several threads call it at once.
class HostdeckHandler {
public:
    using Operation = void(const JsonRpcRequest& request, const HostdeckResource& resource,
                           JsonRpcResponse& response);

    virtual ~HostdeckHandler() = default;
    virtual Operation GetRecoveryPoints = 0;
    virtual Operation Mount = 0;
    virtual Operation UMount = 0;
    virtual Operation UmountAll = 0;
    virtual Operation Recover = 0;
    virtual Operation GetPermissions = 0;
    virtual Operation RunBackup = 0;
    virtual Operation GetBackupInfo = 0;
    virtual Operation GetBackupProgress = 0;
    virtual Operation GetBackupPlanInfo = 0;
    virtual Operation ConfigureBackup = 0;
    virtual Operation GetCloudArchivesTotalSize = 0;
    virtual Operation GetBackupConsoleSsoUrl = 0;
    virtual Operation GetCloudGroupInfo = 0;
    virtual Operation GetCloudUserInfo = 0;
    virtual Operation SetCloudUserInfo = 0;
    virtual Operation GetPanelMetaData = 0;
    virtual Operation EditBackupPlan = 0;
};

// What a panel may ask for.
struct Method {
    struct Parameter {
        Common::MessageId absent;  // the answer when it has neither of the names
        const char* name;
        const char* other_name = name;
    };

    const char* name;
    HostdeckHandler::Operation HostdeckHandler::*operation;  // null: gives the resource's id
    RequestKind kind;
    std::initializer_list<Parameter> parameters = {};  // those that have to be there
    bool only_once = false;                            // must not be carried out twice
    bool only_machine = false;                         // containers may not ask
};

// Null when there is none: then json_rpc.cpp answers with kMethodNotFound.
const Method* FindMethod(const std::string& name);

}  // namespace VizOdiziv::Hostdeck
