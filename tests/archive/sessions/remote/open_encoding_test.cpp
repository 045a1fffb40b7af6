/*
 * Pins how the parameters for opening an archive are written for each version from 1 to 17. One
 * set of parameters is encoded for every version, and the expected text is put together from a
 * table of hex lines, each with the version that introduced it. Settings with a packet form of
 * their own are not spelled out but run through the packet serializer here too, so the test covers
 * their place in the record rather than their content.
 */
#include "archive/sessions/remote/open_encoding.h"

#include <gtest/gtest.h>

#include "serialization/record.h"
#include "serialization/xml_packet_serializer.h"
#include "support/hex.h"

namespace VizOdiziv {
namespace {

using Serialization::FlatSerializer;

// Takes the result out of the serializer and leaves out the 6 bytes before the fields.
std::string TakeHex(FlatSerializer& to) {
    const auto record = to.TakeResult();
    return Hex({record.begin() + 6, record.end()});
}

// A field that holds settings of the agent.
std::string Packet(const char* tag, const auto& settings) {
    // The settings become a packet, the packet becomes field 1 of a nested record, and tag is the
    // number of the outer field in hex.
    const auto packet = Serialization::CreateXMLPacketSerializer(10, 0);
    Serialize(*packet, settings);
    std::vector<uint8_t> bytes;
    packet->TakeResult(bytes);
    FlatSerializer to(3, Serialization::Utf8Strings);
    to.Write(1, bytes);
    return std::string("00 81 ") + tag + " " + TakeHex(to);
}

TEST(OpenEncoding, WritesParametersForEachVersion) {
    ReadOptions read;
    read.Password = u"pw";
    read.ErrorHandling.ReattemptsCount = 7;
    // Optional parts such as this one show in the record as a flag, 89 01, ahead of their own
    // fields.
    read.FtpConnection = {1, 22};
    read.OpaqueFlag1 = false;
    read.ShownFailedBackups = 3;
    read.TapePreloading = {true, u"/t"};
    // 258 is 0x0102, so the byte order shows: the expected line has 02 01.
    read.SliceOffset = 258;
    read.OpaqueFlag2 = true;

    WriteOptions write;
    write.Backup = {{1, 2, 3, {4, 5, 6, 7, 8, 9, 10, 11}}, true, {12, 13}, false, u"b", 2};
    write.ArchiveProtection = {true, u"secret", 3};
    write.CompressionLevel = {2};
    write.SpeedForKind1 = {1, 500};
    write.SpeedForKinds2And3 = {0, 50};
    write.Splitting = {1000};
    write.ErrorHandling.SilentMode = true;
    write.ProxyServer = {u"proxy", 3128, {u"user", u"word"}, true};
    write.Cataloging = {true};
    write.OpaqueFlags = {false, true};
    write.BackupType = 1;
    // Three different values, so that ids written in the wrong order are noticed.
    write.OpaqueIds[0].Data1 = 0xA1;
    write.OpaqueIds[1].Data1 = 0xA2;
    write.OpaqueIds[2].Data1 = 0xA3;
    write.IsUncompressed = true;
    write.OpaqueNumber = 4;
    write.CopiesReferencedItems = false;
    write.OpaqueFlag = true;

    // Has to be filled before write is copied into parameters; later changes would not be encoded.
    TapeOptions& tape = write.TapeOptions.emplace();
    tape.OpaqueFlag1 = false;
    tape.OpaqueNumber1 = 5;
    tape.EjectingRules = {true, false};
    tape.OpaqueNumber2 = 6;
    tape.TapeSetNamePattern = u"s";
    tape.OpaqueTexts = {"x", "y"};
    tape.Multistreaming = {1, 2};

    // The last three values arrive at different versions: 7 from version 2 on, 9 from version 6
    // and the flag from version 8.
    const ArchiveOpenParameters parameters{read, write, {{"P", true}}, 7, 9, true};

    // A line is there from its version on.
    const std::pair<uint8_t, std::string> lines[] = {
        // To read
        {1, "00 81 01 01 89 01 00 81 02"},
        {1, "01 AA 02 70 77"},
        {1, Packet("02", read.ErrorHandling)},
        {1, "00 81 03 01 89 01 " + Packet("02", *read.FtpConnection)},
        {1, "00 81 04 01 89 00"},
        {1, "05 89 00"},
        {5, "06 82 03 00 00 00"},
        {15, Packet("07", read.TapePreloading)},
        {17, "08 83 02 01 00 00 00 00 00 00"},
        {17, "09 89 01"},
        // To write: the new backup
        {1, "00 81 02 01 89 01 00 81 02 00 81 01"},
        {1, "00 81 01 01 A7 10 01 00 00 00 02 00 03 00 04 05 06 07 08 09 0A 0B"},
        {1, "02 89 01 03 A7 02 0C 0D 04 89 00 05 AA 01 62"},
        {5, "06 82 02 00 00 00"},
        // Settings
        {1, Packet("02", write.ArchiveProtection)},
        {1, Packet("03", write.CompressionLevel)},
        {1, Packet("04", write.SpeedForKind1)},
        {1, Packet("05", write.SpeedForKinds2And3)},
        {1, Packet("06", write.Splitting)},
        {1, Packet("07", write.ErrorHandling)},
        // Tapes
        {1, "00 81 08 01 89 01 00 81 02"},
        {1, "01 89 00 02 89 00 03 82 05 00 00 00"},
        {1, Packet("04", tape.EjectingRules)},
        {1, "05 82 06 00 00 00 06 89 01"},
        {10, "07 AA 01 73 08 89 00"},
        {12, "00 81 09 01 A3 02 02 AA 01 78 02 AA 01 79"},
        {15, "00 81 0A 01 89 01 " + Packet("02", *tape.Multistreaming)},
        {15, "00 81 0B 01 89 00"},
        // More settings
        {1, "00 81 09 01 89 00"},
        {1, "00 81 0A 01 89 01 " + Packet("02", *write.ProxyServer)},
        {1, Packet("0B", write.Cataloging)},
        {1, "00 81 0C 01 89 01 00 81 02 01 89 00 02 89 01"},
        {1, "0D 82 01 00 00 00"},
        {1, "00 81 0E 01 A7 10 A1 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00"},
        {1, "00 81 0F 01 A7 10 A2 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00"},
        {1, "00 81 10 01 A7 10 A3 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00"},
        {3, "11 89 01"},
        {11, "12 82 04 00 00 00"},
        {16, "13 89 00 14 89 01"},
        // Options of the session, and the rest
        {1, "00 81 03 01 89 01 00 81 02 01 A3 01 00 81 02 01 AA 01 50 00 81 02 01 81 01 02 89 01"},
        {2, "04 82 07 00 00 00"},
        {6, "05 82 09 00 00 00"},
        {8, "06 89 01"},
    };
    // Version 4, for example, takes the lines marked 1, 2 and 3 in the order of the table, and
    // version 5 adds the two marked 5 at their places in between.
    for (uint8_t version = 1; version <= 17; ++version) {
        std::string expected;
        for (const auto& [since, hex] : lines)
            if (version >= since) expected += (expected.empty() ? "" : " ") + hex;
        FlatSerializer to(3, version, Serialization::Utf8Strings);
        WriteFields(to, parameters);
        // Printed as int, since a uint8_t would come out as a character.
        EXPECT_EQ(TakeHex(to), expected) << "version " << int(version);
    }
}

}  // namespace
}  // namespace VizOdiziv
