/*
 * Checks how the browsing settings are coded as flags and loaded from registry policies. The
 * loading tests run in a thread with a mount namespace of its own, where an empty /etc hides the
 * machine's, so a test can write policies there, load a config and compare it with the defaults or
 * the values set. A trace listener gathers the warnings that loading gives. Where the mounts are
 * refused, these tests are skipped.
 */
#include "network/browsing/connection_settings.h"

#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/personality.h>

#include <boost/algorithm/string/replace.hpp>
#include <fstream>
#include <sstream>
#include <thread>

#include "core/common/tracing.h"
#include "core/registry/registry.h"
#include "core/threads/thread.h"
#include "support/thrown_error.h"

namespace Network {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(EncryptionPolicy, TravelsAsFlags) {
    const struct {
        EncryptionPolicy policy;
        uint16_t flags;
    } cases[] = {
        {{Demand::Required, Demand::Enabled, true}, 0x36},
        {{Demand::Enabled, Demand::Required, false}, 0x51},
        {{Demand::Disabled, Demand::Disabled, false}, 0x10},
    };
    for (const auto& [policy, flags] : cases) {
        EXPECT_EQ(EncodeEncryptionFlags(policy), flags);
        // The trust flag starts as the opposite of the expected one, so a decoder that left it
        // alone would fail.
        EncryptionPolicy decoded{Demand::Enabled, Demand::Enabled, !policy.TrustSelfSigned};
        DecodeEncryptionFlags(flags, decoded);
        EXPECT_EQ(decoded, policy) << flags;
    }
    EncryptionPolicy kept{Demand::Disabled, Demand::Required, true};
    // 0x03 lacks the 0x10 that the three words above share. Encryption and trust are overwritten,
    // but authentication stays Required as it was.
    DecodeEncryptionFlags(0x03, kept);
    EXPECT_EQ(kept, (EncryptionPolicy{Demand::Required, Demand::Required, false}));
}

TEST(GetAuthenticationTarget, NamesAgentAndHost) {
    EXPECT_EQ(GetAuthenticationTarget("QuorvanAgent", u"server1"), u"QuorvanAgent/server1");
}

// Gathers the trace texts of level 3 for as long as it lives, so it must exist before the call
// whose warnings are wanted. It unregisters itself, or the trace would go on calling a dead
// object.
class Warnings final : public Common::TraceLogic {
public:
    Warnings() { RegisterTraceLogic(*this); }
    ~Warnings() override { UnregisterTraceLogic(*this); }

    void WriteText(int32_t level, uint32_t, uint32_t, const Common::String& text) override {
        if (level == 3) texts.push_back(Common::Utf8FromUtf16(text));
    }
    void WriteError(int32_t, const Common::Error&) override {}

    std::vector<std::string> texts;
};

// Policies of a registry that only this thread sees.
class Policies {
public:
    // The order counts: the thread gets its own namespace, then its mounts become private, since a
    // shared "/" could pass the new /etc on to the rest of the machine, and only then does an
    // empty tmpfs cover /etc. The first step that fails stops the rest and leaves may_mount false.
    Policies()
        : may_mount(unshare(CLONE_NEWNS) == 0 &&
                    mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                    mount("none", "/etc", "tmpfs", 0, nullptr) == 0) {}

    void Set(const Common::String& key, const Common::String& name,
             const Common::RegistryValue& value) {
        EXPECT_FALSE(WriteRegistryValue(Common::HKEY_LOCAL_MACHINE,
                                        u"SOFTWARE\\Policies\\Quorvan\\" + key, name, value));
    }

