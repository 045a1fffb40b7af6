/*
 * Tests how properties are spread over the attributes of an archive item. The first test checks
 * how rank, name number, tag and part number are packed into one 32-bit id. The second writes
 * attributes by hand and reads them back with ReadPropertyAttributes, once for the main properties
 * and once for the others, while a PropertyNameEncoder turns the numbers into names.
 */
#include "archive/storages/archive2/item_properties.h"

#include <gtest/gtest.h>

#include "archive/format/append_archive.h"
#include "archive/items/item_encoding.h"
#include "archive/storages/archive2/attribute.h"
#include "support/folder_archive.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Bytes = std::vector<uint8_t>;

TEST(Archive2Attribute, HasAllInItsId) {
    // From the low end, a property's id has 8 bits of tag, 8 of rank, the lower 7 of the name
    // number, one bit left at 0, the upper 5 of the name and 3 of the part. So the name 300 = 2 *
    // 128 + 44 becomes 02 2C. Ids of name encodings keep the number in one piece above the tag.
    const struct {
        uint32_t id, expected;
    } cases[] = {
        {MakePropertyAttributeId(1, 127, 0xC4), 0x007F01C4},
        {MakePropertyAttributeId(1, 128, 0xC4), 0x010001C4},
        {MakePropertyAttributeId(2, 300, 0xC4), 0x022C02C4},
        {MakePropertyAttributeId(255, 4095, 0xC5, 7), 0xFF7FFFC5},
        {MakePropertyNameEncodingAttributeId(4095), 0x000FFFC3},
    };
    for (const auto& c : cases) EXPECT_EQ(c.id, c.expected);
    EXPECT_EQ(GetPropertyNameId(0x022C02C4), 300);
    EXPECT_EQ(GetPropertyNameId(0xFF7FFFC5), 4095);
    EXPECT_EQ(ExtractPropertyNameEncodingId(0x000FFFC3), 4095);

    const auto code = [](auto call) { return ThrownError(call).GetCode(); };
    EXPECT_EQ(code([] { MakeAttributeId(256, 0xC1); }), 0x15D001B);
    EXPECT_EQ(code([] { MakePropertyAttributeId(0, 4096, 0xC4); }), 0x15D001B);
    EXPECT_EQ(code([] { ExtractPropertyNameEncodingId(0x001000C3); }), 0x15D001F);
    EXPECT_EQ(code([] { ExtractPropertyNameEncodingId(0x010000C3); }), 0x15D0034);
}

TEST(Archive2Properties, MayLieInWholeSetsAndInPartsOfAnyOrder) {
    const auto make_value = [](const PropertyValueType& value) {
        return MakeRecord(kHeaderless, [&](auto& to) { WriteFields(to, value); });
    };
    const auto make_id = [](uint16_t name, uint8_t tag, uint32_t part = 0) {
        return MakePropertyAttributeId(1, name, tag, part);
    };
    const Bytes large(140'000, 'x');
    const Bytes stored = make_value(large);
    // All parts but the last have exactly 65535 bytes, so the stored value, a little over 140'000
    // bytes, needs three.
    const auto get_part = [&](size_t number) {
        const size_t start = number * 65535;
        return Bytes(stored.begin() + start,
                     stored.begin() + std::min(start + 65535, stored.size()));
    };
    const PropertyTree set{{"in a set", true}};
    const Bytes whole_set = MakeRecord(kWithHeader, [&](auto& to) { WriteFields(to, set); });
    constexpr uint32_t kUnknownName = 0x15D000B, kFailedTest = 0x15D001F;

    // Parts are joined by number, and part 0 may have either tag. A part 0 of only 3 bytes with a
    // part 1 behind it is an error. Where a whole set is stored, under tag 0xC2, the single
    // properties don't count.
    const struct {
        std::vector<std::pair<uint32_t, Bytes>> attributes;
        PropertyTree expected;
        uint32_t error = 0, error_of_others = 0;  // of the main properties, and of others
    } cases[] = {
        {{{make_id(0, 0xC5, 2), get_part(2)},
          {make_id(0, 0xC5, 0), get_part(0)},
          {make_id(0, 0xC5, 1), get_part(1)}},
         {{"a", large}}},
        {{{make_id(0, 0xC4), get_part(0)},
          {make_id(0, 0xC5, 1), get_part(1)},
          {make_id(0, 0xC5, 2), get_part(2)}},
         {{"a", large}}},
        {{{make_id(0, 0xC5, 1), get_part(1)}, {make_id(0, 0xC5, 0), {1, 2, 3}}},
         {},
         kFailedTest,
         kFailedTest},
        {{{make_id(1, 0xC4), make_value(true)},
          {0x1C2, whole_set},
          {make_id(2, 0xC4), make_value(false)}},
         set},
        {{{make_id(1, 0xC4), make_value(true)},
          {make_id(2, 0xC4), make_value(false)},
          {make_id(9, 0xC4), make_value(true)},
          {make_id(0, 0xC4), make_value(true)}},
         {{"b", true}},
         0,
         kUnknownName},
        {{{make_id(0, 0xC4) ^ 0x300, make_value(true)}}, {}},  // of another rank
    };
    const TemporaryFolder folder;
    ArchiveApi::AppendArchiveImpl archive(ArchiveApi::OpenArchiveFile(folder.Path() / "metadata"),
                                          ArchiveApi::OpenArchiveFile(folder.Path() / "data"), 0);
    PropertyNameEncoder encoder;
    encoder.Register("a", 0);
    encoder.Register("b", 1);
    // Reading the main properties ends at this name: in the fifth case b comes before it, while
    // the unknown name 9 and a come after. Reading the others goes on and fails at 9.
    encoder.Register("ItemDirtyState", 2);
    for (const auto& c : cases) {
        const auto item = archive.CreateSubitem();
        for (const auto& [id, data] : c.attributes) WriteAttribute(*item, id, data);
        for (const bool are_main : {false, true}) {
            PropertyTree properties;
            const auto error = ThrownError(
                [&] { properties = ReadPropertyAttributes(*item, 1, are_main, encoder); });
            EXPECT_EQ(error.GetCode(), are_main ? c.error : c.error_of_others);
            if (!error) {
                EXPECT_EQ(properties, c.expected);
            }
        }
    }
}

}  // namespace
}  // namespace VizOdiziv
