/*
 * Checks the bytes of remote calls and replies, and what a dispatcher does with the calls it gets.
 * A request is serialized into a body, SendCall wraps that into a packet, and a connection that
 * only keeps messages hands the packet back to the test. The packet then goes to
 * MethodDispatcher::Process, whose reply lands in another such connection and is read with
 * ReadReply. Further tests cover the limits: no thread to run a call, too much memory in use, and
 * replies that a session no longer has.
 */
#include "archive/sessions/remote/protocol.h"

#include <gtest/gtest.h>

#include <future>

#include "archive/sessions/remote/messages.h"
#include "archive/sessions/remote/method_dispatcher.h"
#include "core/common/messages.h"
#include "core/threads/operational_context.h"
#include "core/threads/thread_pool.h"
#include "support/hex.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Core::NamedTexts;

constexpr MethodIdentity kEvent{ClientServices, 1};

// A connection whose other end only keeps the message.
class MessageKeeper final : public Connectivity::Connection {
public:
    void SetConnectionStatusHandler(Connectivity::ConnectionStatusHandler*) override {}
    void SetConnectionRequestHandler(Connectivity::ConnectionRequestHandler*) override {}
    void Start() override {}
    void Close() override {}
    bool IsConnected() const override { return true; }
    bool SendRequest(Connectivity::Packet request, std::weak_ptr<Connectivity::ReplyHandler>,
                     uint64_t, Connectivity::Packet end) override {
        return Keep(request, end);
    }
    bool CancelRequest(uint64_t) override { return false; }
    bool SendReply(uint64_t id, Connectivity::Packet reply, Connectivity::Packet end) override {
        EXPECT_EQ(id, 7);
        return Keep(reply, end);
    }
    Connectivity::ConnectionInfo GetConnectionInfo() const override { return {}; }
    std::shared_ptr<Core::UserInfo> GetUserInfo() const override { return nullptr; }
    int64_t GetCreationValue() const override { return 0; }

    // Can be set only once, since a second set_value throws, so each call and each reply needs a
    // connection of its own.
    std::promise<RecordBytes> Message;

private:
    // A message comes in two parts; joined here, it can be compared as one run of bytes.
    bool Keep(Connectivity::Packet begin, Connectivity::Packet end) {
        RecordBytes message(begin.begin(), begin.end());
        message.insert(message.end(), end.begin(), end.end());
        Message.set_value(std::move(message));
        return true;
    }
};

RecordBytes MakeCallPacket(const RecordBytes& body) {
    MessageKeeper connection;
    EXPECT_TRUE(SendCall(connection, 1, body));
    return connection.Message.get_future().get();
}

TEST(RemoteProtocol, WritesCalls) {
    // After the first four bytes come format version 3 and content version 0x11 = 17, the one that
    // DescribesComponents expects of ArchiveBridge. The packet gives the length of this body as
    // 1C: 6 bytes of header, 6 for the component, 6 for the method and 10 for the argument make
    // 28.
    const RecordBytes body = SerializeRequest({ArchiveBridge, 3}, uint64_t{5});
    const std::string cancel =
        "A5 76 FE A8 03 11 01 82 44 01 00 00 02 82 03 00 00 00 01 83 05 00 00 00 00 00 00 00";
    EXPECT_EQ(Hex(body), cancel);
    EXPECT_EQ(Hex(MakeCallPacket(body)),
              "A5 76 FE A8 03 01 01 83 01 00 00 00 00 00 00 00 02 A7 1C " + cancel);

    uint64_t session = 0;
    EXPECT_EQ(Hex(SerializeRequest({ServerServices, 1}, Common::Guid(), Out(session))),
              "A5 76 FE A8 03 01 01 82 00 00 00 00 02 82 01 00 00 00"
              " 00 81 01 01 A7 10 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00"
              " 02 83 00 00 00 00 00 00 00 00");
}

TEST(RemoteProtocol, DescribesComponents) {
    const uint32_t components[][3] = {
        {ServerServices, 1, 2}, {ClientServices, 1, 1}, {ArchiveBridge, 17, 23}};
    for (const auto& [id, version, methods] : components) {
        const Core::ComponentInfo& info = GetComponentInfo(id);
        EXPECT_EQ(info.GetComponentId(), id);
        EXPECT_EQ(info.GetContentVersion(), version);
        // Starts with 5, so that the check after the two failed lookups can tell that they left
        // Second alone.
        Core::MethodInfo method{5, 5};
        for (const uint32_t unknown : {0u, methods + 1})
            EXPECT_EQ(info.GetMethodInfo(unknown, method).GetCode(), 0xB9000C);
        EXPECT_EQ(method.Second, 5);
        EXPECT_FALSE(info.GetMethodInfo(methods, method));
        EXPECT_EQ(method.Second, 2);
    }
}

