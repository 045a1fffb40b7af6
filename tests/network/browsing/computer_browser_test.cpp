/*
 * Runs a ComputerBrowser against computers that the tests play on loopback addresses. Over UDP the
 * fixture catches the browser's query, learns its port from the sender and can then send replies
 * unasked, so Find has to come before any Announce. Over TCP a thread accepts one connection and
 * reads one query. List reads back what the browser made of the replies, and Listener tells when
 * one has been worked in. The last tests treat the browser as a directory, with views, relations,
 * error codes and the log-on request.
 */
#include "network/browsing/computer_browser.h"

#include <gmock/gmock.h>

#include <condition_variable>
#include <filesystem>
#include <future>
#include <mutex>
#include <thread>

#include "core/threads/thread.h"
#include "network/browsing/make_browse_reply.h"
#include "network/browsing/udp_peer.h"
#include "network/sockets/connected_socket.h"
#include "network/sockets/logon_messages.h"
#include "support/thrown_error.h"

namespace Network {
namespace {

using namespace std::literals;
using Common::i_dir;
using testing::ElementsAre;
using testing::IsEmpty;

// The computers as "name address:port address:port".
std::vector<std::string> List(ComputerBrowser& browser) {
    std::vector<std::string> computers;
    const auto entries = browser.GetIterator();
    for (; !entries->HasError(); entries->Next()) {
        computers.push_back(Common::Utf8FromUtf16(entries->GetName()));
        const auto identifier = entries->GetIdentifier();
        const auto& entry = *dynamic_cast<ComputerIdentifier&>(*identifier).GetEntry();
        const std::lock_guard lock(entry.Mutex);
        for (const auto& [address, flags, services] : entry.Addresses)
            computers.back() +=
                " " + address.ToHostName() + ":" + std::to_string(address.GetPort());
    }
    // The loop ends by an error too: this code means that there are no more entries, and another
    // one would be a real failure.
    EXPECT_EQ(entries->TakeError().GetCode(), 0x40002u);
    return computers;
}

// Counts what it hears.
class Listener final : public Common::NotificationSink {
public:
    explicit Listener(std::function<void(i_dir&)> on_change = {}) : on_change_(on_change) {}

    // The callback runs first and without the lock. So WaitFor can't return for a notice whose
    // callback is still busy, and tests may rely on what it did, such as rearming.
    void OnChange(i_dir& directory) override {
        if (on_change_) on_change_(directory);
        const std::lock_guard lock(mutex_);
        ++count_;
        changed_.notify_all();
    }

    // Waits up to 10 s for at least count notices, then demands exactly that many: with 3 heard,
    // WaitFor(2) is false at once. WaitFor(0) does not wait, it only checks that nothing has been
    // heard so far.
    bool WaitFor(int count) {
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, 10s, [&] { return count_ >= count; });
        return count_ == count;
    }

private:
    const std::function<void(i_dir&)> on_change_;
    std::mutex mutex_;
    std::condition_variable changed_;
    int count_ = 0;
};

// A browser over UDP with the first computer, which it has asked.
class UdpBrowser : public testing::Test {
protected:
    static ComputerBrowserConfig MakeConfig(const UdpPeer& computer) {
        ComputerBrowserConfig config;
        config.ServerUDPPort = computer.GetAddress().GetPort();
        return config;
    }

    // Answers one query, and learns the port of the browser.
    std::unique_ptr<ComputerIdentifier> Find(const UdpPeer& computer,
                                             const std::vector<uint8_t>& reply) {
        // FindComputer blocks until a reply comes, so it runs in a thread of its own while this
        // one plays the computer. An error it throws comes out of get().
        auto found = std::async(std::launch::async, [&] {
            return browser_->FindComputer(MakeAddress(computer.GetAddress().ToHostName().c_str()));
        });
        const auto [query, sender] = computer.Receive();
        EXPECT_THAT(query, ElementsAre(0x37, 0xE5, 2, 0, 0, 0));
        browser_address_ = sender;
        computer.Send(reply, sender);
        return found.get();
    }

