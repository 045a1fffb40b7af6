#pragma once

#include <atomic>
#include <chrono>
#include <optional>

#include "agent/component.h"
#include "core/common/guid.h"
#include "core/threads/event.h"
#include "dto/management_connection.h"

// What the add-on reads of the machine and of the agent's settings.
namespace VizOdiziv::Hostdeck {

// Where panels put their requests and find the answers; in a container, below its root.
inline constexpr char kExchangeInFolder[] = "/var/lib/Quorvan/AgentCommData/kvd-comm/in";
inline constexpr char kExchangeOutFolder[] = "/var/lib/Quorvan/AgentCommData/kvd-comm/out";

// The switches, "Yes" or "No" in the registry. One thread reads them there, any may ask.
class AddonSettings {
public:
    explicit AddonSettings(Common::Event& stop) : stop_(stop) {}  // which ends what it runs

    // Reads all three and writes the default of what is missing. False when the add-on is switched
    // off, or when a default can't be written, or found out in some minutes. Nothing while the
    // settings can't be read, or a default isn't known yet: the switches stay as they are, and the
    // log tells why, once.
    std::optional<bool> Update();

    bool IsBackupForAllEnabled() const { return backup_for_all_; }
    bool IsRunBackupForAllEnabled() const { return run_backup_for_all_; }

private:
    Common::Event& stop_;
    const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
    std::atomic<bool> enabled_ = false;
    std::atomic<bool> backup_for_all_ = false;
    std::atomic<bool> run_backup_for_all_ = false;
    bool is_readable_ = true;
};

// Whether the registry's error says that a setting isn't there, not that none can be read.
bool IsSettingMissing(const Common::Error& error);

Common::String GetInstallDirectory();  // ends in "/"

// They throw the registry's error when there is none.
Common::Guid GetMachineManagerInstanceId();
Common::Guid GetCurrentMachineId();

// The server of the account that a backup in an online storage belongs to.
struct FesAddress {
    Common::String Host;
    Common::String Port;
};
FesAddress GetFesConfiguration(const Common::String& slice);

// With the address of the management server: server/login.cpp.
Msp::Agent::Dto::Configuration GetAgentConfiguration(Core::ComponentContainer& components);

// The add-on's credentials at the management server, from the agent's protected storage.
std::string LoadClientIDHostdeck(Core::ComponentContainer& components);
std::string LoadSecretIDHostdeck(Core::ComponentContainer& components);

inline constexpr char kAgentVersion[] = "15.0.28500.0";

}  // namespace VizOdiziv::Hostdeck
