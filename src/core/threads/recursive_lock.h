#pragma once

#include "core/threads/mutex.h"

namespace Common {

using RecursiveLock = Mutex;
using RecursiveLockGuard = MutexGuard;
using RecursiveUnlockGuard = UnlockGuard<Mutex>;

}  // namespace Common
