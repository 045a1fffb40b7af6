#include "network/browsing/connection_settings.h"

#include <sys/utsname.h>
#include <unistd.h>

#include "core/common/safe_assert.h"
#include "core/common/tracing.h"
#include "core/registry/registry.h"
#include "core/text/number_text.h"
#include "core/text/string_utils.h"
#include "network/browsing/messages.h"

namespace Network {
namespace {

using Common::String;

// The flags word of a policy: two bits for each demand, the lower one for "enabled", the upper one
// for "required".
constexpr int kEncryptionShift = 0;
constexpr uint16_t kTrustSelfSigned = 0x04;
constexpr uint16_t kHasCertificateAuthentication = 0x10;
constexpr int kCertificateAuthenticationShift = 5;

constexpr uint32_t kMulticastHops = 32;

uint16_t EncodeDemand(Demand demand, int shift) {
    SAFE_ASSERT(demand <= Demand::Required && "Invalid option!");
    return (static_cast<uint16_t>(demand) & 3) << shift;
}

Demand DecodeDemand(uint16_t flags, int shift) {
    const uint16_t bits = flags >> shift & 3;
    return bits & 2 ? Demand::Required : static_cast<Demand>(bits);
}

std::vector<MulticastGroup> GetMulticastGroups() {
    std::vector<MulticastGroup> groups;
    for (const char* group : {"239.255.219.45", "FF05::FAA5:741E"})
        for (const SocketAddress& address : ResolveAddresses(group))
            groups.push_back({address, kMulticastHops});
    return groups;
}

String GetLocalHostName() {
    char name[256];
    if (gethostname(name, sizeof(name))) return {};
    name[sizeof(name) - 1] = 0;
    return Common::Utf16FromUtf8(name);
}

// 61 for the release "6.1.0-13-amd64". Of the second number only the first digit counts.
uint8_t GetKernelByte() {
    utsname system;
    if (uname(&system)) return 0;
    const char* release = system.release;
    const auto is_digit = [&](int index) { return release[index] >= '0' && release[index] <= '9'; };
    if (!is_digit(0) || release[1] != '.' || !is_digit(2)) return 0;
    return static_cast<uint8_t>(10 * (release[0] - '0') + (release[2] - '0'));
}

// ---- Policies: texts of the registry ----

bool ReadPolicy(Common::MessageId key, const String& name, String& text) {
    return !Common::RegistryReadValue(Common::HKEY_LOCAL_MACHINE, Common::Format(key), name, text);
}

// By the rules of atoi: "-1" is the largest number, and a text without digits is 0.
bool ReadPort(const String& name, uint32_t& port) {
    String text;
    if (!ReadPolicy(Messages::AgentPolicies, name, text)) return false;
    port = static_cast<uint32_t>(Common::ParseDecimal(text));
    return true;
}

void ReadPorts(ComputerBrowserConfig& config) {
    const auto is_port = [](uint32_t value) { return value <= 0xFFFF; };
    uint32_t value;
    if (ReadPort(u"ServerTCPPort", value) && is_port(value)) config.ServerTCPPort = value;
    if (ReadPort(u"ServerUDPPort", value) && (is_port(value) || value == kNoUdpBrowsing))
        config.ServerUDPPort = value;
    if (ReadPort(u"ClientUDPPort", value) &&
        ((is_port(value) && value != config.ServerUDPPort) || !value || value == kNoUdpBrowsing))
        config.ClientUDPPort = value;
}

bool ReadNumber(Common::MessageId key, const String& name, uint64_t& value) {
    String text;
    return ReadPolicy(key, name, text) && Common::TryParseDecimal(Common::Trim(text), value);
}

// `setting` is what the warning about a wrong value calls it.
template <class Option>
void ReadOption(Common::MessageId key, const String& name, const char* setting, Option last,
                Option& option) {
    uint64_t value;
    if (!ReadNumber(key, name, value)) return;
    if (value <= static_cast<uint64_t>(last))
        option = static_cast<Option>(value);
    else
        Common::TraceCommonMessage(3, 3, 0x30002,
                                   Common::Format(Messages::WrongEncryptionPolicy, setting));
}

void ReadDemands(Common::MessageId key, const String& encryption, EncryptionPolicy& policy) {
    ReadOption(key, encryption, "EncryptionConfig", Demand::Required, policy.Encryption);
    ReadOption(key, u"CertificateAuthentication", "AgentAuthMode", Demand::Required,
               policy.CertificateAuthentication);
}

void ReadEncryptionOptions(EncryptionOptions& options) {
    ReadDemands(Messages::ClientEncryptionPolicies, u"ClientEncryption", options.Client);
    uint64_t trust;
    if (ReadNumber(Messages::ClientEncryptionPolicies, u"TrustSelfSigned", trust))
        options.Client.TrustSelfSigned = trust != 0;
    ReadDemands(Messages::ServerEncryptionPolicies, u"ServerEncryption", options.Server);
    ReadOption(Messages::EncryptionPolicies, u"EncryptionCipherPreference",
               "EncryptionCipherPreference", true, options.PreferAes256);
}

}  // namespace

uint16_t EncodeEncryptionFlags(const EncryptionPolicy& policy) {
    return EncodeDemand(policy.Encryption, kEncryptionShift) |
           (policy.TrustSelfSigned ? kTrustSelfSigned : 0) | kHasCertificateAuthentication |
           EncodeDemand(policy.CertificateAuthentication, kCertificateAuthenticationShift);
}

void DecodeEncryptionFlags(uint16_t flags, EncryptionPolicy& policy) {
    policy.Encryption = DecodeDemand(flags, kEncryptionShift);
    policy.TrustSelfSigned = flags & kTrustSelfSigned;
    if (flags & kHasCertificateAuthentication)
        policy.CertificateAuthentication = DecodeDemand(flags, kCertificateAuthenticationShift);
}

ComputerBrowserConfig LoadComputerBrowserConfig() {
    ComputerBrowserConfig config;
    config.MulticastGroups = GetMulticastGroups();
    config.HostName = GetLocalHostName();
    config.AgentName = Common::WideToAscii(Common::Format(Messages::AgentName).c_str());
    config.PipeName = config.AgentName;
    config.SystemTriple[2] = GetKernelByte();
    ReadPorts(config);
    ReadEncryptionOptions(config.EncryptionOptions);
    ReadPolicy(Messages::ServerEncryptionSettings, u"UseCertificate", config.UseCertificate);
    return config;
}

String GetAuthenticationTarget(const std::string& agent_name, const String& host) {
    return Common::AsciiToWide(agent_name.c_str()) + u'/' + host;
}

}  // namespace Network
