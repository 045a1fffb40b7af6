#pragma once

#include <set>
#include <vector>

#include "core/file/file.h"

// The volumes of an archive-data stream, as its open file tells them. A file that knows no volumes
// makes all of these throw.
namespace VizOdiziv {

struct VolumeInfo {
    uint64_t Start = 0;  // in the stream
    uint64_t Length = 0;
    uint32_t Index = 0;  // from 0
};

uint32_t GetVolumesCount(Common::file_object& file);
VolumeInfo GetVolumeByOffset(Common::file_object& file, uint64_t offset);
VolumeInfo GetVolumeByIndex(Common::file_object& file, uint32_t index);

// Those that hold the range, in order.
std::vector<VolumeInfo> GetVolumesByRange(Common::file_object& file, uint64_t start, uint64_t size);
std::set<uint32_t> GetVolumeIndexesByRange(Common::file_object& file, uint64_t start,
                                           uint64_t size);

}  // namespace VizOdiziv
