#pragma once

#include <semaphore.h>

#include <cstdint>

namespace Common {

// A counting semaphore. Throws what the C library refuses: 0x14 to create, 0x15 to signal, 0x16 to
// wait.
class Semaphore {
public:
    explicit Semaphore(uint32_t count);
    Semaphore(const Semaphore&) = delete;
    Semaphore& operator=(const Semaphore&) = delete;
    ~Semaphore() { sem_destroy(&semaphore_); }

    void Signal(uint32_t times = 1);

    // False when the time has passed first; 0xFFFFFFFF is no limit.
    bool Wait(uint32_t milliseconds = 0xFFFFFFFF);

private:
    sem_t semaphore_;
};

}  // namespace Common
