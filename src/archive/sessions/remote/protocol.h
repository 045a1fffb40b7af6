#pragma once

#include <map>

#include "archive/sessions/remote/call_versions.h"
#include "io/buffer.h"
#include "network/connection.h"
#include "serialization/flat_record.h"

// Calls between two agents, as bodies of the messages of network/connection.h:
//
//     request    1: handle  2: body, which is a record of its own:
//                1: component  2: method  then the arguments, from 1 on again
//     reply      1: error  2: without one, the arguments that the method has changed,
//                             by the same numbers
//
// Who sends a request again, over another connection, gives it the same handle.
namespace VizOdiziv {

struct MethodIdentity {
    uint32_t ComponentId, MethodId;
    auto operator<=>(const MethodIdentity&) const = default;
};

constexpr uint8_t kProtocolFormat = 3;  // of the calls that this side makes

// A reply has the format of its call. Before format 3 UTF-16 texts are sent as they are.
constexpr uint32_t GetFlags(uint8_t format_version) {
    return format_version < 3 ? 0u : uint32_t{Serialization::Utf8Strings};
}

using RecordBytes = std::vector<uint8_t>;

// An argument that the method may change. Its value is sent, too.
template <class T>
struct Out {
    T& Value;
};
template <class T>
Out(T&) -> Out<T>;

namespace Detail {
template <class T>
const T& GetArgument(const T& argument) {
    return argument;
}
template <class T>
const T& GetArgument(const Out<T>& argument) {
    return argument.Value;
}

template <class T>
constexpr bool IsOut = false;
template <class T>
constexpr bool IsOut<Out<T>> = true;

template <class T>
void ReadChanged(Serialization::FlatDeserializer& from, uint8_t tag, const T& argument) {
    if constexpr (IsOut<T>) Serialization::ReadField(from, tag, argument.Value);
}
}  // namespace Detail

template <class... Arguments>
RecordBytes SerializeRequest(const MethodIdentity& method, const Arguments&... arguments) {
    Serialization::FlatSerializer to(kProtocolFormat,
                                     GetComponentInfo(method.ComponentId).GetContentVersion(),
                                     Serialization::Utf8Strings);
    to.WriteUInt32(1, method.ComponentId);
    to.WriteUInt32(2, method.MethodId);
    uint8_t tag = 0;
    (Serialization::WriteField(to, ++tag, Detail::GetArgument(arguments)), ...);
    return to.TakeResult();
}

// Sends a call, whose body SerializeRequest has made.
bool SendCall(Connectivity::Connection& connection, uint64_t handle, const RecordBytes& body,
              const std::shared_ptr<Connectivity::ReplyHandler>& handler = {});

// The result, which lies in the reply. Throws the error that the reply tells.
std::span<const uint8_t> ReadReply(Connectivity::Packet reply);

// Gives the arguments that the method has changed. The result of one that changes nothing isn't
// read: it has been carried out, whatever the agent put there.
template <class... Arguments>
void DecodeReply(Connectivity::Packet reply, const Arguments&... arguments) {
    [[maybe_unused]] const auto result = ReadReply(reply);
    if constexpr ((Detail::IsOut<Arguments> || ...)) {
        Serialization::FlatDeserializer from(result.data(), result.size(),
                                             Serialization::Utf8Strings);
        uint8_t tag = 0;
        (Detail::ReadChanged(from, ++tag, arguments), ...);
    }
}

}  // namespace VizOdiziv
