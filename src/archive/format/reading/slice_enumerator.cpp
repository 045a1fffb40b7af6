/*
 * Builds Slice values from the resident attributes of items. ReadSlice starts from the defaults of
 * Slice and lets the attributes it knows overwrite them, so whatever an item lacks keeps its
 * default; the state is derived last, once the stored one is settled. SliceEnumerator counts the
 * items it passes and adds that number and the data sizes, which come from the archive and not
 * from the item.
 */
#include "archive/format/reading/slice_enumerator.h"

#include "archive/format/messages.h"
#include "archive/format/reading/files_input_archive.h"
#include "core/common/error.h"

namespace ArchiveApi {
namespace {

#pragma pack(push, 1)
// Packed to match the stored bytes, 16 + 8 + 1 + 4 + 2 = 31, so that one read can fill it.
struct SliceRecord {
    Common::Guid guid{};
    uint64_t stamp = 0;
    uint8_t flag = 0;
    uint32_t version = kNamedVersion;
    uint16_t name_length = 0;

    static constexpr uint32_t kNamedVersion = 2;
};
#pragma pack(pop)
static_assert(sizeof(SliceRecord) == 31);

void ReadExactly(AttributeEnumerator& attribute, void* buffer, uint64_t size) {
    if (attribute.Read(buffer, size) != size) throw Common::Error(Messages::IncorrectItemEssence);
}

template <class T>
T ReadNumber(AttributeEnumerator& attribute) {
    T number;
    ReadExactly(attribute, &number, sizeof number);
    return number;
}

void ReadSliceRecord(AttributeEnumerator& attribute, Slice& slice) {
    SliceRecord record;
    attribute.Read(&record, sizeof record);
    slice.guid = record.guid;
    slice.record_stamp = record.stamp;
    slice.kind = record.flag == 1 ? 3 : 1;
    // A record that ends after the flag leaves the defaults in place, version 2 with length 0, so
    // the name is empty and nothing more is read.
    slice.name.resize(record.version == SliceRecord::kNamedVersion ? record.name_length : 0);
    ReadExactly(attribute, slice.name.data(), slice.name.size() * sizeof(char16_t));
}

std::optional<SliceStatistics> ReadStatistics(AttributeEnumerator& attribute, uint64_t size) {
    SliceStatistics statistics;
    // The shorter form has 32 bytes, 4 + 4 + 3 * 8, and does not reach this field, which then
    // stays "not known".
    statistics.extended_value = ~uint64_t{0};
    if (attribute.Read(&statistics, size) != size) return {};
    return statistics;
}

// The stored numbers are not those of SliceState: a stored 0 means finished, which is 2 there.
SliceState GetSliceState(uint8_t stored_state) {
    switch (stored_state) {
        case 0:
            return SLICE_FINISHED;
        case 2:
            return SLICE_PARTIALLY_BROKEN;
        case 3:
            return SLICE_UNFINISHED;
        default:
            return SLICE_UNKNOWN;
    }
}

}  // namespace

Slice ReadSlice(Item& item) {
    Slice slice{.item_id = item.GetId()};
    const bool is_broken = item.IsItemPartiallyBroken();
    if (is_broken) slice.stored_state = 2;

    const auto attribute = item.EnumAttributes(ATTRIBUTE_RESIDENT);
    while (attribute->Next()) {
        switch (attribute->GetId()) {
            case 0x11:
                // Damage found in the item outweighs the stored state, wherever this attribute
                // comes in the order.
                if (!is_broken) slice.stored_state = ReadNumber<uint8_t>(*attribute);
                break;
            case 0x20:
                // The first statistics that can be read whole are kept. Cut ones give none and
                // leave the place to the other form.
                if (!slice.statistics) slice.statistics = ReadStatistics(*attribute, 32);
                break;
            case 0x21:
                attribute->Skip(4);
                if (!slice.statistics) slice.statistics = ReadStatistics(*attribute, 40);
                break;
            case 0x50:
                slice.stamp = ReadNumber<uint64_t>(*attribute);
                break;
            case 0x60:
                slice.time_zone = ReadNumber<int32_t>(*attribute);
                break;
            case 0x80:
                ReadSliceRecord(*attribute, slice);
                break;
            case 0x90:
                // Rounds down to whole units: 7 bytes give 3 units, and the last byte is not read.
                slice.text.resize(attribute->Size() / sizeof(char16_t));
                ReadExactly(*attribute, slice.text.data(), slice.text.size() * sizeof(char16_t));
                break;
        }
    }
    slice.state = GetSliceState(slice.stored_state);
    return slice;
}

bool SliceEnumerator::Next() {
    const bool has_next = items_->Next();
    // Rises only when there is an item, so it stays at the last number once the end is reached.
    number_ += has_next;
    return has_next;
}

Slice SliceEnumerator::Current() {
    Slice slice = ReadSlice(*CurrentItem());
    slice.number = number_;
    slice.data_sizes = archive_.GetSliceSizes(slice.item_id);
    return slice;
}

}  // namespace ArchiveApi
