#include "network/browsing/computer_identifier.h"

#include <algorithm>

#include "core/common/exception.h"
#include "network/browsing/messages.h"
#include "network/browsing/service_connector.h"

namespace Network {
namespace {

// The services in the versions that both sides know, and the groups that they belong to.
struct Agreement {
    std::vector<ServiceConnector::Service> Services;
    std::vector<uint16_t> Groups;
    AgentAddress Address;
};

Agreement Agree(const ComputerEntry& entry, const AgentAddress& address,
                std::span<const RequestedService> services) {
    if (services.empty()) throw Common::Error(Messages::ProtocolNotSpecified);
    Agreement agreement{.Services = {}, .Groups = {}, .Address = address};
    if (!address.Address) {
        const std::lock_guard lock(entry.Mutex);
        if (entry.Addresses.empty()) throw Common::Error(Messages::AddressNotSpecified);
        agreement.Address = entry.Addresses.back();
    }
    const auto& services_there = agreement.Address.Services;
    for (const RequestedService& service : services) {
        const auto offered = services_there.find(service.Id);
        if (offered == services_there.end()) throw Common::Error(Messages::ServiceUnavailable);
        const auto& [min_version, max_version, group] = offered->second;
        const uint16_t version = std::min(service.MaxVersion, max_version);
        if (version < std::max(service.MinVersion, min_version))
            throw Common::Error(Messages::ServiceVersionUnsupported);
        agreement.Services.push_back({service.Id, version});
        agreement.Groups.push_back(group);
    }
    return agreement;
}

std::shared_ptr<StreamSocket> Connect(const ComputerEntry& entry, const Common::String& host_name,
                                      const Agreement& agreement, bool probe,
                                      ClientAuthProvider* provider,
                                      std::shared_ptr<CheckCertificateCallback> checker) {
    const bool has_local_service = std::ranges::count(agreement.Groups, 0) > 0;
    return ServiceConnector(entry, host_name, agreement.Address, agreement.Services,
                            has_local_service, provider, std::move(checker))
        .Connect(probe);
}

// A channel of the session that all who log on like this share; `connect` gives the stream for a
// new one. It lives as long as its channels.
std::shared_ptr<StreamSocket> OpenChannel(
    ComputerEntry& entry, const Common::String& host_name, const Agreement& agreement,
    const std::function<std::shared_ptr<StreamSocket>()>& connect) {
    const ConstBytes connect_data(reinterpret_cast<const uint8_t*>(agreement.Services.data()),
                                  agreement.Services.size() * sizeof(ServiceConnector::Service));
    const SocketAddress& address = agreement.Address.Address;
    std::unique_lock lock(entry.Mutex);
    std::weak_ptr<Session>& shared =
        entry.Sessions[{host_name, address.ToHostName(), address.GetPort(), entry.UserName,
                        entry.Password, agreement.Groups.front()}];
    std::shared_ptr<Session> session = shared.lock();
    lock.unlock();
    if (session)
        if (auto channel = session->OpenChannel(connect_data, false)) return channel;

    session = CreateSession(connect(), {}, entry.Config.SessionAborter);
    auto channel = session->OpenChannel(connect_data, false);
    if (!channel) throw Common::Error(Messages::ChannelNotCreated);
    lock.lock();
    shared = session;
    return channel;
}

}  // namespace

std::unique_ptr<Common::file_identifier> ComputerIdentifier::Clone() const {
    return std::make_unique<ComputerIdentifier>(*this);
}

Common::String ComputerIdentifier::GetReportedName() const {
    const std::lock_guard lock(entry_->Mutex);
    return entry_->ReportedName;
}

Common::Error ComputerIdentifier::IsProtocolSupported(
    std::span<const RequestedService> services) const {
    return Common::CatchError([&] { Agree(*entry_, address_, services); });
}

Common::Error ComputerIdentifier::ProbeConnection(
    std::span<const RequestedService> services, ClientAuthProvider* provider,
    std::shared_ptr<CheckCertificateCallback> checker) const {
    return Common::CatchError([&] {
        Connect(*entry_, host_name_, Agree(*entry_, address_, services), true, provider,
                std::move(checker));
    });
}

Common::Error ComputerIdentifier::OpenServiceSocket(
    const RequestedService& service, ClientAuthProvider* provider,
    std::shared_ptr<StreamSocket>& socket, uint16_t& version,
    std::shared_ptr<CheckCertificateCallback> checker) const {
    return Common::CatchError([&] {
        const Agreement agreement = Agree(*entry_, address_, {&service, 1});
        const auto connect = [&] {
            return Connect(*entry_, host_name_, agreement, false, provider, std::move(checker));
        };
        socket = agreement.Groups.front() == 0
                     ? connect()
                     : OpenChannel(*entry_, host_name_, agreement, connect);
        version = agreement.Services.front().Version;
    });
}

int CompareComputers(const ComputerIdentifier* left, const ComputerIdentifier* right) {
    if (!left || !right) return (left != nullptr) - (right != nullptr);
    const ComputerEntry& a = *left->GetEntry();
    const ComputerEntry& b = *right->GetEntry();
    if (const int order = a.Name.compare(b.Name)) return order;
    return (a.ServerId > b.ServerId) - (a.ServerId < b.ServerId);
}

}  // namespace Network
