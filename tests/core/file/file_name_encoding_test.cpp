#include "core/file/file_name_encoding.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

TEST(FileName, BringsEveryNameBackUnchanged) {
    const struct {
        std::string name;
        String text;
    } cases[] = {
        {"plain", u"plain"},
        {"\xC3\xA9\xF0\x9F\x98\x80", u"\u00E9\U0001F600"},
        {"caf\xE9!", u"caf\uF8E9!"},
        {"\xE2\x82", u"\uF8E2\uF882"},
        {"\xED\xA0\x80", u"\uF8ED\uF8A0\uF880"},  // a lone surrogate
        {"\xC0\xAF", u"\uF8C0\uF8AF"},            // "/" in too many bytes
        {"\xEF\xA3\xBF", u"\uF8EF\uF8A3\uF8BF"},  // U+F8FF
        {"\xEF\xBB\xBFx", u"\uFEFFx"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(FromFileSystemName(c.name), c.text) << c.name;
        EXPECT_EQ(ToFileSystemName(c.text), c.name);
    }
}

TEST(FileName, IsEmptyForATextThatNoFileCanHave) {
    for (const String& text :
         {String(u"a\0b", 3), String(u"a") + u'\xD800', u'\xDC00' + String(u"a")})
        EXPECT_EQ(ToFileSystemName(text), "");
}

}  // namespace
}  // namespace Common
