/*
 * Asks an open file about its volumes by ioctl. Single answers, by offset or by index, are put
 * together into the volumes of a range, and those of the whole file are filtered for the unused
 * ones.
 */
#include "archive/places/meta/volumes_info.h"

#include "backup/ioctl_requests.h"
#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"

namespace VizOdiziv {
namespace {

// The request carries both question and answer: the caller sets an offset or a number, and the
// call fills in the rest of this copy.
VolumeInfo AskForVolume(Common::file_object& file, GvinIoctlRequest request) {
    Common::CheckedIoctl(file, request);
    return {request.volume_start, request.volume_size, request.volume_number};
}

}  // namespace

uint32_t GetVolumesCount(Common::file_object& file) {
    GvcnIoctlRequest request;
    Common::CheckedIoctl(file, request);
    return request.count;
}

VolumeInfo GetVolumeByOffset(Common::file_object& file, uint64_t offset) {
    GvinIoctlRequest request;
    request.query_offset = offset;
    return AskForVolume(file, request);
}

VolumeInfo GetVolumeByIndex(Common::file_object& file, uint32_t index) {
    GvinIoctlRequest request;
    request.volume_number = index;
    return AskForVolume(file, request);
}

std::vector<VolumeInfo> GetVolumesByRange(Common::file_object& file, uint64_t start,
                                          uint64_t size) {
    const uint32_t count = GetVolumesCount(file);
    std::vector<VolumeInfo> volumes{GetVolumeByOffset(file, start)};
    const auto ends_before = [end = start + size](const VolumeInfo& volume) {
        return volume.GetEnd() < end;
    };
    // The volume at `start` is included even for a size of 0. If volumes end at 100, 200 and 300,
    // a range from 50 with size 150 has its end at 200 and takes the first two. A range beyond the
    // last volume stops there without an error.
    for (uint32_t i = volumes[0].Index + 1; i < count && ends_before(volumes.back()); ++i)
        volumes.push_back(GetVolumeByIndex(file, i));
    return volumes;
}

std::vector<uint32_t> GetUnusedVolumes(Common::ri_file& file, const VolumeFilter& is_unused) {
    std::vector<uint32_t> numbers;
    for (const VolumeInfo& volume : GetVolumesByRange(file, 0, Common::GetFileSize(file)))
        if (volume.Index != 0 && is_unused(volume)) numbers.push_back(volume.Index);
    return numbers;
}

// ReadFooter also throws FileCorrupted, for a record over its limit, so the answer means something
// only for a read that may have met a deleted volume.
bool IsVolumeGone(const Common::Error& error) {
    return error.FindByCode(Messages::FileNotFound.code) ||
           error.FindByCode(Messages::FileCorrupted.code);
}

}  // namespace VizOdiziv
