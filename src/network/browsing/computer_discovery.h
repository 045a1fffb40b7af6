#pragma once

#include <array>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <utility>

#include "network/browsing/browse_reply.h"
#include "network/browsing/change_notifier.h"
#include "network/browsing/computer_identifier.h"
#include "network/browsing/connection_settings.h"
#include "network/browsing/udp_socket.h"

namespace Network {

// Learns of computers: from answers to its own questions, and over UDP also from what they announce
// to multicast groups; ports and groups stand in connection_settings.h. Shared by all objects of a
// browser, on any thread.
class ComputerDiscovery {
public:
    explicit ComputerDiscovery(const ComputerBrowserConfig& config);

    // Whoever has answered from this address last; ports don't count, and an IPv4 address is the
    // same as its mapped form. Null when nobody has.
    std::unique_ptr<ComputerIdentifier> FindComputerByAddress(const SocketAddress& address) const;

    // The same, but asks there, and throws why nobody is found: over UDP, where that is switched
    // on, if nobody is known yet, over TCP always. Over UDP it takes a second at most, over TCP the
    // time that the configuration gives to each step.
    std::unique_ptr<ComputerIdentifier> QueryComputer(const SocketAddress& address);

    // The next computer that has an address, by name and server id; the first one for null, and
    // null at the end.
    std::shared_ptr<ComputerEntry> FindAvailable(const ComputerEntry* previous) const;

    ChangeNotifier& GetNotifier() { return notifier_; }  // tells of every answer

private:
    // The IPv6 form of an address, or of the mapped one.
    using AddressKey = std::array<uint8_t, 16>;
    static std::optional<AddressKey> GetKey(SocketAddress address);

    void BindBrowseSocket();
    void OnDatagram(const Datagram& datagram);
    std::unique_ptr<ComputerIdentifier> QueryOverUdp(const SocketAddress& address);
    std::unique_ptr<ComputerIdentifier> QueryOverTcp(SocketAddress address);
    std::shared_ptr<ComputerEntry> Learn(const BrowseReply& reply, SocketAddress address,
                                         bool is_answer);
    std::shared_ptr<ComputerEntry> AddComputer(const BrowseReply& reply);

    const ComputerBrowserConfig config_;
    ChangeNotifier notifier_;

    mutable std::mutex mutex_;  // those of the computers are taken after it
    std::condition_variable learned_;
    std::map<std::pair<Common::String, uint32_t>, std::shared_ptr<ComputerEntry>> computers_;
    std::map<AddressKey, std::shared_ptr<ComputerEntry>> owners_;
    std::multiset<AddressKey> asked_;  // over UDP, by somebody who waits for the answer

    std::optional<UdpSocket> socket_;  // the last member, since its thread uses the others
};

}  // namespace Network
