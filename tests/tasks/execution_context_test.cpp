#include "tasks/execution_context.h"

#include <gtest/gtest.h>

#include <ctime>
#include <future>
#include <thread>

#include "core/threads/operational_context_fixture.h"
#include "core/threads/thread_environment.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

// The agent's side of an operation, on the calling thread. It answers every event with 512.
struct Agent : Core::TestContext {
    Agent() { Core::OperationalContextAccessorImpl().SetContext(this); }
    ~Agent() override { Core::OperationalContextAccessorImpl().SetContext(nullptr); }

    Common::Error HandleEvent(const Core::NamedTexts& event, uint32_t& answer,
                              Core::NamedTexts& response) override {
        if (event.empty()) return Common::Error(7);
        answer = 512;
        response = event;
        return {};
    }
    void SetProgress(const Core::OperationalProgress& new_progress) override {
        progress = new_progress;
    }
    void SetOperationalHandler(std::shared_ptr<Core::OperationalHandler> new_handler) override {
        handler = new_handler;
    }

    Core::OperationalProgress progress;
    std::shared_ptr<Core::OperationalHandler> handler;
};

std::shared_ptr<GenericExecutionContext> Generate(Core::ComponentContainer* components = nullptr) {
    std::shared_ptr<GenericExecutionContext> context;
    CreateWorkersExecutionContextProvider(components)->Generate(context);
    return context;
}

TEST(ExecutionContext, CarriesProgressAndQuestionsToTheAgent) {
    Agent agent;
    const auto context = Generate();
    const auto root = context->CreateProgress(10);
    const auto unit = root->AddSubunit(u"", 1);
    const auto before = std::time(nullptr);
    unit->SetCurrent(unit->GetTotal() / 2);
    EXPECT_EQ(agent.progress.current, 5u);
    EXPECT_EQ(agent.progress.total, 10u);
    EXPECT_GE(agent.progress.time, before);
    root->Finalize({});
    EXPECT_EQ(ThrownError([&] { context->CreateProgress(10); }).GetCode(), 0x15D0015u);

    uint32_t answer = 0;
    Core::NamedTexts response;
    context->ProcessEvent({{"Title", u"Error"}}, answer, response);
    EXPECT_EQ(answer, 512u);
    EXPECT_EQ(response.size(), 1u);
    EXPECT_EQ(ThrownError([&] { context->ProcessEvent({}, answer, response); }).GetCode(), 7u);
}

TEST(ExecutionContext, HearsOfCancellationWhileOthersOfItsOperationComeAndGo) {
    Agent agent;
    auto context = Generate();
    Generate().reset();
    const auto other = Generate();
    ASSERT_TRUE(agent.handler);
    EXPECT_FALSE(agent.handler->SecondRequest());
    EXPECT_FALSE(context->GetCanceller()->IsCanceled());
    EXPECT_FALSE(agent.handler->RequestCancel());
    EXPECT_TRUE(context->GetCanceller()->IsCanceled());
    EXPECT_TRUE(other->GetCanceller()->IsCanceled());
    EXPECT_TRUE(Generate()->GetCanceller()->IsCanceled());

    Agent next;
    EXPECT_FALSE(Generate()->GetCanceller()->IsCanceled());
    EXPECT_FALSE(next.handler) << "nobody is left";
    Core::OperationalContextAccessorImpl().SetContext(&agent);
    Generate().reset();
    EXPECT_TRUE(agent.handler) << "lost while the thread worked for another operation";
}

TEST(ExecutionContext, HearsOfCancellationWhenAllOthersEndJustThen) {
    struct SlowAgent final : Agent {
        void SetOperationalHandler(std::shared_ptr<Core::OperationalHandler> next) override {
            if (!next) {
                is_forgetting = true;
                is_forgetting.notify_all();
                may_forget.wait(false);
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
            }
            Agent::SetOperationalHandler(next);
        }
        std::atomic<bool> is_forgetting = false, may_forget = false;
    } agent;
    auto ended = std::async([context = Generate()]() mutable { context.reset(); });
    agent.is_forgetting.wait(false);
    auto elsewhere = std::async([] {
        const Agent other;
        Generate();
    });
    EXPECT_EQ(elsewhere.wait_for(std::chrono::seconds(10)), std::future_status::ready)
        << "another operation waits, too";
    agent.may_forget = true;
    agent.may_forget.notify_all();
    const auto context = Generate();
    ended.get();
    ASSERT_TRUE(agent.handler);
    EXPECT_FALSE(agent.handler->RequestCancel());
    EXPECT_TRUE(context->GetCanceller()->IsCanceled());
}

// A session that such a thread opens keeps one for life.
TEST(ExecutionContext, OutlivesAThreadThatHasACopyOfTheOperation) {
    Agent agent;
    std::shared_ptr<GenericExecutionContext> context;
    std::thread([&context,
                 copy = Async::Detail::OperationalContextEnvironmentAccessor().Capture()] {
        copy->Apply();
        context = Generate();
        copy->Leave();
    }).join();
    const auto root = context->CreateProgress(10);
    uint32_t answer = 0;
    Core::NamedTexts response;
    context->ProcessEvent({{"Title", u"Error"}}, answer, response);
    context.reset();
    root->Finalize({});
    EXPECT_FALSE(agent.handler);
}

TEST(ExecutionContext, WorksWithoutAnOperationOfTheAgent) {
    struct Components : Core::ComponentContainer {
        Core::Component* GetComponent(uint32_t) override { return nullptr; }
    } components;
    const auto context = Generate(&components);
    context->CreateProgress(10)->Finalize({});
    uint32_t answer = 0;
    Core::NamedTexts response{{"old", u"text"}};
    context->ProcessEvent({}, answer, response);
    EXPECT_EQ(answer, 1u);
    EXPECT_TRUE(response.empty());
    context->GetCanceller()->Cancel();
    EXPECT_TRUE(context->GetCanceller()->IsCanceled());
    EXPECT_EQ(context->GetComponentRegistry(), &components);
    EXPECT_TRUE(context->GetOptionalValue().IsNull());
    EXPECT_NE(context->GetDataTransferProgress(), context->GetDataTransferProgress());
}

}  // namespace
}  // namespace VizOdiziv
