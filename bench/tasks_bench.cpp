// Task workflows beside boost::asio::thread_pool, with as many threads.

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

constexpr int kWorkers = 8;
constexpr int kTasks = 1'000'000;

// Runs `produce(count)` on each of the threads, which share the tasks.
template <class Produce>
void Share(int producers, Produce produce) {
    std::vector<std::thread> threads;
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

// The mean time from a push to the start of the task, with a rest before each.
template <class Push>
Bench::Seconds TimeToStart(std::chrono::microseconds rest, Push push) {
    constexpr int kTimes = 50;
    Bench::Seconds sum{};
    for (int i = 0; i < kTimes; ++i) {
        std::this_thread::sleep_for(rest);
        std::atomic<bool> started = false;
        sum += Time([&] {
            push(started);
            while (!started) {
            }
        });
    }
    return sum / kTimes;
}

struct StartedTask : Task {
    explicit StartedTask(std::atomic<bool>& flag) : started(flag) {}
    void DoExecute() override { started = true; }
    std::atomic<bool>& started;
};

void CompareStarts(const char* what, std::chrono::microseconds rest) {
    SimpleTaskWorkflow workflow(Workers());
    workflow.Start();
    boost::asio::thread_pool pool(kWorkers);
    Compare(
        what,
        [&] {
            return TimeToStart(rest, [&](std::atomic<bool>& started) {
                workflow.PushTask(std::make_shared<StartedTask>(started), 1);
            });
        },
        [&] {
            return TimeToStart(rest, [&](std::atomic<bool>& started) {
                boost::asio::post(pool, [&started] { started = true; });
            });
        });
}

}  // namespace

int main() {
    Bench::PrintHead("1,000,000 empty tasks, 8 workers", "Boost.Asio");
    CompareEmptyTasks("one producer", 1);
    CompareEmptyTasks("eight producers", 8);
    Bench::PrintHead("from push to start, idle workers", "Boost.Asio");
    CompareStarts("idle for 1 ms", std::chrono::milliseconds(1));
}
