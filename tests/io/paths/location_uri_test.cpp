/*
 * Checks functions that take a location either as a URI or as a plain path. For an online location
 * the account, computer and stream are keys of the query, and the stream plays the part of the
 * file name. Other locations are handled by their path. The last test maps locations to relative
 * paths, which must stay below the folder they are later joined to.
 */
#include "io/paths/location_uri.h"

#include <gtest/gtest.h>

#include <functional>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::String;

TEST(OnlineLocation, IsKnownByItsSchemePathAndKeys) {
    const String online =
        u"avfs:/online?provider=P&storage=S&account=A&computer=C&stream=x"
        u"&slice_offset=1&authProtoVersion=2";
    EXPECT_TRUE(IsOnlineStorageUri(online));
    EXPECT_TRUE(IsQuorvanCloudUri(online));

    // Keys are matched by case. With no known key, one function says no and the other throws, and
    // they differ in the same way for an empty text.
    EXPECT_FALSE(IsOnlineStorageUri(u"avfs:/online?Account=A"));
    const auto error = ThrownError([] { IsQuorvanCloudUri(u"avfs:/online?Account=A"); });
    EXPECT_EQ(error.GetCode(), 0x15D0133u);

    for (const String text : {u"avfs:/Online", u"smb://h/online?other=1", u"/online"}) {
        EXPECT_FALSE(IsOnlineStorageUri(text));
        EXPECT_FALSE(IsQuorvanCloudUri(text));
    }
    EXPECT_FALSE(IsOnlineStorageUri(u""));
    EXPECT_EQ(ThrownError([] { IsQuorvanCloudUri(u""); }).GetCode(), 0x260001u);
}

TEST(OnlineLocation, NamesItsAccountComputerAndStream) {
    // Values are decoded twice: %2520 becomes %20 and then a space.
    const String text = u"avfs:/online?account=A%2520b&account=B&computer=C";
    EXPECT_EQ(GetOnlineAccountInfo(text).Account, u"A b") << "the first one, decoded";
    EXPECT_EQ(GetOnlineComputerName(text), u"C");
    EXPECT_EQ(GetOnlineStreamName(text), u"");

    // A missing or non-numeric version counts as 0, and digits are read up to the first other
    // character, so "1x" is 1. A version of 3 gives -1, and 65537 gives 1, its remainder modulo
    // 65536.
    const std::pair<String, int32_t> versions[] = {{u"", 0},  {u"2", 2},     {u"3", -1},
                                                   {u"x", 0}, {u"65537", 1}, {u"1x", 1}};
    for (const auto& [version, expected] : versions)
        EXPECT_EQ(
            GetOnlineAccountInfo(u"avfs:/online?authProtoVersion=" + version).AuthProtoVersion,
            expected);
    EXPECT_EQ(GetOnlineAccountInfo(u"avfs:/online").AuthProtoVersion, 0);
}

TEST(UriParsing, FindsFileNameParentAndSibling) {
    // A new name is percent-encoded in a URI but taken as it is in a plain path, where "c%20"
    // isn't decoded either. The scheme comes out in lower case. Joining the parent and the new
    // name must give the same as replacing the child.
    const struct {
        String text, name, parent, sibling;
    } cases[] = {
        {u"smb://h/a/b", u"b", u"smb://h/a/", u"smb://h/a/new%20one"},
        {u"smb://h/a", u"a", u"smb://h/", u"smb://h/new%20one"},
        {u"file:/a/b", u"b", u"file:/a/", u"file:/a/new%20one"},
        {u"FILE:/a/b", u"b", u"file:/a/", u"file:/a/new%20one"},
        {u"/a b/c%20", u"c%20", u"/a b/", u"/a b/new one"},
        {u"files/a", u"a", u"files/", u"files/new one"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ExtractUriFileName(c.text), c.name);
        EXPECT_EQ(ExtractParentUri(c.text), c.parent);
        EXPECT_EQ(ReplaceUriChild(c.text, u"new one"), c.sibling);
        EXPECT_EQ(ConcatUri(c.parent, u"new one"), c.sibling);
    }
    EXPECT_EQ(ExtractUriFileName(u"ab"), u"ab") << "nothing is cut off a relative path";
    EXPECT_EQ(ExtractParentUri(u"smb://h/a/b/"), u"smb://h/a/");
    // The missing slash after the host is added, and a slash within the added part isn't encoded.
    EXPECT_EQ(ConcatUri(u"smb://h", u"a/b"), u"smb://h/a/b");

    const String online = u"avfs:/online?stream=a%2526b&stream=c&account=A";
    EXPECT_EQ(ExtractUriFileName(online), u"a&b");
    // The ampersand must be encoded, or the rest of the name would become a computer key of its
    // own. The other keys of the query are kept.
    const String replaced = ReplaceUriChild(online, u"x&computer=y");
    EXPECT_EQ(ExtractUriFileName(replaced), u"x&computer=y");
    EXPECT_EQ(GetOnlineAccountInfo(replaced).Account, u"A");
    EXPECT_EQ(GetOnlineComputerName(replaced), u"");
}

