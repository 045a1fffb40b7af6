/*
 * Checks which volumes GetVolumesByRange names for a range of bytes in a file split into volumes
 * of equal size.
 */
#include "archive/places/meta/volumes_info.h"

#include <gtest/gtest.h>

#include "support/memory_streams.h"

namespace VizOdiziv {
namespace {

TEST(VolumesInfo, FindsThoseThatHoldARange) {
    // The 400 bytes make volumes 0 to 3. The end is exclusive: 110 + 90 stops at 200, still in
    // volume 1, while 91 bytes reach volume 2. An empty range yields the volume of its start, and
    // 250 + 1000 ends with the last volume.
    const struct {
        uint64_t start, size;
        std::vector<uint32_t> volumes;
    } cases[] = {
        {0, 0, {0}},       {150, 0, {1}},          {110, 90, {1}},
        {110, 91, {1, 2}}, {0, 400, {0, 1, 2, 3}}, {250, 1000, {2, 3}},
        {99, 2, {0, 1}},
    };
    const auto streams = std::make_shared<MemoryStreams>();
    streams->VolumeSize = 100;
    streams->Store(u"site.qxf", std::string(400, 'x'));
    const auto file = streams->OpenStream(u"site.qxf", 0)->OpenForRead();
    for (const auto& c : cases) {
        std::vector<uint32_t> numbers;
        for (const VolumeInfo& volume : GetVolumesByRange(*file, c.start, c.size))
            numbers.push_back(volume.Index);
        EXPECT_EQ(numbers, c.volumes) << c.start;
    }
}

}  // namespace
}  // namespace VizOdiziv
