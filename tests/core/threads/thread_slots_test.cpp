#include "core/threads/thread_slots.h"

#include <gtest/gtest.h>

#include <thread>

namespace Common {
namespace {

TEST(Tls, HoldsAValueForEachThreadUntilItsEnd) {
    const uint32_t key = Tls::Allocate([](void* value) { ++*static_cast<int*>(value); });
    ASSERT_NE(key, Tls::OUT_OF_INDEXES);
    int ended = 0;
    std::thread([&] {
        EXPECT_TRUE(Tls::SetValue(key, &ended));
        EXPECT_EQ(Tls::GetValue(key), &ended);
    }).join();
    EXPECT_EQ(ended, 1);
    EXPECT_EQ(Tls::GetValue(key), nullptr);
    EXPECT_TRUE(Tls::Free(key));
    EXPECT_FALSE(Tls::Free(key));
}

}  // namespace
}  // namespace Common