    // Comes back when the browser has taken notice.
    void Announce(const UdpPeer& computer, const std::vector<uint8_t>& reply) {
        const auto listener = std::make_shared<Listener>();
        // The listener is in place before the reply leaves, or the notice could be missed. It
        // pushes out the one that browser_ had.
        browser_->EnableNotification(listener);
        computer.Send(reply, browser_address_);
        EXPECT_TRUE(listener->WaitFor(1));
    }

    // The order counts: second_ and browser_ take their port from first_. A computer on another
    // port would not be heard.
    const UdpPeer first_{"127.0.0.2"};
    const UdpPeer second_{"127.0.0.3", first_.GetAddress().GetPort()};
    std::unique_ptr<ComputerBrowser> browser_ =
        std::make_unique<ComputerBrowser>(MakeConfig(first_));
    SocketAddress browser_address_;
};

TEST_F(UdpBrowser, FollowsComputersThatComeMoveAndGo) {
    EXPECT_THAT(List(*browser_), IsEmpty());
    ASSERT_TRUE(Find(first_, MakeBrowseReply(u"b", 1, 1000)));
    EXPECT_THAT(List(*browser_), ElementsAre("b ::ffff:127.0.0.2:1000"));

    Announce(second_, MakeBrowseReply(u"a", 1, 1001));
    EXPECT_THAT(List(*browser_), ElementsAre("a ::ffff:127.0.0.3:1001", "b ::ffff:127.0.0.2:1000"));

    // Its agent has another port now.
    Announce(second_, MakeBrowseReply(u"a", 1, 1002));
    // The first one takes its address, and the new address is the one for connections.
    Announce(second_, MakeBrowseReply(u"b", 1, 1000));
    // With its only address gone to b, a is no longer listed.
    EXPECT_THAT(List(*browser_), ElementsAre("b ::ffff:127.0.0.2:1000 ::ffff:127.0.0.3:1000"));
    Announce(first_, MakeBrowseReply(u"b", 1, 1000));
    // Same name, other server id: first_ is now a second computer called b, and the old one keeps
    // the address of second_ alone.
    Announce(first_, MakeBrowseReply(u"b", 2, 1003));
    EXPECT_THAT(List(*browser_), ElementsAre("b ::ffff:127.0.0.3:1000", "b ::ffff:127.0.0.2:1003"));
    // This takes the last address from the b with id 1, so only the one at port 1003 remains.
    Announce(second_, MakeBrowseReply(u"a", 1, 1001));
    EXPECT_THAT(List(*browser_), ElementsAre("a ::ffff:127.0.0.3:1001", "b ::ffff:127.0.0.2:1003"));
}

TEST_F(UdpBrowser, FindsByAddressWhatItKnows) {
    const auto found = Find(first_, MakeBrowseReply(u"b", 1, 1000));
    ASSERT_TRUE(found);
    // Asks nobody again.
    for (const char* address : {"127.0.0.2", "::ffff:127.0.0.2"})
        EXPECT_EQ(browser_->FindComputer(MakeAddress(address))->GetEntry(), found->GetEntry());
    // The address serves as a name too. An unknown address, one with a character outside ASCII and
    // an empty name give null and the same code.
    EXPECT_EQ(browser_->GetIterator(u"127.0.0.2")->GetName(), u"b");

    for (const Common::String name : {u"127.0.0.3", u"127.0.0.2\u00e4", u""}) {
        EXPECT_FALSE(browser_->GetIterator(name));
        EXPECT_EQ(browser_->TakeError().GetCode(), 0x40011u);
    }
}

TEST_F(UdpBrowser, BelievesNobodyWhoSpeaksForAnother) {
    const std::vector<ServiceItem> services{{0x30, 1, 1}};
    const RequestedService wanted[]{{0x30, 1, 1}};
    const auto found = Find(first_, MakeBrowseReply(u"b", 1, 1000, services));
    // second_ uses the name and id of first_, once as a new address and once as a known one. What
    // first_ said of service 0x30 has to stand, both for the identifier from before and for a new
    // one.
    for (int i = 0; i < 2; ++i) Announce(second_, MakeBrowseReply(u"b", 1, 1000));
    EXPECT_FALSE(found->IsProtocolSupported(wanted));
    EXPECT_FALSE(browser_->FindComputer(MakeAddress("127.0.0.2"))->IsProtocolSupported(wanted));
}

TEST_F(UdpBrowser, GivesUpOnASilentComputer) {
    const auto start = std::chrono::steady_clock::now();
    const auto find = [&](const SocketAddress& address) {
        return ThrownError([&] { browser_->FindComputer(address); }).GetCode();
    };
    // second_ sends no reply, so this runs into the time limit: at least one second, less than
    // five. An empty address fails below with the same code.
    EXPECT_EQ(find(second_.GetAddress()), 0xAF0024u);
    const auto time = std::chrono::steady_clock::now() - start;
    EXPECT_GE(time, 1s);
    EXPECT_LT(time, 5s);
    EXPECT_EQ(find(SocketAddress()), 0xAF0024u);
}

TEST_F(UdpBrowser, DropsForeignAndBrokenReplies) {
    ASSERT_TRUE(Find(first_, MakeBrowseReply(u"b", 1, 1000)));
    const UdpPeer stranger("127.0.0.4");  // on another port
    stranger.Send(MakeBrowseReply(u"x"), browser_address_);
    std::vector<uint8_t> broken = MakeBrowseReply(u"y");
    broken[18] = 1;  // a service behind the end
    second_.Send(broken, browser_address_);
    second_.Send({}, browser_address_);
    // Sent last, the good reply serves as a marker: when its notice comes, the three before it
    // have had their turn. It repeats what is known, and a notice comes even so.
    Announce(first_, MakeBrowseReply(u"b", 1, 1000));
    EXPECT_THAT(List(*browser_), ElementsAre("b ::ffff:127.0.0.2:1000"));
}

TEST_F(UdpBrowser, TellsEachListenerOnceForEachRequest) {
    ASSERT_TRUE(Find(first_, MakeBrowseReply(u"b")));
    const auto replaced = std::make_shared<Listener>(), once = std::make_shared<Listener>();
    const auto always = std::make_shared<Listener>([](i_dir& view) { view.RearmNotification(); });
    // A dot opens further views of the same directory, each with room for one listener. So once
    // pushes out replaced on the second view, while the first and third are not touched.
    const auto second_browser = browser_->OpenDir(u"."), third_browser = browser_->OpenDir(u".");
    second_browser->EnableNotification(replaced);
    second_browser->EnableNotification(once);
    third_browser->EnableNotification(always);
    for (int i = 1; i <= 3; ++i) {
        first_.Send(MakeBrowseReply(u"b"), browser_address_);
        // always rearms in its callback, before it counts. Waiting here makes sure that it is
        // armed again before the next reply.
        EXPECT_TRUE(always->WaitFor(i));
    }
    EXPECT_TRUE(once->WaitFor(1));
    EXPECT_TRUE(replaced->WaitFor(0));

    // Rearming brings back the listener that was enabled last, without naming it again.
    second_browser->RearmNotification();
    third_browser->DisableNotification();
    first_.Send(MakeBrowseReply(u"b"), browser_address_);
    EXPECT_TRUE(once->WaitFor(2));
    EXPECT_TRUE(always->WaitFor(3));
}

TEST_F(UdpBrowser, LetsAListenerLeave) {
    ASSERT_TRUE(Find(first_, MakeBrowseReply(u"b")));
    // Nobody else listens then, but later ones are heard.
    Announce(first_, MakeBrowseReply(u"b"));
    // The listener disables itself from within its own notice, which must not lock up. The next
    // reply has to leave its count at 1.
    const auto leaving =
        std::make_shared<Listener>([&](i_dir&) { browser_->DisableNotification(); });
    browser_->EnableNotification(leaving);
    first_.Send(MakeBrowseReply(u"b"), browser_address_);
    EXPECT_TRUE(leaving->WaitFor(1));
    Announce(first_, MakeBrowseReply(u"b"));
    EXPECT_TRUE(leaving->WaitFor(1));

    // The view is the last object of the tree.
    const auto ending = std::make_shared<Listener>([&](i_dir& view) {
        // The browser is destroyed inside its own notice. The view has to keep what it needs, as
        // it is still asked to rearm and to open a directory afterwards.
        browser_.reset();
        view.RearmNotification();
        EXPECT_TRUE(view.OpenDir(u"."));
    });
    browser_->EnableNotification(ending);
    first_.Send(MakeBrowseReply(u"b"), browser_address_);
    EXPECT_TRUE(ending->WaitFor(1));
    Common::Sleep(50);  // his thread has nobody left to wait for it
}

// An agent that answers one query over TCP, or keeps silent.
class TcpComputer {
public:
    // The thread waits in accept for one connection, and the destructor joins it. So each object
    // has to be asked once, or the test hangs at its end.
    explicit TcpComputer(std::optional<std::vector<uint8_t>> answer)
        : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        const SocketAddress any = MakeAddress("127.0.0.1");
        EXPECT_EQ(bind(socket_.Get(), any.Get(), any.GetLength()), 0);
        EXPECT_EQ(listen(socket_.Get(), 1), 0);
        sockaddr_in own;
        socklen_t length = sizeof(own);
        getsockname(socket_.Get(), reinterpret_cast<sockaddr*>(&own), &length);
        Address = SocketAddress(reinterpret_cast<const sockaddr*>(&own), length);
        thread_ = std::jthread([this, answer] {
            Connection connection(CreateInterruptibleSocket(
                Common::Descriptor(accept(socket_.Get(), nullptr, nullptr))));
            const auto query = ReadFrame(connection);
            ASSERT_TRUE(query);
            EXPECT_EQ(query->Type, 3);
            // The same six bytes as over UDP, behind their length of 6, low byte first.
            EXPECT_THAT(query->Body, ElementsAre(6, 0, 0x37, 0xE5, 2, 0, 0, 0));
            if (answer) SendFrame(connection, 3, *answer);
            ReadFrame(connection);  // until the other side hangs up
        });
    }

