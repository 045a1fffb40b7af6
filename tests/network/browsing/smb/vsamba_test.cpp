/*
 * Checks how the helper program is run and how its lines are read. Small shell scripts take the
 * helper's place to show what it is given and how its end is reported, and one test runs the
 * project's own tool against a real Samba server. The last test covers the reading of the
 * resolver's settings.
 */
#include "network/browsing/smb/vsamba.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "network/browsing/smb/resolver_settings.h"
#include "support/document.h"
#include "support/openssl_tool.h"
#include "support/temporary_folder.h"

namespace Network {
namespace {

struct Script {
    explicit Script(const std::string& text) {
        // The temporary stream is closed at the end of the statement, which matters because Linux
        // refuses to run a file that is still open for writing.
        std::ofstream(Path) << "#!/bin/sh\n" << text;
        std::filesystem::permissions(Path, std::filesystem::perms::owner_all);
    }
    std::string Run(const std::optional<SmbCredentials>& credentials, int expected) const {
        std::string output;
        const int status = RunSmbHelper(Path, {"shares", "10.0.0.5", "FILES"}, credentials,
                                        [&](const auto& line) { output += line + "|"; });
        EXPECT_EQ(status, expected);
        return output;
    }

    // Folder has to stand before Path, whose initializer uses it.
    const TemporaryFolder Folder;
    const std::string Path = Folder.Path() / "vsamba";
};

TEST(SmbHelper, GetsItsArgumentsAndAPassword) {
    // The password comes through standard input and not among the arguments, which other processes
    // can list. An empty one counts as no credentials at all. The last line, "cut", is dropped
    // because no newline ends it.
    const Script script("echo \"$@\" $VSAMBA_SECPASSWD; cat; echo; printf cut; exit 5");
    EXPECT_EQ(script.Run(SmbCredentials{u"bob", u"secret"}, 5),
              "shares 10.0.0.5 FILES bob - 1|secret|");
    EXPECT_EQ(script.Run(SmbCredentials{u"bob", u""}, 5), "shares 10.0.0.5 FILES||");
    EXPECT_EQ(script.Run({}, 5), "shares 10.0.0.5 FILES||");
}

TEST(SmbHelper, MayEndAtAnyTime) {
    // Far more than a pipe takes, and nobody reads it.
    EXPECT_EQ(Script("exit 6").Run(SmbCredentials{u"bob", std::u16string(1 << 20, u'x')}, 6), "");
    EXPECT_EQ(Script("kill -9 $$").Run({}, -1), "");
    // A line longer than a pipe usually holds must come in one piece: 100000 characters and a
    // single "|".
    EXPECT_EQ(Script("head -c 100000 /dev/zero | tr '\\0' x; echo").Run({}, 0).size(), 100'001u);

    // With all that it has started, which has its output, too.
    const auto start = std::chrono::steady_clock::now();
    const auto ignore = [](const auto&) {};
    const Script hanging("sleep 30; exit 6");
    // The sleep holds the output open for 30 seconds, so ending the shell alone would not be
    // enough. 124 reports that the time ran out.
    EXPECT_EQ(RunSmbHelper(hanging.Path, {}, {}, ignore, std::chrono::seconds(1)), 124);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

TEST(SmbHelper, WritesLinesOfFields) {
    const auto host = ParseHostLine("10.0.0.5 FILES\\x20a WORK M");
    ASSERT_TRUE(host);
    EXPECT_EQ(host->Address, "10.0.0.5");
    EXPECT_EQ(host->Host, "FILES a");
    EXPECT_EQ(host->Workgroup, "WORK");
    EXPECT_TRUE(host->IsMaster);
    // A single space parts the fields, so two in a row enclose an empty one. The address then
    // takes the place of the host name.
    EXPECT_EQ(ParseHostLine("10.0.0.5  WORK -")->Host, "10.0.0.5");
    for (const char* line :
         {"", "10.0.0.5 FILES WORK", "10.0.0.5 FILES WORK MM", "a b c d e", "   "})
        EXPECT_FALSE(ParseHostLine(line)) << line;

    EXPECT_EQ(ParseHostListLine("FILES WORK of Bob"), SmbPairLine("FILES", "WORK"));
    EXPECT_FALSE(ParseHostListLine("FILES WORK"));
    EXPECT_FALSE(ParseHostListLine(" WORK x"));
    EXPECT_EQ(ParseShareLine("my\\x20files all of\\x20"), SmbPairLine("my files", "all of "));
    // An escape without two hex digits stays as it is. The space is needed even where the comment
    // is empty.
    EXPECT_EQ(ParseShareLine("a\\xzz\\x4 "), SmbPairLine("a\\xzz\\x4", ""));
    EXPECT_FALSE(ParseShareLine("files"));
}

// Among processes of its own, which end with the script, and in a network where the server can have
// its port.
TEST(SmbHelper, ListsTheSharesOfAServer) {
    if (std::system("command -v smbd smbclient >/dev/null && unshare -npf true 2>/dev/null") != 0)
        GTEST_SKIP() << "no Samba here, or no right to make networks";
    const Script script(R"(
cd "${0%/*}"
cat >smb.conf <<END
log file = $PWD/log
lock directory = $PWD
state directory = $PWD
cache directory = $PWD
pid directory = $PWD
private dir = $PWD
ncalrpc dir = $PWD/rpc
[my music]
comment = all of | it
path = $PWD
END
ip link set lo up
printf 'secret\nsecret\n' | smbpasswd -c smb.conf -s -a root >/dev/null
smbd --foreground --configfile="$PWD/smb.conf" >/dev/null 2>&1 &
until smbclient -N -L 127.0.0.1 >/dev/null 2>&1; do sleep 0.1; done
for password in secret wrong; do
    printf $password | VSAMBA_SECPASSWD=1 python3 tool shares 127.0.0.1 FILES root -
    echo $?
done
)");
    // The script changes to its own folder and starts the tool by its bare name, so it has to lie
    // there before the run.
    std::ofstream(script.Folder.Path() / "tool") << ReadProjectFile("platform/tools/vsamba", false);
    // The right password gives the share and status 0, the wrong one nothing but status 5.
    EXPECT_EQ(OutputOf("timeout 60 unshare -npf " + script.Path),
              "my\\x20music all\\x20of\\x20|\\x20it\n0\n5\n");
}

TEST(ResolverSettings, AreReadLineByLine) {
    const TemporaryFolder folder;
    const std::string path = folder.Path() / "resolv.conf";
    // A nameserver line counts only if it starts in the first column, and only its first word is
    // taken. Of domain and search the last line wins. The final line names no server and adds
    // nothing.
    std::ofstream(path) << "# nameserver 1.1.1.1\nnameserver 10.0.0.1 x\n nameserver 10.0.0.2\n"
                           "nameserver\t10.0.0.3\ndomain a.example\nsearch b.example\n"
                           "domain c.example\nnameserver";
    const ResolverSettings settings = ReadResolverSettings(path.c_str());
    EXPECT_EQ(settings.NameServers, (std::vector<std::string>{"10.0.0.1", "10.0.0.3"}));
    EXPECT_EQ(settings.Domain, "c.example");
    EXPECT_TRUE(ReadResolverSettings("/nowhere").NameServers.empty());
}

}  // namespace
}  // namespace Network
