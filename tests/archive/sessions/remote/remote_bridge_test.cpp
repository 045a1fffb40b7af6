/*
 * Runs archive sessions against an agent in the same process and breaks the line between them. The
 * fixture joins both by a socket pair, with a CutSocket on the client's side that passes only as
 * many bytes as bytes_left_ allows. The agent hands calls to a RecordingBridge, whose list shows
 * what arrived and whose OnCall lets a test fail or delay them, while User answers the client's
 * questions. A typical test opens a bridge, which clears the list, sets a budget or a hook, makes
 * a call, and then checks its error, the list and the number of connections.
 */
#include "archive/sessions/remote/remote_bridge.h"

#include <gmock/gmock.h>
#include <sys/socket.h>

#include <latch>

#include "archive/items/messages.h"
#include "archive/places/archive_place.h"
#include "archive/sessions/client/simple_archive_session.h"
#include "archive/sessions/client/simple_items_reader.h"
#include "archive/sessions/open_session.h"
#include "archive/sessions/remote/messages.h"
#include "core/common/error_text.h"
#include "core/common/messages.h"
#include "core/common/tracing.h"
#include "core/file/messages.h"
#include "core/text/strict_utf8.h"
#include "network/sockets/connected_socket.h"
#include "service/error_question.h"
#include "support/archive_agent.h"
#include "support/blocked_call.h"
#include "support/recording_bridge.h"
#include "support/thrown_error.h"
#include "tasks/messages.h"

namespace VizOdiziv {
namespace {

using namespace std::chrono_literals;
using Common::Error;
using Connectivity::Connection;
using Network::ConstBytes;
using Network::MutableBytes;
using Network::StreamSocket;
using testing::ElementsAre;
using testing::IsEmpty;

// Ends when so many bytes have gone through it, in both directions together. A stuck one doesn't
// end: it takes nothing more.
class CutSocket final : public StreamSocket {
public:
    // The budget belongs to the fixture and all its sockets draw on it, so setting it to 0 cuts
    // each open connection. is_stuck is copied instead: a change of the fixture's flag only
    // affects later connections.
    CutSocket(std::shared_ptr<StreamSocket> socket, std::atomic<int64_t>& bytes_left, bool is_stuck)
        : socket_(std::move(socket)), bytes_left_(bytes_left), is_stuck_(is_stuck) {}

    // Not passed on, because the sockets of a Unix pair have no such option.
    bool SetNoDelay(bool) override { return true; }
    bool Send(ConstBytes first, ConstBytes second, ConstBytes third) override {
        for (const ConstBytes piece : {first, second, third}) {
            // The allowed part is still sent before the end, so the other side gets a message that
            // breaks off in the middle. An empty piece passes even when nothing is left.
            const size_t size = Pass(piece.size());
            if (!socket_->Send(piece.first(size))) return false;
            if (size < piece.size()) return End();
        }
        return true;
    }
    size_t Receive(MutableBytes first, MutableBytes second, bool partial) override {
        // The budget is charged after the bytes have arrived. Whatever exceeds it is withheld from
        // the caller, as if the line had broken before it.
        const size_t received = socket_->Receive(first, second, partial);
        const size_t passed = Pass(received);
        if (passed < received) End();
        return passed;
    }
    bool Interrupt() override {
        // Clearing the flag first releases a thread that waits in End(). Without this a stuck send
        // could not be ended from outside.
        is_stuck_ = false;
        is_stuck_.notify_all();
        return socket_->Interrupt();
    }
    void ShutdownSend() override { socket_->ShutdownSend(); }
    void Serialize(std::vector<uint8_t>&, Common::Descriptor&) override {}
    int GetDescriptor() const override { return socket_->GetDescriptor(); }
    uint32_t GetType() const override { return socket_->GetType(); }

private:
    // Charges the full size but returns only what the budget covers. With 10 bytes left and a size
    // of 25 it returns 10 and leaves -15; from then on the clamp gives 0. One atomic step serves
    // both directions, so two threads can't spend the same bytes.
    size_t Pass(size_t size) {
        const int64_t left = bytes_left_.fetch_sub(size);
        return std::clamp<int64_t>(left, 0, size);
    }
    bool End() {
        // Returns at once unless the socket is stuck; then it blocks until Interrupt(). Returning
        // false lets Send pass the result on as its own failure.
        is_stuck_.wait(true);
        socket_->ShutdownSend();
        socket_->Interrupt();
        return false;
    }

    const std::shared_ptr<StreamSocket> socket_;
    std::atomic<int64_t>& bytes_left_;
    std::atomic<bool> is_stuck_;
};

// Whoever is asked, and what he answers.
class User final : public GenericExecutionContext,
                   public ExecutionContextProvider,
                   public std::enable_shared_from_this<User> {
public:
    // shared_from_this needs a User that is held by a shared_ptr, as user_ is.
    void Generate(std::shared_ptr<GenericExecutionContext>& context) override {
        context = shared_from_this();
    }
    void ProcessEvent(const Core::NamedTexts& event, uint32_t&,
                      Core::NamedTexts& response) override {
        Events.push_back(event);
        const auto on_question = OnQuestion;  // after a cancel nobody waits for the answer
        // Without a function in OnQuestion the answer is 0.
        MakeResponseMessage(on_question ? on_question() : 0, response);
    }
    std::shared_ptr<ProgressCompositeUnit> CreateProgress(uint32_t) override { return nullptr; }
    std::shared_ptr<DataTransferProgress> GetDataTransferProgress() override { return nullptr; }
    std::shared_ptr<Canceller> GetCanceller() override { return nullptr; }
    DMS::EventHandler& GetEventHandler() override { std::abort(); }
    Vuva::Backup::ProgressCallback& GetProgressCallback() override { std::abort(); }
    Core::ComponentContainer* GetComponentRegistry() override { return nullptr; }
    Core::Optional<uint64_t> GetOptionalValue() override { return {}; }

    std::vector<Core::NamedTexts> Events;
    std::function<uint32_t()> OnQuestion;
};

constexpr int64_t kUncut = INT64_MAX / 2;

class RemoteBridgeTest : public testing::Test {
protected:
    RemoteBridgeTest() {
        // Silent, with reattempts, no pause between them, and three of them. Tests that want
        // questions, pauses or other counts replace this before they make their bridge.
        settings_.ErrorHandling = {true, true, {0, 0}, 3};
        settings_.ConnectionTimeout = 10s;
    }

    std::shared_ptr<Connection> Connect() {
        // Counted before anything can throw, so attempts that fail below are included.
        ++connections_;
        // The hook runs first and may throw in place of a connection, or change the agent before
        // it is served.
        if (OnConnect) OnConnect();
        if (is_gone_) throw Error(Messages::RequestNotSent);
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        agent_.Serve(Network::CreateInterruptibleSocket(Common::Descriptor(ends[0])));
        // A new connection starts uncut. So a budget set by a test breaks the line once, and the
        // next attempt gets through unless a hook lowers the budget again.
        bytes_left_ = kUncut;
        return Connectivity::CreateClientStreamSocketConnection(
            std::make_shared<CutSocket>(
                Network::CreateInterruptibleSocket(Common::Descriptor(ends[1])), bytes_left_,
                is_stuck_),
            {});
    }

    std::unique_ptr<RemoteRequestExecutor> MakeExecutor() {
        return CreateReconnectingRequestExecutor([this] { return Connect(); }, settings_,
                                                 *canceller_, user_);
    }
    std::shared_ptr<ArchiveSessionBridge> MakeBridge() {
        return CreateRemoteSessionBridge(MakeExecutor());
    }
    std::shared_ptr<ArchiveSessionBridge> OpenBridge() {
        auto bridge = MakeBridge();
        bridge->Open(u"site", 1, {});
        // Drops the recorded "Open", so that tests find only their own calls in the list.
        archive_->TakeCalls();
        return bridge;
    }

