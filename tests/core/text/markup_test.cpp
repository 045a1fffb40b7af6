#include "core/text/markup.h"

#include <gtest/gtest.h>

namespace Fdisk {
namespace {

TEST(Markup, FillsInOneValueAfterAnother) {
    const struct {
        Common::String text;
        std::vector<Common::String> values;
        Common::String expected;
    } cases[] = {
        {u"Value {0} and {1}", {u"a", u"7"}, u"Value a and 7"},
        {u"{0}{0}{1}{a}{", {u"{0}"}, u"{0}{0}{1}{a}{"},
        {u"{0, simple ,x} {0,,}", {u"a"}, u"a a"},
        {u"{0,simple", {u"a"}, u"{0,simple"},
        {u"{0,bytesize,2}", {u"1536"}, u"1.50 KB"},
        {u"{0,bytesize,2}", {u"512"}, u"512 Bytes"},
        {u"{0,bytesize}", {u"5242880"}, u"5 MB"},
        {u"{0,bytesize,1}", {u"18446744073709551615"}, u"16777216.0 TB"},
        {u"{0,currency,2} {0,currency}", {u"3.14159"}, u"3.14 3.14159"},
        {u"{0,choice,0#none|0<some}", {u"0"}, u"none"},
        {u"{0,choice,0#none|0<some}", {u"5"}, u"some"},
        {u"{0,choice,5>below|5\u2264 just|5<\uF800a|b\uF800<}", {u"5"}, u" just"},
        {u"{0,choice,5>below|5\u2264 just|5<\uF800a|b\uF800<}", {u"6"}, u"a|b<"},
        {u"{1,choice,0#no {0}|0<{1} {0}}", {u"files", u"0"}, u"no files"},
    };
    for (const auto& [text, values, expected] : cases) {
        Markup markup(text);
        for (const auto& value : values) markup.Apply(value);
        EXPECT_EQ(markup.GetText(), expected);
    }
}

TEST(Markup, TakesOtherSubformats) {
    Markup markup(u"{0,twice,!}{0,unknown}");
    markup.Register(
        u"twice", [](const auto& value, const auto& argument) { return value + value + argument; });
    markup.Apply(5);
    EXPECT_EQ(markup.GetText(), u"55!");
}

}  // namespace
}  // namespace Fdisk
