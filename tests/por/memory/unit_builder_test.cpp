#include "por/memory/unit_builder.h"

#include <gtest/gtest.h>

#include "por/equal_units.h"
#include "por/make_unit.h"
#include "por/units_text.h"

namespace Por {
namespace {

using Util::CreateUnitBuilder;
using Util::UnitBuilderHandle;

UnitBuilderHandle DescribeNumbers(const UnitBuilderHandle& builder,
                                  std::initializer_list<uint8_t> numbers) {
    UnitBuilderHandle array = builder.BeginArray();
    for (uint8_t number : numbers) array = array.BuildUInt8(number).BuildEnd();
    return array;
}

TEST(UnitBuilder, DescribesAUnitInOneExpression) {
    const UnitBuilderHandle builder = CreateUnitBuilder(Factory());
    // clang-format off
    const auto unit = builder
        .BeginComposite()
            .BuildTrait("Is").BuildString(u"Demo").BuildEnd()
            .BuildProperty("Name").BuildEmptyString()
                .BuildTrait("Nil").BuildNil().BuildEnd()
            .BuildEnd()
            .BuildProperty("Sizes").BeginArray()
                .BuildUInt32(7).BuildEnd()
                .BeginArray().BuildBool(true).BuildEnd().BuildEnd()
            .BuildEnd()
        .BuildEnd()
        .BuildResult();
    // clang-format on
    EXPECT_EQ(TextOf(*unit), "{Name:<Nil:nil>,Sizes:[7,[1]]}<Is:Demo>");
    EXPECT_EQ(builder.BuildResult(), nullptr) << "it was taken";

    const auto copy = builder.BuildUnit(*unit).BuildEnd().BuildResult();
    EXPECT_TRUE(Util::AreUnitsEqual(*copy, *unit));
}

TEST(UnitBuilder, MergesAPropertyThatIsDescribedAgain) {
    using Step = UnitBuilderHandle (*)(const UnitBuilderHandle&);
    const struct {
        const char* what;
        Step first, second;
        const char* expected;  // or the last byte of the error's code
    } cases[] = {
        {"a number", [](auto& b) { return b.BuildInt32(1); },
         [](auto& b) { return b.BuildInt32(2); }, "{A:2}"},
        {"nil by anything", [](auto& b) { return b.BuildNil(); },
         [](auto& b) { return DescribeNumbers(b, {1}); }, "{A:[1]}"},
        {"a longer array",
         [](auto& b) {
             return DescribeNumbers(b, {1, 2});
         },
         [](auto& b) { return DescribeNumbers(b, {7}); }, "{A:[7,2]}"},
        {"a shorter array", [](auto& b) { return DescribeNumbers(b, {1}); },
         [](auto& b) {
             return DescribeNumbers(b, {7, 8, 9});
         },
         "{A:[7,8,9]}"},
        {"a composite",
         [](auto& b) { return b.BeginComposite().BuildProperty("X").BuildBool(true).BuildEnd(); },
         [](auto& b) { return b.BeginComposite().BuildProperty("Y").BuildBool(true).BuildEnd(); },
         "{A:{X:1,Y:1}}"},
        {"a number by a text", [](auto& b) { return b.BuildInt32(1); },
         [](auto& b) { return b.BuildEmptyString(); }, "error 17"},
        {"a number by an array", [](auto& b) { return b.BuildInt32(1); },
         [](auto& b) { return b.BeginArray(); }, "error 17"},
        {"an array by a number", [](auto& b) { return b.BeginArray(); },
         [](auto& b) { return b.BuildInt32(1); }, "error 17"},
    };
    for (const auto& c : cases) {
        const UnitBuilderHandle builder = CreateUnitBuilder(Factory()).BeginComposite();
        std::string result;
        const uint32_t code = CodeOf([&] {
            builder.BuildProperty("A").Apply(c.first).BuildEnd();
            builder.BuildProperty("A").Apply(c.second).BuildEnd();
            result = TextOf(*builder.BuildEnd().BuildResult());
        });
        if (code) result = Common::FormatNarrow("error {0}", code & 0xFF);
        EXPECT_EQ(result, c.expected) << c.what;
    }
}

TEST(UnitBuilder, TakesOnlyTheFirstValueButReplacesNil) {
    const UnitBuilderHandle builder = CreateUnitBuilder(Factory());
    const auto unit = builder.BuildNil().BuildInt32(5).BuildInt32(6).BuildEnd().BuildResult();
    EXPECT_EQ(TextOf(*unit), "5");
}

TEST(UnitBuilder, RefusesPartsWithoutAValue) {
    const auto code_of = [](auto describe) {
        return CodeOf([&] { describe(CreateUnitBuilder(Factory())); });
    };
    using Builder = const UnitBuilderHandle&;
    EXPECT_EQ(code_of([](Builder b) { b.BuildProperty("A"); }), 0xfa000bu);
    EXPECT_EQ(code_of([](Builder b) { b.BuildTrait("A").BuildNil().BuildEnd(); }), 0xfa000bu);
    EXPECT_EQ(code_of([](Builder b) { b.BeginComposite().BuildProperty("A").BuildEnd(); }),
              0xfa000bu);
    EXPECT_EQ(code_of([](Builder b) { b.BeginArray().BuildProperty("A"); }), 0xfa000au);
}

}  // namespace
}  // namespace Por
