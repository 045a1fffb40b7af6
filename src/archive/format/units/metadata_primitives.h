#pragma once

#include <algorithm>
#include <ranges>
#include <vector>

#include "archive/format/units/input_streams.h"

// What the records of the metadata are made of: blocks with their length in front, and sorted
// arrays of small records, which stay in their unit and are searched there.
namespace ArchiveApi {

class RandomOutputStream;

// ---- Blocks: u32 length | data ...

// What is written to the stream while this object lives becomes a block. They may nest.
class SizedBlockWriter {
public:
    explicit SizedBlockWriter(RandomOutputStream& stream);
    ~SizedBlockWriter();
    SizedBlockWriter(const SizedBlockWriter&) = delete;

private:
    RandomOutputStream& stream_;
    const uint32_t start_;
};

// Throws ArchiveReadError when the block is cut.
void SkipSizedBlock(SimpleInputStream& stream);

// Reads a block into a record: a shorter one leaves zeros at its end, the rest of a longer one is
// skipped.
void ReadSizedStruct(SimpleInputStream& stream, void* record, size_t size);
template <class T>
T ReadSizedStruct(SimpleInputStream& stream) {
    static_assert(std::is_trivially_copyable_v<T>);
    T record;
    ReadSizedStruct(stream, &record, sizeof record);
    return record;
}

// ---- Arrays

#pragma pack(push, 1)
struct IdPair {
    uint64_t first, second;
    auto operator<=>(const IdPair&) const = default;
};
struct IdAndPosition {
    uint64_t first;
    uint64_t unit_offset;
    uint32_t offset_in_unit;
};
struct IdAndOffset {
    uint64_t first;
    uint32_t offset_in_unit;
};
#pragma pack(pop)

// Copies a part of such bytes. Throws MetadataReadError when they are not all there.
void ReadRawAccess(const RawAccessRecord& source, uint64_t offset, void* buffer, size_t size);

// Records in the data of one unit, sorted by their first number. An incomplete one at the end does
// not count. Any number of threads may read.
template <class T>
class StoredArray {
public:
    StoredArray() = default;
    explicit StoredArray(const RawAccessRecord& records) : records_(records) {}

    uint32_t GetCount() const { return records_.size / sizeof(T); }

    // These throw MetadataReadError for what can't be read.
    T Read(uint32_t index) const { return ReadStart<T>(index); }
    std::vector<T> Load() const {
        std::vector<T> all(GetCount());
        if (!all.empty()) ReadRawAccess(records_, 0, all.data(), all.size() * sizeof(T));
        return all;
    }

    // The index of the first record whose number is not below the key, and those of all records
    // that have it.
    uint32_t LowerBound(uint64_t key) const { return *EqualRange(key).begin(); }
    std::ranges::iota_view<uint32_t, uint32_t> EqualRange(uint64_t key) const {
        const auto found =
            std::ranges::equal_range(std::views::iota(uint32_t{0}, GetCount()), key, {},
                                     [this](uint32_t index) { return ReadStart<uint64_t>(index); });
        return {*found.begin(), *found.end()};
    }

private:
    template <class Start>
    Start ReadStart(uint32_t index) const {
        Start start;
        ReadRawAccess(records_, uint64_t{index} * sizeof(T), &start, sizeof start);
        return start;
    }

    RawAccessRecord records_;
};

}  // namespace ArchiveApi
