// Task workflows against boost::asio::thread_pool, with as many threads.

#include <atomic>
#include <boost/asio/post.hpp>
#include <boost/asio/thread_pool.hpp>
#include <thread>
#include <vector>

#include "side_by_side.h"
#include "tasks/simple_task_workflow.h"

namespace {

using Bench::Compare;
using Bench::Time;
using namespace VizOdiziv::Concurrency;

// Compares two costs of a pool of threads: getting through a million empty tasks, and the delay
// between a push and the start of the task. Both sides have kWorkers threads and are set up before
// the clock starts. CompareEmptyTasks pushes through Share and shuts the pool down within the
// timing. CompareStarts keeps both pools for all its runs and gives TimeToStart a way to push a
// task, which reports its start through an atomic.
constexpr int kWorkers = 8;
constexpr int kTasks = 1'000'000;

// Runs `produce(count)` on each of the threads, which share the tasks.
template <class Produce>
void Share(int producers, Produce produce) {
    std::vector<std::thread> threads;
    // Eight producers push 125,000 tasks each. The division drops a remainder, so the number of
    // producers should divide kTasks evenly.
    for (int i = 0; i < producers; ++i) threads.emplace_back(produce, kTasks / producers);
    for (std::thread& thread : threads) thread.join();
}

SimpleTaskWorkflowSettings Workers() {
    SimpleTaskWorkflowSettings settings;
    settings.WorkersCount = kWorkers;
    return settings;
}

void CompareEmptyTasks(const char* what, int producers) {
    Compare(
        what,
        [=] {
            SimpleTaskWorkflow workflow(Workers());
            workflow.Start();
            return Time([&] {
                Share(producers, [&](int count) {
                    for (; count != 0; --count) workflow.PushTask(std::make_shared<DummyTask>(), 1);
                });
                workflow.Stop();
            });
        },
        [=] {
            boost::asio::thread_pool pool(kWorkers);
            return Time([&] {
                Share(producers, [&](int count) {
                    for (; count != 0; --count) boost::asio::post(pool, [] {});
                });
                pool.join();
            });
        },
        5);
}

using Clock = std::chrono::steady_clock;

// The mean time from a push to the start of the task, with a rest before each. A task notes when it
// starts.
template <class Push>
Bench::Seconds TimeToStart(Push push) {
    constexpr int kTimes = 50;
    Bench::Seconds sum{};
    for (int i = 0; i < kTimes; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // The maximum stands for a task that has not started. The task writes to this local
        // through a reference, so the round must not end before it has.
        std::atomic<Clock::time_point> start = Clock::time_point::max();
        const auto pushed = Clock::now();
        push(start);
        // Spins until the task has stored its time, which also keeps the atomic alive for as long
        // as the task needs it.
        while (start.load() == Clock::time_point::max()) {
        }
        sum += start.load() - pushed;
    }
    // Compare keeps the best of 20 such means, each over 50 starts.
    return sum / kTimes;
}

struct StartedTask : Task {
    explicit StartedTask(std::atomic<Clock::time_point>& start) : start(start) {}
    void DoExecute() override { start = Clock::now(); }
    // Belongs to the waiting thread in TimeToStart.
    std::atomic<Clock::time_point>& start;
};

void CompareStarts(const char* what) {
    SimpleTaskWorkflow workflow(Workers());
    workflow.Start();
    boost::asio::thread_pool pool(kWorkers);
    Compare(
        what,
        [&] {
            return TimeToStart(
                [&](auto& start) { workflow.PushTask(std::make_shared<StartedTask>(start), 1); });
        },
        [&] {
            return TimeToStart(
                [&](auto& start) { boost::asio::post(pool, [&start] { start = Clock::now(); }); });
        });
}

}  // namespace

int main() {
    Bench::PrintHead("1,000,000 empty tasks, 8 workers", "Boost.Asio");
    CompareEmptyTasks("one producer", 1);
    CompareEmptyTasks("eight producers", 8);
    Bench::PrintHead("from push to start, idle workers", "Boost.Asio");
    CompareStarts("idle for 1 ms");
}
