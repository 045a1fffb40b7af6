#include "dto/agent_messages.h"
#include "dto/restore.h"
#include "por/construction_registry.h"

// While the module loads, the classes tell the object model how their units are built.
namespace {

template <class... Classes>
bool Register() {
    (Por::RegisterConstructionFunction(Classes::GetTypeName(), Classes::BuildContent), ...);
    return true;
}

using namespace Msp::Agent::Dto;

[[maybe_unused]] const bool registered =
    Register<::Configuration::Option, ::Configuration::OptionSet, ::Configuration::Filter,
             ServerAddress, ZmqConfig, UplinkClientConfig, UplinkServerConfig, UplinkInfo,
             ListenInfo, Msp::Agent::Dto::Configuration, SetRegistrationServerAddressRequest,
             RegisterAgentRequest, RegisterAgentResponse, SetUplinkRequest, SetUplinkResponse,
             UnregisterAgentResponse, CheckCredentialsRequest, CheckCredentialsResponse, Empty,
             ReconnectPeerRequest, CreateBackupAccountRequest, CreateBackupAccountResponse,
             Vuva::Restore::Mapping, Vuva::Restore::Restoration, Vuva::Restore::SliceAccess,
             Vuva::Restore::RestorationSettings, Vuva::Restore::RestoreSpecification,
             Vuva::Restore::Response>();

}  // namespace
