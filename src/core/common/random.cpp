/*
 * Fills buffers with random bytes from a kernel device, and falls back on getrandom when the
 * caller didn't ask for the blocking device. Fill moves the start of the span past what it has
 * received, so the fallback continues where the device stopped.
 */
#include "core/common/random.h"

#include <fcntl.h>
#include <sys/random.h>
#include <unistd.h>

#include <cerrno>
#include <span>

#include "core/common/safe_assert.h"

namespace Common {
namespace {

// Each device is opened once and stays open until process exit.
int GetDevice(bool blocking) {
    if (blocking) {
        // A failed open is remembered as well: later calls get the same negative descriptor and
        // don't try again.
        static const int random = open("/dev/random", O_RDONLY | O_CLOEXEC);
        return random;
    }
    static const int urandom = open("/dev/urandom", O_RDONLY | O_CLOEXEC);
    return urandom;
}

// Calls `read` until the bytes are filled; false when it fails before.
template <class Read>
bool Fill(std::span<char>& bytes, Read read) {
    while (!bytes.empty()) {
        const ssize_t count = read(bytes.data(), bytes.size());
        // A short read just continues the loop, and so does a call interrupted by a signal. A
        // count of 0 is tested before errno, which has a meaning only after a failure.
        if (count > 0)
            bytes = bytes.subspan(count);
        else if (count == 0 || errno != EINTR)
            return false;
    }
    return true;
}

}  // namespace

bool GetRandomBytes(void* buffer, uint32_t count, bool blocking) {
    std::span<char> missing(static_cast<char*>(buffer), count);
    const int device = GetDevice(blocking);
    if (device < 0)
        SAFE_ASSERT(!"Can't open random device");
    else if (Fill(missing, [=](char* to, size_t size) { return read(device, to, size); }))
        return true;
    else
        SAFE_ASSERT(!"Can't read from random device");

    // If the device gave 10 of 16 bytes, getrandom is asked for the other 6.
    return !blocking && Fill(missing, [](char* to, size_t size) { return getrandom(to, size, 0); });
}

}  // namespace Common
