/*
 * Pins down how property values convert, compare and are looked up by name. Extraction turns the
 * stored type into the one the caller asks for, or throws with a code that tells the kind of
 * failure. Comparison brings two types to a common form where there is one. Lookup in a tree
 * combines the search for a name with the same conversion.
 */
#include "archive/items/property_tree.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Bytes = std::vector<uint8_t>;

const Common::Guid kGuid{0x12345678, 0x9ABC, 0xDEF0, {1, 2, 3, 4, 5, 6, 7, 8}};
constexpr char kGuidText[] = "12345678-9ABC-DEF0-0102-030405060708";
// The first three fields are stored least significant byte first, so 0x12345678 becomes 78 56 34
// 12, while the last eight bytes keep their order. The text form shows the fields most significant
// digit first.
const Bytes kGuidBytes{0x78, 0x56, 0x34, 0x12, 0xBC, 0x9A, 0xF0, 0xDE, 1, 2, 3, 4, 5, 6, 7, 8};

template <class Value>
uint32_t ErrorOf(const PropertyValueType& value) {
    return ThrownError([&] { ExtractPropertyValue<Value>(value); }).GetCode();
}

TEST(PropertyValue, BecomesWhatTheCallerAsksFor) {
    const PropertyValueType number = uint64_t{258}, text = u"ж", flag = true, guid = kGuid,
                            bytes = Bytes{'4', '2'}, narrow = "42";
    EXPECT_EQ(ExtractPropertyValue<uint64_t>(narrow), 42u);
    EXPECT_EQ(ExtractPropertyValue<uint64_t>(flag), 1u);
    // Bytes are read least significant first, 2 + 1 * 256 = 258, and there must be exactly as many
    // as the target type has.
    EXPECT_EQ(ExtractPropertyValue<uint64_t>(Bytes{2, 1, 0, 0, 0, 0, 0, 0}), 258u);
    EXPECT_EQ(ExtractPropertyValue<uint32_t>(Bytes{2, 1, 0, 0}), 258u);
    EXPECT_EQ(ExtractPropertyValue<uint32_t>(u"4294967295"), 4294967295u);
    enum class Kind : uint32_t { Second = 258 };
    EXPECT_EQ(ExtractPropertyValue<Kind>(number), Kind::Second);

    // Text becomes a flag by way of its number, so "00" is false and u"12" is true.
    EXPECT_FALSE(ExtractPropertyValue<bool>("00"));
    EXPECT_TRUE(ExtractPropertyValue<bool>(u"12"));
    EXPECT_TRUE(ExtractPropertyValue<bool>(Bytes{2}));
    EXPECT_TRUE(ExtractPropertyValue<bool>(guid));
    // Only the null guid counts as false.
    EXPECT_FALSE(ExtractPropertyValue<bool>(Common::Guid()));

    EXPECT_EQ(ExtractPropertyValue<std::string>(number), "258");
    EXPECT_EQ(ExtractPropertyValue<std::string>(text), "ж");
    EXPECT_EQ(ExtractPropertyValue<std::string>(flag), "1");
    EXPECT_EQ(ExtractPropertyValue<std::string>(bytes), "42");
    EXPECT_EQ(ExtractPropertyValue<std::string>(guid), kGuidText);
    EXPECT_EQ(ExtractPropertyValue<Common::String>("ж"), u"ж");
    // The bytes 0x34 and 0x32 form a single UTF-16 unit, 0x3234. As a narrow string the same bytes
    // were the two characters "42".
    EXPECT_EQ(ExtractPropertyValue<Common::String>(bytes), u"\u3234");
    EXPECT_EQ(ExtractPropertyValue<Common::String>(Bytes()), u"");

    EXPECT_EQ(ExtractPropertyValue<Bytes>(u"ab"), (Bytes{'a', 0, 'b', 0}));
    EXPECT_EQ(ExtractPropertyValue<Bytes>(number), (Bytes{2, 1, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(ExtractPropertyValue<Bytes>(flag), Bytes{1});
    EXPECT_EQ(ExtractPropertyValue<Bytes>(guid), kGuidBytes);
    EXPECT_EQ(ExtractPropertyValue<Common::Guid>(kGuidBytes), kGuid);
    EXPECT_EQ(ExtractPropertyValue<Common::Guid>(kGuidText), kGuid);
}

TEST(PropertyValue, IsRefusedWhereItHasNoSuchForm) {
    // The last text is 2^64, one more than 64 bits can hold. Signs and leading spaces are refused
    // too, and flags reject the same texts as numbers do.
    for (const char* text : {"", "yes", "-1", " 1", "18446744073709551616"}) {
        EXPECT_EQ(ErrorOf<uint64_t>(text), 0x15E0002u) << text;
        EXPECT_EQ(ErrorOf<bool>(text), 0x15E0002u) << text;
    }
    EXPECT_EQ(ErrorOf<uint64_t>(kGuid), 0x15E0002u);
    EXPECT_EQ(ErrorOf<Common::Guid>(uint64_t{1}), 0x15E0002u);
    // Text may hold a guid, so a malformed one fails with a code of its own, unlike a number,
    // which can't become a guid at all.
    EXPECT_EQ(ErrorOf<Common::Guid>("x"), 0xE60005u);
    EXPECT_EQ(ErrorOf<Common::String>("\xFF"), 0xE60004u);
    // 4294967296 is 2^32, one above the greatest 32-bit value. It has to be refused, not cut down
    // to 0.
    const auto out_of_range =
        ThrownError([] { ExtractPropertyValue<uint32_t>(uint64_t{4294967296}); });
    EXPECT_EQ(out_of_range.GetMessage(),
              u"Value 4294967296 is out of range. Source type size: 8; Target type size: 4.");

    // The failed size checks carry the text of their condition, so rewording a condition in the
    // conversion code means changing the text expected here.
    const auto expression = [](auto call) -> std::string {
        return ThrownError(call).GetAnsiParameter("Expression");
    };
    EXPECT_EQ(expression([] { ExtractPropertyValue<uint64_t>(Bytes(7)); }),
              "size == sizeof(DataType)");
    EXPECT_EQ(expression([] { ExtractPropertyValue<Common::String>(Bytes(3)); }),
              "!(size % sizeof(ValueType))");
    EXPECT_EQ(expression([] { ExtractPropertyValue<Common::Guid>(Bytes(3)); }),
              "size == sizeof(Common::Guid)");
}

TEST(PropertyValue, ComparesAcrossTypes) {
    // None stands for values without a common form: neither is less, and they aren't equal.
    enum Order { Less, Equal, Greater, None };
    // Two numbers compare as numbers, so 10 is above 9, but a number and a text compare as texts,
    // where "10" comes before "9". A flag takes part as "1", which precedes "true". Bytes compare
    // one by one from the front, so {255} is above {1, 0} despite being shorter.
    const struct {
        PropertyValueType left, right;
        Order order;
    } cases[] = {
        {uint64_t{7}, "7", Equal},
        {uint64_t{10}, uint64_t{9}, Greater},
        {uint64_t{10}, u"9", Less},  // as texts
        {true, u"true", Less},
        {true, uint64_t{1}, Equal},
        {false, uint64_t{1}, Less},
        {"ж", u"ж", Equal},
        {u"\uFFFF", u"a", Greater},
        {"a", "ab", Less},
        {Bytes{255}, Bytes{1, 0}, Greater},
        {uint64_t{258}, Bytes{2, 1, 0, 0, 0, 0, 0, 0}, Equal},
        {kGuid, kGuidText, Equal},
        {kGuid, kGuidBytes, Equal},
        {kGuid, Common::Guid(), Greater},
        {kGuid, uint64_t{1}, None},
        {true, kGuid, None},
    };
    for (const auto& [left, right, order] : cases) {
        SCOPED_TRACE(&left - &cases[0].left);
        EXPECT_EQ(AreEqualPropertyValues(left, right), order == Equal);
        EXPECT_EQ(AreEqualPropertyValues(right, left), order == Equal);
        // The comparison is a strict less-than, so equal values must give false in both
        // directions, as an ordered container needs.
        EXPECT_EQ(ComparePropertyValues(left, right), order == Less);
        EXPECT_EQ(ComparePropertyValues(right, left), order == Greater);
    }
    // Text that can't be read as a guid makes the comparison throw, where a number next to a guid
    // is merely unequal.
    EXPECT_EQ(ThrownError([] { AreEqualPropertyValues(kGuid, u"abc"); }).GetCode(), 0xE60005u);
}

TEST(PropertyTree, TellsWhatIsMissing) {
    PropertyTree tree;
    tree["Size"] = uint64_t{5};
    EXPECT_EQ(GetTreeProperty<Common::String>(tree, "Size"), u"5");
    EXPECT_EQ(FindTreeProperty<uint32_t>(tree, "Size"), 5u);
    // A missing name is an empty result for Find, but an error that names the property for Get.
    EXPECT_EQ(FindTreeProperty<uint32_t>(tree, "Name"), std::nullopt);
    const auto error = ThrownError([&] { GetTreeProperty(tree, "Name"); });
    EXPECT_EQ(error.GetCode(), 0x15E0003u);
    EXPECT_EQ(error.GetMessage(), u"The required property 'Name' is missing.");
}

}  // namespace
}  // namespace VizOdiziv
