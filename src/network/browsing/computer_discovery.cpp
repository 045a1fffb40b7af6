#include "network/browsing/computer_discovery.h"

#include <netinet/in.h>

#include <algorithm>

#include "network/browsing/messages.h"
#include "network/sockets/connected_socket.h"
#include "network/sockets/logon_messages.h"

namespace Network {
namespace {

constexpr int kUdpAttempts = 2;
constexpr std::chrono::milliseconds kUdpWait(500);

constexpr uint16_t kBrowseFrame = 3;

// Anybody can announce any number of computers, from any number of addresses. Beyond this one only
// those count that were asked.
constexpr size_t kMaxAddresses = 4096;

// The query over TCP: u16 length, query. The answer: u8 found, u16 length, reply.
std::optional<BrowseReply> AskOverTcp(std::shared_ptr<StreamSocket> socket) {
    Connection connection(std::move(socket));
    std::vector<uint8_t> query{kBrowseQuery.size(), 0};
    query.insert(query.end(), kBrowseQuery.begin(), kBrowseQuery.end());
    if (!connection.SetNoDelay(true)) return std::nullopt;

    const auto answer = AskPeer(connection, kBrowseFrame, query);
    if (!answer || answer->size() < 3) return std::nullopt;
    const ConstBytes body = *answer, reply = body.subspan(3);
    const bool is_found = body[0];
    if (!is_found || reply.size() != ReadU16(body, 1)) return std::nullopt;
    return ParseBrowseReply(reply);
}

}  // namespace

ComputerDiscovery::ComputerDiscovery(const ComputerBrowserConfig& config) : config_(config) {
    // An answer from port 0 would be a forged one.
    const bool uses_udp = config.ServerUDPPort && config.ServerUDPPort != kNoUdpBrowsing &&
                          config.ClientUDPPort != kNoUdpBrowsing;
    if (uses_udp) BindBrowseSocket();
}

// Only the agreed port hears announcements. Another program may have it.
void ComputerDiscovery::BindBrowseSocket() {
    socket_.emplace(config_.MulticastGroups,
                    [this](const Datagram& datagram) { OnDatagram(datagram); });
    for (const int family : {AF_INET6, AF_INET}) {
        if (config_.ClientUDPPort && socket_->Open(family, config_.ClientUDPPort))
            return socket_->JoinGroups();
        if (socket_->Open(family, 0)) return;
    }
    socket_.reset();
}

std::optional<ComputerDiscovery::AddressKey> ComputerDiscovery::GetKey(SocketAddress address) {
    if (!address.MapToIPv6()) return std::nullopt;
    return std::to_array(reinterpret_cast<const sockaddr_in6*>(address.Get())->sin6_addr.s6_addr);
}

std::unique_ptr<ComputerIdentifier> ComputerDiscovery::FindComputerByAddress(
    const SocketAddress& address) const {
    const auto key = GetKey(address);
    if (!key) return nullptr;
    const std::lock_guard lock(mutex_);
    const auto owner = owners_.find(*key);
    if (owner == owners_.end()) return nullptr;
    const std::lock_guard entry_lock(owner->second->Mutex);
    const auto found =
        std::ranges::find(owner->second->Addresses, key,
                          [](const AgentAddress& known) { return GetKey(known.Address); });
    return std::make_unique<ComputerIdentifier>(owner->second, *found);
}

std::unique_ptr<ComputerIdentifier> ComputerDiscovery::QueryComputer(const SocketAddress& address) {
    std::unique_ptr<ComputerIdentifier> computer;
    if (GetKey(address)) computer = socket_ ? QueryOverUdp(address) : QueryOverTcp(address);
    if (!computer) throw Common::Error(Messages::NoAgentAnswers, address.ToHostName());
    return computer;
}

std::unique_ptr<ComputerIdentifier> ComputerDiscovery::QueryOverUdp(const SocketAddress& address) {
    const AddressKey key = *GetKey(address);
    SocketAddress destination = address;
    destination.SetPort(static_cast<uint16_t>(config_.ServerUDPPort));
    std::unique_lock lock(mutex_);
    const auto is_known = [&] { return owners_.contains(key); };
    const auto asked = asked_.insert(key);
    for (int attempt = 0; attempt < kUdpAttempts && !is_known(); ++attempt) {
        socket_->SendTo(kBrowseQuery, destination);
        learned_.wait_for(lock, kUdpWait, is_known);
    }
    asked_.erase(asked);
    lock.unlock();
    return FindComputerByAddress(address);
}

std::unique_ptr<ComputerIdentifier> ComputerDiscovery::QueryOverTcp(SocketAddress address) {
    if (!address.GetPort()) address.SetPort(static_cast<uint16_t>(config_.ServerTCPPort));
    if (const auto reply = AskOverTcp(ConnectTcp(address, config_.ConnectionTimeout)))
        return std::make_unique<ComputerIdentifier>(
            Learn(*reply, address, true),
            AgentAddress{address, reply->ServerFlags, reply->Services});
    return FindComputerByAddress(address);
}

void ComputerDiscovery::OnDatagram(const Datagram& datagram) {
    if (datagram.Source.GetPort() != config_.ServerUDPPort) return;
    if (const auto reply = ParseBrowseReply(datagram.Data)) Learn(*reply, datagram.Source, false);
}

// The address belongs to this computer from now on. Its last address is that for connections, so an
// announcement from one that it has already doesn't change their order.
std::shared_ptr<ComputerEntry> ComputerDiscovery::Learn(const BrowseReply& reply,
                                                        SocketAddress address, bool is_answer) {
    const auto key = GetKey(address);
    const auto is_same = [&](const AgentAddress& other) { return GetKey(other.Address) == key; };
    address.SetPort(reply.Port);

    const std::lock_guard lock(mutex_);
    is_answer |= asked_.contains(*key);
    if (!is_answer && owners_.size() >= kMaxAddresses && !owners_.contains(*key)) return nullptr;

    const std::shared_ptr<ComputerEntry> computer = AddComputer(reply);
    {
        const std::lock_guard entry_lock(computer->Mutex);
        std::vector<AgentAddress>& addresses = computer->Addresses;
        if (is_answer) std::erase_if(addresses, is_same);
        const auto known = std::ranges::find_if(addresses, is_same);
        (known == addresses.end() ? addresses.emplace_back() : *known) = {
            address, reply.ServerFlags, reply.Services};
        if (reply.SystemTriple) computer->SystemTriple = *reply.SystemTriple;
    }
    std::shared_ptr<ComputerEntry>& owner = owners_.try_emplace(*key, computer).first->second;
    if (owner != computer) {
        const std::lock_guard owner_lock(owner->Mutex);
        std::erase_if(owner->Addresses, is_same);
    }
    owner = computer;
    learned_.notify_all();
    notifier_.Notify();  // before anybody can see the news: who listens afterwards knows them
    return computer;
}

std::shared_ptr<ComputerEntry> ComputerDiscovery::AddComputer(const BrowseReply& reply) {
    // Whoever changes his name with each announcement leaves computers without an address behind.
    if (computers_.size() >= 2 * kMaxAddresses)
        std::erase_if(computers_, [](const auto& known) { return known.second.use_count() == 1; });

    const std::pair identity(reply.Name, reply.ServerId);
    const auto known = computers_.find(identity);
    if (known != computers_.end()) return known->second;
    const auto computer = std::make_shared<ComputerEntry>(reply.Name, reply.ServerId, config_);
    computer->ReportedName = reply.Name;
    computers_.emplace(identity, computer);
    return computer;
}

std::shared_ptr<ComputerEntry> ComputerDiscovery::FindAvailable(
    const ComputerEntry* previous) const {
    const std::lock_guard lock(mutex_);
    auto next = previous ? computers_.upper_bound({previous->Name, previous->ServerId})
                         : computers_.begin();
    for (; next != computers_.end(); ++next) {
        const std::lock_guard entry_lock(next->second->Mutex);
        if (!next->second->Addresses.empty()) return next->second;
    }
    return nullptr;
}

}  // namespace Network
