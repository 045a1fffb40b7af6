/*
 * Runs the Samba browser against a pretended helper and checks both what it finds and which
 * commands it gives. A test fills answers_ with the output of command lines; the browser calls
 * Run, which records the command in commands_ and feeds back the lines. TakeCommands empties that
 * record, so a test can tell what was asked anew from what the browser remembered.
 */
#include "network/browsing/smb/browser.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "support/thrown_error.h"

namespace Network {
namespace {

// A network as the helper tells of it: for each command line its status and lines.
class SambaBrowserTest : public testing::Test {
protected:
    struct Answer {
        int Status;
        std::vector<std::string> Lines;
    };

    // A command without an answer is still recorded and ends with status 1. The fifth argument of
    // mount, the folder, becomes *, so that an answer can be given without knowing its name.
    // Credentials show as " as " and the user's name, without the password.
    int Run(const std::vector<std::string>& arguments,
            const std::optional<SmbCredentials>& credentials, const SmbHelperLineHandler& handler) {
        std::string command;
        for (size_t i = 0; i < arguments.size(); ++i)
            command += (i ? " " : "") + (arguments[0] == "mount" && i == 4 ? "*" : arguments[i]);
        if (credentials) command += " as " + Common::Utf8FromUtf16(credentials->UserName.c_str());
        commands_.push_back(command);
        const auto answer = answers_.find(command);
        if (answer == answers_.end()) return 1;
        for (const std::string& line : answer->second.Lines) handler(line);
        return answer->second.Status;
    }

    std::vector<std::string> TakeCommands() { return std::exchange(commands_, {}); }
    static std::vector<std::string> Names(const auto& holders) {
        std::vector<std::string> names;
        for (const auto* holder : holders)
            names.push_back(Common::Utf8FromUtf16(holder->Name.c_str()));
        return names;
    }

