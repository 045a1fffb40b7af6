/*
 * Hands each call straight to the C library, so results and errno are those of open, close and
 * fcntl.
 */
#include "agent/file_access.h"

#include <unistd.h>

int LinuxExOpen(const char* path, int flags, mode_t mode) { return open(path, flags, mode); }
int LinuxExClose(int descriptor) { return close(descriptor); }
int LinuxExRangeLock(int descriptor, int command, struct flock* range) {
    return fcntl(descriptor, command, range);
}
