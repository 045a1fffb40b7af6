#include "core/threads/thread.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/select.h>

#include <atomic>
#include <chrono>

#include "core/threads/system_info.h"
#include "core/threads/thread_gate.h"

namespace Common {
namespace {

TEST(Thread, GivesTheResultOnceTheRoutineHasReturned) {
    Gate gate;
    Thread thread(Gate::Pass, &gate);
    EXPECT_NE(thread.GetHandle(), 0u);
    EXPECT_FALSE(thread.Wait(0));
    EXPECT_FALSE(thread.Wait(1));
    EXPECT_EQ(thread.GetResult(), 0xFFFFFFFFu);

    gate.Open();
    EXPECT_TRUE(thread.Wait(60'000));
    EXPECT_EQ(thread.GetResult(), 7u);
    EXPECT_EQ(thread.GetHandle(), 0u);
    EXPECT_TRUE(thread.Wait(0));
    thread.Wait();
}

TEST(Thread, BlocksAllSignalsOnTheNewThreadOnly) {
    const auto blocks_signals = [](void*) -> uint32_t {
        sigset_t mask;
        pthread_sigmask(SIG_BLOCK, nullptr, &mask);
        return sigismember(&mask, SIGTERM) && sigismember(&mask, SIGSEGV);
    };
    Thread thread(blocks_signals, nullptr);
    thread.Wait();
    EXPECT_EQ(thread.GetResult(), 1u);
    EXPECT_EQ(blocks_signals(nullptr), 0u);
}

TEST(Thread, SaysWhenThereIsNoThread) {
    const NoThreadsLeft no_threads_left;
    Thread thread([](void*) { return 0u; }, nullptr);
    EXPECT_EQ(thread.GetHandle(), 0u);
    thread.Wait();
    thread.Terminate();
    EXPECT_TRUE(thread.Wait(60'000)) << "nothing to wait for";
    EXPECT_EQ(thread.GetResult(), 0xFFFFFFFFu);
}

TEST(Thread, RunsOnWhenDestroyedWithoutWaiting) {
    Gate gate;
    { const Thread thread(Gate::Pass, &gate); }
    gate.Open();
    while (!gate.passed) Sleep(1);
}

TEST(Thread, CanBeEndedFromOutsideAndInside) {
    std::atomic<bool> asleep = false;
    Thread endless(
        [](void* flag) -> uint32_t {
            *static_cast<std::atomic<bool>*>(flag) = true;
            while (true) select(0, nullptr, nullptr, nullptr, nullptr);
        },
        &asleep);
    while (!asleep) Sleep(1);
    Sleep(20);
    endless.Terminate();
    EXPECT_EQ(endless.GetHandle(), 0u);
    EXPECT_TRUE(endless.Wait(0));
    EXPECT_EQ(endless.GetResult(), 0xFFFFFFFFu);

    std::atomic<Thread*> itself = nullptr;
    Thread ends_itself(
        [](void* pointer) {
            auto& thread = *static_cast<std::atomic<Thread*>*>(pointer);
            thread.wait(nullptr);
            thread.load()->Terminate();
            return 7u;
        },
        &itself);
    itself = &ends_itself;
    itself.notify_all();
    EXPECT_TRUE(ends_itself.Wait(60'000));
    EXPECT_EQ(ends_itself.GetResult(), 0xFFFFFFFFu);
}

TEST(Thread, PlacesPriorityLevelsWithinTheSchedulingPolicy) {
    Gate gate;
    Thread thread(Gate::Pass, &gate);
    for (const uint32_t level : {LowestPriority, BelowNormalPriority, HighestPriority}) {
        thread.SetPriority(level);
        EXPECT_EQ(thread.GetPriority(), LowestPriority) << "the default policy has one priority";
    }

    sched_param parameters = {.sched_priority = 10};
    if (pthread_setschedparam(thread.GetHandle(), SCHED_RR, &parameters) == 0) {
        const struct {
            uint32_t level;
            int priority;
            uint32_t read;
        } cases[] = {{LowestPriority, 1, 0},
                     {BelowNormalPriority, 49, 1},
                     {HighestPriority, 99, 3},
                     {NormalPriority, 50, 2},
                     {4, 50, NormalPriority}};
        for (const auto& c : cases) {
            thread.SetPriority(c.level);
            int policy;
            pthread_getschedparam(thread.GetHandle(), &policy, &parameters);
            EXPECT_EQ(parameters.sched_priority, c.priority) << c.level;
            EXPECT_EQ(thread.GetPriority(), c.read) << c.level;
        }
    }
    gate.Open();
    thread.Wait();
}

TEST(Sleep, GoesOnAfterASignal) {
    struct sigaction action = {}, previous;
    action.sa_handler = [](int) {};
    sigaction(SIGUSR1, &action, &previous);
    pthread_t sleeper = pthread_self();
    Thread disturber(
        [](void* thread) {
            for (int i = 0; i < 5; ++i) {
                Sleep(5);
                pthread_kill(*static_cast<pthread_t*>(thread), SIGUSR1);
            }
            return 0u;
        },
        &sleeper);
    const auto start = std::chrono::steady_clock::now();
    Sleep(60);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(60));
    disturber.Wait();
    sigaction(SIGUSR1, &previous, nullptr);
}

TEST(SystemInfo, TellsWhatTheMachineHas) {
    EXPECT_GT(GetProcessorCount(), 0);
    const MemoryStatus memory = GetMemoryStatus();
    EXPECT_GT(memory.available, 0u);
    EXPECT_GE(memory.total, memory.available);
}

}  // namespace
}  // namespace Common
