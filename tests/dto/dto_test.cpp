/*
 * Tests the objects that the agent exchanges in two forms. DtoObject types are handles on a tree
 * of units: getters and setters work on that tree, and marks on its nodes tell what is unset or
 * obscured. Records are plain structures that are turned into such a tree or into an XML packet.
 * The trees are compared through TextOf, which writes the marks in angle brackets behind the value
 * they belong to, so the expected texts cover values and marks together.
 */
#include <gtest/gtest.h>

#include "dto/registration_messages.h"
#include "dto/restore_request.h"
#include "por/equal_units.h"
#include "por/make_unit.h"
#include "por/units_text.h"
#include "serialization/xml_packet_serializer.h"
#include "support/thrown_error.h"

using AgentConfiguration = Msp::Agent::Dto::Configuration;
using Msp::Agent::Dto::ServerAddress;
using Por::TextOf;
using Vuva::Restore::SliceAccess;

namespace {

template <class Record>
std::string PacketOf(const Record& record) {
    const auto serializer = Serialization::CreateXMLPacketSerializer(10, 0);
    Serialize(*serializer, record);
    std::vector<uint8_t> packet;
    serializer->TakeResult(packet);
    return {packet.begin(), packet.end()};
}

// An error handler that lets the reader go on.
class Log : public Por::ErrorHandler {
public:
    void PropertyNotFound(const Por::Title& name) override { text += ToString(name) + " missing;"; }
    void PropertyTypeMismatch(const Por::Title& name, Por::ValueType expected,
                              Por::ValueType actual) override {
        // The types are written as their enum numbers, the expected one first, as in "Port 6!=7;".
        text += ToString(name) + " " + std::to_string(int(expected)) +
                "!=" + std::to_string(int(actual)) + ";";
    }
    void PropertyProcessingError(const Por::Title& name, const Common::Error& error) override {
        text += ToString(name) + " " + std::to_string(error.GetCode()) + ";";
    }

    // Entries are added in the order of the calls, so a comparison with the whole text also checks
    // that order and finds surplus reports.
    std::string text;
};

}  // namespace

TEST(DtoObject, BeginsWithAllItsFieldsEmptyAndUnused) {
    // Nil marks a field that hasn't been set. The value before it, such as the 0 of Port, is just
    // the default.
    EXPECT_EQ(TextOf(ServerAddress().Branch()),
              "{Address:<Nil:nil>,Alternatives:[]<Nil:nil>,Port:0<Nil:nil>}"
              "<Is:Msp::Agent::Dto::ServerAddress>");
    // LocationCredentials already holds its two inner fields though it is unset. Its Nil mark
    // tells the difference, not the lack of a tree.
    EXPECT_EQ(TextOf(SliceAccess().Branch()),
              "{LocationCredentials:{Password:,UserName:}<Is:AccessManagement::Logon><Nil:nil>"
              "<Version:1>,Password:<Nil:nil><Obscured:nil>,Uri:<Nil:nil>}"
              "<Is:Vuva::Restore::SliceAccess>");

    const AgentConfiguration configuration;
    std::string roles;
    Por::ForEach(configuration.Branch().Traits(),
                 [&](const Por::View::Trait& trait) { roles += TextOf(trait.Unit()) + ";"; });
    EXPECT_EQ(roles, "Configuration::Option;CopyableToMedia;Msp::Agent::Dto::Configuration;");

    // First the contents are compared, then the pointers: two objects give the same default tree,
    // so a change made to it would reach both.
    EXPECT_TRUE(Por::Util::AreUnitsEqual(*configuration.DefaultValue(), configuration.Branch()));
    EXPECT_EQ(configuration.DefaultValue(), AgentConfiguration().DefaultValue());
}

