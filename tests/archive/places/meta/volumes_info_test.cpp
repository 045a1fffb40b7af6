#include "archive/places/meta/volumes_info.h"

#include <gtest/gtest.h>

#include "core/file/memfile.h"
#include "support/file_in_volumes.h"

namespace VizOdiziv {
namespace {

TEST(VolumesInfo, FindsThoseThatHoldARange) {
    const struct {
        uint64_t start, size;
        std::set<uint32_t> volumes;
    } cases[] = {
        {0, 0, {0}},       {150, 0, {1}},          {110, 90, {1}},
        {110, 91, {1, 2}}, {0, 400, {0, 1, 2, 3}}, {250, 1000, {2, 3}},
        {99, 2, {0, 1}},
    };
    const auto bytes = std::make_shared<Common::MemoryFile>();
    bytes->Truncate(400);
    FileInVolumes file(bytes);
    for (const auto& c : cases)
        EXPECT_EQ(GetVolumeIndexesByRange(file, c.start, c.size), c.volumes) << c.start;
}

}  // namespace
}  // namespace VizOdiziv
