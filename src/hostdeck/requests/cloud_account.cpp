#include "core/common/tracing.h"
#include "hostdeck/addon.h"

// What panels show of the customer's cloud account.
namespace VizOdiziv::Hostdeck {

using Common::TraceTextAtLevel1;

void HostdeckAddon::GetCloudArchivesTotalSize(const JsonRpcRequest&,
                                              const HostdeckResource& resource,
                                              JsonRpcResponse& response) {
    response.SetCloudArchivesTotalSize(catalogue_.GetCloudArchivesTotalSize(resource));
    TraceTextAtLevel1(u"Hostdeck: GetCloudArchivesTotalSize response='{0}'", response.Serialize());
}

void HostdeckAddon::GetBackupConsoleSsoUrl(const JsonRpcRequest&, const HostdeckResource&,
                                           JsonRpcResponse& response) {
    std::string url;
    response.SetError(transport_.GetBackupConsoleSsoUrl(url));
    TraceTextAtLevel1(u"Hostdeck: GetBackupConsoleSsoUrl response='{0}'", response.Serialize());
    response.SetUrl(url);  // only now: whoever has it is logged in
}

void HostdeckAddon::GetCloudGroupInfo(const JsonRpcRequest&, const HostdeckResource&,
                                      JsonRpcResponse& response) {
    std::string usage, privileges;
    response.SetError(transport_.GetCloudGroupInfo(usage, privileges));
    response.SetCloudGroupInfo(usage, privileges);
    TraceTextAtLevel1(u"Hostdeck: GetCloudGroupInfo response='{0}'", response.Serialize());
}

void HostdeckAddon::GetCloudUserInfo(const JsonRpcRequest&, const HostdeckResource&,
                                     JsonRpcResponse& response) {
    CloudUserInfo user;
    response.SetError(transport_.GetCloudUserInfo(user));
    response.SetCloudUserInfo(user);
    TraceTextAtLevel1(u"Hostdeck: GetCloudUserInfo response='{0}'", response.Serialize());
}

void HostdeckAddon::SetCloudUserInfo(const JsonRpcRequest& request, const HostdeckResource&,
                                     JsonRpcResponse& response) {
    response.SetError(transport_.SetCloudUserInfo(ParseCloudUserInfo(request.GetParams())));
    TraceTextAtLevel1(u"Hostdeck: SetCloudUserInfo response='{0}'", response.Serialize());
}

}  // namespace VizOdiziv::Hostdeck
