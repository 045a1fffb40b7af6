#include "tasks/task_queue.h"

#include <gtest/gtest.h>

#include <limits>

#include "support/blocked_call.h"
#include "support/thrown_error.h"
#include "task_test_support.h"

namespace VizOdiziv::Concurrency {
namespace {

constexpr uint64_t kUnlimited = std::numeric_limits<uint64_t>::max();
const Common::Error kFirst(Common::ErrorCode(1)), kSecond(Common::ErrorCode(2));

struct TaskQueueTest : testing::Test, TaskQueueServer {
    void OnTaskQueueOverloaded(uint64_t count) override { log += std::to_string(count) + " "; }
    void OnTaskQueueShutDown() override { log += "end "; }

    // The server, which lives as long as this test.
    std::shared_ptr<TaskQueueServer> self{this, [](TaskQueueServer*) {}};
    std::string log;
    std::shared_ptr<TaskQueue> queue = std::make_shared<TaskQueue>(kUnlimited);
};

TEST_F(TaskQueueTest, RunsTheFrontFirst) {
    const ActiveHold hold(queue);
    for (const auto& [name, position] : {std::pair("c", 1), {"b", 0}, {"d", 7}, {"a", 0}})
        EXPECT_TRUE(queue->PushTask(MakeTask(name, log), position));
    const auto cancelled = MakeTask("x", log);
    queue->PushTask(cancelled, 0);
    cancelled->Cancel();
    queue->RunTasks(kNoWait);
    EXPECT_EQ(log, "abcd");
    EXPECT_EQ(ThrownError([&] { queue->PushTask(nullptr, 0); }).GetCode(), 0x15D001Fu);
}

TEST_F(TaskQueueTest, KeepsToItsCapacity) {
    queue = std::make_shared<TaskQueue>(2);
    EXPECT_TRUE(queue->TryPushTask(MakeTask("a", log), 1));
    EXPECT_TRUE(queue->TryPushTask(MakeTask("b", log), 1));
    EXPECT_FALSE(queue->TryPushTask(MakeTask("x", log), 1));
    EXPECT_TRUE(queue->ForcePushTask(MakeTask("c", log), 1));
    auto waiting = BlockedCall([&] { return queue->PushTask(MakeTask("d", log), 1); });
    EXPECT_TRUE(IsBlocked(waiting));
    queue->RunTasks();  // ends only after the one that waits for room
    EXPECT_TRUE(waiting.get());
    EXPECT_EQ(log, "abcd");

    queue->Restart({});
    for (int i = 0; i < 2; ++i) queue->PushTask(MakeTask("x", log), 1);
    auto refused = BlockedCall([&] { return queue->PushTask(MakeTask("x", log), 1); });
    queue->Terminate(kFirst);
    EXPECT_FALSE(refused.get());
    EXPECT_EQ(log, "abcd");
}

TEST_F(TaskQueueTest, EndsWhenNothingWaitsRunsOrIsPromised) {
    queue->Restart(self);
    auto idle = std::make_unique<ActiveHold>(queue, true);
    auto promise = std::make_unique<ActiveHold>(queue);
    queue->PushTask(MakeTask("a ", log), 1);
    queue->RunTasks(kNoWait);
    auto waiting = BlockedCall([&] { queue->WaitForCompletion(); });
    EXPECT_TRUE(IsBlocked(waiting));
    promise.reset();
    waiting.get();
    queue->WaitForCompletion();
    EXPECT_FALSE(queue->IsTerminated());

    idle.reset();
    EXPECT_TRUE(queue->IsTerminated());
    EXPECT_FALSE(queue->PushTask(MakeTask("x", log), 1));
    EXPECT_FALSE(queue->AddActiveHold(false));
    queue->WaitForCompletion();
    queue->Terminate(kFirst);  // too late
    EXPECT_FALSE(queue->GetError());
    EXPECT_EQ(log, "a end ");
}

TEST_F(TaskQueueTest, TerminatesOnceAndCancelsAllTasks) {
    struct Callback : TaskWorkflowTerminationCallback {
        explicit Callback(std::string& callback_log) : log(callback_log) {}
        void OnTaskWorkflowTerminated(const Common::Error& error) override {
            log += std::to_string(error.GetCode()) + " ";
        }
        std::string& log;
    };
    queue->Restart(self);
    const auto callback = std::make_shared<Callback>(log);
    const auto registration = queue->RegisterTerminationCallback(callback);
    const auto running = MakeTask([&] {
        queue->Terminate(kFirst);
        queue->Terminate(kSecond);
        log += "ran ";
    });
    const auto kept = MakeTask("x", log);  // its observers can't wait for its destructor
    running->AddObserver(std::make_shared<Listener>("running", log));
    kept->AddObserver(std::make_shared<Listener>("kept", log));
    queue->PushTask(running, 1);
    queue->PushTask(kept, 1);
    queue->RunTasks();
    EXPECT_EQ(log, "kept-1 ran running-end ");
    EXPECT_EQ(queue->GetError().GetCode(), 1u);

    log.clear();
    const auto late = std::make_shared<Callback>(log);
    const auto late_registration = queue->RegisterTerminationCallback(late);
    EXPECT_EQ(log, "1 ");
    EXPECT_EQ(ThrownError([&] { queue->Terminate({}); }).GetCode(), 0x15D001Fu);

    queue->Restart(self);
    EXPECT_FALSE(queue->GetError());
    EXPECT_TRUE(queue->PushTask(MakeTask("again ", log), 1));
    EXPECT_EQ(ThrownError([&] { queue->Restart(self); }).GetCode(), 0x15D001Fu);
    queue->RunTasks();
    EXPECT_EQ(log, "1 again end ");
}

TEST_F(TaskQueueTest, GoesOnWhenATaskThrowsAnErrorThatIsNone) {
    struct Thrower : Task {
        void DoExecute() override { throw 1; }
        void OnError(const Common::Error&) override { throw Common::Error(); }
    };
    const auto thrower = std::make_shared<Thrower>();
    thrower->AddObserver(std::make_shared<Listener>("thrower", log));
    queue->PushTask(thrower, 1);
    queue->PushTask(MakeTask("a", log), 1);
    queue->RunTasks();
    EXPECT_EQ(log, "thrower-a");
}

TEST_F(TaskQueueTest, ReportsTasksThatNoWorkerIsAboutToTake) {
    queue = std::make_shared<TaskQueue>(3);
    queue->Restart(self);
    queue->PushTask(MakeTask("x", log), 1);
    EXPECT_EQ(queue->ReportOverload(true), 1u);
    for (int i = 0; i < 3; ++i) queue->ForcePushTask(MakeTask("x", log), 1);
    queue->ReportOverload(false);
    queue->ForcePushTask(MakeTask("x", log), 1);
    EXPECT_EQ(log, "2 3 4 ");
}

}  // namespace
}  // namespace VizOdiziv::Concurrency