    SocketAddress Address;

private:
    const Common::Descriptor socket_;
    // Last, so that it is joined before the socket it uses is closed.
    std::jthread thread_;
};

// Puts a found flag and the 16-bit length, low byte first, before the reply: 34 bytes become 1,
// 34, 0 and then the reply. The size is taken before the insertion changes it.
std::vector<uint8_t> MakeAnswer(bool is_found, std::vector<uint8_t> reply) {
    const size_t size = reply.size();
    reply.insert(reply.begin(),
                 {is_found, static_cast<uint8_t>(size), static_cast<uint8_t>(size >> 8)});
    return reply;
}

TEST(TcpBrowser, AsksTheComputerItself) {
    for (const uint32_t no_udp : {uint32_t{0}, kNoUdpBrowsing}) {
        const TcpComputer computer(MakeAnswer(true, MakeBrowseReply(u"server", 1, 1000)));
        ComputerBrowserConfig config;
        // Either value turns the search over UDP off, so the browser goes to the TCP port. The
        // listed port 1000 comes from the reply, not from the connection.
        config.ServerUDPPort = no_udp;
        config.ServerTCPPort = computer.Address.GetPort();
        ComputerBrowser browser(config);
        const auto found = browser.FindComputer(MakeAddress("127.0.0.1"));
        EXPECT_EQ(found->GetEntry()->Name, u"server");
        EXPECT_THAT(List(browser), ElementsAre("server 127.0.0.1:1000"));
    }
}

