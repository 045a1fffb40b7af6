/*
 * Pins the bytes in which property values, item ids, property sets and buffers are stored, and
 * checks that they can be read back. Encode and Decode wrap the flat serializer and deserializer;
 * HexOf leaves out the header so that the tables show only fields. Further tests feed in records
 * that other writers may produce, and damaged ones.
 */
#include "archive/items/item_encoding.h"

#include <gtest/gtest.h>

#include "archive/items/item_uid.h"
#include "core/text/to_guid.h"
#include "support/hex.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Serialization::Utf8Strings;
using Bytes = std::vector<uint8_t>;

const Common::Guid kId = Common::ToGuid("00112233-4455-6677-8899-aabbccddeeff");

template <class Value>
Bytes Encode(const Value& value, uint32_t flags = 0) {
    Serialization::FlatSerializer to(3, flags);
    WriteFields(to, value);
    return to.TakeResult();
}

template <class Value>
Value Decode(const Bytes& record) {
    // Given Utf8Strings whatever flags the record was written with; the tests read back both forms
    // of strings.
    Serialization::FlatDeserializer from(record, Utf8Strings);
    Value value;
    ReadFields(from, value);
    return value;
}

// The bytes behind the header.
template <class Value>
std::string HexOf(const Value& value, uint32_t flags = 0) {
    const Bytes record = Encode(value, flags);
    return Hex({record.begin() + 6, record.end()});
}

TEST(ItemEncoding, WritesValuesByTheirKind) {
    // The third byte tells the kind, from 1 for bool to 6 for a GUID. Lengths count bytes, so
    // u"ab" has 4. The first three groups of a GUID are stored with the low byte first: 00112233
    // becomes 33 22 11 00.
    const struct {
        PropertyValueType value;
        std::string expected;
    } cases[] = {
        {true, "01 81 01 02 89 01"},
        {uint64_t{5}, "01 81 02 02 83 05 00 00 00 00 00 00 00"},
        {u"ab", "01 81 03 02 A5 04 61 00 62 00"},
        {Bytes{7}, "01 81 04 02 A7 01 07"},
        {"ab", "01 81 05 02 AA 02 61 62"},
        {kId, "01 81 06 02 A7 10 33 22 11 00 55 44 77 66 88 99 AA BB CC DD EE FF"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(HexOf(c.value), c.expected);
        EXPECT_EQ(Decode<PropertyValueType>(Encode(c.value)), c.value);
    }
    // With this flag a wide string gives the same bytes as the narrow "ab" in the table, kind
    // included.
    EXPECT_EQ(HexOf(PropertyValueType(u"ab"), Utf8Strings), "01 81 05 02 AA 02 61 62");
}

TEST(ItemEncoding, WritesWhatItemsHave) {
    const ItemUid uid{u"ab", 7, 9};
    EXPECT_EQ(HexOf(uid), "01 A5 04 61 00 62 00 02 82 07 00 00 00 03 84 09 00 00 00 00 00 00 00");
    EXPECT_EQ(Decode<ItemUid>(Encode(uid, Utf8Strings)), uid);

    // Given with B first but written with A first, so equal trees give equal bytes.
    const PropertyTree properties{{"B", false}, {"A", true}};
    EXPECT_EQ(HexOf(properties),
              "01 A3 02"
              " 00 81 02 01 AA 01 41 00 81 02 01 81 01 02 89 01"
              " 00 81 02 01 AA 01 42 00 81 02 01 81 01 02 89 00");
    const PropertySets sets{{0, properties}, {7, {}}};
    EXPECT_EQ(HexOf(PropertySets{{7, {}}}),
              "01 A3 01 00 81 02 01 82 07 00 00 00 00 81 02 01 89 01 00 81 02 01 A3 00");
    EXPECT_EQ(Decode<PropertySets>(Encode(sets)), sets);

    const std::shared_ptr<Buffer> buffer = ToBuffer("ab", 2);
    EXPECT_EQ(HexOf(buffer), "01 A7 02 61 62");
    EXPECT_EQ(Decode<std::shared_ptr<Buffer>>(Encode(buffer))->GetDataSize(), 2u);
    EXPECT_EQ(ThrownError([] { Encode(std::shared_ptr<Buffer>()); }).GetCode(), 0x15E00D0u);
}

// A peer may leave out the tree of a rank, and send properties in any order and more than once.
TEST(ItemEncoding, ReadsWhatOthersWrite) {
    // The empty optional stands for a tree left out, which must be read as an empty one.
    const std::map<uint32_t, std::optional<PropertyTree>> sets{{7, {}}};
    EXPECT_EQ(Decode<PropertySets>(Encode(sets)), (PropertySets{{7, {}}}));

    const std::vector<std::pair<std::string, PropertyValueType>> properties{
        {"B", true}, {"A", true}, {"B", true}};
    EXPECT_EQ(Decode<PropertyTree>(Encode(properties)), (PropertyTree{{"A", true}, {"B", true}}));
}

TEST(ItemEncoding, RefusesDamage) {
    const auto read_value = [](Bytes fields) {
        // Six bytes, as many as HexOf cuts off, so the cases below need to spell out only the
        // fields.
        const Bytes header{0xA5, 0x76, 0xFE, 0xA8, 3, 1};
        fields.insert(fields.begin(), header.begin(), header.end());
        return ThrownError([&] { Decode<PropertyValueType>(fields); }).GetCode();
    };
    // Kinds 0 and 7 lie just outside the range of 1 to 6.
    EXPECT_EQ(read_value({1, 0x81, 0, 2, 0x89, 1}), 0x15D083Bu);
    EXPECT_EQ(read_value({1, 0x81, 7, 2, 0x89, 1}), 0x15D083Bu);
    EXPECT_EQ(read_value({1, 0x81, 6, 2, 0xA7, 1, 1}), 0x15D001Fu);  // a GUID of one byte

    const Bytes good = Encode(PropertySets{{0, {{"A", "text"}, {"B", kId}}}, {7, {}}});
    // Cuts the record at every length short of the whole; none of these may pass for a smaller
    // valid record.
    for (size_t size = 0; size < good.size(); ++size)
        EXPECT_TRUE(ThrownError([&] {
            Decode<PropertySets>({good.begin(), good.begin() + size});
        })) << size;

    Serialization::FlatSerializer endless(3, 0);
    // Announces 2^64 - 1 entries with nothing behind them; reading must end with an error,
    // whatever the count says.
    endless.WriteSizeField(~uint64_t{0});
    EXPECT_TRUE(ThrownError([&] { Decode<PropertyTree>(endless.TakeResult()); }));
}

}  // namespace
}  // namespace VizOdiziv