TEST(DtoObject, GivesHandlesOnTheObjectsInsideIt) {
    AgentConfiguration configuration;
    {
        // The handle refers to the tree inside configuration instead of a copy. What is set
        // through its branch is therefore still seen after the handle is gone.
        ServerAddress server = configuration.RegistrationServer();
        Por::Util::SetValue(Por::Util::GetProperty(server.Branch(), "Port").Unit(), uint32_t{99});
        Por::Util::SetValue(Por::Util::GetProperty(server.Branch(), "Address").Unit(),
                            Common::String(u"caf\u00E9"));
    }
    EXPECT_EQ(configuration.RegistrationServer().Port(), 99u);
    // The address was set as UTF-16 and is read as a narrow string, so this covers the conversion
    // as well.
    EXPECT_EQ(configuration.RegistrationServer().Address(), "caf\u00E9");
    // Going through fields that were never set gives defaults, not errors.
    EXPECT_EQ(configuration.Uplink().Address().Port(), 0u);
    EXPECT_EQ(configuration.Authentication(), Common::Credentials());

    // A copy of the tree is an object as good as the first.
    AgentConfiguration copy(
        Por::PlainObject::Binding(configuration.CloneUnit(), Por::Util::GetDefaultUnitFactory()));
    EXPECT_EQ(copy.RegistrationServer().Port(), 99u);
}

TEST(DtoObject, KeepsMarksWhenAFieldIsSet) {
    SliceAccess access;
    access.SetPassword(u"secret");
    EXPECT_EQ(access.Password(), u"secret");
    EXPECT_FALSE(access.HasLocationCredentials());
    // The first round fills an unset field and the second replaces a value. Neither may lose or
    // double the marks Is and Version, while Nil has to go.
    for (const char16_t* user : {u"first", u"second"}) access.SetLocationCredentials({user, u"p"});
    EXPECT_TRUE(access.HasLocationCredentials());
    EXPECT_EQ(access.LocationCredentials(), (AccessManagement::Logon{u"second", u"p"}));
    EXPECT_EQ(TextOf(access.Branch()),
              "{LocationCredentials:{Password:p,UserName:second}<Is:AccessManagement::Logon>"
              "<Version:1>,Password:secret<Obscured:nil>,Uri:<Nil:nil>}"
              "<Is:Vuva::Restore::SliceAccess>");

    SliceAccess only_read;
    // Asking for the credentials is enough to make the field count as present, though nothing was
    // assigned. Code that wants to know whether they were set must call HasLocationCredentials
    // before the getter.
    only_read.LocationCredentials();
    EXPECT_TRUE(only_read.HasLocationCredentials());

    // Here the field is missing from the tree altogether, not merely marked Nil, and the setter
    // has to create it.
    Por::Util::DeleteProperty(access.Branch(), "Uri");
    access.SetUri(u"file:/a");
    EXPECT_EQ(access.Uri(), u"file:/a");
}

TEST(DtoObject, ReportsFieldsThatCannotBeRead) {
    Log log;
    auto& factory = Por::Util::GetDefaultUnitFactory();
    // The log is passed by address and must outlive the objects bound here.
    const auto bound = [&](Por::UnitPtr unit) {
        return Por::PlainObject::Binding(std::move(unit), factory, &log);
    };
    // Both fields have a wrong type: Address is a number, and Port is signed where an unsigned
    // value is expected.
    ServerAddress address(
        bound(Por::Composite("Address", Por::Make(uint32_t{1}), "Port", Por::Make(int32_t{1}))));
    EXPECT_EQ(address.Address(), "");
    EXPECT_EQ(address.Port(), 0u);
    AgentConfiguration configuration(bound(Por::Composite()));
    // The missing Uplink is reported once. Address and Port below it give their defaults without
    // further entries.
    EXPECT_EQ(configuration.Uplink().Address().Port(), 0u);
    EXPECT_EQ(log.text, "Address 16384010;Port 6!=7;Uplink missing;");

    // Without an error handler the same missing field throws instead of giving a default.
    EXPECT_EQ(ThrownError([&] {
                  AgentConfiguration(Por::PlainObject::Binding(Por::Composite(), factory)).Uplink();
              }).GetCode(),
              0xfa000du);
}

