/*
 * Puts a call into its envelope of handle and body, and takes the result or the error out of a
 * reply.
 */
#include "archive/sessions/remote/protocol.h"

#include "core/common/exception.h"

namespace VizOdiziv {

using Serialization::FlatDeserializer;
using Serialization::FlatSerializer;
using Serialization::Utf8Strings;

bool SendCall(Connectivity::Connection& connection, uint64_t handle, const RecordBytes& body,
              const std::shared_ptr<Connectivity::ReplyHandler>& handler) {
    FlatSerializer head(kProtocolFormat, Utf8Strings);
    head.WriteUInt64(1, handle);
    // Has to be the last field: it gives only the length, and the body follows as a separate
    // argument, without being copied into the head.
    head.WriteBlobHead(2, body.size());
    return connection.SendRequest(head.TakeResult(), handler, 0, body);
}

std::span<const uint8_t> ReadReply(Connectivity::Packet reply) {
    FlatDeserializer from(reply.data(), reply.size(), Utf8Strings);
    // Comes first, since a reply with an error carries no result.
    Common::ThrowIfError(from.ReadError(1));
    return from.ReadBlobView(2);
}

}  // namespace VizOdiziv
