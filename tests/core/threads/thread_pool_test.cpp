#include "core/threads/thread_pool.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "core/common/error.h"
#include "core/threads/thread_gate.h"

namespace Common {
namespace {

// Runs jobs side by side, releases them in their order, and gives the ids of their threads.
std::vector<uint32_t> RunAtOnce(ThreadPoolImpl& pool, size_t count) {
    Gate gate;
    std::vector<std::shared_ptr<ThreadAccessor>> jobs;
    for (size_t i = 0; i < count; ++i) {
        jobs.push_back(pool.Start(
            [](void* argument) {
                Gate::Pass(argument);
                return static_cast<uint32_t>(gettid());
            },
            &gate));
    }
    gate.Open();
    std::vector<uint32_t> threads;
    for (auto& job : jobs) {
        job->Wait();
        threads.push_back(job->GetResult());
        job.reset();
    }
    return threads;
}

TEST(ThreadPool, KeepsSixteenThreadsAndTakesTheLastOneFirst) {
    ThreadPoolImpl pool;
    std::vector<uint32_t> threads = RunAtOnce(pool, 17);
    threads.erase(threads.begin() + 15);  // the last one back took its place
    std::reverse(threads.begin(), threads.end());

    std::vector<uint32_t> again = RunAtOnce(pool, 17);
    EXPECT_THAT(threads, testing::Not(testing::Contains(again.back())));
    again.pop_back();
    EXPECT_EQ(again, threads);

    pool.Clear();
    EXPECT_THAT(threads, testing::Not(testing::Contains(RunAtOnce(pool, 1).front())));
}

TEST(ThreadPool, LetsTheCallerFollowAJob) {
    Gate gate;
    const auto job = CreateThread(Gate::Pass, &gate, HighestPriority);
    EXPECT_FALSE(job->Wait(0));
    EXPECT_FALSE(job->Wait(1));
    EXPECT_EQ(job->GetResult(), 0xFFFFFFFFu);
    EXPECT_NE(job->GetHandle(), 0u);
    job->SetPriority(LowestPriority);
    EXPECT_EQ(job->GetPriority(), HighestPriority);
    job->Terminate();

    gate.Open();
    EXPECT_TRUE(job->Wait(60'000));
    EXPECT_TRUE(job->Wait(0));
    EXPECT_EQ(job->GetResult(), 7u) << "a job can't be terminated";
}

TEST(ThreadPool, GivesAPriorityToOneJobOnly) {
    sched_param own, real_time = {.sched_priority = 10};
    int policy;
    pthread_getschedparam(pthread_self(), &policy, &own);
    if (pthread_setschedparam(pthread_self(), SCHED_RR, &real_time) != 0) {
        GTEST_SKIP() << "not allowed to use a policy with several priorities";
    }
    ThreadPoolImpl pool;  // its thread inherits the policy
    for (const auto& [level, priority] : {std::pair(HighestPriority, 99u), {NormalPriority, 50u}}) {
        const auto job = pool.Start(
            [](void*) {
                sched_param parameters;
                sched_getparam(0, &parameters);
                return static_cast<uint32_t>(parameters.sched_priority);
            },
            nullptr, level);
        job->Wait();
        EXPECT_EQ(job->GetResult(), priority);
    }
    pthread_setschedparam(pthread_self(), policy, &own);
}

TEST(ThreadPool, FinishesAReleasedJobAndTakesItsThreadBack) {
    ThreadPoolImpl pool;
    const uint32_t thread = RunAtOnce(pool, 1).front();
    Gate gate;
    pool.Start(Gate::Pass, &gate);
    EXPECT_NE(RunAtOnce(pool, 1).front(), thread) << "still at work";
    gate.Open();
    while (!testing::Value(RunAtOnce(pool, 16), testing::Contains(thread))) Sleep(1);
    EXPECT_TRUE(gate.passed);
}

TEST(ThreadPool, ThrowsWhenThereIsNoThread) {
    ThreadPoolImpl pool;
    Gate gate;
    {
        const NoThreadsLeft no_threads_left;
        try {
            pool.Start(Gate::Pass, &gate);
            ADD_FAILURE() << "started";
        } catch (const Error& error) {
            EXPECT_EQ(error.GetCode(), 7u);
        }
    }
    EXPECT_EQ(RunAtOnce(pool, 1).size(), 1u);
}

}  // namespace
}  // namespace Common
