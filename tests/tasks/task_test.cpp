#include "tasks/task.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "support/thrown_error.h"
#include "task_test_support.h"

namespace VizOdiziv::Concurrency {
namespace {

TEST(Task, TellsItsEndOnceAndInOrder) {
    std::string log;
    const auto listen = [&](Task& task, const char* name) {
        return task.AddObserver(std::make_shared<Listener>(name, log));
    };
    const auto executed = MakeTask("run ", log);
    EXPECT_FALSE(executed->AddObserver(nullptr));
    EXPECT_TRUE(listen(*executed, "a"));
    EXPECT_TRUE(listen(*executed, "b"));
    executed->Execute();
    EXPECT_FALSE(listen(*executed, "late"));
    EXPECT_EQ(log, "run a+b+late+");

    log.clear();
    const auto cancelled = MakeTask("run ", log);
    listen(*cancelled, "a");
    EXPECT_TRUE(cancelled->Cancel());
    cancelled->Execute();
    EXPECT_FALSE(listen(*cancelled, "late"));
    EXPECT_EQ(log, "a-late-");

    log.clear();
    auto forgotten = MakeTask("run ", log);
    listen(*forgotten, "a");
    forgotten.reset();
    EXPECT_EQ(log, "a-");
}

TEST(Task, TellsACancellationDuringItsRunAtTheEnd) {
    std::string log;
    std::shared_ptr<Task> task = MakeTask([&] {
        EXPECT_FALSE(task->Cancel());
        EXPECT_FALSE(task->Cancel());
        EXPECT_TRUE(task->AddObserver(std::make_shared<Listener>("late", log)));
        log += "end ";
    });
    task->AddObserver(std::make_shared<Listener>("a", log));
    task->Execute();
    EXPECT_EQ(log, "end a-late-");
}

TEST(Task, TurnsWhateverIsThrownIntoAnErrorOfItsOwn) {
    struct CarefreeTask : WorkTask {
        using WorkTask::WorkTask;
        void OnError(const Common::Error& error) override { seen = error; }
        Common::Error seen;
    };
    const auto fail = [] { throw std::runtime_error("no luck"); };
    const Common::Error thrown = ThrownError([&] { MakeTask(fail)->Execute(); });
    EXPECT_EQ(thrown.GetCode(), 0x15D0323u);
    EXPECT_EQ(thrown.GetReason().GetMessage(), u"no luck");
    EXPECT_EQ(ThrownError([] { MakeTask([] { throw 5; })->Execute(); }).GetCode(), 0x15D0323u);

    std::string log;
    CarefreeTask carefree(fail);
    carefree.AddObserver(std::make_shared<Listener>("a", log));
    carefree.Execute();
    EXPECT_EQ(carefree.seen.GetCode(), 0x15D0323u);
    EXPECT_EQ(log, "a+");
}

TEST(Task, TellsAllObserversWhateverTheyThrow) {
    struct Thrower : TaskObserver {
        void OnTaskExecuted() override { throw 1; }
        void OnTaskCancelled() override { throw 2; }
    };
    std::string log;
    auto task = std::make_shared<DummyTask>();
    task->AddObserver(std::make_shared<Thrower>());
    task->AddObserver(std::make_shared<Listener>("a", log));
    task.reset();
    EXPECT_EQ(log, "a-");
}

}  // namespace
}  // namespace VizOdiziv::Concurrency
