#pragma once

#include <fcntl.h>

// The agent's access to files. Descriptors from LinuxExOpen are ordinary ones.
extern "C" {

int LinuxExOpen(const char* path, int flags, mode_t mode);               // as open
int LinuxExClose(int descriptor);                                        // as close
int LinuxExRangeLock(int descriptor, int command, struct flock* range);  // as fcntl
}
