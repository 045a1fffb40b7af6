/*
 * Offers two kinds of ArchiveLock: one that grants everything at once, and one that turns the
 * single tries of another lock into waiting. The waiting one doesn't record what is taken; that
 * stays with the lock beneath.
 */
#include "archive/places/archive_lock.h"

#include "core/threads/thread.h"

namespace VizOdiziv {
namespace {

using std::chrono::steady_clock;

class ArchiveNullLock final : public ArchiveLock {
public:
    void Lock(uint32_t) override {}
    bool TryLock(uint32_t, Common::Error*) override { return true; }
};

class ArchiveNullLockFactory final : public AppArchiveLockFactory {
public:
    std::unique_ptr<ArchiveLock> CreateLock(const Common::String&) override {
        return std::make_unique<ArchiveNullLock>();
    }
};

class ArchiveSpinLock final : public ArchiveLock {
public:
    ArchiveSpinLock(std::shared_ptr<ArchiveLock> lock, std::shared_ptr<Canceller> canceller,
                    uint32_t interval_ms, steady_clock::duration time_limit)
        : lock_(std::move(lock)),
          canceller_(std::move(canceller)),
          interval_ms_(interval_ms),
          time_limit_(time_limit) {}

    void Lock(uint32_t kind) override {
        const auto start = steady_clock::now();
        Common::Error refusal;
        // The first try comes before any check, so a free lock is taken even if the task is
        // already cancelled.
        while (!lock_->TryLock(kind, &refusal)) {
            // Comparing the time passed, rather than adding the limit to the start, avoids an
            // overflow with duration::max(). With an interval of 100 ms and a limit of 250 ms,
            // tries come at about 0, 100, 200 and 300 ms, and the fourth refusal is thrown.
            if (steady_clock::now() - start >= time_limit_) throw refusal;
            Common::Sleep(interval_ms_);
            // Checked after the sleep, so that a cancellation during it prevents the next try.
            canceller_->ThrowIfCanceled();
        }
    }
    bool TryLock(uint32_t kind, Common::Error* refusal) override {
        // A single try, to which neither the time limit nor the canceller applies.
        return lock_->TryLock(kind, refusal);
    }

private:
    const std::shared_ptr<ArchiveLock> lock_;
    const std::shared_ptr<Canceller> canceller_;
    const uint32_t interval_ms_;
    const steady_clock::duration time_limit_;
};

}  // namespace

std::shared_ptr<AppArchiveLockFactory> CreateArchiveNullLockFactory() {
    return std::make_shared<ArchiveNullLockFactory>();
}

std::shared_ptr<ArchiveLock> CreateArchiveSpinLock(std::shared_ptr<ArchiveLock> lock,
                                                   std::shared_ptr<Canceller> canceller,
                                                   uint32_t interval_ms,
                                                   steady_clock::duration time_limit) {
    return std::make_shared<ArchiveSpinLock>(std::move(lock), std::move(canceller), interval_ms,
                                             time_limit);
}

}  // namespace VizOdiziv
