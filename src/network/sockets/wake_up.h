#pragma once

#include <poll.h>
#include <sys/eventfd.h>

#include <cerrno>

#include "core/common/error.h"
#include "core/file/posix_descriptor.h"

namespace Network {

// Ends the wait of a thread that polls it beside its sockets.
class WakeUp {
public:
    explicit WakeUp(Common::Here here = {}) : event_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
        if (!event_) throw Common::AddPosixError(Common::Error({0x3042E, here}), errno, here);
    }

    void Signal() const { eventfd_write(event_.Get(), 1); }

    // Forgets all signals; false when there were none.
    bool Take() const {
        eventfd_t count;
        return !eventfd_read(event_.Get(), &count);
    }

    pollfd GetEntry() const { return {event_.Get(), POLLIN, 0}; }

private:
    const Common::Descriptor event_;
};

}  // namespace Network
