#include "core/registry/registry_value.h"

#include <gtest/gtest.h>

#include "core/registry/messages.h"
#include "support/thrown_error.h"

namespace Common::Registry {
namespace {

using Texts = std::vector<String>;
using Bytes = std::vector<uint8_t>;

TEST(RegistryValue, HasATextForEachKind) {
    const std::pair<RegistryValue, StoredValue> cases[] = {
        {String(), {u"TString", u"\"\""}},
        {u"a \"b\"\n", {u"TString", u"\"a \"b\"\n\""}},
        {Texts{u"a", u"", u"c"}, {u"TMultiString", u"\"a\n\nc\""}},
        {Texts{u""}, {u"TMultiString", u"\"\""}},
        {uint32_t{9876}, {u"Tdword", u"\"9876\""}},
        {~uint64_t{0}, {u"Tqword", u"\"18446744073709551615\""}},
        {Bytes(), {u"TBinaryValue", u"\"\""}},
        {Bytes{'f', 'o', 'o'}, {u"TBinaryValue", u"\"Zm9v\""}},
        {TypedBinary{7, {'f', 'o', 'o'}}, {u"TTypedBinaryValue", u"\"00000007;Zm9v\""}},
        {TypedBinary{0xFFFFFFFF, {}}, {u"TTypedBinaryValue", u"\"FFFFFFFF;\""}},
    };
    for (const auto& [value, stored] : cases) {
        EXPECT_EQ(Serialize(value), stored);
        EXPECT_EQ(Deserialize(stored), value) << Utf8FromUtf16(stored.text);
    }
    EXPECT_EQ(Serialize(Texts()).text, u"\"\"");
    EXPECT_EQ(Serialize(Texts{u"a", u""}).text, u"\"a\n\"");
}

TEST(RegistryValue, ReadsWhatPeopleWrite) {
    const std::pair<StoredValue, RegistryValue> cases[] = {
        {{u"TString", u"plain"}, u"plain"},
        {{u"TString", u"one \" quote"}, u"one \" quote"},
        {{u"TString", u" \"text\" "}, u"text"},
        {{u"TMultiString", u"a\n"}, Texts{u"a"}},
        {{u"Tdword", u" \t+12"}, uint32_t{12}},
        {{u"Tdword", u"-1"}, uint32_t{0xFFFFFFFF}},
        {{u"TTypedBinaryValue", u"      a ;"}, TypedBinary{10, {}}},
    };
    for (const auto& [stored, value] : cases)
        EXPECT_EQ(Deserialize(stored), value) << Utf8FromUtf16(stored.text);
}

TEST(RegistryValue, RefusesWhatIsNoValue) {
    const StoredValue cases[] = {
        {u"Tdword", u""},
        {u"Tdword", u"12 "},
        {u"Tdword", u"+-1"},
        {u"Tdword", u"4294967296"},
        {u"Tdword", u"0x10"},
        {u"Tqword", u"18446744073709551616"},
        {u"TBinaryValue", u"Zg="},
        {u"TTypedBinaryValue", u"7;Zm9v"},
        {u"TTypedBinaryValue", u""},
        {u"TTypedBinaryValue", u"000000007;Zm9v"},
        {u"TTypedBinaryValue", u"0000000g;Zm9v"},
    };
    for (const StoredValue& stored : cases)
        EXPECT_EQ(ThrownError([&] { Deserialize(stored); }).GetCode(),
                  Messages::CannotReadRegistryValue.code)
            << Utf8FromUtf16(stored.type + u" " + stored.text);
    for (const char16_t* type : {u"", u"tdword", u"TStrin"})
        EXPECT_EQ(ThrownError([&] {
                      Deserialize({type, u"1"});
                  }).GetCode(),
                  Messages::InvalidValueType.code);
}

}  // namespace
}  // namespace Common::Registry
