#include "tasks/task_barrier.h"

#include <gtest/gtest.h>

#include <limits>

#include "support/thrown_error.h"
#include "task_test_support.h"
#include "tasks/task_queue.h"

namespace VizOdiziv::Concurrency {
namespace {

struct TaskBarrierTest : testing::Test {
    std::shared_ptr<TaskBarrier> MakeBarrier() { return std::make_shared<TaskBarrier>(queue); }
    std::shared_ptr<Listener> Listen(const char* name) {
        return std::make_shared<Listener>(name, log);
    }
    void Run() { queue->RunTasks(kNoWait); }

    std::string log;
    std::shared_ptr<TaskQueue> queue =
        std::make_shared<TaskQueue>(std::numeric_limits<uint64_t>::max());
    std::optional<ActiveHold> hold{std::in_place, queue};
};

TEST_F(TaskBarrierTest, ReleasesItsTargetAfterTheLastDependency) {
    const auto ran = MakeTask("", log), first = MakeTask("1", log), second = MakeTask("2", log);
    ran->Execute();
    auto barrier = MakeBarrier();
    for (const auto& task : {ran, first, second}) EXPECT_TRUE(barrier->AddDependency(*task));
    barrier->AddObserver(Listen("target"));
    EXPECT_TRUE(barrier->ScheduleTarget(MakeTask("3", log), 1));
    EXPECT_EQ(ThrownError([&] { barrier->Schedule(); }).GetCode(), 0x15D001Fu);
    EXPECT_EQ(ThrownError([&] { barrier->SetTarget(first, 1); }).GetCode(), 0x15D001Fu);
    barrier.reset();  // what it waits for keeps it

    queue->PushTask(first, 1);
    Run();
    EXPECT_EQ(log, "1");
    second->Cancel();
    Run();
    EXPECT_EQ(log, "13target+");
}

TEST_F(TaskBarrierTest, PassesItsObserversToTheNextBarrier) {
    const auto first = MakeBarrier(), second = MakeBarrier();
    const auto dependency = MakeTask("1", log);
    first->AddObserver(Listen("first"));
    second->AddObserver(Listen("second"));
    second->AddDependency(*dependency);
    EXPECT_TRUE(first->ScheduleTarget(second));
    EXPECT_EQ(log, "");
    dependency->Execute();
    EXPECT_EQ(log, "1second+first+");
    EXPECT_EQ(ThrownError([&] { second->AddDependency(*first); }).GetCode(), 0x15D001Fu);
}

TEST_F(TaskBarrierTest, LateObserversWaitForTheTargetToo) {
    const auto first = MakeBarrier(), second = MakeBarrier();
    second->SetTarget(MakeTask("1", log), 1);
    EXPECT_TRUE(first->ScheduleTarget(second));
    EXPECT_TRUE(first->AddObserver(Listen("late")));
    first->Cancel();  // too late
    Run();
    EXPECT_EQ(log, "1late+");

    log.clear();
    queue->Terminate(Common::Error(Common::ErrorCode(1)));
    const auto refused = MakeBarrier();
    EXPECT_TRUE(refused->ScheduleTarget(MakeTask("x", log), 1));
    EXPECT_FALSE(refused->AddObserver(Listen("refused")));
    EXPECT_EQ(log, "refused-");
}

TEST_F(TaskBarrierTest, ObserversFindReleasedWhatWaitedForAnEnd) {
    struct Caller : TaskObserver {
        explicit Caller(std::function<void()> observer_call) : call(std::move(observer_call)) {}
        void OnTaskExecuted() override { call(); }
        void OnTaskCancelled() override {}
        const std::function<void()> call;
    };
    const auto ended = std::make_shared<DummyTask>(), cancelled = std::make_shared<DummyTask>();
    const auto run_after = [&](Task& task, const char* name) {
        const auto first = MakeBarrier(), second = MakeBarrier();
        first->AddDependency(task);
        second->SetTarget(MakeTask(name, log), 1);
        first->ScheduleTarget(second);
    };
    run_after(*ended, "1");
    run_after(*cancelled, "2");
    ended->AddObserver(std::make_shared<Caller>([&] {
        cancelled->Cancel();
        Run();
        log += ".";
    }));
    ended->Execute();
    EXPECT_EQ(log, "12.");
}

// A barrier that gives up its target may end the consumer, on the thread that tells the barrier.
TEST_F(TaskBarrierTest, WhoHearsThatItsConsumerEndsFindsTheSame) {
    struct Server : TaskQueueServer {
        explicit Server(std::function<void()> server_call) : call(std::move(server_call)) {}
        void OnTaskQueueOverloaded(uint64_t) override {}
        void OnTaskQueueShutDown() override { call(); }
        const std::function<void()> call;
    };
    DummyTask cancelled;
    const auto waiting = MakeBarrier();
    waiting->AddDependency(cancelled);
    waiting->ScheduleTarget(MakeTask("1", log), 1);
    const auto server = std::make_shared<Server>([&] {
        cancelled.Cancel();
        Run();
        log += ".";
    });
    const auto ending = std::make_shared<TaskQueue>(1);
    ending->Restart(server);
    const auto first = std::make_shared<TaskBarrier>(ending);
    const auto second = std::make_shared<TaskBarrier>(ending);
    first->SetTarget(second);
    second->SetTarget(MakeTask("x", log), 1);
    first->Cancel();
    EXPECT_EQ(log, "1.");
}

TEST_F(TaskBarrierTest, CancelsItsTargetWhenItIsCancelledOrForgotten) {
    const auto dependency = MakeTask("", log);
    auto barrier = MakeBarrier();
    const auto target = MakeTask("x", log);
    target->AddObserver(Listen("target"));
    barrier->AddObserver(Listen("barrier"));
    barrier->AddDependency(*dependency);
    barrier->ScheduleTarget(target, 1);
    barrier->Cancel();
    EXPECT_EQ(log, "target-barrier-");

    const auto late = MakeTask("x", log);
    late->AddObserver(Listen("late"));
    EXPECT_FALSE(barrier->ScheduleTarget(late, 1));
    EXPECT_FALSE(barrier->AddDependency(*late));
    EXPECT_FALSE(barrier->Schedule());
    dependency->Execute();
    EXPECT_EQ(log, "target-barrier-late-");

    log.clear();
    barrier = MakeBarrier();
    const auto next = MakeBarrier();
    next->AddObserver(Listen("next"));
    barrier->SetTarget(next);
    barrier.reset();
    EXPECT_EQ(log, "next-");
    Run();
    EXPECT_EQ(log, "next-");
}

TEST_F(TaskBarrierTest, KeepsItsConsumerFromEndingAndCancelsWhereItHasEnded) {
    const auto barrier = MakeBarrier();
    barrier->SetTarget(MakeTask("a", log), 1);
    hold.reset();
    queue->PushTask(MakeTask("b", log), 1);
    Run();
    EXPECT_FALSE(queue->IsTerminated());
    barrier->Schedule();
    Run();
    EXPECT_TRUE(queue->IsTerminated());
    EXPECT_EQ(log, "ba");

    const auto target = MakeTask("x", log);
    target->AddObserver(Listen("target"));
    EXPECT_TRUE(MakeBarrier()->ScheduleTarget(target, 1));
    EXPECT_EQ(log, "batarget-");
}

TEST_F(TaskBarrierTest, SequenceRunsTasksOneAfterAnother) {
    TaskSequence sequence(queue, 0);
    const auto gate = sequence.RegisterTask(MakeTask("1", log));
    for (const char* name : {"2", "3"}) sequence.PushTask(MakeTask(name, log));
    Run();
    EXPECT_EQ(log, "");
    gate->Schedule();
    EXPECT_TRUE(queue->PushTask(MakeTask("-", log), 1));
    Run();
    EXPECT_EQ(log, "123-");
}

TEST_F(TaskBarrierTest, LongChainsEndWithoutADeepStack) {
    constexpr int kLength = 100'000;
    const auto make_sequence = [&] {
        TaskSequence sequence(queue, 1);
        for (int i = 0; i < kLength; ++i) sequence.PushTask(MakeTask("x", log));
        sequence.RegisterTask(std::make_shared<DummyTask>())->AddObserver(Listen("end"));
    };
    auto last = MakeBarrier();
    last->AddObserver(Listen("barriers"));
    for (int i = 0; i < kLength; ++i) {
        const auto barrier = MakeBarrier();
        barrier->SetTarget(std::exchange(last, barrier));
    }
    last->Schedule();
    EXPECT_EQ(log, "barriers+");

    log.clear();
    make_sequence();
    queue->Terminate(Common::Error(Common::ErrorCode(1)));
    EXPECT_EQ(log, "end-");
    make_sequence();  // is refused from the start
    EXPECT_EQ(log, "end-end-");
}

}  // namespace
}  // namespace VizOdiziv::Concurrency
