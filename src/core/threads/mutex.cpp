#include "core/threads/mutex.h"

#include "core/common/safe_assert.h"

namespace Common {

void Mutex::Unlock() {
    const int ret = pthread_mutex_unlock(&mutex_);
    SAFE_ASSERT(ret == 0 && "Probably unlock from non-owner thread!");
}

}  // namespace Common
