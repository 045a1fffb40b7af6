#include "network/sockets/pipe_objects.h"

#include <sys/socket.h>

#include <cerrno>
#include <cstring>

namespace Network {
namespace {

int GetMessageType(ObjectType type) {
    return type == CredentialsObject ? SCM_CREDENTIALS : SCM_RIGHTS;
}

// One byte of data, and the object beside it.
class ObjectMessage {
public:
    ObjectMessage(ObjectType type, size_t size)
        : type_(GetMessageType(type)), length_(CMSG_LEN(size)), control_(CMSG_SPACE(size)) {}

    bool Send(StreamSocket& pipe, ConstBytes object) {
        cmsghdr* const header = CMSG_FIRSTHDR(&message_);
        *header = {length_, SOL_SOCKET, type_};
        std::memcpy(CMSG_DATA(header), object.data(), object.size());
        return Transfer(pipe, true);
    }
    bool Receive(StreamSocket& pipe) { return Transfer(pipe, false); }

    // Closes the descriptors of all that isn't the object.
    bool Take(MutableBytes object) {
        bool is_taken = false;
        for (cmsghdr* header = CMSG_FIRSTHDR(&message_); header;
             header = CMSG_NXTHDR(&message_, header)) {
            if (header->cmsg_level != SOL_SOCKET) continue;
            const bool is_whole = !(message_.msg_flags & MSG_CTRUNC);
            if (is_whole && header->cmsg_type == type_ && header->cmsg_len == length_) {
                std::memcpy(object.data(), CMSG_DATA(header), object.size());
                is_taken = true;
            } else if (header->cmsg_type == SCM_RIGHTS) {
                std::vector<int> descriptors((header->cmsg_len - CMSG_LEN(0)) / sizeof(int));
                std::memcpy(descriptors.data(), CMSG_DATA(header),
                            descriptors.size() * sizeof(int));
                for (const int descriptor : descriptors) Common::SafeClose(descriptor);
            }
        }
        return is_taken;
    }

private:
    bool Transfer(StreamSocket& pipe, bool sends) {
        auto* const socket = dynamic_cast<PolledSocket*>(&pipe);
        if (!socket || pipe.GetType() != PipeSocketType) return false;
        ssize_t count;
        do {
            if (!socket->WaitUntilReady(sends)) return false;
            const int descriptor = pipe.GetDescriptor();
            count = sends ? sendmsg(descriptor, &message_, MSG_NOSIGNAL | MSG_DONTWAIT)
                          : recvmsg(descriptor, &message_, MSG_CMSG_CLOEXEC | MSG_DONTWAIT);
        } while (count < 0 && (errno == EINTR || errno == EAGAIN));
        if (count != 1) pipe.ShutdownSend();
        return count == 1;
    }

    const int type_;
    const size_t length_;
    std::vector<uint8_t> control_;
    uint8_t byte_ = 0;
    iovec data_{&byte_, 1};
    msghdr message_{nullptr, 0, &data_, 1, control_.data(), control_.size(), 0};
};

}  // namespace

bool SendObject(StreamSocket& pipe, ObjectType type, ConstBytes object) {
    uint8_t answer;
    return ObjectMessage(type, object.size()).Send(pipe, object) &&
           (type == CredentialsObject || pipe.Receive(AsMutableBytes(answer)) == 1);
}

bool ReceiveObject(StreamSocket& pipe, ObjectType type, MutableBytes object) {
    const auto accept_credentials = [&](int on) {
        if (type == CredentialsObject)
            setsockopt(pipe.GetDescriptor(), SOL_SOCKET, SO_PASSCRED, &on, sizeof(on));
    };
    ObjectMessage message(type, object.size());
    accept_credentials(true);
    const bool has_come = message.Receive(pipe);
    accept_credentials(false);
    if (!has_come) return false;
    if (!message.Take(object)) {
        pipe.ShutdownSend();  // so that nobody waits for the answer
        return false;
    }
    if (type != CredentialsObject) pipe.Send(AsBytes(uint8_t{0}));
    return true;
}

}  // namespace Network
