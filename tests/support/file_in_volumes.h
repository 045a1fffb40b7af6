/*
 * Acts as a file stored in volumes: a read ends at each boundary of 100 bytes, and the two
 * requests tell how many volumes there are and where one lies. The missing volume fails in Read
 * alone.
 */
#pragma once

#include <algorithm>

#include "backup/file_requests.h"
#include "io/files/file_delegate.h"

namespace VizOdiziv {

// A file cut into volumes of 100 bytes, which it tells to those who ask. One of them may be gone.
class FileInVolumes final : public RIFileDelegate {
public:
    explicit FileInVolumes(std::shared_ptr<Common::ri_file> file, uint32_t missing = ~0u)
        : RIFileDelegate(std::move(file)), missing_(missing) {}

    void Read(void* buffer, size_t size, size_t& count) override {
        count = 0;
        const uint64_t position = SeekRel(0);
        if (position / 100 == missing_) return SetError(Common::Error(Messages::FileNotFound));
        // At position 250 at most 50 bytes are read, so a call never touches two volumes.
        RIFileDelegate::Read(buffer, std::min(size, 100 - position % 100), count);
    }

    void IOCTL(Common::IoctlRequest& request) override {
        const uint64_t size = GetSize();
        const uint32_t volume_count = (size + 99) / 100;
        if (request.tag == GvcnIoctlRequest().tag) {
            static_cast<GvcnIoctlRequest&>(request).count = volume_count;
            return;
        }
        auto& volume = static_cast<GvinIoctlRequest&>(request);
        // An offset overrides the volume number. In a file of 320 bytes offset 250 gives volume 2,
        // from 200 with 100 bytes; offset 900 gives the last, 3, with 20.
        if (volume.query_offset != volume.kNoOffset)
            volume.volume_number = std::min<uint64_t>(volume.query_offset / 100, volume_count - 1);
        volume.volume_start = volume.volume_number * 100;
        volume.volume_size = std::min<uint64_t>(100, size - volume.volume_start);
    }

private:
    const uint32_t missing_;
};

}  // namespace VizOdiziv