TEST(Records, HaveTheDefaultsOfTheAgent) {
    // The packet is compared byte by byte. It begins with the UTF-8 mark EF BB BF, and the two
    // spaces in "<trait  name" belong to the format.
    EXPECT_EQ(PacketOf(ConfigurationManagement::ErrorConfiguration()),
              "\xEF\xBB\xBF<XML_SERIALIZER><SilentMode>0</SilentMode>"
              "<ReattemptOnError>1</ReattemptOnError><ReattemptTimeFrame version=\"1\">"
              "<PeriodType>1</PeriodType><Value>30</Value><traits><trait  name=\"Is\" "
              "type=\"StringValue\">Common::TimePeriod</trait></traits></ReattemptTimeFrame>"
              "<ReattemptsCount>30</ReattemptsCount></XML_SERIALIZER>");
    // The default is 2^63 - 1, the largest signed number of 64 bits, which must come out with all
    // its digits.
    EXPECT_EQ(PacketOf(ConfigurationManagement::ArchiveSplittingConfiguration()),
              "\xEF\xBB\xBF<XML_SERIALIZER><SplitSize>9223372036854775807</SplitSize>"
              "</XML_SERIALIZER>");

    // Versions stand on the fields of the root, and below them where another vocabulary begins.
    const auto unit = Por::Serialization::ToUnit(ConfigurationManagement::RestoreConfiguration(),
                                                 Por::Util::GetDefaultUnitFactory());
    const std::string text = TextOf(*unit);
    // The parts searched for include the closing bracket, so <Version:1> can't be found in a
    // longer number such as <Version:12>.
    const auto count = [&](std::string_view part) {
        size_t found = 0;
        for (size_t i = text.find(part); i != text.npos; i = text.find(part, i + 1)) ++found;
        return found;
    };
    EXPECT_EQ(count("<Version:46>"), 11u);
    EXPECT_EQ(count("<Version:1>"), 4u);
}

TEST(Records, HideTheirPasswords) {
    const VizOdiziv::ArchiveProtectionConfiguration protection{true, u"secret", 3};
    const std::string packet = PacketOf(protection);
    EXPECT_EQ(packet.find("secret"), packet.npos);
    EXPECT_NE(packet.find("<trait  name=\"Obscured\" type=\"NilValue\">"), packet.npos);

    // What the agent keeps is written without its password.
    const AccessManagement::Logon kept{u"\u0002key", u"secret"};
    EXPECT_EQ(PacketOf(kept).find("secret"), std::string::npos);
    const AccessManagement::Logon one_character{u"\u0002", u"secret"};
    EXPECT_NE(PacketOf(one_character).find("secret"), std::string::npos);
}

TEST(ItemKey, BecomesAUnitWithItsTags) {
    // The letters of the GUID are small here and come out as capitals.
    const std::string id = "12345678-9abc-def0-0102-030405060708";
    struct {
        // A tag is #, a GUID and a text in braces, where a doubled brace stands for a single one:
        // {a}}b} gives a}b. Of two tags with the same GUID the later counts, so {1} gives way to
        // {2}. What isn't a GUID becomes the one of zeros, and the bytes C3 A9 become two
        // characters. Without braces, or without the closing one, there is no tag.
        std::string tags;
        std::string expected;
    } cases[] = {
        {"", ""},
        {"## x #" + id + "{a}}b}", "12345678-9ABC-DEF0-0102-030405060708:a}b,"},
        {"#" + id + "{1}#" + id + "{{{2}}}", "12345678-9ABC-DEF0-0102-030405060708:{2},"},
        {"#no GUID{\xC3\xA9}", "00000000-0000-0000-0000-000000000000:\u00C3\u00A9,"},
        {"#" + id, ""},
        {"#" + id + "{open", ""},
    };
    for (const auto& c : cases) {
        const Vuva::Gxt::ItemKey key{u"local", "type", c.tags};
        EXPECT_EQ(TextOf(*BuildItemKeyUnit(key, Por::Util::GetDefaultUnitFactory())),
                  "{" + c.expected +
                      "ItemType:type,LocalID:local}<Is:Vuva::Gxt::ItemKey><PrimaryKey:nil>")
            << c.tags;
    }
    // ToUnit adds a Version mark, which BuildItemKeyUnit above leaves out.
    EXPECT_EQ(TextOf(*Por::Serialization::ToUnit(Vuva::Gxt::ItemKey(),
                                                 Por::Util::GetDefaultUnitFactory())),
              "{ItemType:,LocalID:}<Is:Vuva::Gxt::ItemKey><PrimaryKey:nil><Version:1>");
}
