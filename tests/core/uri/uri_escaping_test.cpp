/*
 * Compares the escaping of URI parts and whole query strings with exact texts. Wrong escapes and
 * bytes that aren't UTF-8 must fail with their own codes and name the symbol or bytes at fault.
 */
#include "core/uri/uri_escaping.h"

#include <gmock/gmock.h>

#include "support/thrown_error.h"

namespace Common {
namespace {

using testing::ElementsAre;
using testing::Pair;
using testing::StrEq;

TEST(UriEscape, KeepsWhatItsFlagsName) {
    const String marks = u"a/b\\?:&=+@%;";
    EXPECT_EQ(EscapeUri(marks), u"a%2fb%5c%3f%3a%26%3d%2b%40%25%3b");
    EXPECT_EQ(EscapeUri(marks, kKeepSeparators | kKeepColon | kKeepPercent),
              u"a/b\\%3f:%26%3d%2b%40%%3b");
    EXPECT_EQ(EscapeUri(marks, 0x1FF), marks);
    EXPECT_EQ(EscapeUri(u"Zz09!$'()*,-._|~", 0), u"Zz09!$'()*,-._|~");
    EXPECT_EQ(EscapeUri(u"\u00E9 \"#<>[]^`{}\x7F", 0x1FF),
              u"%c3%a9%20%22%23%3c%3e%5b%5d%5e%60%7b%7d%7f");
}

TEST(UriEscape, IsDecodedAgain) {
    EXPECT_EQ(UnescapeUri(u"%C3%a9+\u00E9"), u"\u00E9+\u00E9");
    // An escape cut off by the end of the text stays as it is, unlike one with a wrong digit,
    // which is an error.
    EXPECT_EQ(UnescapeUri(u"a%"), u"a%");
    EXPECT_EQ(UnescapeUri(u"a%2"), u"a%2");

    const Error bad_escape = ThrownError([] { UnescapeUri(u"%2G"); });
    EXPECT_EQ(bad_escape.GetCode(), 0x260005u);
    EXPECT_EQ(String(bad_escape.GetWideParameter("symbol")), u"G");
    const Error not_utf8 = ThrownError([] { UnescapeUri(u"a%FF"); });
    EXPECT_EQ(not_utf8.GetCode(), 0x260003u);
    EXPECT_THAT(not_utf8.GetAnsiParameter("string"), StrEq("a\xFF"));
}

TEST(UriQuery, IsReadAndWritten) {
    const struct {
        String query;
        UriQuery values;
    } cases[] = {
        {u"a=1&b", {{u"a", u"1"}, {u"b", u""}}},
        {u"a=x%26y=z&a=2&%41=", {{u"a", u"x&y=z"}, {u"%41", u""}}},
        {u"x&y=1", {{u"x&y", u"1"}}},
        {u"=5", {}},
        {u"", {}},
    };
    // One map serves all the cases, so entries left from the case before would make the next one
    // fail.
    UriQuery values;
    for (const auto& c : cases) {
        ParseUriQuery(c.query, values);
        EXPECT_EQ(values, c.values) << Utf8FromUtf16(c.query);
    }
    // Both keys become "key" and the first value wins, so W is dropped.
    ParseUriQuery(u"Key=V&KEY=W", values, kLowerCaseKeys);
    EXPECT_EQ(values, (UriQuery{{u"key", u"V"}}));
    // Parsing stops at b, when a is already stored and c not yet reached.
    EXPECT_EQ(ThrownError([&] { ParseUriQuery(u"a=1&b=%zz&c=3", values); }).GetCode(), 0x260005u);
    EXPECT_THAT(values, ElementsAre(Pair(u"a", u"1")));

    EXPECT_EQ(BuildUriQuery({{u"b", u"1/2"}, {u"a", u"x y"}}), u"a=x%20y&b=1%2f2");
}

}  // namespace
}  // namespace Common