TEST(TcpBrowser, SurvivesHostileAnswers) {
    ComputerBrowserConfig config;
    config.ConnectionTimeout = 200ms;
    ComputerBrowser browser(config);
    std::vector<uint8_t> cut = MakeAnswer(true, MakeBrowseReply(u"server"));
    cut.pop_back();
    // A length one byte too large, a length cut in half, no reply behind the header, a good reply
    // marked as not found, and silence. Each of them counts as no answer, and the silent one costs
    // the whole timeout.
    for (const auto& answer : {std::optional(cut), std::optional(std::vector<uint8_t>{1, 0}),
                               std::optional(MakeAnswer(true, {})),
                               std::optional(MakeAnswer(false, MakeBrowseReply(u"server"))),
                               std::optional<std::vector<uint8_t>>()}) {
        const TcpComputer computer(answer);
        const auto find = [&] { browser.FindComputer(computer.Address); };
        EXPECT_EQ(ThrownError(find).GetCode(), 0xAF0024u);
    }
    EXPECT_THAT(List(browser), IsEmpty());
}

TEST(TcpBrowser, OpensNothingBeforeItIsAsked) {
    const auto count = [] {
        const std::filesystem::directory_iterator open("/proc/self/fd");
        return std::distance(begin(open), end(open));
    };
    const auto before = count();
    const ComputerBrowser browser{ComputerBrowserConfig()};
    EXPECT_LE(count(), before);  // earlier tests may still be closing theirs
}

