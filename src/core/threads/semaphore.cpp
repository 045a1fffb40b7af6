#include "core/threads/semaphore.h"

#include <cerrno>
#include <chrono>
#include <ctime>

#include "core/common/error.h"

namespace Common {
namespace {

[[noreturn]] void ThrowLastError(const ErrorCode& code) {
    const int error_number = errno;
    Error error(code);
    throw AddPosixError(error, error_number, code.here);
}

// Waits once; the result and errno are those of the C library.
int WaitOnce(sem_t& semaphore, const timespec* deadline) {
    return deadline ? sem_clockwait(&semaphore, CLOCK_MONOTONIC, deadline) : sem_wait(&semaphore);
}

}  // namespace

Semaphore::Semaphore(uint32_t count) {
    if (sem_init(&semaphore_, 0, count) != 0) ThrowLastError(0x14);
}

void Semaphore::Signal(uint32_t times) {
    while (times-- != 0)
        if (sem_post(&semaphore_) != 0) ThrowLastError(0x15);
}

bool Semaphore::Wait(uint32_t milliseconds) {
    const auto end = std::chrono::steady_clock::now().time_since_epoch() +
                     std::chrono::milliseconds(milliseconds);
    const auto seconds = std::chrono::floor<std::chrono::seconds>(end);
    const timespec deadline{seconds.count(), std::chrono::nanoseconds(end - seconds).count()};

    while (WaitOnce(semaphore_, milliseconds == 0xFFFFFFFF ? nullptr : &deadline) != 0) {
        if (errno == ETIMEDOUT) return false;
        if (errno != EINTR) ThrowLastError(0x16);
    }
    return true;
}

}  // namespace Common
