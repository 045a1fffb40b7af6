#include "archive_locks.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <set>

namespace ArchiveManagement {
namespace {

using Common::String;

enum class Kind { Read, Write, Exclusive };

bool Excludes(Kind one, Kind other) {
    return one == Kind::Exclusive || other == Kind::Exclusive ||
           (one == Kind::Write && other == Kind::Write);
}

class LockTable {
public:
    bool Take(const String& archive, Kind kind, bool waits) {
        std::unique_lock lock(mutex_);
        const auto is_free = [&] {
            return std::ranges::none_of(
                std::initializer_list{Kind::Read, Kind::Write, Kind::Exclusive}, [&](Kind other) {
                    return Excludes(kind, other) && held_.contains({archive, other});
                });
        };
        if (waits) released_.wait(lock, is_free);
        if (!is_free()) return false;
        held_.emplace(archive, kind);
        return true;
    }

    void Release(const String& archive, Kind kind) {
        const std::lock_guard lock(mutex_);
        held_.erase(held_.find({archive, kind}));
        released_.notify_all();
    }

private:
    std::mutex mutex_;
    std::condition_variable released_;
    std::multiset<std::pair<String, Kind>> held_;
};

class Handle final : public ArchiveLockHandle {
public:
    Handle(std::shared_ptr<LockTable> table, const String& archive, Kind kind, bool waits)
        : table_(std::move(table)),
          archive_(archive),
          kind_(kind),
          is_locked_(table_->Take(archive, kind, waits)) {}
    ~Handle() override {
        if (is_locked_) table_->Release(archive_, kind_);
    }

    bool IsLocked() override { return is_locked_; }
    bool IsCanceled() override { return false; }

private:
    const std::shared_ptr<LockTable> table_;
    const String archive_;
    const Kind kind_;
    const bool is_locked_;
};

class LockObject final : public ArchiveLockObject {
public:
    LockObject(std::shared_ptr<LockTable> table, Kind kind)
        : table_(std::move(table)), kind_(kind) {}

    std::unique_ptr<ArchiveLockHandle> Lock(const String& archive, bool) override {
        return std::make_unique<Handle>(table_, archive, kind_, true);
    }
    std::unique_ptr<ArchiveLockHandle> TryLock(const String& archive) override {
        return std::make_unique<Handle>(table_, archive, kind_, false);
    }

private:
    const std::shared_ptr<LockTable> table_;
    const Kind kind_;
};

class ArchiveLocks final : public ArchiveSynchronization {
public:
    std::unique_ptr<ArchiveLockObject> CreateReadLock(const String&, const Credentials&) override {
        return std::make_unique<LockObject>(table_, Kind::Read);
    }
    std::unique_ptr<ArchiveLockObject> CreateWriteLock(const String&, const Credentials&) override {
        return std::make_unique<LockObject>(table_, Kind::Write);
    }
    std::unique_ptr<ArchiveLockObject> CreateExclusiveLock(const String&,
                                                           const Credentials&) override {
        return std::make_unique<LockObject>(table_, Kind::Exclusive);
    }

private:
    const std::shared_ptr<LockTable> table_ = std::make_shared<LockTable>();
};

}  // namespace
}  // namespace ArchiveManagement

std::unique_ptr<ArchiveManagement::ArchiveSynchronization> CreateArchiveLocks() {
    return std::make_unique<ArchiveManagement::ArchiveLocks>();
}
