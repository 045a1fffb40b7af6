#include "dto/registration_messages.h"
#include "dto/restore_request.h"

namespace {

using namespace Msp::Agent::Dto;

[[maybe_unused]] const bool registered = Por::RegisterDtoObjects<
    ::Configuration::Option, ::Configuration::OptionSet, ::Configuration::Filter, ServerAddress,
    ZmqConfig, UplinkClientConfig, UplinkServerConfig, UplinkInfo, ListenInfo,
    Msp::Agent::Dto::Configuration, SetRegistrationServerAddressRequest, RegisterAgentRequest,
    RegisterAgentResponse, SetUplinkRequest, SetUplinkResponse, UnregisterAgentResponse,
    CheckCredentialsRequest, CheckCredentialsResponse, Empty, ReconnectPeerRequest,
    CreateBackupAccountRequest, CreateBackupAccountResponse, Vuva::Restore::Mapping,
    Vuva::Restore::Restoration, Vuva::Restore::SliceAccess, Vuva::Restore::RestorationSettings,
    Vuva::Restore::RestoreSpecification, Vuva::Restore::Response>();

}  // namespace
