#pragma once

#include <algorithm>
#include <memory>

#include "network/stream_socket.h"

namespace Network {

// Reads ahead, so that small messages cost one call of the system and not one for each field.
class BufferedReader {
public:
    explicit BufferedReader(StreamSocket& socket) : socket_(socket) {}

    // Some bytes; 0 at the end of the stream.
    size_t ReadSome(MutableBytes data) {
        if (unread_.empty()) {
            if (data.size() >= kSize) return socket_.Receive(data, {}, true);
            const MutableBytes buffer(buffer_.get(), kSize);
            unread_ = buffer.first(socket_.Receive(buffer, {}, true));
        }
        const size_t size = std::min(data.size(), unread_.size());
        std::copy_n(unread_.begin(), size, data.begin());
        unread_ = unread_.subspan(size);
        return size;
    }

    // All of it, or false.
    bool Read(MutableBytes data) {
        while (!data.empty()) {
            const size_t size = ReadSome(data);
            if (size == 0) return false;
            data = data.subspan(size);
        }
        return true;
    }

private:
    static constexpr size_t kSize = 16 * 1024;

    StreamSocket& socket_;
    const std::unique_ptr<uint8_t[]> buffer_ = std::make_unique_for_overwrite<uint8_t[]>(kSize);
    ConstBytes unread_;
};

}  // namespace Network
