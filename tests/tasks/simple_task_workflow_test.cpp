#include "tasks/simple_task_workflow.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <latch>
#include <random>
#include <thread>
#include <vector>

#include "support/blocked_call.h"
#include "support/thrown_error.h"
#include "task_test_support.h"

namespace VizOdiziv::Concurrency {
namespace {

SimpleTaskWorkflowSettings Workers(uint64_t count, bool dynamic = true) {
    SimpleTaskWorkflowSettings settings;
    settings.WorkersCount = count;
    settings.DynamicWorkers = dynamic;
    return settings;
}

struct StopCounter : TaskWorkflowStoppedCallback {
    void OnTaskWorkflowStopped() override { ++count; }
    std::atomic<int> count = 0;
};

TEST(SimpleTaskWorkflow, RunsAgainAndAgain) {
    for (const bool dynamic : {true, false}) {
        SimpleTaskWorkflow workflow(Workers(3, dynamic));
        const auto stops = std::make_shared<StopCounter>();
        const auto registration = workflow.RegisterStoppedCallback(stops);
        std::atomic<int> runs = 0;
        const auto push = [&] { return workflow.PushTask(MakeTask([&] { ++runs; }), 1); };
        workflow.WaitForCompletion();
        workflow.Stop();
        for (int i = 1; i < 4; ++i) {
            runs = 0;
            EXPECT_FALSE(workflow.IsRunning());
            workflow.Start();
            workflow.Start();
            EXPECT_TRUE(workflow.IsRunning());
            workflow.WaitForCompletion();
            for (int k = 0; k < 100; ++k) EXPECT_TRUE(push());
            workflow.WaitForCompletion();
            EXPECT_EQ(runs, 100);
            EXPECT_TRUE(push());
            if (i == 2) workflow.Finish();
            workflow.Stop();
            EXPECT_EQ(runs, 101);
            EXPECT_FALSE(push());
            EXPECT_EQ(stops->count, i);
        }
    }
}

TEST(SimpleTaskWorkflow, HiresNoMoreWorkersThanTasksNeed) {
    const auto count_threads = [] {
        return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
    };
    constexpr int kTasks = 100;
    std::latch ready(kTasks), all_run(kTasks + 1);
    SimpleTaskWorkflow workflow(Workers(10'000));
    workflow.Start();
    const auto before = count_threads();
    std::vector<std::thread> users;
    for (int i = 0; i < kTasks; ++i)
        users.emplace_back([&] {
            ready.arrive_and_wait();
            workflow.PushTask(MakeTask([&] { all_run.arrive_and_wait(); }), 1);
        });
    for (std::thread& user : users) user.join();
    EXPECT_LT(count_threads() - before, 2 * kTasks);
    all_run.arrive_and_wait();
}

TEST(SimpleTaskWorkflow, EndsWithTheFirstErrorOfATask) {
    SimpleTaskWorkflow workflow(Workers(1));
    workflow.Start();
    std::string log;
    const auto sequence = workflow.CreateSequence(1);
    sequence->PushTask(MakeTask([] { throw std::runtime_error("no luck"); }));
    sequence->PushTask(MakeTask("x", log));
    workflow.WaitForCompletion();
    EXPECT_EQ(workflow.GetError().GetCode(), 0x15D0323u);
    EXPECT_FALSE(workflow.IsRunning());
    EXPECT_FALSE(workflow.PushTask(MakeTask("x", log), 1));

    workflow.Start();  // without a Stop
    EXPECT_FALSE(workflow.GetError());
    EXPECT_TRUE(workflow.PushTask(MakeTask("again", log), 1));
    workflow.Stop();
    EXPECT_EQ(log, "again");
}

TEST(SimpleTaskWorkflow, FailsToStartOverWaitingTasks) {
    std::string log;
    SimpleTaskWorkflow workflow(Workers(1));
    const auto task = MakeTask("x", log);
    task->AddObserver(std::make_shared<Listener>("task", log));
    workflow.PushTask(task, 1);
    EXPECT_EQ(ThrownError([&] { workflow.Start(); }).GetCode(), 0x15D001Fu);
    EXPECT_EQ(workflow.GetError().GetCode(), 0x15D0321u);
    EXPECT_EQ(log, "task-");
    workflow.Start();
    EXPECT_TRUE(workflow.IsRunning());
}

TEST(SimpleTaskWorkflow, IsForcedToStopWhenDestroyed) {
    struct Callback : TaskWorkflowTerminationCallback {
        void OnTaskWorkflowTerminated(const Common::Error& error) override {
            code = error.GetCode();
        }
        uint32_t code = 0;
    };
    const auto callback = std::make_shared<Callback>();
    std::string log;
    std::atomic<bool> started = false, terminated = false;
    auto workflow = std::make_unique<SimpleTaskWorkflow>(Workers(1));
    const auto registration = workflow->RegisterTerminationCallback(callback);
    workflow->Start();
    workflow->PushTask(MakeTask([&] {
                           started = true;
                           while (!terminated) std::this_thread::yield();
                       }),
                       1);
    const auto waiting = MakeTask("x", log);
    waiting->AddObserver(std::make_shared<Listener>("waiting", log));
    workflow->PushTask(waiting, 1);
    while (!started) std::this_thread::yield();
    auto destroyed = BlockedCall([&] { workflow.reset(); });
    EXPECT_TRUE(IsBlocked(destroyed));
    terminated = true;
    destroyed.get();
    EXPECT_EQ(callback->code, 0x15D0321u);
    EXPECT_EQ(log, "waiting-");
}

TEST(TaskWorkersPool, HiresNoMoreThanItMay) {
    std::atomic<int> running = 0, most = 0;
    SimpleTaskWorkflow workflow(Workers(3));
    workflow.Start();
    // After these, which one worker runs best alone, the others have to come back.
    for (int i = 0; i < 10'000; ++i) workflow.PushTask(std::make_shared<DummyTask>(), 1);
    for (int i = 0; i < 30; ++i) {
        workflow.PushTask(MakeTask([&] {
                              most = std::max<int>(most, ++running);
                              while (most < 3) std::this_thread::yield();  // needs all of them
                              --running;
                          }),
                          1);
    }
    workflow.Stop();
    EXPECT_EQ(most, 3);
    EXPECT_EQ(ThrownError([] { SimpleTaskWorkflow none(Workers(0)); }).GetCode(), 0x15D001Fu);
}

TEST(TaskWorkersPool, WorksInTheEnvironmentGiven) {
    static thread_local bool applied = false;
    struct Environment : Async::ThreadEnvironment {
        void Apply() override { applied = true; }
        void Leave() override { applied = false; }
        void Restore() override {}
        std::shared_ptr<ThreadEnvironment> Clone() const override { return nullptr; }
    };
    struct Accessor : Async::ThreadEnvironmentAccessor {
        std::shared_ptr<Async::ThreadEnvironment> Capture() override {
            return std::make_shared<Environment>();
        }
    };
    auto settings = Workers(1);
    settings.EnvironmentAccessor = std::make_shared<Accessor>();
    SimpleTaskWorkflow workflow(settings);
    workflow.Start();
    bool seen = false;
    workflow.PushTask(MakeTask([&] { seen = applied; }), 1);
    workflow.Stop();
    EXPECT_TRUE(seen);
}

// ---- Everything at once ----

// What became of a task, as it and an observer see it.
struct Fate : TaskObserver {
    void OnTaskExecuted() override { ++executed; }
    void OnTaskCancelled() override { ++cancelled; }
    bool HasEnded() const { return executed + cancelled == 1; }
    bool IsSound() const { return HasEnded() && runs <= 1 && (runs == 1 || cancelled == 1); }
    std::atomic<int> runs = 0, executed = 0, cancelled = 0;
};

class RandomUser {
public:
    RandomUser(SimpleTaskWorkflow& workflow, uint32_t seed) : workflow_(workflow), random_(seed) {}

    void Use(std::chrono::steady_clock::time_point end) {
        while (std::chrono::steady_clock::now() < end) Step();
    }

    void CheckFates() const {
        for (const auto& fate : fates_) ASSERT_TRUE(fate->IsSound());
    }

private:
    uint32_t Random(uint32_t limit) { return random_() % limit; }

    std::shared_ptr<Task> NewTask() {
        const auto fate = fates_.emplace_back(std::make_shared<Fate>());
        const bool fails = Random(5000) == 0;
        auto task = MakeTask([fate, fails] {
            ++fate->runs;
            if (fails) throw std::runtime_error("by chance");
        });
        task->AddObserver(fate);
        return task;
    }

    void Step() {
        auto task = NewTask();
        switch (Random(1000)) {
            case 0:
                workflow_.Stop();
                break;
            case 1:
                workflow_.Finish();
                break;
            case 2:
                workflow_.Terminate(Common::Error(Common::ErrorCode(1)));
                break;
        }
        switch (Random(8)) {
            case 0:
                workflow_.ForcePushTask(task, Random(2));
                task->Cancel();
                break;
            case 1:
                workflow_.TryPushTask(task, Random(2));
                break;
            case 2: {
                const auto barrier = workflow_.CreateBarrier();
                barrier->AddDependency(*task);
                barrier->ScheduleTarget(NewTask(), Random(2));
                workflow_.PushTask(task, Random(2));
                break;
            }
            case 3: {
                const auto sequence = workflow_.CreateSequence(Random(2));
                for (uint32_t i = Random(20); i != 0; --i) sequence->PushTask(NewTask());
                break;
            }
            case 4: {
                const size_t pushed = fates_.size() - 1;
                const bool taken = workflow_.PushTask(std::move(task), 1);
                workflow_.WaitForCompletion();
                EXPECT_TRUE(!taken || fates_[pushed]->HasEnded());
                break;
            }
            case 5:
                workflow_.Start();
                break;
            default:
                workflow_.PushTask(task, Random(2));
        }
    }

    SimpleTaskWorkflow& workflow_;
    std::mt19937 random_;
    std::vector<std::shared_ptr<Fate>> fates_;
};

// For long runs: --gtest_repeat=100
TEST(SimpleTaskWorkflow, LosesNoTaskAndNoWaiterWhateverItsUsersDo) {
    const uint32_t seed = std::random_device()();
    SCOPED_TRACE(seed);
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    std::vector<std::unique_ptr<RandomUser>> users;
    {
        auto settings = Workers(4, seed % 2 == 0);
        settings.QueueCapacity = 10;
        SimpleTaskWorkflow workflow(settings);
        workflow.Start();
        std::vector<std::thread> threads;
        for (uint32_t i = 0; i < 6; ++i) {
            users.push_back(std::make_unique<RandomUser>(workflow, seed + i));
            threads.emplace_back([&user = *users.back(), end] { user.Use(end); });
        }
        for (std::thread& thread : threads) thread.join();
    }
    for (const auto& user : users) user->CheckFates();
}

}  // namespace
}  // namespace VizOdiziv::Concurrency
