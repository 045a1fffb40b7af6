#pragma once

#include "dto/credentials.h"
#include "dto/option.h"

// How the agent is connected to its management side.
namespace Msp::Agent::Dto {

using Common::String;
using Por::BaseObject;
using Por::DtoObject;
using Por::Field;
using Por::List;
using Por::Role;

struct ServerAddress
    : DtoObject<BaseObject, "Msp::Agent::Dto::ServerAddress", Field<"Address", String>,
                Field<"Alternatives", List>, Field<"Port", uint32_t>> {
    using DtoObject::DtoObject;

    std::string Address() { return Get<std::string>("Address"); }  // in UTF-8; may be a URL
    uint32_t Port() { return Get<uint32_t>("Port"); }
};

// The key pair of the message transport.
struct ZmqConfig : DtoObject<BaseObject, "Msp::Agent::Dto::ZmqConfig",
                             Field<"ZmqPublicKey", String>, Field<"ZmqPrivateKey", String>> {
    using DtoObject::DtoObject;
};

struct UplinkClientConfig
    : DtoObject<BaseObject, "Msp::Agent::Dto::UplinkClientConfig", Field<"AgentID", String>,
                Field<"ServerAddress", Dto::ServerAddress>, Field<"ServerZmqPublicKey", String>,
                Field<"ClientZmq", ZmqConfig>, Field<"SessionType", String>,
                Field<"IsSuspended", bool>> {
    using DtoObject::DtoObject;
};

struct UplinkServerConfig
    : DtoObject<BaseObject, "Msp::Agent::Dto::UplinkServerConfig",
                Field<"ListenAddress", ServerAddress>, Field<"ServerZmq", ZmqConfig>,
                Field<"SessionType", String>, Field<"WorkersCount", uint32_t>> {
    using DtoObject::DtoObject;
};

// The connection to the management server.
struct UplinkInfo : DtoObject<BaseObject, "Msp::Agent::Dto::UplinkInfo",
                              Field<"Address", ServerAddress>, Field<"ZmqPublicKey", String>,
                              Field<"SessionType", String>, Field<"IsSuspended", bool>> {
    using DtoObject::DtoObject;

    ServerAddress Address() { return Get<ServerAddress>("Address"); }
};

// The endpoint on which the agent listens.
struct ListenInfo
    : DtoObject<BaseObject, "Msp::Agent::Dto::ListenInfo", Field<"Address", ServerAddress>,
                Field<"SessionType", String>, Field<"WorkersCount", uint32_t>> {
    using DtoObject::DtoObject;
};

struct Configuration
    : DtoObject<::Configuration::Option, "Msp::Agent::Dto::Configuration", Role<"CopyableToMedia">,
                Field<"PortalAddress", ServerAddress>, Field<"RegistrationServer", ServerAddress>,
                Field<"Authentication", Common::Credentials>, Field<"AgentID", String>,
                Field<"AgentSecret", String>, Field<"Zmq", ZmqConfig>, Field<"Uplink", UplinkInfo>,
                Field<"Listening", ListenInfo>, Field<"Timestamp", String>> {
    using DtoObject::DtoObject;

    ServerAddress RegistrationServer() { return Get<ServerAddress>("RegistrationServer"); }
    Common::Credentials Authentication() {  // at the registration server
        return Get<Common::Credentials>("Authentication");
    }
    UplinkInfo Uplink() { return Get<UplinkInfo>("Uplink"); }
};

}  // namespace Msp::Agent::Dto
