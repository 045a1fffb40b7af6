#pragma once

#include <vector>

#include "archive/places/backup_stream.h"

// The volumes of an archive-data stream, as its open file tells them. A file that knows no volumes
// makes all of these throw.
namespace VizOdiziv {

uint32_t GetVolumesCount(Common::file_object& file);
VolumeInfo GetVolumeByOffset(Common::file_object& file, uint64_t offset);
VolumeInfo GetVolumeByIndex(Common::file_object& file, uint32_t index);

// Those that hold the range, in order.
std::vector<VolumeInfo> GetVolumesByRange(Common::file_object& file, uint64_t start, uint64_t size);

// The numbers of the unused ones, without that of the first. Which are unused after backups were
// deleted is decided in backups_accessor.cpp.
std::vector<uint32_t> GetUnusedVolumes(Common::ri_file& file, const VolumeFilter& is_unused);

// Whether a read failed because the volume was deleted.
bool IsVolumeGone(const Common::Error& error);

}  // namespace VizOdiziv
