#include "archive/sessions/remote/protocol.h"

#include "core/common/exception.h"

namespace VizOdiziv {

using Serialization::FlatDeserializer;
using Serialization::FlatSerializer;
using Serialization::Utf8Strings;

RecordBytes BuildCallPacket(uint64_t handle, const RecordBytes& body) {
    FlatSerializer to(kProtocolFormat, Utf8Strings);
    to.ReserveAdditional(body.size());
    to.WriteUInt64(1, handle);
    to.Write(2, body);
    return to.TakeResult();
}

void SetCallHandle(RecordBytes& packet, uint64_t handle) {
    constexpr size_t kPosition = 8;  // behind the header, the tag and the type
    std::memcpy(&packet.at(kPosition), &handle, sizeof handle);
}

std::span<const uint8_t> ReadReply(const RecordBytes& reply) {
    FlatDeserializer from(reply, Utf8Strings);
    Common::ThrowIfError(from.ReadError(1));
    return from.ReadBlobView(2);
}

}  // namespace VizOdiziv