    // Time-outs are short where a test waits for their end. But a busy machine may need longer for
    // what has to happen before: then all is done again, with more time and another archive.
    template <class Work>
    void TryInTime(std::chrono::milliseconds timeout, const Work& work) {
        // Starts as a failure so that the loop runs at least once. From 100 ms the time-out
        // doubles up to 12.8 s, which makes eight tries; from 60 s there is just one. Only a false
        // result or an Error thrown by work leads to another try: an EXPECT that fails inside it
        // fails the test for good.
        auto result = testing::AssertionFailure();
        for (settings_.ConnectionTimeout = timeout; !result; settings_.ConnectionTimeout *= 2) {
            // The agent asks for archive_ through a function, so sessions of this try get the new
            // one, and late calls of the try before don't end up in its list.
            archive_ = MakeArchive();
            const Error error = ThrownError([&] { result = testing::AssertionResult(work()); });
            if (error)
                result = testing::AssertionFailure()
                         << Common::Utf8FromUtf16(Common::ErrorToText(error));
            if (settings_.ConnectionTimeout > 10s) break;
        }
        EXPECT_TRUE(result);
    }

    // Nobody waits for the answer to "Cancel": it may still be on its way.
    std::vector<std::string> TakeCalls(size_t count) {
        std::vector<std::string> calls;
        // Gives up after 10,000 rounds of at least 1 ms each. Then it returns fewer calls than
        // were asked for, and the caller's comparison fails.
        for (int i = 0; calls.size() < count && i < 10'000; ++i) {
            std::ranges::move(archive_->TakeCalls(), std::back_inserter(calls));
            std::this_thread::sleep_for(1ms);
        }
        // Sorted because calls sent over different connections may arrive in either order.
        // Expected lists have to be sorted, too.
        std::ranges::sort(calls);
        return calls;
    }

    static std::shared_ptr<RecordingBridge> MakeArchive() {
        return std::make_shared<RecordingBridge>(std::make_shared<ItemTree>(
            TreeItem{.Children = {{.Uid = {u"file"}, .Blobs = {{{1}, ToBuffer("12345", 5)}}}}}));
    }

    // The agent is there no more.
    void Go() {
        // Set before the budget drops: the cut may make the client connect again at once, and
        // Connect must already find the agent gone.
        is_gone_ = true;
        bytes_left_ = 0;
    }

    std::function<void()> OnConnect;
    std::atomic<bool> is_gone_ = false;
    std::atomic<int> connections_ = 0;
    std::atomic<int64_t> bytes_left_ = kUncut;
    bool is_stuck_ = false;
    ExecutorSettings settings_;
    const std::shared_ptr<User> user_ = std::make_shared<User>();
    std::shared_ptr<Canceller> canceller_ = CreateStandardCanceller();
    std::shared_ptr<RecordingBridge> archive_ = MakeArchive();
    // Declared last and so destroyed first, while archive_, which its function reads, still
    // exists.
    ArchiveAgent agent_{[this] { return archive_; }};
};

std::string TakeText(const std::unique_ptr<Buffer>& buffer) {
    return {buffer->GetData(), buffer->GetData() + buffer->GetDataSize()};
}

TEST_F(RemoteBridgeTest, CarriesOutEachCallOnceWhereverTheConnectionIsCut) {
    using Bridge = ArchiveSessionBridge;
    const auto open_view = [](Bridge& bridge) {
        return bridge.OpenView({{{.What = {.Traversal = TraversalKind::Children}, .Where = {}}}});
    };
    const auto open_blob = [&](Bridge& bridge) {
        // A blob can only be opened by the Id of an item, and that comes from a frame of the view.
        const uint64_t view = open_view(bridge);
        const auto items = bridge.ReadNextFrame(view, 5);
        return bridge.OpenBlob(view, items.at(0).Id, 1);
    };
    const auto cut = [](int64_t bytes, std::atomic<int64_t>& left) { left = bytes; };

    // The call, and what goes before it.
    struct Case {
        const char* name;
        // Gives the handle that the call needs. It runs anew for each cut, so "ReadNextBlock"
        // starts at the beginning of a fresh blob and expects "123" each time.
        std::function<uint64_t(Bridge&)> prepare;
        std::function<void(Bridge&, uint64_t)> call;
    };
    const std::function<uint64_t(Bridge&)> nothing = [](Bridge&) { return 0; };
    const Case cases[] = {
        {"OpenView", nothing, [&](Bridge& b, uint64_t) { EXPECT_NE(open_view(b), 0); }},
        {"ReadNextFrame", open_view,
         [](Bridge& b, uint64_t view) { EXPECT_EQ(b.ReadNextFrame(view, 5).size(), 1); }},
        {"CancelView", open_view, [](Bridge& b, uint64_t view) { b.CancelView(view); }},
        {"ReadNextBlock", open_blob,
         [](Bridge& b, uint64_t blob) { EXPECT_EQ(TakeText(b.ReadNextBlock(blob, 3)), "123"); }},
        {"ReadBlock", open_blob,
         [](Bridge& b, uint64_t blob) {
             // Two bytes from offset 2 of "12345".
             EXPECT_EQ(TakeText(b.ReadBlock(blob, 2, 2, false)), "34");
         }},
        {"OpenStorageItem", nothing,
         [](Bridge& b, uint64_t) { b.OpenStorageItem(u"SqliteRanked", 1, nullptr); }},
        {"PostBatch", nothing,
         [](Bridge& b, uint64_t) {
             const auto batch = std::make_shared<WriteOperationsBatch>();
             batch->Add(CloseItemOperation{1, true});
             b.PostBatch(batch);
         }},
        {"PostBatch", nothing,
         [](Bridge& b, uint64_t) {
             // The same call in two steps: PrefetchBatch gives a number, and SendBatch sends the
             // batch that belongs to it.
             auto& sender = dynamic_cast<PrefetchingWriteOperationsBatchSender&>(b);
             sender.SendBatch(sender.PrefetchBatch(std::make_shared<WriteOperationsBatch>()));
         }},
        {"DeleteRoots", nothing, [](Bridge& b, uint64_t) { b.DeleteRoots(3, 5); }},
        {"GetDeletableVersions", nothing,
         [](Bridge& b, uint64_t) {
             EXPECT_EQ(b.GetDeletableVersions({3, 5}), BackupTimes({3, 5}));
         }},
        {"DeleteItems", nothing,
         [](Bridge& b, uint64_t) {
             b.DeleteItems({3, 5});
         }},
        {"CheckItems", nothing, [](Bridge& b, uint64_t) { EXPECT_TRUE(b.CheckItems({3})); }},
        {"Check", nothing, [](Bridge& b, uint64_t) { EXPECT_TRUE(b.Check()); }},
        {"SetWriteSpeed", nothing, [](Bridge& b, uint64_t) { b.SetWriteSpeed(7); }},
        {"SetWriteSpeedPercent", nothing, [](Bridge& b, uint64_t) { b.SetWriteSpeedPercent(50); }},
        {"Close", nothing, [](Bridge& b, uint64_t) { b.Close(true); }},
    };
    const auto bridge = OpenBridge();
    const auto call_with_cuts = [&](const Case& c,
                                    const std::function<std::shared_ptr<Bridge>()>& get) {
        bool is_cut = true;
        // Tries each cut from 0 bytes upwards, in the request and then in the reply, since both
        // count. It stops at the first budget that lets the whole call through without a new
        // connection.
        for (int64_t bytes = 0; is_cut; ++bytes) {
            const auto target = get();
            const uint64_t handle = c.prepare(*target);
            archive_->TakeCalls();
            const int connections = connections_;
            cut(bytes, bytes_left_);
            c.call(*target, handle);
            is_cut = connections_ != connections;
            // Exactly one call may reach the archive. If the cut hits the request, it has to be
            // sent again; if it hits the reply, the call has already run, and only its reply may
            // be fetched again.
            EXPECT_THAT(archive_->TakeCalls(), ElementsAre(testing::StartsWith(c.name)))
                << "after " << bytes << " bytes";
            // Otherwise the same fault would be reported for each of the remaining cuts.
            if (HasFailure()) return;
        }
    };
    // These cases share one bridge and run in the order of the list, so "Close" has to stay at its
    // end.
    for (const Case& c : cases) call_with_cuts(c, [&] { return bridge; });
    // An open bridge refuses to be opened again, so here each cut gets a bridge of its own.
    call_with_cuts({"Open", nothing, [](Bridge& b, uint64_t) { b.Open(u"site", 1, {}); }},
                   [&] { return MakeBridge(); });
}

// The connection refuses what is longer than an honest agent's replies.
TEST_F(RemoteBridgeTest, AsksForNoMoreThanAReplyHolds) {
    const auto bridge = OpenBridge();
    const uint64_t view =
        bridge->OpenView({{{.What = {.Traversal = TraversalKind::Children}, .Where = {}}}});
    const uint64_t blob = bridge->OpenBlob(view, bridge->ReadNextFrame(view, 5).at(0).Id, 1);
    archive_->TakeCalls();
    // Both sizes, 2^64 - 1 and 2^30, have to arrive as 536870912, which is 2^29. The data is
    // shorter than that, so the results are still complete.
    EXPECT_EQ(TakeText(bridge->ReadNextBlock(blob, ~uint64_t{0})), "12345");
    EXPECT_EQ(TakeText(bridge->ReadBlock(blob, 1, 1 << 30, false)), "2345");
    EXPECT_THAT(archive_->TakeCalls(), testing::Each(testing::HasSubstr(" 536870912")));
}

TEST_F(RemoteBridgeTest, GivesTheItemsBeforeOneThatCannotBeOpened) {
    const auto tree = std::make_shared<ItemTree>(TreeItem{
        .Children = {{.Uid = {u"a"}}, {.Uid = {u"b"}}, {.Uid = {u"damaged"}}, {.Uid = {u"c"}}}});
    tree->OnCall = [](const std::string& call) {
        if (call == "Open damaged") throw Error(Messages::OperationNotSupported);
    };
    archive_ = std::make_shared<RecordingBridge>(tree);
    // A frame may hold 100 items, so all four would fit into one. The failure of the third must
    // not cost the two before it: they are handed out first, and the error comes with the step to
    // the next one.
    const auto items = CreateSimpleItemsReader(
        OpenBridge(), {{{.What = {.Traversal = TraversalKind::Children}, .Where = {}}}}, 100);
    Common::String names;
    const Error error = ThrownError([&] {
        for (; items->IsValid(); items->MoveNext()) names += items->GetUid().FullPath;
    });
    EXPECT_EQ(names, u"ab");
    EXPECT_EQ(error.GetCode(), Messages::OperationNotSupported.code);
}

TEST_F(RemoteBridgeTest, SendsNoFasterThanItMay) {
    const auto limiter = RemotingUtils::CreateSpeedLimitator();
    const auto bridge = CreateRemoteSessionBridge(MakeExecutor(), limiter);
    bridge->Open(u"site", 1, {});
    auto& sender = dynamic_cast<PrefetchingWriteOperationsBatchSender&>(*bridge);
    const auto batch = std::make_shared<WriteOperationsBatch>();
    batch->Add(AppendBlobOperation{1, CreateUninitializedBuffer(1 << 20)});
    const auto send = [&] { sender.SendBatch(sender.PrefetchBatch(batch)); };

    // A percentage counts from what the line takes, not from what the system does.
    limiter->SetSpeedLimit(-1);
    // Takes the place of a slow line. If 50 ms is the full speed and -1 means one percent of it, 1
    // MiB should take about 100 * 50 ms = 5 s, well over the 2 s below. The time the system needs
    // just to accept the bytes would give a much shorter pause.
    archive_->OnCall = [](const std::string&) { std::this_thread::sleep_for(50ms); };
    send();
    EXPECT_GT(limiter->Throttle(), 2s);

    // Whoever cancels doesn't wait for the end of a pause.
    auto sending = BlockedCall([&] { return ThrownError(send); });
    // Makes sure that the second send sits in the pause left by the first. Terminate then has to
    // wake it, and its error is the one that the sender gets.
    EXPECT_TRUE(IsBlocked(sending));
    sender.Terminate(Error(Messages::Canceled));
    EXPECT_EQ(sending.get().GetCode(), Messages::Canceled.code);
}

// Small files, with a large one now and then.
class RemoteFilesTest : public RemoteBridgeTest {
protected:
    using Readers = std::vector<std::shared_ptr<DataReader>>;
    static constexpr size_t kFiles = 120;

