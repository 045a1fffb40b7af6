#include "serialization/xml_packet_serializer.h"

#include <gtest/gtest.h>

using namespace Serialization;

namespace {

std::string TakePacket(Serializer& serializer) {
    std::vector<uint8_t> packet;
    serializer.TakeResult(packet);
    return {packet.begin(), packet.end()};
}

// What one value becomes.
template <class T>
std::string TextOf(const T& value) {
    const auto serializer = CreateXMLPacketSerializer(10, 0);
    const std::string packet = TakePacket(serializer->Write({"a"}, value));
    const size_t begin = packet.find("<a>") + 3;
    return packet.substr(begin, packet.find("</a>") - begin);
}

}  // namespace

TEST(XMLPacketSerializer, WritesFieldsNodesAndTraits) {
    const auto type = std::make_shared<const std::vector<MetaInfoTrait>>(
        std::vector<MetaInfoTrait>{{"Is", "StringValue", "A&B"}, {"Mark", "NilValue", nullptr}});
    const auto serializer = CreateXMLPacketSerializer(10, 0);
    serializer->Write({"Enabled"}, true).BeginNode({"Proxy", 46, type});
    EXPECT_EQ(serializer->GetCurrentField().Name, "Proxy");
    serializer->Write({"Port"}, uint32_t{8080}).Write({}, uint8_t{7});
    serializer->EndNode({"Proxy", 46, type});
    EXPECT_EQ(TakePacket(*serializer),
              "\xEF\xBB\xBF<XML_SERIALIZER><Enabled>1</Enabled>"
              "<Proxy version=\"46\"><Port>8080</Port>7<traits><trait  name=\"Is\" "
              "type=\"StringValue\">A&amp;B</trait><trait  name=\"Mark\" type=\"NilValue\">"
              "</trait></traits></Proxy></XML_SERIALIZER>");
}

TEST(XMLPacketSerializer, WritesEachKindOfValue) {
    EXPECT_EQ(TextOf(uint8_t{200}), "200");
    EXPECT_EQ(TextOf(int64_t{-9223372036854775807 - 1}), "-9223372036854775808");
    EXPECT_EQ(TextOf(Common::ParseGuidOrNull("12345678-9abc-def0-0102-030405060708")),
              "12345678-9ABC-DEF0-0102-030405060708");
    EXPECT_EQ(TextOf(1e21), "1e+21");
    EXPECT_EQ(TextOf(0.1), "0.1");
    EXPECT_EQ(TextOf(123456789.0), "1.23457e+08");
    EXPECT_EQ(TextOf(std::vector<uint8_t>{}), "");
    EXPECT_EQ(TextOf(std::vector<uint8_t>{1}), "AQ==");
    EXPECT_EQ(TextOf(Common::SharedBlob(std::vector<uint8_t>{1})), "AQ==");
    EXPECT_EQ(TextOf(Common::Error()), "AQ==");
    EXPECT_EQ(TextOf(std::string("\xE9")), "\xC3\xA9");
}

TEST(XMLPacketSerializer, EscapesWhatAReaderWouldChange) {
    struct {
        Common::String text;
        std::string expected;
    } cases[] = {
        {u" a", "&#32;a"},
        {u"a  b", "a &#32;b"},
        {u"a ", "a&#32;"},
        {u"<a&b>\"", "&lt;a&amp;b>\""},
        {{0xD800}, "&#55296;"},
        {u"\U0001F600\uFFFF", "\xF0\x9F\x98\x80&#65535;"},
        {u"a\n\t<b>", "<![CDATA[a\r\n\t<b>]]>"},
        {u"a\n\rb", "a&#10;&#13;b"},
        {u"]]>\n", "]]>&#10;"},
    };
    for (const auto& c : cases) EXPECT_EQ(TextOf(c.text), c.expected);
}

TEST(XMLPacketSerializer, LeavesOutFieldsOfOtherVariants) {
    const auto field = [](const char* name, uint32_t variant) {
        FieldDescriptor descriptor{name, 1};
        descriptor.VariantId = variant;
        descriptor.VariantVersion = 9;
        return descriptor;
    };
    const auto serializer = CreateXMLPacketSerializer(10, 2);
    serializer->BeginNode(field("other", 3)).BeginNode({"in"}).Write({"a"}, true);
    serializer->EndNode({"in"}).EndNode(field("other", 3));
    serializer->Write(field("mine", 2), true).Write(field("all", 0), true);
    EXPECT_EQ(TakePacket(*serializer),
              "\xEF\xBB\xBF<XML_SERIALIZER><mine version=\"9\">1</mine><all version=\"1\">1</all>"
              "</XML_SERIALIZER>");
}
