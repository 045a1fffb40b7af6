/*
 * Encodes the parameters with which an archive is opened as nested flat records. Each VisitFields
 * hands the members of a record to a callback, with the tags they travel under; Since names the
 * content version that a later field came with. The exported function starts at
 * ArchiveOpenParameters and goes down from there through the read and write options. Settings that
 * have a kType take another way: they are packed as XML into a single blob.
 */
#include "archive/sessions/remote/open_encoding.h"

#include "archive/items/item_encoding.h"
#include "serialization/record.h"
#include "serialization/xml_packet_serializer.h"

namespace Serialization {

// Settings of the agent.
template <class Record>
requires requires { Record::kType; }
// The constraint picks this for types with a kType, so their members need no list of tags here:
// the whole packet goes under tag 1.
void WriteFields(FlatSerializer& to, const Record& record) {
    const auto packet = CreateXMLPacketSerializer(10, 0);
    Serialize(*packet, record);
    std::vector<uint8_t> bytes;
    packet->TakeResult(bytes);
    to.Write(1, bytes);
}

}  // namespace Serialization

namespace VizOdiziv {

using Serialization::Since;

void VisitFields(const BackupCreationOptions& options, auto&& field) {
    field(1, options.BackupId);
    field(2, options.OpaqueFlag1);
    field(3, options.EncryptionKeyInfo);
    field(4, options.OpaqueFlag2);
    field(5, options.OpaqueText);
    field(6, options.RemovedFailedBackups, Since{5});
}

void VisitFields(const OpaqueFlagPair& flags, auto&& field) {
    field(1, flags.First);
    field(2, flags.Second);
}

void VisitFields(const TapeOptions& options, auto&& field) {
    field(1, options.OpaqueFlag1);
    field(2, options.OpaqueFlag2);
    field(3, options.OpaqueNumber1);
    field(4, options.EjectingRules);
    field(5, options.OpaqueNumber2);
    field(6, options.OpaqueFlag3);
    field(7, options.TapeSetNamePattern, Since{10});
    field(8, options.OpaqueFlag4, Since{10});
    field(9, options.OpaqueTexts, Since{12});
    field(10, options.Multistreaming, Since{15});
    field(11, options.Multiplexing, Since{15});
}

void VisitFields(const ReadOptions& options, auto&& field) {
    field(1, options.Password);
    field(2, options.ErrorHandling);
    field(3, options.FtpConnection);
    field(4, options.ProxyServer);
    field(5, options.OpaqueFlag1);
    field(6, options.ShownFailedBackups, Since{5});
    field(7, options.TapePreloading, Since{15});
    field(8, options.SliceOffset, Since{17});
    field(9, options.OpaqueFlag2, Since{17});
}

void VisitFields(const WriteOptions& options, auto&& field) {
    field(1, options.Backup);
    field(2, options.ArchiveProtection);
    field(3, options.CompressionLevel);
    field(4, options.SpeedForKind1);
    field(5, options.SpeedForKinds2And3);
    field(6, options.Splitting);
    field(7, options.ErrorHandling);
    field(8, options.TapeOptions);
    field(9, options.FtpConnection);
    field(10, options.ProxyServer);
    field(11, options.Cataloging);
    field(12, options.OpaqueFlags);
    field(13, options.BackupType);
    // The three ids have tags of their own instead of sharing a list. A fourth couldn't follow
    // them directly, as 17 belongs to IsUncompressed.
    field(14, options.OpaqueIds[0]);
    field(15, options.OpaqueIds[1]);
    field(16, options.OpaqueIds[2]);
    field(17, options.IsUncompressed, Since{3});
    field(18, options.OpaqueNumber, Since{11});
    field(19, options.CopiesReferencedItems, Since{16});
    field(20, options.OpaqueFlag, Since{16});
}

void VisitFields(const ArchiveOpenParameters& parameters, auto&& field) {
    field(1, parameters.ReadOptions);
    field(2, parameters.WriteOptions);
    // This passes a temporary made from the member, which will do only because the parameters are
    // written here and never read back.
    field(3, std::optional(parameters.SessionOptions));
    field(4, parameters.ArchiveVersion, Since{2});
    field(5, parameters.AuxiliaryVersion, Since{6});
    field(6, parameters.OpenFlag, Since{8});
}

// The qualified call leads to the general writer, which goes through the VisitFields above. A
// plain WriteFields(to, parameters) would pick this very function again and never return.
void WriteFields(Serialization::FlatSerializer& to, const ArchiveOpenParameters& parameters) {
    Serialization::WriteFields<ArchiveOpenParameters>(to, parameters);
}

}  // namespace VizOdiziv
