#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "core/common/error.h"
#include "core/file/dir.h"
#include "network/browsing/computer_entry.h"
#include "network/client_credentials.h"
#include "network/tls/check_certificate.h"

namespace Network {

struct RequestedService {
    uint16_t Id, MinVersion, MaxVersion;
};

// One computer that a browser knows, and the way to its services.
class ComputerIdentifier final : public Common::file_identifier {
public:
    // `address`, where the computer was found, goes before whatever it has answered from since.
    explicit ComputerIdentifier(std::shared_ptr<ComputerEntry> entry, AgentAddress address = {})
        : entry_(std::move(entry)), address_(std::move(address)), host_name_(entry_->Name) {}

    std::unique_ptr<Common::file_identifier> Clone() const override;
    const std::shared_ptr<ComputerEntry>& GetEntry() const { return entry_; }
    Common::String GetReportedName() const;

    // The name that the computer's certificate has to bear: by default what it calls itself, which
    // anybody who answers in its place can choose. At a loopback address none is asked for.
    void SetHostName(Common::String name) { host_name_ = std::move(name); }

    // Whether the computer offers all of them in a version that was asked for. Asks nobody.
    Common::Error IsProtocolSupported(std::span<const RequestedService> services) const;

    // Connects, logs on and hangs up. Without a provider nobody is logged on.
    Common::Error ProbeConnection(std::span<const RequestedService> services,
                                  ClientAuthProvider* provider,
                                  std::shared_ptr<CheckCertificateCallback> checker = {}) const;

    // A connected stream to one service, and the version that both sides know.
    Common::Error OpenServiceSocket(const RequestedService& service, ClientAuthProvider* provider,
                                    std::shared_ptr<StreamSocket>& socket, uint16_t& version,
                                    std::shared_ptr<CheckCertificateCallback> checker = {}) const;

private:
    const std::shared_ptr<ComputerEntry> entry_;
    const AgentAddress address_;
    Common::String host_name_;
};

// By name, then by server id; null goes first. Negative, 0 or positive.
int CompareComputers(const ComputerIdentifier* left, const ComputerIdentifier* right);

}  // namespace Network
