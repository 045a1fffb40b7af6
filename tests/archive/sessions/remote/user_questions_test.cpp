/*
 * Checks that questions raised on the agent's side reach the user of the operation that opened the
 * remote session, and that an open question doesn't keep a cancelled session from ending.
 * Operation plays the user: it blocks in HandleEvent until a test lets it answer. The tests steer
 * it from other threads through atomics, while the recording archive drops the connection on
 * demand and notes how each session was closed.
 */
#include <gmock/gmock.h>

#include <future>

#include "archive/places/archive_place.h"
#include "archive/sessions/open_session.h"
#include "core/threads/operational_context_fixture.h"
#include "service/error_question.h"
#include "support/archive_agent.h"
#include "support/recording_bridge.h"
#include "tasks/execution_context.h"

namespace VizOdiziv {
namespace {

using namespace std::chrono_literals;

constexpr uint32_t kRetry = 0x200, kNextVolume = 8;

// An operation of the agent, and its user. Only the thread that makes it works for it.
struct Operation final : Core::TestContext {
    Operation() { Core::OperationalContextAccessorImpl().SetContext(this); }
    ~Operation() override { Core::OperationalContextAccessorImpl().SetContext(nullptr); }

    Common::Error HandleEvent(const Core::NamedTexts& event, uint32_t&,
                              Core::NamedTexts& response) override {
        const bool is_lost = event.contains("Actions");
        // Counted before IsThinking is set, so whoever sees the question open also sees its loss
        // counted.
        Losses += is_lost;
        IsThinking = true;
        // Returns at once if MayAnswer is already true. Answer() leaves it true, so later
        // questions don't block until a test resets it.
        MayAnswer.wait(false);
        MakeResponseMessage(is_lost ? kRetry : kNextVolume, response);
        IsThinking = false;
        return {};
    }

    void WaitForQuestion(bool is_open) const {
        while (IsThinking != is_open) std::this_thread::yield();
    }
    void Answer() {
        MayAnswer = true;
        MayAnswer.notify_all();
    }

    std::atomic<int> Losses = 0;  // of a connection, that he was asked about
    std::atomic<bool> IsThinking = false, MayAnswer = true;
};

struct UserQuestions : testing::Test {
    UserQuestions() {
        archive->OnCall = [this](const std::string& call) {
            // The exchange disarms the flag, so just one batch loses its connection and the
            // retried one can pass.
            if (call == "PostBatch" && LosesBatch.exchange(false)) agent.Disconnect();
        };
    }

    std::shared_ptr<ArchiveSession> Open() {
        ArchiveOpenParameters parameters;
        parameters.WriteOptions.emplace().ErrorHandling = {false, false, {0, 0}, 0};
        return CreateRemoteArchiveSession(agent.GetArguments(), u"site", MODE_APPEND, parameters,
                                          canceller,
                                          CreateWorkersExecutionContextProvider(nullptr));
    }
    static void BackUp(ArchiveSession& session) {
        const auto root = session.CreateItemWriter(u"SqliteRanked", nullptr);
        root->AddChild({.Uid = {u"Session", 1, 100}});
        root->Close();
        session.Close();
    }
    void AskForVolume() {
        // A future from std::async blocks in its destructor until the task ends. Being the first
        // member, volume is destroyed last, after agent.
        volume = std::async(std::launch::async, [this] {
            return agent.AskClient({{"Title", u"Next volume?"}});
        });
    }

    // He may never answer, and then the end of the agent does.
    std::future<std::pair<uint32_t, Core::NamedTexts>> volume;

    std::atomic<bool> LosesBatch = false;
    const std::shared_ptr<RecordingBridge> archive = std::make_shared<RecordingBridge>();
    ArchiveAgent agent{[this] { return archive; }};
    const std::shared_ptr<Canceller> canceller = CreateStandardCanceller();
    Operation operation;
};

TEST_F(UserQuestions, ComeToTheUserOfWhoeverOpenedTheSession) {
    const auto session = Open();
    operation.MayAnswer = false;
    AskForVolume();
    operation.WaitForQuestion(true);
    agent.Disconnect();  // while he looks for it
    operation.Answer();
    EXPECT_EQ(ConvertResponse(volume.get().second), kNextVolume);
    while (operation.Losses == 0) std::this_thread::yield();  // the answer may have come before it

    // MayAnswer is still true, so the user picks kRetry at once: Losses goes from 1 to 2 and
    // BackUp completes.
    LosesBatch = true;
    BackUp(*session);
    EXPECT_EQ(operation.Losses, 2);
    EXPECT_EQ(archive->TakeCalls().back(), "Close 1");
}

TEST_F(UserQuestions, HoldUpNoSessionThatIsCancelled) {
    const struct {
        bool is_lost, is_taken_back;
    } cases[] = {{false, false}, {false, true}, {true, false}, {true, true}};
    // With is_lost the question arises inside BackUp, on this thread; otherwise AskForVolume
    // raises it while the session is idle.
    for (const auto [is_lost, is_taken_back] : cases) {
        auto session = Open();
        operation.MayAnswer = false;
        LosesBatch = is_lost;
        if (!is_lost) AskForVolume();
        const auto cancelled = std::async(std::launch::async, [&] {
                                   operation.WaitForQuestion(true);
                                   session->Cancel();
                               }).share();
        const auto taken_back = std::async(std::launch::async, [&, cancelled] {
            cancelled.wait();
            std::this_thread::sleep_for(20ms);
            if (is_taken_back) operation.Answer();
        });
        if (is_lost) {
            EXPECT_ANY_THROW(BackUp(*session));
        }
        // The other thread uses session by reference, so Cancel must have returned before the
        // pointer is reset.
        cancelled.wait();
        session = nullptr;
        // A question nobody answers is still open once the session is gone; one answered 20 ms
        // after the cancellation must be over by then.
        EXPECT_EQ(operation.IsThinking, !is_taken_back);
        EXPECT_THAT(archive->TakeCalls(), testing::Contains("Close 0"));
        operation.Answer();
        // If the next case set MayAnswer to false before the blocked thread woke, that thread
        // would go on waiting.
        operation.WaitForQuestion(false);
    }
}

}  // namespace
}  // namespace VizOdiziv
