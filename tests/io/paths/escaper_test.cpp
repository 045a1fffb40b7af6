/*
 * Checks an escaper that puts an escape character before separators and before itself, and undoes
 * this again. Searching and splitting step over escaped characters, so a separator inside a name
 * doesn't end the name. Unescaping fails on an escape character that stands before an ordinary
 * character or at the end of the text.
 */
#include "io/paths/escaper.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::String;

constexpr uint32_t kEndsEarly = 0x15D0518;
constexpr uint32_t kUnbalanced = 0x15D0519;
constexpr size_t kNone = Escaper::kNone;

const auto escaper = CreateStandardEscaper(u'/', u'\\');

TEST(Escaper, GivesBackWhatItEscaped) {
    EXPECT_EQ(escaper->Escape(uR"(a/b\c)"), uR"(a\/b\\c)");
    EXPECT_EQ(escaper->Unescape(uR"(a\/b\\c)"), uR"(a/b\c)");
    EXPECT_EQ(escaper->Unescape(u"a/b"), u"a/b");

    // The numbers are a start and a length: one character from index 2 is the slash. Without a
    // length the range runs to the end, and a start behind the end gives an empty text.
    EXPECT_EQ(escaper->Escape(u"ab/c", 2, 1), uR"(\/)");
    EXPECT_EQ(escaper->Unescape(uR"(ab\/c)", 2), u"/c");
    EXPECT_EQ(escaper->Escape(u"abc", 4, 1), u"");

    // With the same character in both roles, escaping doubles it, as for quotes inside a quoted
    // text.
    const auto doubling = CreateStandardEscaper(u'"', u'"');
    EXPECT_EQ(doubling->Escape(u"a\"b"), u"a\"\"b");
    EXPECT_EQ(doubling->Unescape(u"a\"\"b"), u"a\"b");
}

TEST(Escaper, RefusesMalformedText) {
    EXPECT_EQ(ThrownError([] { escaper->Unescape(uR"(a\b)"); }).GetCode(), kUnbalanced);
    EXPECT_EQ(ThrownError([] { escaper->Unescape(uR"(ab\)"); }).GetCode(), kEndsEarly);
    // The text is well-formed, but the range of 2 characters ends between the escape character and
    // its slash.
    EXPECT_EQ(ThrownError([] { escaper->Unescape(uR"(a\/b)", 0, 2); }).GetCode(), kEndsEarly);
}

TEST(Escaper, FindsUnescapedCharacters) {
    // Positions count in the escaped text, while before and after are given unescaped. In the
    // first case the slash at 2 is escaped, so the one at 3 is found, with "a/" before it. Without
    // a match both outputs hold the whole text, unescaped.
    const struct {
        String text;
        char16_t character;
        size_t first;
        String before;
        size_t last;
        String after;
    } cases[] = {
        {uR"(a\//b)", u'/', 3, u"a/", 3, u"b"},
        {uR"(a\\/b)", u'/', 3, uR"(a\)", 3, u"b"},
        {uR"(a\/b)", u'/', kNone, u"a/b", kNone, u"a/b"},
        {uR"(a/b\/c)", u'/', 1, u"a", 1, u"b/c"},
        {uR"(/a/)", u'/', 0, u"", 2, u""},
        {uR"(x\\)", u'\\', kNone, uR"(x\)", kNone, uR"(x\)"},
        {uR"(x\\\y)", u'\\', 3, uR"(x\)", 3, u"y"},
        {uR"(a\/:b:c)", u':', 3, u"a/", 5, u"c"},
        {u"", u'/', kNone, u"", kNone, u""},
    };
    for (const auto& c : cases) {
        String before, after;
        EXPECT_EQ(escaper->FindFirstUnescaped(c.text, c.character, &before), c.first);
        EXPECT_EQ(before, c.before);
        EXPECT_EQ(escaper->FindLastUnescaped(c.text, c.character, &after), c.last);
        EXPECT_EQ(after, c.after);
    }

    // Only the output needs a well-formed text.
    String output;
    EXPECT_EQ(escaper->FindFirstUnescaped(uR"(a\b/c)", u'/'), 3u);
    EXPECT_EQ(
        ThrownError([&] { escaper->FindFirstUnescaped(uR"(a\b/c)", u'/', &output); }).GetCode(),
        kUnbalanced);
}

TEST(Escaper, SplitsAtUnescapedCharacters) {
    // A separator at the end adds an empty component and a lone one gives two, but an empty text
    // has none at all.
    const struct {
        String text;
        char16_t character;
        std::vector<String> components;
    } cases[] = {
        {uR"(a/b\/c/)", u'/', {u"a", u"b/c", u""}},
        {u"/", u'/', {u"", u""}},
        {u"", u'/', {}},
        {uR"(a\/:b)", u':', {u"a/", u"b"}},
    };
    for (const auto& c : cases) {
        std::vector<String> components;
        const auto split = escaper->Split(c.text, c.character);
        for (; split->IsValid(); split->MoveNext()) components.push_back(split->GetValue());
        EXPECT_EQ(components, c.components);
        // Behind the last component both calls throw, so IsValid must be asked first.
        EXPECT_EQ(ThrownError([&] { split->GetValue(); }).GetCode(), 0x15D000Au);
        EXPECT_EQ(ThrownError([&] { split->MoveNext(); }).GetCode(), 0x15D000Au);
    }

    // Components are unescaped one at a time: the first is still given, and the malformed second
    // one fails only when it is reached.
    const auto split = escaper->Split(uR"(good/b\ad)", u'/');
    EXPECT_EQ(split->GetValue(), u"good");
    EXPECT_EQ(ThrownError([&] { split->MoveNext(); }).GetCode(), kUnbalanced);
}

}  // namespace
}  // namespace VizOdiziv
