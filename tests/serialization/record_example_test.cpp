// The examples of docs/records.md. The last test sees to it that they stand there as they do here.

#include <gtest/gtest.h>

#include <sstream>

#include "dto/dto_object.h"
#include "por/unit_printer.h"
#include "serialization/flat_record.h"
#include "serialization/unit_conversion.h"
#include "serialization/xml_packet_serializer.h"
#include "support/document.h"

namespace {

struct Snapshot {
    std::string Host;
    uint64_t Time = 0;
    std::vector<uint32_t> Disks;
    std::optional<bool> Verified;
    Common::String Note;  // came with content version 2

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Host);
        field(2, record.Time);
        field(3, record.Disks);
        field(4, record.Verified);
        field(5, record.Note, Serialization::Since{2});
    }
};

struct MailServer {
    static constexpr Serialization::RecordType kType{"Demo::MailServer", 1};

    Common::String Address;
    uint32_t Port = 25;
    Common::String Password;

    static void VisitFields(auto& record, auto&& field) {
        field("Address", record.Address);
        field("Port", record.Port);
        field("Password", record.Password, Serialization::Obscured{});
    }
};

struct Relay : Por::DtoObject<Por::BaseObject, "Demo::Relay", Por::Field<"Enabled", bool>,
                              Por::Field<"Server", MailServer>> {
    using DtoObject::DtoObject;

    MailServer Server() { return Get<MailServer>("Server"); }
    void SetServer(const MailServer& value) { Set("Server", value); }
    bool HasServer() const { return Has("Server"); }
};

}  // namespace

TEST(RecordExample, IsStoredByNumber) {
    const Snapshot snapshot{"web1", 1700000000, {7, 9}, true, u"ok"};
    Serialization::FlatSerializer writer(3, 2, Serialization::Utf8Strings);
    WriteFields(writer, snapshot);
    const std::vector<uint8_t> bytes = writer.TakeResult();

    Serialization::FlatDeserializer reader(bytes, Serialization::Utf8Strings);
    Snapshot read;
    ReadFields(reader, read);

    EXPECT_EQ(read.Disks, snapshot.Disks);
    EXPECT_EQ(read.Note, u"ok");

    // The document shows these bytes, with a remark behind those of each line.
    const auto dumps = FindBlocks(ReadProjectFile("docs/records.md"), "```\nA5 ");
    ASSERT_EQ(dumps.size(), 1u);
    std::vector<uint8_t> shown{0xA5};
    std::istringstream dump(dumps[0]);
    for (std::string line; std::getline(dump, line);) {
        std::istringstream numbers(line.substr(0, line.find("   ")));
        for (uint32_t byte; numbers >> std::hex >> byte;) shown.push_back(byte);
    }
    EXPECT_EQ(shown, bytes);
}

TEST(RecordExample, IsWrittenByName) {
    const MailServer server{u"mail.example", 587, u"secret"};
    Por::Construction::UnitFactory& factory = Por::Util::GetDefaultUnitFactory();
    const auto unit = Por::Serialization::ToUnit(server, factory);

    MailServer read;
    Por::Serialization::FromUnit(*unit, read, factory);

    EXPECT_EQ(read.Password, u"secret");
    EXPECT_EQ(Por::Util::UnitToString(*unit),
              u" Root (Composite)\n"
              u"   [Is (Common::String) = Demo::MailServer]\n"
              u"   [Version (y) = 1]\n"
              u"   Address (Common::String) = mail.example\n"
              u"   Password (Common::String) = <hidden>\n"
              u"     [Obscured (NIL)]\n"
              u"   Port (j) = 587\n");

    const auto serializer = Serialization::CreateXMLPacketSerializer(10, 0);
    Serialize(*serializer, server);
    std::vector<uint8_t> packet;
    serializer->TakeResult(packet);

    EXPECT_NE(std::string(packet.begin(), packet.end()).find("<Port>587</Port>"),
              std::string::npos);
}

TEST(RecordExample, IsAHandleOnAUnit) {
    Relay relay;
    const bool before = relay.HasServer();  // false: nobody has used it yet
    relay.SetServer({u"mail.example", 587, u"secret"});
    const uint32_t port = relay.Server().Port;

    EXPECT_FALSE(before);
    EXPECT_EQ(port, 587u);
}

TEST(RecordExample, StandsInTheDocument) {
    ExpectExamples("docs/records.md", "tests/serialization/record_example_test.cpp", 7);
}
