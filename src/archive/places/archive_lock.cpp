#include "archive/places/archive_lock.h"

#include "core/threads/thread.h"

namespace VizOdiziv {
namespace {

class ArchiveNullLock final : public ArchiveLock {
public:
    void Lock(uint32_t) override {}
    bool TryLock(uint32_t) override { return true; }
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
                    uint32_t interval_ms)
        : lock_(std::move(lock)), canceller_(std::move(canceller)), interval_ms_(interval_ms) {}

    void Lock(uint32_t kind) override {
        while (!lock_->TryLock(kind)) {
            Common::Sleep(interval_ms_);
            canceller_->ThrowIfCanceled();
        }
    }
    bool TryLock(uint32_t kind) override { return lock_->TryLock(kind); }

private:
    const std::shared_ptr<ArchiveLock> lock_;
    const std::shared_ptr<Canceller> canceller_;
    const uint32_t interval_ms_;
};

}  // namespace

std::shared_ptr<AppArchiveLockFactory> CreateArchiveNullLockFactory() {
    return std::make_shared<ArchiveNullLockFactory>();
}

std::shared_ptr<ArchiveLock> CreateArchiveSpinLock(std::shared_ptr<ArchiveLock> lock,
                                                   std::shared_ptr<Canceller> canceller,
                                                   uint32_t interval_ms) {
    return std::make_shared<ArchiveSpinLock>(std::move(lock), std::move(canceller), interval_ms);
}

}  // namespace VizOdiziv