    const bool may_mount;
};

template <class Test>
void RunWithPolicies(Test test) {
    bool may_mount = false;
    // The namespace goes with the thread, so nothing has to be unmounted. The skip must wait for
    // join(), which is also what lets the thread use the locals by reference.
    std::thread([&] {
        Policies policies;
        may_mount = policies.may_mount;
        if (may_mount) test(policies);
    }).join();
    if (!may_mount) GTEST_SKIP() << "may not mount here";
}

TEST(LoadComputerBrowserConfig, HasDefaults) {
    RunWithPolicies([](Policies&) {
        personality(UNAME26);  // the release becomes 2.6.x
        // Read-only from here, so loading has to manage without writing to /etc.
        EXPECT_EQ(mount("none", "/etc", nullptr, MS_REMOUNT | MS_RDONLY, nullptr), 0);
        const ComputerBrowserConfig config = LoadComputerBrowserConfig();
        EXPECT_EQ(config.ServerTCPPort, 9876u);
        EXPECT_EQ(config.ServerUDPPort, 0u);
        EXPECT_EQ(config.ClientUDPPort, 0u);
        ASSERT_EQ(config.MulticastGroups.size(), 2u);
        EXPECT_EQ(config.MulticastGroups[0].Address.ToHostName(), "239.255.219.45");
        EXPECT_EQ(config.MulticastGroups[1].Address.ToHostName(), "ff05::faa5:741e");
        EXPECT_EQ(config.MulticastGroups[1].HopLimit, 32u);
        EXPECT_EQ(config.AgentName, "QuorvanAgent");
        EXPECT_EQ(config.PipeName, "QuorvanAgent");
        EXPECT_FALSE(config.HostName.empty());
        // The pinned release 2.6.x gives the 26, which would otherwise depend on the machine's
        // kernel.
        EXPECT_THAT(config.SystemTriple, ElementsAre(3, 0, 26));
        EXPECT_EQ(config.EncryptionOptions.Client,
                  (EncryptionPolicy{Demand::Enabled, Demand::Disabled, false}));
        EXPECT_EQ(config.EncryptionOptions.Server,
                  (EncryptionPolicy{Demand::Enabled, Demand::Enabled, true}));
        EXPECT_FALSE(config.EncryptionOptions.PreferAes256);
    });
}

TEST(LoadComputerBrowserConfig, TakesPortsThatCanBeUsed) {
    RunWithPolicies([](Policies& policies) {
        // A string is read up to the first character that does not fit, so " 1234 and more" gives
        // 1234, and "none" gives 0. Port 70000, being over 65535, and a value of bytes leave the
        // default. For UDP, -1 gives kNoUdpBrowsing, and a client port equal to the server's
        // becomes 0, as in the third case, where both are 9876.
        const struct {
            Common::RegistryValue tcp, server_udp, client_udp;
            std::array<uint32_t, 3> ports;
        } cases[] = {
            {u" 1234 and more", u"9876", u"9877", {1234, 9876, 9877}},
            {u"70000", u"70000", u"70000", {9876, 0, 0}},
            {u"0", u"9876", u"9876", {0, 9876, 0}},
            {u"none", u"-1", u"-1", {0, kNoUdpBrowsing, kNoUdpBrowsing}},
            {uint32_t{1234}, uint64_t{1235}, uint32_t{1236}, {1234, 1235, 1236}},
            {std::vector<uint8_t>{1}, std::vector<uint8_t>{1}, u"0", {9876, 0, 0}},
        };
        for (const auto& [tcp, server_udp, client_udp, ports] : cases) {
            // Each case sets all three values, so nothing of the case before remains.
            policies.Set(u"Agent", u"ServerTCPPort", tcp);
            policies.Set(u"Agent", u"ServerUDPPort", server_udp);
            policies.Set(u"Agent", u"ClientUDPPort", client_udp);
            const ComputerBrowserConfig config = LoadComputerBrowserConfig();
            EXPECT_THAT(ports, ElementsAre(config.ServerTCPPort, config.ServerUDPPort,
                                           config.ClientUDPPort));
        }
    });
}

TEST(LoadComputerBrowserConfig, TakesEncryptionPoliciesAndWarnsOfWrongOnes) {
    RunWithPolicies([](Policies& policies) {
        // The "3", "none" and "2" are the wrong ones: each leaves the default and gives one
        // warning. Unlike in a port, "none" does not count as 0 here, or server encryption would
        // be Disabled.
        policies.Set(u"Encryption\\Client", u"ClientEncryption", uint32_t{2});
        policies.Set(u"Encryption\\Client", u"CertificateAuthentication", u"3");
        policies.Set(u"Encryption\\Client", u"TrustSelfSigned", u" 7");
        policies.Set(u"Encryption\\Server", u"ServerEncryption", u"none");
        policies.Set(u"Encryption\\Server", u"CertificateAuthentication", u"0");
        policies.Set(u"Encryption", u"EncryptionCipherPreference", u"2");
        const Warnings warnings;
        const EncryptionOptions options = LoadComputerBrowserConfig().EncryptionOptions;
        EXPECT_EQ(options.Client, (EncryptionPolicy{Demand::Required, Demand::Disabled, true}));
        EXPECT_EQ(options.Server, (EncryptionPolicy{Demand::Enabled, Demand::Disabled, true}));
        EXPECT_FALSE(options.PreferAes256);
        EXPECT_THAT(warnings.texts, ElementsAre(HasSubstr("'AgentAuthMode' has an incorrect value"),
                                                HasSubstr("'EncryptionConfig'"),
                                                HasSubstr("'EncryptionCipherPreference'")));
    });
}

TEST(LoadComputerBrowserConfig, WaitsForNoPolicyWhereTheLastOneWasDeleted) {
    RunWithPolicies([](Policies& policies) {
        policies.Set(u"Agent", u"ServerTCPPort", u"1234");
        std::unique_ptr<Common::RegKey> key;
        ASSERT_FALSE(Common::OpenRegistryKey(Common::HKEY_LOCAL_MACHINE,
                                             u"SOFTWARE\\Policies\\Quorvan\\Agent", key));
        ASSERT_FALSE(key->DeleteValue(u"ServerTCPPort"));
        // The shortest of five runs counts, since one quick run is enough to show that loading
        // does not have to wait here.
        auto shortest = std::chrono::steady_clock::duration::max();
        for (int i = 0; i < 5; ++i) {  // the machine may be busy
            const auto start = std::chrono::steady_clock::now();
            LoadComputerBrowserConfig();
            shortest = std::min(shortest, std::chrono::steady_clock::now() - start);
        }
        EXPECT_LT(shortest, std::chrono::seconds(1));
    });
}

// Whoever demands encryption there must not lose it while he edits the file.
TEST(LoadComputerBrowserConfig, FailsWherePoliciesCannotBeRead) {
    RunWithPolicies([](Policies& policies) {
        policies.Set(u"Encryption\\Client", u"ClientEncryption", u"2");
        const std::string path = "/etc/Quorvan/Policies/Encryption.config";
        std::stringstream text;
        text << std::ifstream(path).rdbuf();
        const std::string whole = text.str();
        const auto write = [&](const std::string& content) { std::ofstream(path) << content; };
        const auto load = [] { LoadComputerBrowserConfig(); };

        // Neither half a file nor an unknown type name may fall back to the defaults, where client
        // encryption is merely Enabled.
        write(whole.substr(0, whole.size() / 2));
        EXPECT_STREQ(ThrownError(load).GetAnsiParameter("path"), path.c_str());
        write(boost::replace_first_copy(whole, "TString", "string"));
        EXPECT_EQ(ThrownError(load).GetCode(), 0xBE0063u);

        // An empty file is taken for one that is just being saved, so loading waits for the text,
        // which is back after 100 ms. The editor's thread is started from this one and therefore
        // writes into the same private /etc. Declared last, it is joined before the locals it uses
        // go away.
        write("");
        std::jthread editor([&] {
            Common::Sleep(100);
            write(whole);
        });
        EXPECT_EQ(LoadComputerBrowserConfig().EncryptionOptions.Client.Encryption,
                  Demand::Required);
    });
}

}  // namespace
}  // namespace Network
