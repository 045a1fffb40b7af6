#pragma once

#include <cstdint>

namespace Common {

// Names a text of the message catalogue: the offset of its entry in the catalogue's table. The
// ids stand in the generated header "messages.h" of each folder that has a messages.txt.
enum class MessageId : uint32_t {};

// A text that always goes with the same error code.
struct ErrorText {
    uint32_t code;
    MessageId message;

    constexpr operator MessageId() const { return message; }
};

}  // namespace Common
