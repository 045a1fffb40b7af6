#pragma once

#include "dto/management_connection.h"

// What the agent and its management side say to each other about the agent's registration. The
// module only declares these messages.
namespace Msp::Agent::Dto {

struct SetRegistrationServerAddressRequest
    : DtoObject<BaseObject, "Msp::Agent::Dto::SetRegistrationServerAddressRequest",
                Field<"PortalAddress", ServerAddress>, Field<"Authentication", Common::Credentials>,
                Field<"RegistrationServerAddress", ServerAddress>> {
    using DtoObject::DtoObject;
};

struct RegisterAgentRequest
    : DtoObject<BaseObject, "Msp::Agent::Dto::RegisterAgentRequest", Field<"AgentAddress", String>,
                Field<"AgentType", String>, Field<"Token", String>,
                Field<"RegistrationAddress", ServerAddress>, Field<"OwnerID", String>,
                Field<"OnPremise", bool>> {
    using DtoObject::DtoObject;
};

struct RegisterAgentResponse : DtoObject<BaseObject, "Msp::Agent::Dto::RegisterAgentResponse",
                                         Field<"AgentID", String>, Field<"Uplink", UplinkInfo>> {
    using DtoObject::DtoObject;
};

struct SetUplinkRequest
    : DtoObject<BaseObject, "Msp::Agent::Dto::SetUplinkRequest", Field<"Uplink", UplinkInfo>> {
    using DtoObject::DtoObject;
};

struct SetUplinkResponse
    : DtoObject<BaseObject, "Msp::Agent::Dto::SetUplinkResponse", Field<"AgentID", String>,
                Field<"ClientZmqPublicKey", String>> {
    using DtoObject::DtoObject;
};

struct UnregisterAgentResponse
    : DtoObject<BaseObject, "Msp::Agent::Dto::UnregisterAgentResponse",
                Field<"Authentication", Common::Credentials>, Field<"Uplink", UplinkInfo>> {
    using DtoObject::DtoObject;
};

struct CheckCredentialsRequest
    : DtoObject<BaseObject, "Msp::Agent::Dto::CheckCredentialsRequest",
                Field<"Address", ServerAddress>, Field<"Credentials", Common::Credentials>> {
    using DtoObject::DtoObject;
};

struct CheckCredentialsResponse
    : DtoObject<BaseObject, "Msp::Agent::Dto::CheckCredentialsResponse", Field<"IsValid", bool>> {
    using DtoObject::DtoObject;
};

struct Empty : DtoObject<BaseObject, "Msp::Agent::Dto::Empty"> {
    using DtoObject::DtoObject;
};

struct ReconnectPeerRequest
    : DtoObject<BaseObject, "Msp::Agent::Dto::ReconnectPeerRequest", Field<"ID", String>> {
    using DtoObject::DtoObject;
};

struct CreateBackupAccountRequest
    : DtoObject<BaseObject, "Msp::Agent::Dto::CreateBackupAccountRequest", Field<"Login", String>,
                Field<"Email", String>> {
    using DtoObject::DtoObject;
};

struct CreateBackupAccountResponse
    : DtoObject<BaseObject, "Msp::Agent::Dto::CreateBackupAccountResponse",
                Field<"UserId", String>> {
    using DtoObject::DtoObject;
};

}  // namespace Msp::Agent::Dto
