/*
 * Reads texts into a Uri, compares its parts and writes it out again. A text without a fitting
 * scheme is taken as a path and gets the scheme file; the others are parsed as URIs. Setters take
 * whatever they are given, and ToText checks the result, so errors can come from reading or from
 * writing. The last tests call ParseUriComponents directly, which is stricter about short schemes
 * than Uri is.
 */
#include "core/uri/uri.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace Common {
namespace {

// The parts of a URI with a "|" before each but the first, the port "-" when there is none.
String Parts(const Uri& uri) {
    const String port = uri.GetPort() == kNoPort ? u"-" : ToUtf16String(uri.GetPort());
    return Format(u"{0}|{1}|{2}|{3}|{4}|{5}", uri.GetScheme(), uri.GetHost(), port, uri.GetPath(),
                  uri.GetQuery(), uri.GetFragment());
}

TEST(Uri, ReadsPathsAndUrisAndWritesThemAgain) {
    const struct {
        // The parts don't show the user, so it is checked in the written text alone. A password
        // isn't written: us%40er:pass:word@h becomes us%40er@h. C:\a b, a_b:/c and 1a:/c have a
        // colon and still count as paths.
        String text, parts, written;
    } cases[] = {
        // Paths.
        {u"/", u"file||-|/||", u"file:/"},
        {u"/a b%20?c#d:\u00E9", u"file||-|/a b%20?c#d:\u00E9||",
         u"file:/a%20b%2520%3fc%23d%3a%c3%a9"},
        {u"/\\a/b", u"file||-|/\\a/b||", u"file:///\\a/b"},
        {u"C:\\a b", u"file||-|C:\\a b||", u"file:C:\\a%20b"},
        {u"//Server/share", u"file|server|-|/share||", u"file://server/share"},
        {u"\\\\server\\share", u"file|server|-|\\share||", u"file://server\\share"},
        {u"ab", u"file||-|ab||", u"file:ab"},
        {u"a_b:/c", u"file||-|a_b:/c||", u"file:a_b:/c"},
        {u"1a:/c", u"file||-|1a:/c||", u"file:1a:/c"},
        {String(u"/a\0b", 4), u"file||-|/a||", u"file:/a"},

        // URIs.
        {u"HTTP://Host:80/A?b=%26c?/#d", u"http|host|80|/A|b=&c?/|d",
         u"http://host:80/A?b%3d%26c?/#d"},
        {u"avfs:/online?account=A&stream=B", u"avfs||-|/online|account=A&stream=B|",
         u"avfs:/online?account%3dA%26stream%3dB"},
        {u"ab:", u"ab||-|||", u"ab:"},
        {u"file:///a", u"file||-|/a||", u"file:/a"},
        {u"ab:\\/h\\a@b:c", u"ab|h|-|\\a@b:c||", u"ab://h\\a%40b:c"},
        {u"ab://us%40er:pass:word@h/", u"ab|h|-|/||", u"ab://us%40er@h/"},
        {u"ab://@h", u"ab|h|-|||", u"ab://h"},
        {u"ab://[]/", u"ab|[]|-|/||", u"ab://%5b%5d/"},
        {u"ab://010.1.2.255:7", u"ab|010.1.2.255|7|||", u"ab://010.1.2.255:7"},
        {u"ab://1.2.3", u"ab|1.2.3|-|||", u"ab://1.2.3"},
        {u"ab://1234.1.1.1", u"ab|1234.1.1.1|-|||", u"ab://1234.1.1.1"},
        {u"ab://h:/", u"ab|h|0|/||", u"ab://h:0/"},
        {u"ab://h:65536", u"ab|h|65536|||", u"ab://h:65536"},
        {u"ab://h:99999999999999999999", u"ab|h|-|||", u"ab://h"},

        // URIs that need few escapes.
        {u"FTP://u:p#w@h/a b#c;%41?d", u"ftp|h|-|/a b#c;A|d|", u"ftp://u@h/a%20b%23c%3bA?d"},
        {u"smb://h/[a]", u"smb|h|-|/[a]||", u"smb://h/%5ba%5d"},
        {u"smb://CORP\\u:p\\w@h/a@b", u"smb|h|-|/a@b||", u"smb://CORP%5cu@h/a%40b"},
        {u"smb://h\\a\\b@c/d", u"smb|h|-|\\a\\b@c/d||", u"smb://h\\a\\b%40c/d"},
    };
    for (const auto& c : cases) {
        const Uri uri(c.text);
        EXPECT_EQ(Parts(uri), c.parts) << Utf8FromUtf16(c.text);
        EXPECT_EQ(uri.ToText(), c.written) << Utf8FromUtf16(c.text);
        EXPECT_EQ(Parts(Uri(uri.ToText())), c.parts) << Utf8FromUtf16(c.written);
    }
}

TEST(Uri, SaysWhatIsWrongWithAText) {
    const String symbol = u"URI is invalid: Incorrect symbol encountered.";
    const String invalid = u"URI is invalid.";
    const struct {
        String text, message, reason;
    } cases[] = {
        {u"ab:/a\"b", symbol, u"\""},
        {u"ab:/#a#b", symbol, u"#"},
        {u"ab://h:1a", symbol, u"a"},
        {u"ab://user:word", symbol, u"w"},
        {u"ab://1.2.3.4.5/", symbol, u"."},
        {u"ab://1.2.3.4\u00E9", symbol, u"\u00C3"},
        {u"ab:/%4g", invalid, u"unexpected char: 'g'"},
        {u"ab:/?%", invalid, u"unexpected char: EOF"},
        {u"ab:/%\n", invalid, u"unexpected char: 0x0A"},
        {u"ab://h%4", invalid, u"unexpected char: 'h'"},
        {u"ab://[::1]/", invalid, u"expecting '']'', found '':''"},
        {u"ab://1.256.3.4", invalid, u" IsIPV4Octet(octet2->getText()) "},
    };
    for (const auto& c : cases) {
        // Reading and writing stand together here, so an error from either of them counts.
        const Error error = ThrownError([&] { Uri(c.text).ToText(); });
        ASSERT_EQ(error.GetCode(), 0x260002u) << Utf8FromUtf16(c.text);
        EXPECT_EQ(error.GetMessage(), c.message) << Utf8FromUtf16(c.text);
        EXPECT_EQ(String(error.GetWideParameter("string")), c.reason);
    }
}

TEST(Uri, RefusesEmptyAndUndecodableTexts) {
    EXPECT_EQ(ThrownError([] { Uri(u""); }).GetCode(), 0x260001u);
    EXPECT_EQ(ThrownError([] { Uri(u"ab:/%FF"); }).GetCode(), 0x260003u);
    // A zero that comes from an escape is refused, while a path with a plain zero is cut there, as
    // /a\0b is read as /a above.
    EXPECT_EQ(ThrownError([] { Uri(u"ab:/a%00b"); }).GetCode(), 0x260003u);
}

TEST(Uri, IsCheckedAgainAfterAChange) {
    Uri uri(u"ab://user@host:7/a?b");
    uri.SetPath(u"c");
    uri.SetQuery(u"");
    // Behind a host the path c gets a slash, and an empty query leaves no question mark.
    EXPECT_EQ(uri.ToText(), u"ab://user@host:7/c");
    uri.SetHost(u"300.1.1.1");
    // SetHost has accepted 300, which no octet can be, and ToText finds it. The second call must
    // fail like the first, so a failed check may not pass for a finished one.
    EXPECT_EQ(ThrownError([&] { uri.ToText(); }).GetCode(), 0x260002u);
    EXPECT_EQ(ThrownError([&] { uri.ToText(); }).GetCode(), 0x260002u);
    uri.SetHost(u"");
    uri.SetScheme(u"cd");
    // Without a host the user and the port aren't written either, and the path c stays without a
    // slash.
    EXPECT_EQ(uri.ToText(), u"cd:c");
    // Behind "cd:" this path would be read back as the host c, so it can't be written.
    uri.SetPath(u"//c");
    EXPECT_EQ(ThrownError([&] { uri.ToText(); }).GetCode(), 0x260004u);
}

TEST(UriParser, LowersTheCaseOfSchemeAndHost) {
    const UriComponents uri = ParseUriComponents("A_\xC3\xA9://H%41/P");
    EXPECT_EQ(uri.scheme, u"a_\u00E9");
    EXPECT_EQ(uri.host, u"hA") << "an escaped letter keeps its case";
    EXPECT_EQ(uri.path, u"/P");
}

TEST(UriParser, WantsASchemeOfTwoCharacters) {
    // To Uri, one letter before a colon begins a path, as in C:\a b. The parser itself refuses it.
    EXPECT_EQ(ThrownError([] { ParseUriComponents("a:x"); }).GetCode(), 0x260002u);
    EXPECT_EQ(ThrownError([] { ParseUriComponents("1a:x"); }).GetCode(), 0x260002u);
    EXPECT_EQ(ThrownError([] { ParseUriComponents("ab"); }).GetCode(), 0x260002u);
}

}  // namespace
}  // namespace Common
