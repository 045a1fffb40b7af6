#include "serialization/record.h"

#include <gtest/gtest.h>

#include "por/memory/default_unit_factory.h"
#include "por/traits_and_properties.h"
#include "por/units_text.h"
#include "serialization/unit_conversion.h"
#include "support/thrown_error.h"

using namespace Serialization;

namespace {

struct Period {
    static constexpr RecordType kType{"Demo::Period", 1, "PrimaryKey"};

    uint32_t Value = 4;

    static void VisitFields(auto& record, auto&& field) { field("Value", record.Value); }
    bool operator==(const Period&) const = default;
};

struct Settings {
    static constexpr RecordType kType{"Demo::Settings", 46};

    bool Enabled = false;
    Period Frame;

    static void VisitFields(auto& record, auto&& field) {
        field("Enabled", record.Enabled);
        field("Frame", record.Frame);
    }
    bool operator==(const Settings&) const = default;
};

struct Plan {
    static constexpr RecordType kType{"Demo::Plan", 46};

    Common::String Name;
    Common::String Secret;
    std::string Token;
    int64_t Size = -1;
    Settings First;
    Period Frame;

    static void VisitFields(auto& record, auto&& field) {
        field("Name", record.Name);
        field("Secret", record.Secret, Obscured{});
        field("Token", record.Token);
        field("Size", record.Size);
        field("First", record.First);
        field("Frame", record.Frame);
    }
    bool operator==(const Plan&) const = default;
};

}  // namespace

TEST(Record, BecomesAUnitAndComesBack) {
    Plan plan;
    plan.Name = u"caf\u00E9";
    plan.Secret = u"s3cret";
    plan.First.Enabled = true;
    plan.First.Frame.Value = 9;
    auto& factory = Por::Util::GetDefaultUnitFactory();
    const auto unit = Por::Serialization::ToUnit(plan, factory);

    Plan read;
    Por::Serialization::FromUnit(*unit, read, factory);
    EXPECT_EQ(read, plan);

    // The version of a type is noted where it changes; the root's own fields always note theirs.
    plan.Secret.clear();
    const std::string obscured = Common::Utf8FromUtf16(ObscureProtectedValue(u""));
    EXPECT_EQ(Por::TextOf(*Por::Serialization::ToUnit(plan, factory)),
              "{First:{Enabled:1,Frame:{Value:9}<Is:Demo::Period><PrimaryKey:nil><Version:1>}"
              "<Is:Demo::Settings><Version:46>,"
              "Frame:{Value:4}<Is:Demo::Period><PrimaryKey:nil><Version:1>,"
              "Name:caf\u00E9,Secret:" +
                  obscured +
                  "<Obscured:nil>,Size:-1,Token:}"
                  "<Is:Demo::Plan><Version:46>");
}

TEST(Record, ThatCannotBeReadSaysWhereAndShowsNoSecret) {
    auto& factory = Por::Util::GetDefaultUnitFactory();
    Plan plan;
    plan.Token = "t0ken";
    const auto unit = Por::Serialization::ToUnit(plan, factory);
    Por::Util::DeleteProperty(Por::Util::GetProperty(*unit, "First").Unit(), "Frame");
    const Common::Error error =
        ThrownError([&] { Por::Serialization::FromUnit(*unit, plan, factory); });
    EXPECT_EQ(error.GetCode(), 0xfa001au);
    EXPECT_EQ(error.GetMessage(),
              u"POR: An error occurred while deserializing property 'Frame'. Object 'Root.First' "
              u"does not have such property.");
    EXPECT_NE(error.GetWideParameter("Unit"), nullptr);

    // Neither what holds the secret nor the secret itself, looked into by mistake.
    for (const char* node : {"", "Token"}) {
        const auto from = Por::Serialization::CreatePORDeserializer(unit.get(), 0, factory);
        from->BeginNode({"Root"}).BeginNode({node});
        const Common::Error shown = ThrownError([&] { from->BeginNode({"Missing"}); });
        const Common::String text = shown.GetWideParameter("Unit");
        EXPECT_NE(text.find(u"<hidden>"), text.npos);
        EXPECT_EQ(text.find(u"t0ken"), text.npos);
    }
}