TEST(RemoteProtocol, AnswersCalls) {
    MethodDispatcher dispatcher(
        {MakeMethod(kEvent, true,
                    [](uint64_t id, uint64_t, const NamedTexts&) {
                        if (id) throw std::runtime_error("no");
                    }),
         MakeMethod({ClientServices, 2}, true,
                    [](uint64_t id, uint32_t& result) { result = id + 1; }),
         MakeMethod({ClientServices, 3}, false, [] {}),
         MakeMethod({ClientServices, 4}, true, [](Common::String& text) {
             Core::NamedTexts request;
             Core::OperationalContextAccessorImpl().GetContext()->GetProperties(request);
             text += request.at("RequestFormatVersion");
         })});
    // Waits for the reply, whichever thread sends it, so the calls of this test run one after
    // another.
    const auto answer = [&](const RecordBytes& packet) {
        const auto connection = std::make_shared<MessageKeeper>();
        dispatcher.Process(connection, 7, packet);
        return connection->Message.get_future().get();
    };
    const auto call = [&](const RecordBytes& body) { return answer(MakeCallPacket(body)); };

    // Without an error, then the result: what the method has changed.
    const std::string begin = "A5 76 FE A8 03 01";
    // Only what a method can change comes back. This one takes values and a const reference, so
    // its result is a bare header of 6 bytes. Method 2 takes a uint32_t&: 4 + 1 = 5 comes back
    // under number 2, its place among the parameters.
    const RecordBytes done = call(SerializeRequest(kEvent, uint64_t{0}, uint64_t{0}, NamedTexts()));
    EXPECT_EQ(Hex(done), begin + " 01 A6 01 01 02 A7 06 " + begin);
    const RecordBytes changed =
        call(SerializeRequest({ClientServices, 2}, uint64_t{4}, uint32_t{0}));
    const auto result = ReadReply(changed);
    EXPECT_EQ(Hex({result.begin(), result.end()}), begin + " 02 82 05 00 00 00");

    // In the format of the call, whose texts are UTF-16.
    Serialization::FlatSerializer older(2, 0);
    // The method appends the format version of its request, so "ab" becomes "ab2", which takes 6
    // bytes in UTF-16. Content version 0, below the component's 1, is accepted, unlike the newer
    // one further down.
    WriteField(older, 1, uint32_t{ClientServices});
    WriteField(older, 2, uint32_t{4});
    WriteField(older, 1, Common::String(u"ab"));
    const RecordBytes texts = call(older.TakeResult());
    EXPECT_EQ(Hex({texts.begin(), texts.begin() + 6}), "A5 76 FE A8 02 01");
    const auto text = ReadReply(texts);
    EXPECT_EQ(Hex({text.begin(), text.end()}),
              "A5 76 FE A8 02 01 01 00 00 00 05 00 06 00 00 00 61 00 62 00 32 00");

    // A reply holds either an error or a result: reading field 2 has to fail before the error from
    // ReadReply is returned.
    const auto failure = [&](const RecordBytes& reply) {
        Serialization::FlatDeserializer from(reply, Serialization::Utf8Strings);
        from.ReadError(1);
        EXPECT_TRUE(ThrownError([&] { from.ReadBlobField(2); })) << "a result";
        return ThrownError([&] { ReadReply(reply); });
    };
    const Error thrown =
        failure(call(SerializeRequest(kEvent, uint64_t{1}, uint64_t{0}, NamedTexts())));
    // An error from the method itself comes back without RequestNotProcessed, which marks the
    // calls below that never ran. So a caller can tell whether the method has started.
    EXPECT_TRUE(thrown && !thrown.FindByCode(Messages::RequestNotProcessed.code));

    // What never runs.
    RecordBytes newer = SerializeRequest(kEvent, uint64_t{0}, uint64_t{0}, NamedTexts());
    newer[5] = 2;  // the version of its content
    // A reason of 0 stands for any reason, but there has to be one. The causes are a newer content
    // version, a method the dispatcher doesn't have, one made with false, an argument too few, and
    // bytes that are no packet.
    const std::pair<RecordBytes, uint32_t> refused[] = {
        {MakeCallPacket(newer), Messages::MethodVersionNotSupported.code},
        {MakeCallPacket(SerializeRequest({ArchiveBridge, 3}, uint64_t{5})), 0x15D001F},
        {MakeCallPacket(SerializeRequest({ClientServices, 3})), 0x15D0016},
        {MakeCallPacket(SerializeRequest(kEvent, uint64_t{0}, uint64_t{0})), 0},
        {{1, 2, 3}, 0},
    };
    for (const auto& [packet, reason] : refused) {
        const Error error = failure(answer(packet));
        EXPECT_EQ(error.GetCode(), Messages::RequestNotProcessed.code);
        EXPECT_TRUE(reason ? error.GetReason().GetCode() == reason : bool(error.GetReason()));
    }
}

