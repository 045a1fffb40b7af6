#include "archive/places/meta/volumes_info.h"

#include <gtest/gtest.h>

#include "backup/file_requests.h"

namespace VizOdiziv {
namespace {

// Has four volumes of 100 bytes.
class Volumes : public Common::file_object {
public:
    void IOCTL(Common::IoctlRequest& request) override {
        if (request.tag == GvcnIoctlRequest().tag) {
            static_cast<GvcnIoctlRequest&>(request).count = 4;
            return;
        }
        auto& volume = static_cast<GvinIoctlRequest&>(request);
        if (volume.query_offset != GvinIoctlRequest::kNoOffset)
            volume.volume_number = std::min<uint64_t>(volume.query_offset / 100, 3);
        volume.volume_start = volume.volume_number * 100;
        volume.volume_size = 100;
    }
};

TEST(VolumesInfo, FindsThoseThatHoldARange) {
    const struct {
        uint64_t start, size;
        std::set<uint32_t> volumes;
    } cases[] = {
        {0, 0, {0}},       {150, 0, {1}},          {110, 90, {1}},
        {110, 91, {1, 2}}, {0, 400, {0, 1, 2, 3}}, {250, 1000, {2, 3}},
        {99, 2, {0, 1}},
    };
    Volumes file;
    for (const auto& c : cases)
        EXPECT_EQ(GetVolumeIndexesByRange(file, c.start, c.size), c.volumes) << c.start;
}

}  // namespace
}  // namespace VizOdiziv
