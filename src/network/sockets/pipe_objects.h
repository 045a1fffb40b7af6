#pragma once

#include "network/stream_socket.h"

// What only the kernel can carry from one process to another, over a local pipe and between its
// other data. Both ends have to be at it.
namespace Network {

enum ObjectType : uint32_t {
    DescriptorsObject = 1,  // an array of int
    CredentialsObject = 2,  // the ucred of the process that sends, which the kernel has checked
    OtherDescriptorsObject = 3,
};

// False when it fails, and for anything but a pipe. Descriptors stay open here, too; it waits until
// the peer has taken them.
bool SendObject(StreamSocket& pipe, ObjectType type, ConstBytes object);

// False unless an object of that type and size comes. Its descriptors are the caller's; those that
// came instead are closed.
bool ReceiveObject(StreamSocket& pipe, ObjectType type, MutableBytes object);

// A socket of the system, for those who use its descriptor themselves.
class PolledSocket {
public:
    // Until it takes or has something. False when the call that waits has to end.
    virtual bool WaitUntilReady(bool to_send) = 0;

protected:
    ~PolledSocket() = default;
};

}  // namespace Network