// While this lives the system refuses new threads: they would need too much memory.
class NoThreads {
public:
    NoThreads() {
        // Idle threads of the pool could still run calls, so they go before the system is made to
        // refuse new ones.
        Common::ClearDefaultThreadPool();
        pthread_getattr_default_np(&usual_);
        pthread_attr_t huge;
        pthread_getattr_default_np(&huge);
        // That is 2^50 bytes for each stack. The default holds for the whole process, so the
        // destructor has to put back the one saved in usual_.
        pthread_attr_setstacksize(&huge, size_t{1} << 50);
        pthread_setattr_default_np(&huge);
    }
    ~NoThreads() { pthread_setattr_default_np(&usual_); }

private:
    pthread_attr_t usual_;
};

TEST(RemoteProtocol, AnswersCallsThatNoThreadCanRun) {
    MethodDispatcher dispatcher({MakeMethod(kEvent, true, [] {})});
    const NoThreads no_threads;
    // The second round shows that the dispatcher still answers after it has once failed to start a
    // thread.
    for (int i = 0; i < 2; ++i) {
        const auto connection = std::make_shared<MessageKeeper>();
        dispatcher.Process(connection, 7, MakeCallPacket(SerializeRequest(kEvent)));
        auto reply = connection->Message.get_future();
        // The reply must be there when Process returns, because no other thread could send it
        // later. ASSERT keeps the get() below from blocking for ever.
        ASSERT_EQ(reply.wait_for(std::chrono::seconds(0)), std::future_status::ready);
        const Error error = ThrownError([&] { ReadReply(reply.get()); });
        EXPECT_EQ(error.GetCode(), Messages::RequestNotProcessed.code);
        EXPECT_EQ(error.GetReason().GetCode(), 7u);
    }
}

TEST(RemoteProtocol, DropsCallsThatWouldFillTheMemory) {
    std::atomic<int> taken = 0;
    std::promise<void> may_end;
    RemoteMethod method{.Identity = kEvent, .Prepare = {}};
    // Prepare counts the call at once, while the function it returns keeps the call running until
    // may_end is set. The test reads the count right after Process, so it relies on Prepare
    // running inside Process.
    method.Prepare = [&, end = may_end.get_future().share()](auto&) {
        ++taken;
        return [end] { return end.wait(), RecordBytes(); };
    };
    MethodDispatcher dispatcher({method});
    const auto make_packet = [](size_t size) {
        return MakeCallPacket(SerializeRequest(kEvent, RecordBytes(size)));
    };
    const auto process = [&](const RecordBytes& packet) {
        dispatcher.Process(std::make_shared<MessageKeeper>(), 7, packet);
    };
    // 20 MiB is too much even while no other call is held, and the packet is dropped before
    // Prepare sees it.
    process(make_packet(20 << 20));
    EXPECT_EQ(taken, 0);
    const RecordBytes packet = make_packet(1 << 20);
    // Each packet is slightly longer than 1 MiB, so fifteen of them stay below 16 MiB and a
    // sixteenth would exceed it. The other 85 are dropped.
    for (int i = 0; i < 100; ++i) process(packet);
    EXPECT_EQ(taken, 15);
    // Calls that end give their memory back, so after a while one more packet is taken and the
    // loop stops.
    may_end.set_value();
    while (taken == 15) process(packet);
}

TEST(RemoteProtocol, RunsNoCallAgainWhoseReplyIsGone) {
    ClientSession session;
    constexpr uint64_t kCalls = 1000;
    // Handle 1 is left out. At the end it is a call that never came, though 999 later ones are
    // complete.
    for (uint64_t handle = 2; handle <= kCalls; ++handle) {
        const auto [reply, is_first] = session.FindOrAddReply(handle, 3);
        EXPECT_TRUE(is_first);
        reply->Complete({});
    }
    // The newest reply is still there and is found again. That of handle 2 is gone, and the
    // session throws, because treating the call as new would run it twice. Handle 1 is older still
    // but was never seen, so it may run.
    EXPECT_FALSE(session.FindOrAddReply(kCalls, 3).second);
    EXPECT_TRUE(ThrownError([&] { session.FindOrAddReply(2, 3); }));
    EXPECT_TRUE(session.FindOrAddReply(1, 3).second) << "it comes late";
}

}  // namespace
}  // namespace VizOdiziv
