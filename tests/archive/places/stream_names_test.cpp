#include "archive/places/stream_names.h"

#include <gtest/gtest.h>

namespace VizOdiziv {
namespace {

TEST(StreamNames, NeverEndLikeThatOfAVolume) {
    const struct {
        Common::String key, name;
    } cases[] = {
        {u"data", u"site_data.qxf"}, {u"part2", u"site_part2a.qxf"}, {u"", u"site_a.qxf"},
        {u"x9y", u"site_x9y.qxf"},   {u"_", u"site__.qxf"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(MakeStreamFileName(u"site", c.key), c.name);
        EXPECT_TRUE(IsGeneratedStreamName(c.name, c.key));
        EXPECT_FALSE(IsGeneratedStreamName(c.name + u"x", c.key));
    }
    EXPECT_FALSE(IsGeneratedStreamName(u"site_part2.qxf", u"part2"));

    const Common::String name = MakeUniqueStreamFileName(u"site", u"blob");
    EXPECT_TRUE(name.starts_with(u"site_blob_"));
    EXPECT_TRUE(name.ends_with(u".qxf"));
    EXPECT_NE(name, MakeUniqueStreamFileName(u"site", u"blob"));

    EXPECT_EQ(GetRankBlobStreamName(5), u"rank_5_blob");
    EXPECT_EQ(GetBunchStreamName(12, u"incr_meta"), u"bunch_12_incr_meta");
}

}  // namespace
}  // namespace VizOdiziv
