#include "core/threads/thread_slots.h"

#include <pthread.h>

#include "core/common/safe_assert.h"

namespace Common::Tls {

uint32_t Allocate(void (*destructor)(void* value)) {
    pthread_key_t key;
    return pthread_key_create(&key, destructor) == 0 ? key : OUT_OF_INDEXES;
}

bool Free(uint32_t key) {
    SAFE_ASSERT(key != Common::Tls::OUT_OF_INDEXES);
    return pthread_key_delete(key) == 0;
}

void* GetValue(uint32_t key) {
    SAFE_ASSERT(key != Common::Tls::OUT_OF_INDEXES);
    return pthread_getspecific(key);
}

bool SetValue(uint32_t key, void* value) {
    SAFE_ASSERT(key != Common::Tls::OUT_OF_INDEXES);
    return pthread_setspecific(key, value) == 0;
}

}  // namespace Common::Tls
