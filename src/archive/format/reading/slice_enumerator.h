#pragma once

#include <optional>

#include "archive/format/item.h"
#include "archive/format/reading/input_archive.h"
#include "core/common/guid.h"
#include "core/text/utf16.h"

// The children of an archive's root are its slices, one a backup. Their items say in resident
// attributes what is known of them:
//
//     0x11   u8: state
//     0x20   SliceStatistics without the last field, or
//     0x21   u32: size of this | SliceStatistics
//     0x50   u64: stamp
//     0x60   i32: time zone
//     0x80   GUID | u64: stamp | u8: 1 is a flag | u32: 2 | u16: length | name
//            up to the flag, or up to the length when there is no name
//     0x90   text
//
// Texts are UTF-16, and lengths count its units. Any of these may be missing.
namespace ArchiveApi {

struct SliceStatistics {
    uint32_t child_count, directory_count;
    uint64_t total_size, total_size_on_disk, shared_size_on_disk;
    uint64_t extended_value;  // all ones: not known

    uint64_t GetFileCount() const { return uint64_t{child_count} - directory_count; }
};

enum SliceState : uint32_t {
    SLICE_UNFINISHED = 0,
    SLICE_PARTIALLY_BROKEN = 1,
    SLICE_FINISHED = 2,
    SLICE_UNKNOWN = ~uint32_t{0},
};

struct Slice {
    uint64_t item_id;
    uint32_t number = 0;  // in the list, from 1 on
    SliceSizes data_sizes{};
    Common::Guid guid{};
    uint64_t record_stamp = 0, stamp = 0;
    int32_t time_zone = 0x7FFFFFFF;  // that is: none
    uint32_t kind = 1;               // 3 with the flag
    uint8_t stored_state = 0;        // 2 once data is lost, whatever is stored
    SliceState state = SLICE_FINISHED;
    Common::String name{}, text{};
    std::optional<SliceStatistics> statistics{};

    // Whether the backup came to its end, with all its data or without.
    bool IsFinished() const { return stored_state <= 2 || stored_state == 5; }
};

// Reads the attributes. Throws IncorrectItemEssence for one that is cut; for statistics it gives
// none.
Slice ReadSlice(Item& item);

// Over the slices of an archive, which outlives it. Stands before the first one until Next is
// called.
class SliceEnumerator {
public:
    SliceEnumerator(std::shared_ptr<ItemEnumerator> items, InputArchive& archive)
        : items_(std::move(items)), archive_(archive) {}

    bool Next();
    std::shared_ptr<Item> CurrentItem() { return items_->GetItem(); }
    Slice Current();

private:
    const std::shared_ptr<ItemEnumerator> items_;
    InputArchive& archive_;
    uint32_t number_ = 0;
};

}  // namespace ArchiveApi
