// The examples of docs/object_model.md, word for word.

#include <gtest/gtest.h>

#include "por/access/mutable_unit.h"
#include "por/access/unit_match.h"
#include "por/array_utils.h"
#include "por/for_each.h"
#include "por/memory/default_unit_factory.h"
#include "por/memory/unit_builder.h"
#include "por/unit_printer.h"

namespace Por {
namespace {

TEST(ObjectModel, WorksAsItsDocumentSays) {
    // clang-format off
    auto plan = Util::CreateUnitBuilder(Util::GetDefaultUnitFactory())
        .BeginComposite()
            .BuildTrait("Is").BuildString(u"Demo::Plan").BuildEnd()
            .BuildProperty("Name").BuildString(u"nightly").BuildEnd()
            .BuildProperty("Keep").BuildUInt32(14).BuildEnd()
            .BuildProperty("Hosts").BeginArray()
                .BuildString(u"web1").BuildEnd()
                .BuildString(u"web2").BuildEnd()
            .BuildEnd()
        .BuildEnd()
        .BuildResult();
    // clang-format on

    EXPECT_EQ(Util::UnitToString(*plan),
              u" Root (Composite)\n"
              u"   [Is (Common::String) = Demo::Plan]\n"
              u"   Hosts (Array)\n"
              u"     0 (Common::String) = web1\n"
              u"     1 (Common::String) = web2\n"
              u"   Keep (j) = 14\n"
              u"   Name (Common::String) = nightly\n");

    const Unit reply(std::move(plan));
    const auto keep = reply["Keep"].GetValue<uint32_t>();
    const auto speed = reply["Speed"].GetValue<uint32_t>(100);  // where there is none
    const bool has_web1 = reply["Hosts"].ContainsValue(u"web1");
    EXPECT_EQ(keep + speed, 114u);
    EXPECT_TRUE(has_web1);
    try {
        reply["Keep"].GetValue<uint64_t>();
        ADD_FAILURE();
    } catch (const Common::Error& error) {
        EXPECT_EQ(error.GetCode(), 0xfa0018u);  // "Failed to convert unit at '.Keep'"
    }

    Unit changed(reply.GetUnit());  // a copy: `reply` stays as it is
    changed["Schedule"]["Hour"] = uint32_t{3};
    changed["Name"] = Common::String(u"weekly");
    AddArrayElement(changed["Hosts"].GetUnit(), changed.Factory().CreateString(u"web3"));
    Util::DeleteProperty(changed.GetUnit(), "Keep");
    EXPECT_EQ(changed[".Schedule.Hour"].GetValue<uint32_t>(), 3u);
    EXPECT_EQ(changed["Hosts"].Size(), 3u);
    EXPECT_EQ(reply["Hosts"].Size(), 2u);
    EXPECT_FALSE(changed["Keep"].Exists());

    Unit pattern;
    pattern.Match(Is("Demo::Plan"));
    pattern["Hosts"].Match(ValueIncludedInArray(u"web2"));
    EXPECT_TRUE(MatchUnit(reply.GetUnit(), pattern.GetUnit()));

    // clang-format off
    const auto kept_long = Util::CreateUnitBuilder(Util::GetDefaultUnitFactory())
        .BeginComposite()
            .BuildProperty("Keep").BuildUInt32(0)
                .BuildTrait("GreaterEqual").BuildUInt32(7).BuildEnd()
            .BuildEnd()
        .BuildEnd()
        .BuildResult();
    // clang-format on
    EXPECT_TRUE(MatchUnit(reply.GetUnit(), *kept_long));

    // clang-format off
    const auto count = VisitUnit(reply.GetUnit(), Overloaded{
        [](const View::CompositeValue& composite) {
            int properties = 0;
            ForEach(composite, [&](const View::Property&) { ++properties; });
            return properties;
        },
        [](const auto&) { return 0; },  // any other kind
    });
    // clang-format on
    EXPECT_EQ(count, 3);
}

}  // namespace
}  // namespace Por
