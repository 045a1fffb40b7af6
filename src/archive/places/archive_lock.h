#pragma once

#include <chrono>

#include "core/common/error.h"
#include "core/text/utf16.h"
#include "tasks/canceller.h"

namespace VizOdiziv {

enum ArchiveLockKind : uint32_t {
    NO_LOCK = 0,
    READ_LOCK = 1,       // beside others that read, and one that writes
    WRITE_LOCK = 2,      // one alone, beside those that read
    EXCLUSIVE_LOCK = 3,  // beside nobody
};

// The lock of one archive, between all processes and sessions that use it: the agent's archive
// manager keeps it (archive_manager_lock.h). It is released when the object goes. Who asks for
// another kind gives up the one that he holds first, so after a refusal he holds none. Whoever
// opens a place takes it first and hands it over. He waits without a time limit: until it is free,
// he is cancelled, or the agent reports another error than that others hold it. Only panels, which
// wait for an answer, get one after half a minute (extra_files_place.cpp).
class ArchiveLock {
public:
    virtual void Lock(uint32_t kind) = 0;  // waits

    // False: others hold it, as the refusal says to who asks for that.
    virtual bool TryLock(uint32_t kind, Common::Error* refusal = nullptr) = 0;

    virtual ~ArchiveLock() = default;
};

// Makes locks that are not taken yet.
class AppArchiveLockFactory {
public:
    virtual std::unique_ptr<ArchiveLock> CreateLock(const Common::String& archive_name) = 0;
    virtual ~AppArchiveLockFactory() = default;
};

// Locks that always succeed.
std::shared_ptr<AppArchiveLockFactory> CreateArchiveNullLockFactory();

// Waits by trying the lock beneath again and again, until it is cancelled. After the time limit it
// throws the last refusal.
std::shared_ptr<ArchiveLock> CreateArchiveSpinLock(
    std::shared_ptr<ArchiveLock> lock, std::shared_ptr<Canceller> canceller,
    uint32_t interval_ms = 100,
    std::chrono::steady_clock::duration time_limit = std::chrono::steady_clock::duration::max());

}  // namespace VizOdiziv
