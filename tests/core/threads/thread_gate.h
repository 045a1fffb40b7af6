#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>

namespace Common {

// Holds a routine until it is opened.
struct Gate {
    static uint32_t Pass(void* argument) {
        Gate& gate = *static_cast<Gate*>(argument);
        gate.open.wait(false);
        gate.passed = true;
        return 7;
    }
    void Open() {
        open = true;
        open.notify_all();
    }

    std::atomic<bool> open = false, passed = false;
};

// While it lives no thread can be created: each would need a stack larger than the address space.
class NoThreadsLeft {
public:
    NoThreadsLeft() {
        pthread_getattr_default_np(&previous_);
        pthread_attr_t attributes;
        pthread_attr_init(&attributes);
        pthread_attr_setstacksize(&attributes, size_t{1} << 50);
        pthread_setattr_default_np(&attributes);
        pthread_attr_destroy(&attributes);
    }
    ~NoThreadsLeft() {
        pthread_setattr_default_np(&previous_);
        pthread_attr_destroy(&previous_);
    }

private:
    pthread_attr_t previous_;
};

}  // namespace Common