    static std::string GetText(size_t file) {
        // Files 30 and 80 have 150,000 bytes, the others 7 for each step of their number: file 0
        // is empty and file 119 has 833. The letter changes from one file to the next, so mixed-up
        // contents are noticed.
        return std::string(file % 50 == 30 ? 150'000 : file * 7, char('a' + file % 26));
    }

    RemoteFilesTest() {
        TreeItem root;
        for (size_t i = 0; i < kFiles; ++i) {
            const std::string text = GetText(i);
            root.Children.push_back(
                {.Uid = {Common::ToUtf16String(i)},
                 .Blobs = {{{1}, ToBuffer(text.data(), text.size())}, {{2}, ToBuffer("12", 2)}}});
        }
        tree_ = std::make_shared<ItemTree>(std::move(root));
        archive_ = std::make_shared<RecordingBridge>(tree_);
        // Counts the blobs that are open in the archive. The counting precedes the throw, so a
        // "CloseBlob" after a cancel still lowers open_. Tests that set a hook of their own call
        // this one from it if they need the counts.
        archive_->OnCall = [this](const std::string& call) {
            if (call.starts_with("OpenBlob")) most_open_ = std::max<int>(most_open_, ++open_);
            if (call.starts_with("CloseBlob")) --open_;
            if (is_cancelled_) throw Error(Messages::Canceled);
        };
    }

    static Readers ListFiles(const std::shared_ptr<ArchiveSessionBridge>& bridge) {
        // With 90 items to a frame the 120 files take more than one frame. The readers that are
        // returned outlive items, so they have to keep the view usable for themselves.
        const auto items = CreateSimpleItemsReader(
            bridge, {{{.What = {.Traversal = TraversalKind::Children}, .Where = {}}}}, 90);
        Readers readers;
        for (; items->IsValid(); items->MoveNext()) readers.push_back(items->GetDataReader());
        return readers;
    }

    static std::string Read(const DataReader& file, uint8_t tag = 1) {
        const auto blob = file.ReadBlob(tag);
        std::string text;
        // An empty block marks the end. A large file gives blocks of 100,000 and 50,000 bytes
        // before it.
        for (std::string block; !(block = TakeText(blob->Read(100'000))).empty();) text += block;
        return text;
    }
    static void ReadWhole(const Readers& files, size_t i) {
        // EXPECT_TRUE, since a failing EXPECT_EQ would print both texts, up to 150,000 characters
        // each.
        EXPECT_TRUE(Read(*files[i]) == GetText(i)) << i;
        EXPECT_EQ(Read(*files[i], 2), "12");
    }

    std::shared_ptr<ItemTree> tree_;
    std::atomic<int> open_ = 0, most_open_ = 0;
    std::atomic<bool> is_cancelled_ = false;
};

TEST_F(RemoteFilesTest, AreTheSameHoweverTheyAreRead) {
    const std::pair<const char*, std::function<void(const Readers&)>> cases[] = {
        {"in order",
         [](auto& files) {
             for (size_t i = 0; i < kFiles; ++i) ReadWhole(files, i);
         }},
        {"backwards",
         [](auto& files) {
             for (size_t i = kFiles; i-- > 0;) ReadWhole(files, i);
         }},
        {"some",
         [](auto& files) {
             // Leaves gaps after multiples of 16: it reads 0, then 9 to 16, then 25 to 32, and so
             // on.
             for (size_t i = 0; i < kFiles; i += i % 16 ? 1 : 9) ReadWhole(files, i);
         }},
        {"the first ones",
         [](auto& files) {
             for (size_t i = 0; i < 5; ++i) ReadWhole(files, i);
         }},
        {"by many threads",
         [](auto& files) {
             // The threads take file numbers from one counter, so each file is read once. The
             // counter is declared before them because they are joined when the vector goes, and
             // use it until then.
             std::atomic<size_t> next = 0;
             std::vector<std::jthread> threads;
             for (int i = 0; i < 8; ++i)
                 threads.emplace_back([&] {
                     for (size_t i; (i = next++) < kFiles;) ReadWhole(files, i);
                 });
         }},
        {"in pieces",
         [](auto& files) {
             for (size_t i = 0; i < kFiles; ++i) {
                 ReadWhole(files, i);
                 const std::string text = GetText(i);
                 const auto blob = files[i]->ReadBlob(1);
                 const size_t middle = text.size() / 2;
                 // A read at a position must not move the place where Read goes on: the three
                 // bytes after it still come from the start. For file 30 the middle is 75,000.
                 EXPECT_EQ(TakeText(blob->PRead(middle, 70'000)), text.substr(middle, 70'000));
                 EXPECT_EQ(TakeText(blob->Read(3)), text.substr(0, 3));
             }
         }},
    };
    for (const auto& [name, read] : cases) {
        SCOPED_TRACE(name);
        most_open_ = 0;
        const auto bridge = OpenBridge();
        // The readers are a temporary and are gone after this line, so Close finds nobody reading.
        // It still has to wait for the blobs that were opened ahead, or open_ would not be 0
        // below.
        read(ListFiles(bridge));
        bridge->Close(true);
        EXPECT_EQ(open_, 0);
        EXPECT_LE(most_open_, 2 * 64);  // nobody waits until one is closed

        // The view goes when nobody opens a blob of it any more, or the agent would find errors.
        const auto calls = archive_->TakeCalls();
        const auto is_open = [](const std::string& call) { return call.starts_with("OpenBlob"); };
        // The search runs backwards, and last.base() points just behind the last "OpenBlob". A
        // "CloseView" among the calls from there on shows that a view was closed after it.
        const auto last = std::ranges::find_if(calls.rbegin(), calls.rend(), is_open);
        EXPECT_THAT(std::vector(last.base(), calls.end()),
                    testing::Contains(testing::StartsWith("CloseView")));
    }
}

TEST_F(RemoteFilesTest, AreOpenedAheadOfWhoeverReadsThemInOrder) {
    // Once more should the machine have been so busy that it looks like a tape.
    for (int attempt = 0; attempt < 3 && most_open_ < 30; ++attempt) {
        const auto bridge = OpenBridge();
        const auto files = ListFiles(bridge);
        // Three files in order are enough to start the opening ahead. They account for only six
        // blobs, so a count of 30 can't come from these reads alone.
        for (size_t i = 0; i < 3; ++i) ReadWhole(files, i);
        for (int i = 0; i < 5'000 && most_open_ < 30; ++i) std::this_thread::sleep_for(1ms);
    }
    EXPECT_GE(most_open_, 30);
}

// The agent keeps a limited number of replies for when the line breaks.
TEST_F(RemoteFilesTest, AreOpenedAheadOnlySoFarHoweverManyViewsAreRead) {
    const auto bridge = OpenBridge();
    std::vector<Readers> views;
    // Each list of readers stays in views, so blobs opened ahead for one view are not released
    // when the next is read. If all 12 went 30 ahead on their own, there would be 360 open; the
    // limit therefore has to hold for all views of a bridge together.
    for (int i = 0; i < 12; ++i) {
        views.push_back(ListFiles(bridge));
        for (size_t j = 0; j < 9; ++j) ReadWhole(views.back(), j);
    }
    bridge->Close(true);
    EXPECT_LE(most_open_, 2 * 64 + 20);  // nobody waits until one is closed
}

TEST_F(RemoteFilesTest, OnATapeAreReadInTheirTurn) {
    const auto bridge = OpenBridge();
    const auto count = archive_->OnCall;
    // Keeps the fixture's counting hook and delays only the first "ReadBlock" by 3.1 s. The flag
    // is in a shared_ptr because a std::function needs a lambda that can be copied, and an atomic
    // can't be.
    archive_->OnCall = [count,
                        is_wound = std::make_shared<std::atomic<bool>>()](const std::string& call) {
        count(call);
        if (call.starts_with("ReadBlock") && !is_wound->exchange(true))
            std::this_thread::sleep_for(3100ms);
    };
    const auto files = ListFiles(bridge);
    archive_->TakeCalls();
    for (size_t i = 0; i < 9; ++i) ReadWhole(files, i);
    // Nine files with two blobs each: after such a slow first read not a single blob may be opened
    // ahead.
    EXPECT_EQ(std::ranges::count_if(archive_->TakeCalls(),
                                    [](auto& call) { return call.starts_with("OpenBlob"); }),
              2 * 9);
}

TEST_F(RemoteFilesTest, AreCompleteWhereverTheConnectionIsCut) {
    bool is_cut = true;
    // The steps grow with the distance: 0, 500, 1062, 1694 and so on. So the cuts are dense at the
    // start, and the end of the large file 30 is still reached in few rounds.
    for (int64_t bytes = 0; is_cut; bytes += 500 + bytes / 8) {
        SCOPED_TRACE(bytes);
        const auto bridge = OpenBridge();
        auto files = ListFiles(bridge);
        const int connections = connections_;
        // Set after the listing, so that the cut falls into the reading or the closing.
        bytes_left_ = bytes;
        for (size_t i = 0; i < 40; ++i) ReadWhole(files, i);
        // Lets go of the blobs and the view before Close, which then has to see them closed in
        // spite of the cut.
        files.clear();
        bridge->Close(true);
        is_cut = connections_ != connections;
        EXPECT_EQ(open_, 0);
        if (HasFailure()) return;
    }
}

TEST_F(RemoteFilesTest, FailAsTheyDoWhenTheyAreAskedFor) {
    tree_->OnCall = [](const std::string& call) {
        // This blob may be opened ahead while an earlier file is read. Its error must wait until
        // file 20 is asked for, and must not spoil the files around it.
        if (call == "ReadBlob 20") throw Error(Messages::OperationNotSupported);
    };
    const auto bridge = OpenBridge();
    const auto files = ListFiles(bridge);
    for (size_t i = 0; i < 100; ++i)
        EXPECT_EQ(ThrownError([&] { ReadWhole(files, i); }).GetCode(),
                  i == 20 ? Messages::OperationNotSupported.code : 0)
            << i;

    const auto blob = files[100]->ReadBlob(1);
    EXPECT_EQ(blob->Read(1)->GetDataSize(), 1);
    // From here on the archive refuses calls as well. Both reads below have to fail: the one of a
    // blob that is already open, with 699 of its 700 bytes unread, and the one of a new file.
    is_cancelled_ = true;
    bridge->Cancel();
    for (const auto& call : std::initializer_list<std::function<void()>>{
             [&] { blob->Read(1); }, [&] { files[101]->ReadBlob(1)->Read(1); }})
        EXPECT_EQ(ThrownError(call).GetCode(), Messages::Canceled.code);
}

TEST_F(RemoteFilesTest, AreNotWaitedForAfterACancel) {
    // Much longer than the 20 s allowed below, so the reader can't pass by running into its
    // time-out.
    settings_.ConnectionTimeout = 10min;
    const auto bridge = OpenBridge();
    const auto files = ListFiles(bridge);
    std::promise<void> answers;
    std::atomic<bool> is_silent = false;
    std::atomic<int> opened = 0;
    archive_->OnCall = [&, count = archive_->OnCall,
                        answer = answers.get_future().share()](const std::string& call) {
        count(call);
        // The first blob is opened normally and the rest get no answer. So the reader is held up
        // by opens that the archive has received but doesn't finish.
        if (!call.starts_with("OpenBlob") || ++opened == 1) return;
        is_silent = true;  // to what is opened ahead
        answer.wait();
    };
    auto reading = std::async(std::launch::async, [&] {
        return ThrownError([&] {
            for (size_t i = 0; i < kFiles; ++i) ReadWhole(files, i);
        });
    });
    while (!is_silent) std::this_thread::yield();
    is_cancelled_ = true;
    bridge->Cancel();
    EXPECT_EQ(reading.wait_for(20s), std::future_status::ready);
    // The archive's threads still wait for this, so it has to come before the test ends, also when
    // the check above has failed.
    answers.set_value();
    EXPECT_EQ(reading.get().GetCode(), Messages::Canceled.code);
}

// What applications do. They call `step` between their other calls.
using Step = std::function<void()>;
using Work = void(ArchiveSession& session, const Step& step);

// A step may throw, and root then goes without its Close. The same holds for the views and blobs
// of the other two functions: that is how a session is dropped in the middle of its work.
void BackUp(ArchiveSession& session, const Step& step) {
    const auto root = session.CreateItemWriter(u"SqliteRanked", nullptr);
    step();
    root->AddChild({.Uid = {u"Session", 1, 100}, .Blob = BlobData{{1}, ToBuffer("12345", 5)}});
    step();
    root->Close();
    step();
    session.Close();
}

void List(ArchiveSession& session, const Step& step) {
    auto items =
        session.SelectItems({{{.What = {.Traversal = TraversalKind::Children}, .Where = {}}}});
    for (; items->IsValid(); items->MoveNext()) step();
    // Releases the view before the step, so that a test can act between "CloseView" and "Close".
    items = nullptr;
    step();
    session.Close();
}

void Restore(ArchiveSession& session, const Step& step) {
    {
        const auto items =
            session.SelectItems({{{.What = {.Traversal = TraversalKind::Children}, .Where = {}}}});
        auto blob = items->GetDataReader()->ReadBlob(1);
        step();
        while (blob->Read(3)->GetDataSize() != 0) step();
        // The blob goes before the items it came from, with a step in between.
        blob = nullptr;
        step();
    }
    step();
    session.Close();
}

TEST_F(RemoteBridgeTest, EndsSoonAndTellsWhyWhereverTheAgentGoes) {
    // Twelve moments in all, and each is tried with each of the eight ends below, which makes 96
    // runs.
    const struct {
        const char* name;
        Work* work;
        uint32_t mode;
        std::vector<std::string> moments;  // the agent gets this call, and goes
    } works[] = {
        {"backup", BackUp, MODE_APPEND, {"Open ", "OpenStorageItem", "PostBatch", "Close "}},
        {"listing", List, MODE_READ, {"Open ", "OpenView", "ReadNextFrame", "CloseView", "Close "}},
        {"restore", Restore, MODE_READ, {"OpenBlob", "ReadBlock", "CloseBlob"}},
    };

    constexpr uint32_t kNetwork = Messages::NetworkUnavailable.code,
                       kCanceled = Messages::Canceled.code, kDropped = Messages::ObjectInvalid.code;
    // Serves for two columns: what the user does when asked, and what happens while the client
    // waits or pauses.
    enum Event { None, GivesUp, Returns, Cancel, Drop };
    const struct {
        const char* name;
        ConfigurationManagement::ErrorConfiguration handling;
        Event at_question;  // of which there is one, or none
        Event meanwhile;
        bool is_silent;  // the agent is still there, but answers nothing more
        uint32_t error;  // that the user hears
    } ends[] = {
        {"no", {false, false, {0, 0}, 0}, GivesUp, None, false, kNetwork},
        {"no after reattempts", {false, true, {0, 0}, 2}, GivesUp, None, false, kNetwork},
        {"yes", {false, false, {0, 0}, 0}, Returns, None, false, 0},
        {"cancel at the question", {false, false, {0, 0}, 0}, Cancel, None, false, kCanceled},
        {"cancel in a pause", {false, true, {1, 9}, 1}, None, Cancel, false, kCanceled},
        {"cancel in silence", {false, true, {0, 0}, 3}, None, Cancel, true, kCanceled},
        {"drop in a pause", {false, true, {1, 9}, 1}, None, Drop, false, kDropped},
        {"drop in silence", {false, true, {0, 0}, 3}, None, Drop, true, kDropped},
    };

    // Shared with the hook of the archive, because a call may still be held there when the run
    // that started it has ended.
    struct Agent {
        std::promise<void> Arrival;  // of that call
        std::atomic<bool> HasCome = false, IsSilent = false;
    };
    struct SlowCallback final : CancelCallback {
        // Stretches a cancel by 10 ms, so that it is not over in an instant for the threads that
        // notice it.
        void OnCancel() override { std::this_thread::sleep_for(10ms); }
    };
    ArchiveOpenParameters parameters;
    SetBackupBatchSizeLimit(parameters.SessionOptions, 1);

    const auto check = [&](const auto& work, const std::string& moment, const auto& end) {
        settings_.ErrorHandling = end.handling;
        is_gone_ = false;
        canceller_ = CreateStandardCanceller();
        user_->Events.clear();
        user_->OnQuestion = [this, asked = end.at_question, canceller = canceller_] {
            // With "Returns" the agent is reachable again before the answer is given. 0x200 asks
            // for another try and 0x20000 gives up; a cancel gives up as well, but its own error
            // has to win.
            is_gone_ = asked != Returns;
            if (asked == Cancel) canceller->Cancel();
            return asked == Returns ? 0x200 : 0x20000;
        };

        const auto agent = std::make_shared<Agent>();
        const auto go = [this, agent, is_silent = end.is_silent] {
            is_silent ? void(agent->IsSilent = true) : Go();
        };
        // Sessions are dropped between calls, but for those that a worker makes.
        const bool goes_later = end.meanwhile == Drop && moment != "PostBatch";
        archive_->OnCall = [=](const std::string& call) {
            // Only the first call of that name counts. When the client drops its session between
            // calls, the agent merely notes the call here and leaves later, in the step. Otherwise
            // it goes before the call is answered.
            if (call.starts_with(moment) && !agent->HasCome.exchange(true)) {
                if (!goes_later) go();
                agent->Arrival.set_value();
            }
            // A silent agent holds this call and the later ones until the flag is cleared at the
            // end of the run.
            agent->IsSilent.wait(true);
        };
        const auto arrival = agent->Arrival.get_future().share();
        bool is_dropped = false;
        const Step step = [&] {
            if (end.meanwhile != Drop) return;
            // "PostBatch" comes from a worker, perhaps after the step has begun, so the step gives
            // it 50 ms to arrive. If it hasn't come by then, the next step tries again.
            if (!goes_later) arrival.wait_for(50ms);
            if (!agent->HasCome) return;
            if (goes_later) go();
            is_dropped = true;
            throw Error(Messages::ObjectInvalid);
        };

        const auto start = std::chrono::steady_clock::now();
        auto result = std::async(std::launch::async, [&] {
            return ThrownError([&] {
                const auto bridge = MakeBridge();
                const auto slow = std::make_shared<SlowCallback>();
                const auto registration = canceller_->RegisterCancelCallback(slow);
                const auto session =
                    CreateSimpleArchiveSession(bridge, u"site", work.mode, parameters, canceller_);
                step();
                work.work(*session, step);
            });
        });
        if (end.meanwhile == Cancel) {
            // Also ends when the work has ended, or a call that never arrives would hang the test.
            // The 10 ms afterwards let the client get into its pause or its wait for the answer.
            while (arrival.wait_for(10ms) != std::future_status::ready &&
                   result.wait_for(0s) != std::future_status::ready)
                continue;
            std::this_thread::sleep_for(10ms);
            canceller_->Cancel();
        }
        const Error error = result.get();
        const auto time = std::chrono::steady_clock::now() - start;

        // After the final "Close" there is no step left that could throw. The drop then doesn't
        // happen, and the work has to end without an error.
        const bool was_last_call = end.meanwhile == Drop && !is_dropped;
        // A lost network may be wrapped in other errors and is searched for in the whole chain.
        // The other codes have to be those of the error itself.
        const bool is_right_error = was_last_call           ? !error
                                    : end.error == kNetwork ? bool(error.FindByCode(kNetwork))
                                                            : error.GetCode() == end.error;
        const size_t questions = end.at_question == None ? 0 : 1;
        const auto calls = archive_->TakeCalls();
        // Read while the agent is still silent: the closing call must have reached it even though
        // it answers nothing.
        const bool is_closed = !agent->IsSilent || std::ranges::count(calls, "Close 0") != 0;
        // Releases the held calls; without this their threads would wait for ever.
        agent->IsSilent = false;
        agent->IsSilent.notify_all();
        return testing::AssertionResult(
                   time < 10s + 2 * settings_.ConnectionTimeout * end.is_silent && is_right_error &&
                   is_closed && user_->Events.size() == questions)
               << "after " << time / 1ms << " ms: " << testing::PrintToString(calls) << ", "
               << user_->Events.size() << " questions, "
               << Common::Utf8FromUtf16(Common::ErrorToText(error));
    };
    for (const auto& work : works)
        for (const std::string& moment : work.moments)
            for (const auto& end : ends) {
                SCOPED_TRACE(std::string(work.name) + ", " + moment + ", " + end.name);
                // Silence is only noticed by a time-out, so that is short here: with 100 ms the
                // limit is 10 s + 2 * 100 ms. For the other ends 60 s lies beyond the limit, so a
                // client that waits for its time-out fails.
                TryInTime(end.is_silent ? 100ms : 60s, [&] { return check(work, moment, end); });
            }
}

TEST_F(RemoteBridgeTest, SendsNothingAgainToAnAgentThatHasForgottenIt) {
    const auto bridge = OpenBridge();
    bytes_left_ = 0;
    // The agent loses its sessions just before the client is back. The client can't know then
    // whether the deletion was done, so it must report an error instead of sending it to a new
    // session.
    OnConnect = [&] { agent_.Forget(); };
    const auto deletion = ThrownError([&] { bridge->DeleteItems({1}); });
    EXPECT_EQ(deletion.GetMessage(), Error(Messages::NetworkUnavailable).GetMessage());
    EXPECT_EQ(ThrownError([&] { bridge->Close(true); }).GetCode(), 0x15E00CB);
    EXPECT_THAT(archive_->TakeCalls(), IsEmpty());
    // The one from OpenBridge and one more: after it has learned that its session is gone, the
    // bridge doesn't try again, and Close doesn't connect either.
    EXPECT_EQ(connections_, 2);
}

TEST_F(RemoteBridgeTest, ClosesTheArchiveThatTheAgentFailsToOpenOrToClose) {
    const auto closed = OpenBridge(), opened = MakeBridge();
    archive_->OnCall = [](const std::string& call) {
        // The digit is the argument of Close. All calls fail except a close with false, the one
        // expected to clean up after a failure.
        if (call != "Close 0") throw Error(Messages::OperationNotSupported);
    };
    for (const Error& error : {ThrownError([&] { opened->Open(u"site", 1, {}); }),
                               ThrownError([&] { closed->Close(true); })})
        EXPECT_EQ(error.GetCode(), Messages::OperationNotSupported.code);
    // Each failure is followed by its own "Close 0". The "Open" of the bridge named closed is
    // missing because OpenBridge has removed it from the list.
    EXPECT_THAT(archive_->TakeCalls(), ElementsAre("Open site 1", "Close 0", "Close 1", "Close 0"));
}

TEST_F(RemoteBridgeTest, ClosesTheArchiveAfterACancelThatNobodyAnswers) {
    std::promise<void> answers;
    // The promise lives outside the tries, since the archive of each try may hold a "Check" that
    // waits for it. All are released together at the end.
    TryInTime(200ms, [&, answer = answers.get_future().share()] {
        const auto bridge = OpenBridge();
        archive_->OnCall = [answer](const std::string& call) {
            if (call == "Check") answer.wait();
        };
        auto check = BlockedCall([&] { return ThrownError([&] { bridge->Check(); }); });
        // The cancel has to meet a call that the archive already holds. The call then ends with
        // Canceled although no answer to it ever came.
        EXPECT_TRUE(IsBlocked(check));
        bridge->Cancel();
        EXPECT_EQ(check.get().GetCode(), Messages::Canceled.code);
        bridge->Close(false);
        return TakeCalls(3) == std::vector<std::string>{"Cancel", "Check", "Close 0"};
    });
    answers.set_value();
}

TEST_F(RemoteBridgeTest, ClosesTheArchiveAfterACancelWhileTheAgentTakesNothing) {
    // Has to be set before a connection is made, because the socket copies it.
    is_stuck_ = true;
    for (const bool is_called : {true, false})
        TryInTime(200ms, [&] {
            const auto bridge = OpenBridge();
            // Not enough for a whole call, so the next one sticks in the middle: "Check" in one
            // case, and the cancel itself in the other. "Check" never arrives, and the cancel and
            // the close can only come over another connection.
            bytes_left_ = 10;
            if (is_called) {
                auto check = BlockedCall([&] { return ThrownError([&] { bridge->Check(); }); });
                EXPECT_TRUE(IsBlocked(check));
                bridge->Cancel();
                EXPECT_EQ(check.get().GetCode(), Messages::Canceled.code);
            } else {
                bridge->Cancel();
            }
            bridge->Close(false);
            return TakeCalls(2) == std::vector<std::string>{"Cancel", "Close 0"};
        });
}

TEST_F(RemoteBridgeTest, EndsSoonAfterACancelHoweverManyCallsTheAgentAnswers) {
    TryInTime(200ms, [&] {
        const auto bridge = OpenBridge();
        // The agent stays healthy and answers each call in 10 ms, so no single call runs into a
        // time-out. The error has to come from the client, whose patience after a cancel must not
        // start anew with each answer.
        archive_->OnCall = [](const std::string&) { std::this_thread::sleep_for(10ms); };
        bridge->Cancel();
        const auto end = std::chrono::steady_clock::now() + settings_.ConnectionTimeout + 5s;
        Error error;
        while (!error && std::chrono::steady_clock::now() < end)
            error = ThrownError([&] { bridge->SetWriteSpeed(7); });
        EXPECT_EQ(error.GetCode(), Messages::Canceled.code);
        bridge->Close(false);
        return archive_->TakeCalls().back() == "Close 0";
    });
}

TEST_F(RemoteBridgeTest, ConnectsAsOftenAsItMay) {
    const auto bridge = OpenBridge();
    const Error offline(Messages::RequestNotSent), unreadable(Messages::FileAccessDenied);
    OnConnect = [&] { throw offline; };
    const auto lose = [&] {
        // Reset before the cut, so that no attempt made right after it is missed.
        connections_ = 0;
        bytes_left_ = 0;
    };

    // The user wants another series, then no more.
    settings_.ErrorHandling.SilentMode = false;
    int answers = 0;
    user_->OnQuestion = [&] { return ++answers == 1 ? 0x200u : 0x20000u; };
    // The hook set above would keep this bridge from opening, so it is taken away for a moment.
    OnConnect = nullptr;
    const auto asking = OpenBridge();
    OnConnect = [&] { throw offline; };
    lose();
    EXPECT_EQ(ThrownError([&] { asking->Check(); }).GetCode(), Messages::NetworkUnavailable.code);
    // Two series of three: the first answer, 0x200, asks for the second series, and the next one,
    // 0x20000, ends it.
    EXPECT_EQ(connections_, 6);
    // The offered actions, 0x20211, contain the bits of both answers used here, 0x200 and 0x20000.
    EXPECT_EQ(user_->Events.at(0)["Actions"], Common::ToUtf16String(0x20211));
    EXPECT_EQ(answers, 2);
    EXPECT_EQ(ThrownError([&] { asking->Check(); }).GetCode(), Messages::NetworkUnavailable.code);
    EXPECT_EQ(connections_, 6) << "it has given up";

    // A password that is wrong from the start is tried once, another refusal is final, too.
    settings_.ErrorHandling.SilentMode = true;
    for (const uint32_t code : {0x40014u, 0x15E00D7u}) {
        connections_ = 0;
        OnConnect = [&] {
            throw Error(Messages::ConnectionClosed).AddReason(Error(Common::ErrorCode(code)));
        };
        // Making the bridge already connects, so no call is needed to get the error.
        EXPECT_TRUE(ThrownError([&] { MakeBridge(); }).FindByCode(code));
        EXPECT_EQ(connections_, 1);
    }

    // A policy that can't be read has the code of a wrong password, but may soon be readable.
    connections_ = 0;
    OnConnect = [&] { throw Error(Messages::ConnectionClosed).AddReason(unreadable); };
    EXPECT_TRUE(ThrownError([&] { MakeBridge(); }).FindByCode(0x40014));
    // The first attempt and three reattempts. FileAccessDenied thus counts as something that may
    // pass, unlike the same code with another cause above.
    EXPECT_EQ(connections_, 4);
}

TEST_F(RemoteBridgeTest, AsksOnceForAllCallsOfABrokenConnection) {
    settings_.ErrorHandling = {false, false, {0, 0}, 0};
    user_->OnQuestion = [] { return 0x200; };
    const auto bridge = OpenBridge();
    std::atomic<int> waiting = 0;
    // No call is answered before all four are in the archive, and the last to come cuts the line,
    // so all of them lose their replies. The latch allows for just four arrivals, so none of the
    // calls may run again after the reconnection.
    std::latch calls(4);
    archive_->OnCall = [&](const std::string&) {
        if (++waiting == 4) bytes_left_ = 0;
        calls.arrive_and_wait();
    };
    std::vector<std::future<Error>> checks;
    for (int i = 0; i < 4; ++i)
        checks.push_back(std::async(std::launch::async, [&] {
            return ThrownError([&] { EXPECT_TRUE(bridge->Check()); });
        }));
    for (auto& check : checks) EXPECT_FALSE(check.get());
    EXPECT_EQ(user_->Events.size(), 1);
}

TEST_F(RemoteBridgeTest, SendsACallThatBringsTheAgentDownAsOftenAsItMay) {
    const auto bridge = OpenBridge();
    // Runs for each client that the agent gets, so each new connection breaks again soon after the
    // logon. Successful logons must not reset the count of attempts, or this would go on for ever.
    agent_.OnClient = [&] { bytes_left_ = 100; };  // enough for the answer to it
    bytes_left_ = 0;
    connections_ = 0;
    EXPECT_EQ(ThrownError([&] { bridge->Check(); }).GetCode(), Messages::NetworkUnavailable.code);
    EXPECT_EQ(connections_, 3);
    agent_.OnClient = nullptr;
}

TEST_F(RemoteBridgeTest, LetsGoOfViewsAndBlobsWhileTheAgentIsBusy) {
    const auto bridge = OpenBridge();
    std::promise<void> answers;
    archive_->OnCall = [answer = answers.get_future().share()](const std::string&) {
        answer.wait();
    };
    auto check = BlockedCall([&] { return bridge->Check(); });
    // The archive answers nothing until answers is set, and that happens only after both closes.
    // So they have to return without waiting for a reply.
    const Error error = ThrownError([&] {
        bridge->CloseBlob(1);
        bridge->CloseView(1);
    });
    answers.set_value();
    EXPECT_FALSE(error);
    EXPECT_TRUE(check.get());

    // The archive is closed behind them.
    bridge->Close(true);
    const auto calls = archive_->TakeCalls();
    EXPECT_THAT(calls,
                testing::UnorderedElementsAre("Check", "CloseBlob 1", "CloseView 1", "Close 1"));
    // The order of the others is open, but nothing may reach the archive after its own close.
    EXPECT_EQ(calls.back(), "Close 1");
}

TEST_F(RemoteBridgeTest, EndsThoughTheAgentNeverAnswersAClose) {
    TryInTime(1s, [&] {
        const auto bridge = OpenBridge();
        std::promise<void> answers;
        archive_->OnCall = [answer = answers.get_future().share()](const std::string& call) {
            if (call == "CloseBlob 1") answer.wait();
        };
        bridge->CloseBlob(1);
        auto ending = std::async(std::launch::async, [&] { bridge->Close(true); });
        // The closing has to wait for the blob's close, but only about as long as the time-out.
        // The promise is set before ending.get(), so that a client that would wait for ever fails
        // here instead of hanging.
        const bool has_ended = ending.wait_for(5s) == std::future_status::ready;
        answers.set_value();
        ending.get();
        return has_ended;
    });
}

// A thread that still logs on while the process ends would use what has gone.
TEST_F(RemoteBridgeTest, WaitsForALogonAfterACancelButNotForLong) {
    for (const bool is_late : {false, true}) {
        settings_.ConnectionTimeout = is_late ? 50ms : 10s;
        canceller_ = CreateStandardCanceller();
        std::promise<void> begins, answers;
        const std::shared_future<void> answer = answers.get_future();
        // Takes answer by value, since in the late case the logon is still running when the
        // executor has given up on it. begins can be set only once, so a second attempt to connect
        // would throw.
        const auto connect = [&begins, answer]() -> std::shared_ptr<Connection> {
            begins.set_value();
            answer.wait();
            throw Error(Messages::ConnectionClosed);
        };
        auto opening = std::async(std::launch::async, [&] {
            return ThrownError(
                [&] { CreateReconnectingRequestExecutor(connect, settings_, *canceller_, user_); });
        });
        begins.get_future().wait();
        canceller_->Cancel();
        // With 10 s to spare the executor still waits for the logon 10 ms after the cancel. With
        // 50 ms it gives up on it, well within 5 s.
        EXPECT_EQ(opening.wait_for(is_late ? 5s : 10ms) == std::future_status::ready, is_late);
        answers.set_value();
        EXPECT_EQ(opening.get().GetCode(), Messages::Canceled.code);
    }
}

TEST_F(RemoteBridgeTest, EndsAPauseWithACancelAndLeavesNoArchiveOpen) {
    // Gives the pause a length, so that both calls below are caught waiting in it.
    settings_.ErrorHandling.ReattemptTimeFrame = {3, 1};
    const auto closed = OpenBridge();
    const auto opened = MakeBridge();
    std::promise<void> arrival;
    archive_->OnCall = [&](const std::string& call) {
        if (!call.starts_with("Open")) return;
        // Comes before the promise is set, so the other bridge starts its Close when its line is
        // already cut. "Open" may arrive only once, as the promise can't be set again.
        bytes_left_ = 0;  // the answer is lost, and so are all connections
        arrival.set_value();
    };
    auto open = BlockedCall([&] { return ThrownError([&] { opened->Open(u"site", 1, {}); }); });
    arrival.get_future().wait();
    auto close = BlockedCall([&] { return ThrownError([&] { closed->Close(true); }); });
    EXPECT_TRUE(IsBlocked(open) && IsBlocked(close));

    opened->Cancel();
    closed->Cancel();
    EXPECT_EQ(open.get().GetCode(), Messages::Canceled.code);
    EXPECT_EQ(close.get().GetCode(), Messages::Canceled.code);
    auto calls = archive_->TakeCalls();
    std::erase(calls, "Cancel");  // may still be on its way, since nobody waits for its answer
    // Both archives are closed with false: the one whose "Open" was carried out without the client
    // learning of it, and the one whose close never got through, or "Close 1" would be in the
    // list.
    EXPECT_THAT(calls, testing::UnorderedElementsAre("Open site 1", "Close 0", "Close 0"));

    canceller_->Cancel();
    connections_ = 0;
    EXPECT_EQ(ThrownError([&] { MakeBridge(); }).GetCode(), Messages::Canceled.code);
    // A canceller that is already cancelled stops the bridge before its first attempt.
    EXPECT_EQ(connections_, 0);
}

TEST_F(RemoteBridgeTest, AnswersTheAgentsQuestions) {
    const auto bridge = OpenBridge();
    user_->OnQuestion = [] { return 8; };
    const auto [answer, response] = agent_.AskClient({{"Title", u"Next volume?"}});
    EXPECT_EQ(answer, 0);
    EXPECT_EQ(ConvertResponse(response), 8);
    EXPECT_EQ(user_->Events.at(0)["Title"], u"Next volume?");

    // Also before it has opened the client's session.
    settings_.ErrorHandling = {true, false, {0, 0}, 0};
    std::promise<void> question;
    user_->OnQuestion = [&] {
        question.set_value();
        return 9;
    };
    std::future<std::pair<uint32_t, Core::NamedTexts>> early;
    // The agent asks while the client is still logging on, and holds the logon until the user has
    // been asked, and 10 ms longer. So the client has to answer before MakeBridge returns.
    agent_.OnClient = [&] {
        early = std::async(std::launch::async, [&] { return agent_.AskClient({}); });
        question.get_future().wait();
        std::this_thread::sleep_for(10ms);
    };
    const auto asked = MakeBridge();
    // ASSERT, since get() below would otherwise wait for a question that is never answered.
    ASSERT_EQ(early.wait_for(10s), std::future_status::ready);
    EXPECT_EQ(ConvertResponse(early.get().second), 9);
}

TEST_F(RemoteBridgeTest, RefusesWhatDoesNotBelongToAnOpenSession) {
    const auto bridge = MakeBridge();
    EXPECT_EQ(ThrownError([&] { bridge->Check(); }).GetCode(), Messages::OptionalIsNull.code);
    archive_->OnCall = [](const std::string&) { throw Error(Messages::Canceled); };
    EXPECT_EQ(ThrownError([&] { bridge->Open(u"site", 1, {}); }).GetCode(),
              Messages::Canceled.code);
    archive_->OnCall = nullptr;
    // A failed Open leaves the bridge closed, so it can be opened again; a second Open after a
    // success is refused.
    bridge->Open(u"site", 1, {});
    EXPECT_EQ(ThrownError([&] { bridge->Open(u"site", 1, {}); }).GetCode(), 0x15D001F);
    EXPECT_FALSE(bridge->ReplicateItems({}));

    // The first error of a batch is that of all that follow.
    auto& sender = dynamic_cast<PrefetchingWriteOperationsBatchSender&>(*bridge);
    // No batch has been given the number 7. The error sticks to the sender, so PrefetchBatch
    // repeats it afterwards.
    EXPECT_EQ(ThrownError([&] { sender.SendBatch(7); }).GetCode(), 0x15D001F);
    EXPECT_EQ(ThrownError([&] { sender.PrefetchBatch(nullptr); }).GetCode(), 0x15D001F);
}

// All that is traced while it lives, by both agents.
class TraceLog final : public Logging::Tracer {
public:
    // Registers a plain pointer for the whole process, so the log must outlive all that traces.
    // The test declares it first, and it is therefore destroyed last.
    TraceLog() { Logging_SetTracer(this); }
    ~TraceLog() override { Logging_SetTracer(nullptr); }

    void WriteText(void*, int32_t, uint16_t, uint16_t, const char16_t* text) override { Add(text); }
    void WriteError(void*, int32_t, const Error& error) override {
        Add(Common::ErrorToText(error));
    }

    std::string Get() {
        const std::lock_guard lock(mutex_);
        return text_;
    }

private:
    void Add(const Common::String& text) {
        // Client and agent trace from threads of their own.
        const std::lock_guard lock(mutex_);
        text_ += Common::Utf8FromUtf16(text) + '\n';
    }

    std::mutex mutex_;
    std::string text_;
};

TEST(RemoteSession, ShowsNoSecret) {
    TraceLog log;
    const auto archive = std::make_shared<RecordingBridge>();
    // The three passwords used in this test, right, wrong and that of the archive, all contain the
    // word "secret", so a single search at the end covers them.
    ArchiveAgent agent([&] { return archive; },
                       {.UserName = u"anna", .Password = u"secret of anna"});
    auto arguments = agent.GetArguments();
    arguments.UserName = u"anna";
    ArchiveOpenParameters parameters;
    ReadOptions& options = parameters.ReadOptions.emplace();
    options.Password = u"secret of the archive";
    options.ErrorHandling.SilentMode = true;
    const auto open = [&] {
        // Goes through logon, opening and a call, so errors from each of these stages can show up
        // in the log.
        return ThrownError([&] {
            CreateRemoteArchiveSession(arguments, u"site", 1, parameters, CreateStandardCanceller(),
                                       std::make_shared<User>())
                ->Check();
        });
    };
    arguments.Password = u"wrong secret";
    const Error refused = open();
    EXPECT_TRUE(refused.FindByCode(0x40014));
    arguments.Password = u"secret of anna";
    EXPECT_FALSE(open());
    archive->OnCall = [](const std::string&) { throw Error(Messages::OperationNotSupported); };
    const Error failed = open();
    EXPECT_EQ(failed.GetCode(), Messages::OperationNotSupported.code);

    // Joins what was traced with the texts of both errors, since a password could also slip into a
    // message shown to the user.
    const std::string shown = log.Get() + Common::Utf8FromUtf16(Common::ErrorToText(refused) +
                                                                Common::ErrorToText(failed));
    // Finding the user's name proves that the log did record the logon; an empty log would pass
    // the next check as well.
    EXPECT_THAT(shown, testing::HasSubstr("anna"));
    EXPECT_THAT(shown, testing::Not(testing::HasSubstr("secret")));
}

}  // namespace
}  // namespace VizOdiziv
