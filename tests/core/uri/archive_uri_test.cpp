#include "core/uri/archive_uri.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

TEST(ArchiveUri, StandsBehindTheLastMark) {
    const struct {
        String uri, before, after, selected;
    } cases[] = {
        {u"x#arl:/a", u"x", u"arl:/a", u"arl:/a"},
        {u"a#b#arl:/c", u"a#b", u"arl:/c", u"arl:/c"},
        {u"a#arl:/b#c", u"a#arl:/b", u"c", u"a#arl:/b#c"},
        {u"x#ARL:/a", u"x", u"ARL:/a", u"x#ARL:/a"},
        {u"#arl:/a", u"-", u"-", u"#arl:/a"},
        {u"arl:/a#", u"-", u"-", u"arl:/a#"},
        {u"x", u"-", u"-", u"x"},
        {u"", u"-", u"-", u""},
    };
    for (const auto& c : cases) {
        String before = u"-", after = u"-";
        EXPECT_EQ(SplitArchiveUriFragment(c.uri, before, after), c.selected != c.uri);
        EXPECT_EQ(before, c.before);
        EXPECT_EQ(after, c.after);
        EXPECT_EQ(SelectArchiveUri(c.uri), c.selected);
    }
}

}  // namespace
}  // namespace Common