TEST(UriParsing, SaysWhatFailedAndWhy) {
    const struct {
        std::function<void()> call;
        uint32_t code, reason;
    } cases[] = {
        {[] { ExtractUriFileName(u"avfs:/online"); }, 0x15D0151, 0x15D015F},
        {[] { ExtractUriFileName(u"smb://h"); }, 0x15D0151, 0x15D013B},
        {[] { ExtractUriFileName(u""); }, 0x15D0151, 0x260001},
        {[] { ReplaceUriChild(u"avfs:/online", u"a"); }, 0x15D0160, 0x15D015F},
        {[] { ReplaceUriChild(u"smb://h", u"a"); }, 0x15D0160, 0x15D014F},
        {[] { ExtractParentUri(u"smb://h/"); }, 0x15D014F, 0x15D013B},
        {[] { ExtractParentUri(u"smb://h"); }, 0x15D014F, 0x15D013B},
        {[] { ExtractParentUri(u"a"); }, 0x15D014F, 0x15D013E},
        {[] { ConcatUri(u"smb://h/a", u""); }, 0x15D0150, 0x15D013B},
        {[] { ConcatUri(u"/a", u"/b"); }, 0x15D0150, 0x15D0141},
    };
    for (const auto& c : cases) {
        const auto error = ThrownError(c.call);
        EXPECT_EQ(error.GetCode(), c.code);
        EXPECT_EQ(error.GetReason().GetCode(), c.reason);
        EXPECT_STREQ(error.GetLocation().file, "tests/io/paths/location_uri_test.cpp");
    }
}

TEST(UriParsing, MirrorsLocationsBelowOneFolder) {
    // An online location becomes account and computer below "online", and a computer without an
    // account is left out. A host is put below its scheme; without a host the scheme is dropped.
    // Dots are resolved but can't climb above the start: in /a/./../../../b/.. the extra steps up
    // do nothing, which leaves smb/h.
    const std::pair<String, String> cases[] = {
        {u"avfs:/online?account=A&computer=C", u"online/A/C"},
        {u"avfs:/online?account=A", u"online/A"},
        {u"avfs:/online?computer=C", u"online"},
        {u"smb://h/share/dir/", u"smb/h/share/dir"},
        {u"file:/home/u", u"home/u"},
        {u"/home//u", u"home/u"},
        {u"ab:/x", u"x"},
        {u"/", u""},
        {u"smb://h/a/./../../../b/..", u"smb/h"},
        {u"/../../etc/x", u"etc/x"},
        {u"..", u""},
    };
    for (const auto& [text, path] : cases)
        EXPECT_EQ(ConvertUriToRelativePath(text), path) << Common::Utf8FromUtf16(text);

    // Dots as a host, account or computer are refused and not resolved, since these become folder
    // names and ".." would lead out of the folder above.
    for (const String text : {u"smb://../etc/x", u"smb://./x", u"avfs:/online?account=..",
                              u"avfs:/online?account=A&computer=.."})
        EXPECT_EQ(ThrownError([&] { ConvertUriToRelativePath(text); }).GetCode(), 0x15D0133u)
            << Common::Utf8FromUtf16(text);
    // Decoded twice, the account is "../A". It isn't just dots, so it is the slash within a
    // component that gets it refused, with the code BuildFilePath uses.
    const String other_folder = u"avfs:/online?account=..%252fA";
    EXPECT_EQ(ThrownError([&] { ConvertUriToRelativePath(other_folder); }).GetCode(), 0x15D0147u);
}

}  // namespace
}  // namespace VizOdiziv