    using Texts = std::vector<std::string>;
    std::map<std::string, Answer> answers_;
    Texts commands_;
    // Declared last, so it is built after the members that Run uses and destroyed before them.
    SambaBrowser browser_{[this](const auto&... arguments) { return Run(arguments...); },
                          [] { return Texts{"1.1.1.1"}; }};
};

TEST_F(SambaBrowserTest, FindsWorkgroupsAndTheirHosts) {
    // The line " Work x" has no host name and must not lead to a host.
    answers_ = {{"masters", {0, {"10.0.0.1 Boss Work M"}}},
                {"masters 1.1.1.1", {0, {"10.0.0.2 other HOME -"}}},
                {"hosts 10.0.0.1 BOSS", {0, {"Files Work x", "Mail Work x", " Work x"}}},
                {"master HOME", {0, {"10.0.0.3 late HOME M"}}}};
    int changes = 0;
    // The callback asks the browser again in the middle of its work; this must neither repeat the
    // commands nor cause another call.
    browser_.SetChangeCallback([&] {
        ++changes;
        browser_.FindWorkgroup(u"home");
    });
    EXPECT_EQ(Names(browser_.GetWorkgroups()), (Texts{"HOME", "Work"}));
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(TakeCommands(), (Texts{"masters", "masters 1.1.1.1"}));

    SmbWorkgroup* work = browser_.FindWorkgroup(u"wORK");
    ASSERT_TRUE(work);
    EXPECT_EQ(Names(browser_.GetHosts(*work)), (Texts{"BOSS", "FILES", "MAIL"}));
    EXPECT_EQ(Names(browser_.GetHosts(*work)).size(), 3u);
    EXPECT_EQ(TakeCommands(), Texts{"hosts 10.0.0.1 BOSS"});

    SmbWorkgroup* home = browser_.FindWorkgroup(u"HOME");
    // No master of HOME is known yet, as OTHER came with "-", so both forms of the master command
    // are run, though the first has an answer. LATE gives no list, but the hosts known so far
    // stay.
    EXPECT_EQ(Names(browser_.GetHosts(*home)), (Texts{"LATE", "OTHER"}));
    EXPECT_EQ(TakeCommands(), (Texts{"master HOME", "master 1.1.1.1 HOME", "hosts 10.0.0.3 LATE"}));
    // Index 1 is FILES. Its siblings are the hosts named in the same list, itself included, but
    // not BOSS, who gave that list.
    EXPECT_EQ(Names(browser_.GetSiblings(*browser_.GetHosts(*work)[1])), (Texts{"FILES", "MAIL"}));
    EXPECT_FALSE(browser_.FindWorkgroup(u"nowhere"));
}

TEST_F(SambaBrowserTest, AsksFewOfThoseWhoCallThemselvesMasters) {
    // The map value-initializes a new answer, so its status is 0.
    Texts& masters = answers_["masters"].Lines;
    for (char name = 'a'; name < 'a' + 20; ++name)
        masters.push_back(std::string("10.0.0.1 ") + name + " Work M");
    SmbWorkgroup* work = browser_.FindWorkgroup(u"work");
    ASSERT_TRUE(work);
    TakeCommands();
    // At most eight new ones are asked per call: 8 + 8 + 4 = 20, then none is left. Those who gave
    // no list are not asked again.
    for (const size_t asked : {8, 8, 4, 0}) {
        EXPECT_EQ(browser_.GetHosts(*work).size(), 20u);
        EXPECT_EQ(TakeCommands().size(), asked);
    }
}

TEST_F(SambaBrowserTest, ResolvesHosts) {
    answers_ = {{"resolve FILES", {0, {"10.0.0.5 Files WORK -"}}},
                {"status SECRET", {5, {}}},
                {"status SECRET as bob", {0, {"10.0.0.6 Secret WORK -"}}},
                {"status DOWN", {6, {}}}};
    Common::Error error;
    SmbHost* files = browser_.ResolveHost(u"files", error);
    ASSERT_TRUE(files);
    EXPECT_FALSE(error);
    EXPECT_EQ(browser_.GetHostAddress(*files), "10.0.0.5");
    EXPECT_EQ(TakeCommands(), (Texts{"resolve 1.1.1.1 FILES", "resolve FILES"}));
    // The same object comes back without a command, so pointers to hosts can be compared.
    EXPECT_EQ(browser_.ResolveHost(u"FILES", error), files);
    EXPECT_TRUE(TakeCommands().empty());

    // One that wants to know who asks stands for itself until it is told.
    SmbHost* secret = browser_.ResolveHost(u"secret", error);
    ASSERT_TRUE(secret);
    // Status 5 of the helper becomes 0x40014. It comes wrapped the first time and bare once the
    // host is known, and goes away when credentials that work are given.
    EXPECT_EQ(error.GetCode(), 0x590051u);
    EXPECT_EQ(error.GetReason().GetCode(), 0x40014u);
    EXPECT_EQ(browser_.ResolveHost(u"secret", error), secret);
    EXPECT_EQ(error.GetCode(), 0x40014u);
    EXPECT_EQ(browser_.ResolveHost(u"secret", error, nullptr, SmbCredentials{u"bob", u"x"}),
              secret);
    EXPECT_FALSE(error);
    EXPECT_EQ(browser_.GetHostAddress(*secret), "10.0.0.6");

    EXPECT_FALSE(browser_.ResolveHost(u"down", error));
    EXPECT_EQ(error.GetReason().GetCode(), 0x40015u);
    EXPECT_FALSE(browser_.ResolveHost(u"", error));
    EXPECT_EQ(error.GetCode(), 0x40011u);
}

TEST_F(SambaBrowserTest, ListsSharesForWhoeverMaySeeThem) {
    answers_ = {{"resolve FILES", {0, {"10.0.0.5 Files WORK -"}}},
                {"shares 10.0.0.5 Files", {5, {}}},
                {"shares 10.0.0.5 Files as bob", {0, {"music all of it", "Docs "}}}};
    Common::Error error;
    SmbHost& files = *browser_.ResolveHost(u"files", error);
    EXPECT_EQ(ThrownError([&] { browser_.GetShares(files); }).GetCode(), 0x40014u);

    // Called when the helper ends with status 5. Returning no error makes the browser try again
    // with the credentials set here; the empty share means that the host's list is wanted, not a
    // certain share.
    browser_.SetPasswordCallback([&](SmbHost& host, const Common::String& share) {
        EXPECT_EQ(share, u"");
        browser_.SetHostCredentials(host, {u"bob", u"x"});
        return Common::Error();
    });
    EXPECT_EQ(browser_.FindShare(files, u"MUSIC").Name, u"MUSIC");  // asked for, so not listed
    EXPECT_EQ(Names(browser_.GetShares(files)), Texts{"Docs"});
    TakeCommands();
    EXPECT_EQ(browser_.GetShareComment(*browser_.FindShareByName(files, u"Music")), u"all of it");
    browser_.GetShares(files);
    // Setting the same credentials again must not discard the list, while those of another user
    // do.
    browser_.SetHostCredentials(files, {u"bob", u"x"});
    browser_.GetShares(files);
    EXPECT_TRUE(TakeCommands().empty());
    browser_.SetHostCredentials(files, {u"eve", u"x"});
    // Status 1 does not lead to the password callback, or a command as bob would follow the one as
    // eve.
    EXPECT_EQ(ThrownError([&] { browser_.GetShares(files); }).GetCode(), 0x4000Bu);
    EXPECT_EQ(TakeCommands(), Texts{"shares 10.0.0.5 Files as eve"});
}

TEST_F(SambaBrowserTest, MountsEachShareOnce) {
    if (access("/var/run", W_OK) != 0) GTEST_SKIP() << "may not make folders there";
    answers_ = {{"resolve FILES", {0, {"10.0.0.5 Files WORK -"}}},
                {"mount 10.0.0.5 Files music *", {0, {}}},
                {"mount 10.0.0.5 Files locked *", {3, {}}}};
    Common::Error error;
    SmbHost& files = *browser_.ResolveHost(u"files", error);
    TakeCommands();
    const std::string folder = browser_.MountShare(files, u"music");
    EXPECT_TRUE(std::filesystem::is_directory(folder));
    EXPECT_NE(folder.find("/.mnt_net_smb_"), std::string::npos);
    EXPECT_EQ(browser_.MountShare(files, u"MUSIC"), folder);
    EXPECT_EQ(TakeCommands(), Texts{"mount 10.0.0.5 Files music *"});
    // The share was mounted twice with a single command, so the first unmount only takes back one
    // of the two uses.
    browser_.UmountShare(files, u"music");
    EXPECT_TRUE(std::filesystem::exists(folder));

    // Nothing is mounted there in truth, so the last one says that it failed; the folder goes.
    EXPECT_EQ(ThrownError([&] { browser_.UmountShare(files, u"music"); }).GetCode(), 0x40011u);
    EXPECT_FALSE(std::filesystem::exists(folder));
    EXPECT_EQ(browser_.QueryShareMountPoint(browser_.FindShare(files, u"music")), folder);

    const Common::Error refused = ThrownError([&] { browser_.MountShare(files, u"locked"); });
    EXPECT_EQ(refused.GetCode(), 0x590050u);
    EXPECT_EQ(refused.GetReason().GetReason().GetCode(), 0x590030u);
    // Unlike FindShare, FindShareByName does not add a share, so this shows that the failed mount
    // left none behind.
    EXPECT_FALSE(browser_.FindShareByName(files, u"locked"));
}

TEST_F(SambaBrowserTest, LeavesNoFolderBehind) {
    if (access("/var/run", W_OK) != 0) GTEST_SKIP() << "may not make folders there";
    answers_ = {{"resolve FILES", {0, {"10.0.0.5 Files WORK -"}}}};
    std::string folder;
    {
        // A browser of its own, so that its end falls within the test. The mount command has no
        // answer and fails, yet the folder stays until the destructor removes it.
        SambaBrowser browser([this](const auto&... arguments) { return Run(arguments...); },
                             [] { return Texts(); });
        Common::Error error;
        SmbHost& files = *browser.ResolveHost(u"files", error);
        folder = browser.QueryShareMountPoint(browser.FindShare(files, u"music"));
        EXPECT_EQ(ThrownError([&] { browser.MountShare(files, u"music"); }).GetCode(), 0x590050u);
        EXPECT_TRUE(std::filesystem::exists(folder));
    }
    EXPECT_FALSE(std::filesystem::exists(folder));
}

}  // namespace
}  // namespace Network
