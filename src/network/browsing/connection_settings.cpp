#include "network/browsing/connection_settings.h"

#include <sys/utsname.h>
#include <unistd.h>

#include "core/common/exception.h"
#include "core/common/safe_assert.h"
#include "core/common/tracing.h"
#include "core/registry/registry.h"
#include "core/text/number_text.h"
#include "core/text/string_utils.h"
#include "network/browsing/messages.h"

namespace Network {
namespace {

using Common::RegKey;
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

// ---- Policies: numbers, which are mostly written as texts ----

// Whether the registry has what was asked for. Throws when nobody knows.
bool IsThere(const Common::Error& error) {
    if (Common::IsEntryMissing(error)) return false;
    Common::ThrowIfError(error);
    return true;
}

// A key file as it is at one moment; null when there is none.
std::unique_ptr<RegKey> OpenPolicies(Common::MessageId path) {
    std::unique_ptr<RegKey> key;
    IsThere(Common::OpenRegistryKey(Common::HKEY_LOCAL_MACHINE, Common::Format(path), key));
    return key;
}

std::unique_ptr<RegKey> OpenSubkey(const RegKey* key, const String& name) {
    std::unique_ptr<RegKey> subkey;
    if (key) IsThere(key->OpenSubkey(name, subkey));
    return subkey;
}

// Gives the text of a policy that is set to `use`. Where that finds it of no use, the default
// stays, with a warning that calls the policy `setting`.
template <class Use>
void ReadPolicy(const RegKey* key, const String& name, const String& setting, Use use) {
    Common::RegistryValue value;
    if (!key || !IsThere(Common::ReadKeyValue(*key, name, value))) return;
    const auto use_text = [&]<class Content>(const Content& content) {
        if constexpr (std::is_same_v<Content, String>)
            return use(content);
        else if constexpr (std::is_integral_v<Content>)
            return use(Common::DecimalText(content));
        else
            return false;
    };
    if (!std::visit(use_text, value))
        Common::TraceCommonMessage(3, 3, 0x30002, Common::Format(Messages::WrongPolicy, setting));
}

// By the rules of atoi: "-1" is the largest number, and a text without digits is 0.
template <class Check>
void ReadPort(const RegKey* key, const String& name, Check is_usable, uint32_t& port) {
    ReadPolicy(key, name, name, [&](const String& text) {
        const auto value = static_cast<uint32_t>(Common::ParseDecimal(text));
        if (!is_usable(value)) return false;
        port = value;
        return true;
    });
}

void ReadPorts(ComputerBrowserConfig& config) {
    const auto is_port = [](uint32_t value) { return value <= 0xFFFF; };
    const auto is_port_or_none = [&](uint32_t value) {
        return is_port(value) || value == kNoUdpBrowsing;
    };
    const auto is_free = [&](uint32_t value) {
        return !value || value == kNoUdpBrowsing ||
               (is_port(value) && value != config.ServerUDPPort);
    };
    const auto key = OpenPolicies(Messages::AgentPolicies);
    ReadPort(key.get(), u"ServerTCPPort", is_port, config.ServerTCPPort);
    ReadPort(key.get(), u"ServerUDPPort", is_port_or_none, config.ServerUDPPort);
    ReadPort(key.get(), u"ClientUDPPort", is_free, config.ClientUDPPort);
}

template <class Option>
void ReadOption(const RegKey* key, const String& name, const String& setting, Option last,
                Option& option) {
    ReadPolicy(key, name, setting, [&](const String& text) {
        uint64_t value;
        if (!Common::TryParseDecimal(Common::Trim(text), value) ||
            value > static_cast<uint64_t>(last))
            return false;
        option = static_cast<Option>(value);
        return true;
    });
}

void ReadDemands(const RegKey* key, const String& encryption, EncryptionPolicy& policy) {
    ReadOption(key, encryption, u"EncryptionConfig", Demand::Required, policy.Encryption);
    ReadOption(key, u"CertificateAuthentication", u"AgentAuthMode", Demand::Required,
               policy.CertificateAuthentication);
}

void ReadEncryptionOptions(EncryptionOptions& options) {
    const auto key = OpenPolicies(Messages::EncryptionPolicies);
    const auto client = OpenSubkey(key.get(), u"Client"), server = OpenSubkey(key.get(), u"Server");
    ReadDemands(client.get(), u"ClientEncryption", options.Client);
    uint64_t trust = options.Client.TrustSelfSigned;
    ReadOption(client.get(), u"TrustSelfSigned", u"TrustSelfSigned", UINT64_MAX, trust);
    options.Client.TrustSelfSigned = trust != 0;
    ReadDemands(server.get(), u"ServerEncryption", options.Server);
    ReadOption(key.get(), u"EncryptionCipherPreference", u"EncryptionCipherPreference", true,
               options.PreferAes256);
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
    // Connections do without it, and so without whatever keeps it from being read.
    Common::RegistryReadValue(Common::HKEY_LOCAL_MACHINE,
                              Common::Format(Messages::ServerEncryptionSettings), u"UseCertificate",
                              config.UseCertificate);
    return config;
}

String GetAuthenticationTarget(const std::string& agent_name, const String& host) {
    return Common::AsciiToWide(agent_name.c_str()) + u'/' + host;
}

}  // namespace Network
