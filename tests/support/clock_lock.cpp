#ifdef __SANITIZE_THREAD__
#include <pthread.h>
#include <time.h>

// The thread sanitizer of GCC 12 doesn't know this call, by which std::timed_mutex waits, and takes
// the mutex for unlocked.
extern "C" int pthread_mutex_clocklock(pthread_mutex_t* mutex, clockid_t clock,
                                       const timespec* end) {
    timespec now, time;
    clock_gettime(clock, &now);
    clock_gettime(CLOCK_REALTIME, &time);
    const long nanoseconds = time.tv_nsec + end->tv_nsec - now.tv_nsec;
    constexpr long kSecond = 1'000'000'000;
    time.tv_sec += end->tv_sec - now.tv_sec + (nanoseconds >= kSecond) - (nanoseconds < 0);
    time.tv_nsec = (nanoseconds + kSecond) % kSecond;
    return pthread_mutex_timedlock(mutex, &time);
}
#endif