TEST(ComputerBrowser, IsADirectoryOfDirectories) {
    const TcpComputer computer(MakeAnswer(true, MakeBrowseReply(u"server")));
    ComputerBrowser root{ComputerBrowserConfig()}, other{ComputerBrowserConfig()};
    const auto found = root.FindComputer(computer.Address);
    ASSERT_TRUE(found);
    const auto subdir = root.OpenDir(*root.GetIterator());
    ASSERT_TRUE(subdir);
    EXPECT_EQ(subdir->GetDirPath(), u"server");
    EXPECT_EQ(subdir->GetIterator()->TakeError().GetCode(), 0x40002u);
    EXPECT_EQ(subdir->GetSelfIterator()->GetName(), u"server");
    EXPECT_EQ(root.CompareIdentifiers(*subdir->GetSelfIterator()->GetIdentifier(), *found), 0);

    const auto again = subdir->OpenDir(u"."), parent = subdir->OpenDir(u"..");
    // The relation has a direction: the computer is inside the root, but the root is unrelated
    // when seen from the computer. Two browsers are unrelated even though both are roots.
    const struct {
        i_dir &dir, &to;
        i_dir::Relation relation;
    } relations[] = {
        {root, *parent, i_dir::Relation::Same},      {root, *subdir, i_dir::Relation::Inside},
        {root, other, i_dir::Relation::Unrelated},   {*subdir, *again, i_dir::Relation::Same},
        {*subdir, root, i_dir::Relation::Unrelated},
    };
    for (const auto& [dir, to, relation] : relations) EXPECT_EQ(dir.CompareDir(to), relation);

    EXPECT_FALSE(root.OpenDir(u".."));
    EXPECT_EQ(root.TakeError().GetCode(), 0x4000Eu);
    EXPECT_FALSE(subdir->OpenI(u"file", Common::kShared));
    EXPECT_EQ(subdir->TakeError().GetCode(), 0x4000Eu);
    // Neither the root itself nor an iterator already at its end names a computer to open.
    EXPECT_FALSE(root.OpenDir(*root.GetSelfIterator()));
    EXPECT_EQ(root.TakeError().GetCode(), 0x40007u);
    EXPECT_FALSE(root.OpenDir(*subdir->GetIterator()));
    EXPECT_EQ(root.TakeError().GetCode(), 0x40007u);
}

TEST(ComputerBrowser, KeepsCredentialsWithTheComputer) {
    const TcpComputer computer(MakeAnswer(true, MakeBrowseReply(u"server")));
    ComputerBrowser browser{ComputerBrowserConfig()};
    const auto found = browser.FindComputer(computer.Address);
    ASSERT_TRUE(found);
    const auto subdir = browser.OpenDir(*found);
    const Common::String user = u"user", password = u"secret";
    LogonIoctlRequest logon(&user, &password), without_password(&user, nullptr);
    // The request goes to the view and found sees it, as both lead to the same entry.
    subdir->IOCTL(logon);
    EXPECT_EQ(found->GetEntry()->UserName, u"user");
    EXPECT_EQ(found->GetEntry()->Password, u"secret");
    // No password means an empty one: the one stored before must not stay.
    subdir->IOCTL(without_password);
    EXPECT_EQ(found->GetEntry()->Password, u"");
    EXPECT_TRUE(subdir->IsOk());
    browser.IOCTL(logon);
    EXPECT_EQ(browser.TakeError().GetCode(), 0x4000Eu);
}

}  // namespace
}  // namespace Network
