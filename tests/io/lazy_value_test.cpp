/*
 * Checks values that are made on the first Get and then shared, one alone in LazyValue and one per
 * key in CachingRegistry. The factories count their calls, which shows when a result is remembered
 * and when the factory runs again after an exception.
 */
#include "io/lazy_value.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

TEST(LazyValue, IsMadeOnceForAllThreads) {
    std::atomic<int> calls = 0;
    LazyValue<int> value([&] { return ++calls; });
    // Multiplying by 0 counts the call without changing the value, which stays equal to the key.
    CachingRegistry<int, int> registry([&](int key) { return key + 0 * ++calls; });
    EXPECT_EQ(calls, 0);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            EXPECT_EQ(value.Get(), value.Get());
            for (const int key : {7, 8}) EXPECT_EQ(registry.Get(key), key);
        });
    for (auto& thread : threads) thread.join();
    // One call for the lazy value and one each for keys 7 and 8, although four threads asked for
    // all of them.
    EXPECT_EQ(calls, 3);
}

TEST(LazyValue, KeepsAnErrorButNoForeignException) {
    int calls = 0;
    const auto throw_next = [&]() -> std::string {
        if (++calls == 1) throw std::runtime_error("try again");
        if (calls == 2) throw Common::Error(Common::ErrorCode(5), "broken");
        return "made";
    };
    LazyValue<std::string> value(throw_next);
    // The runtime_error isn't kept, so the next Get runs the factory again and meets the Error.
    // That one is kept: the second round of the loop throws it with calls still at 2.
    EXPECT_THROW(value.Get(), std::runtime_error);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(ThrownError([&] { value.Get(); }).GetCode(), 5u);
    EXPECT_EQ(calls, 2);

    // The next run of the factory is again its second, the one that throws the Error.
    calls = 1;
    CachingRegistry<int, std::string> registry([&](int) { return throw_next(); });
    EXPECT_EQ(ThrownError([&] { registry.Get(0); }).GetCode(), 5u);
    EXPECT_EQ(registry.Get(0), "made") << "a registry keeps values alone";

    LazyValue<int> greedy([&]() -> int { throw std::bad_alloc(); });
    EXPECT_THROW(greedy.Get(), std::bad_alloc);
    EXPECT_TRUE(ThrownError([&] { greedy.Get(); }));
}

}  // namespace
}  // namespace VizOdiziv
