#include "archive/places/archive_lock.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

// Others hold it for so many attempts.
struct BusyLock final : ArchiveLock {
    void Lock(uint32_t) override { ADD_FAILURE() << "Nobody can cancel this."; }
    bool TryLock(uint32_t kind, Common::Error*) override {
        EXPECT_EQ(kind, uint32_t{WRITE_LOCK});
        return --attempts < 0;
    }
    int attempts = 0;
};

TEST(ArchiveSpinLock, WaitsUntilItIsCancelled) {
    const auto busy = std::make_shared<BusyLock>();
    const std::shared_ptr<Canceller> canceller = CreateStandardCanceller();
    const auto lock = CreateArchiveSpinLock(busy, canceller, 1);
    busy->attempts = 3;
    lock->Lock(WRITE_LOCK);
    EXPECT_EQ(busy->attempts, -1);

    canceller->Cancel();
    busy->attempts = 3;
    EXPECT_EQ(ThrownError([&] { lock->Lock(WRITE_LOCK); }).GetCode(), 0x4000Fu);
    EXPECT_EQ(busy->attempts, 2);
    busy->attempts = 0;
    lock->Lock(WRITE_LOCK);  // a lock that is free is no wait
}

}  // namespace
}  // namespace VizOdiziv
