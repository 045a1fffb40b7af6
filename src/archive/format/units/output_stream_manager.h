#pragma once

#include "archive/format/units/output_streams.h"
#include "archive/format/units/unit_writer.h"

namespace ArchiveApi {

// Records of units; owns them.
class UnitInfoIterator final : public UnitsIterator {
public:
    explicit UnitInfoIterator(std::vector<CommonUnitInfo> units) : units_(std::move(units)) {}

    const CommonUnitInfo& GetCurrent() override { return units_[index_]; }
    void Next() override { ++index_; }
    bool IsValid() override { return index_ < units_.size(); }

private:
    std::vector<CommonUnitInfo> units_;
    size_t index_ = 0;
};

// Writes one file of an archive. Streams hand their units to it; they are packed and written by
// other threads. The first error is kept, and refuses all that follows.
//
// The units of a stream lie one behind the other: while a stream has several, another one that is
// closed or flushed throws LibraryInternalError. One thread at a time uses the manager and its
// streams.
//
// The destructor waits for the units under way. Small streams that are still being gathered are
// lost then: Flush before.
class OutputStreamManager {
public:
    // Units go to `offset` and on, which is where the file's position stands: at its end, when it
    // is continued. Their padding is what the file asks for, or else `usual_padding`. Throws the
    // file's error when it can't be asked. The file outlives this object, which alone uses it.
    OutputStreamManager(Common::o_file& file, uint64_t offset, uint32_t compression_level,
                        uint16_t version, uint32_t usual_padding);

    std::unique_ptr<OutputStream> CreateStream(uint32_t data_type, bool gather_small);
    // The type is BLOCK_TYPE_METADATA or BLOCK_TYPE_REVERT; others throw LibraryInternalError.
    std::unique_ptr<RandomOutputStream> CreateRandomStream(BlockType type, bool uncompressed);

    // Writes all that was closed, and waits for it. With `flush_file` it is on the disk afterwards.
    Common::Error Flush(bool flush_file);

    Common::o_file& GetFile() { return file_; }  // not while units are under way
    Common::Error GetError() { return writer_.GetError(); }

    uint32_t GetUnitCount() const { return unit_count_; }  // handed over since the last reset
    void ResetUnitCount() { unit_count_ = 0; }

    // The bytes of the streams of each data type, before they are packed.
    uint64_t GetDataSize(uint32_t data_type) const { return data_sizes_.at(data_type); }

    // The records of the data units written since the last call, and about how many bytes they
    // will take in the metadata.
    UnitInfoIterator TakeUnitInfo();
    uint64_t GetUnitInfoSize() const { return (created_units_ + 1) * sizeof(CommonUnitInfo) + 8; }

    // ---- For the streams

    std::shared_ptr<OutputCompressionUnit> CreateUnit(BlockType type, uint32_t compression_level,
                                                      uint32_t data_type);
    uint32_t GetCompressionLevel() const { return compression_level_; }
    StreamWriter& GetWriter() { return writer_; }
    Common::Error InsertUnitToQueue(std::shared_ptr<OutputCompressionUnit> unit);
    Common::Error GatherSmallUnit(OutputCompressionUnit& unit);  // takes its data
    void AddDataSize(uint32_t data_type, uint64_t size) { data_sizes_.at(data_type) += size; }

private:
    Common::Error FinishGatherUnit();

    Common::o_file& file_;
    const uint32_t compression_level_;
    StreamWriter writer_;
    std::shared_ptr<OutputCompressionUnit> gather_unit_;
    BlockType last_type_ = BLOCK_TYPE_SINGLE;  // of the units handed over
    uint32_t unit_count_ = 0;
    uint64_t created_units_ = 0;  // since the last TakeUnitInfo
    std::array<uint64_t, 2> data_sizes_{};
};

// Writes the records into units of the metadata, and each to the disk before the next:
//
//     u16 tag | u32 size of the rest | u64 first offset | u64 last offset | u32 size | units ...
//
// Throws ArchiveWriteError when the file has failed.
void WriteUnitInfoRecords(OutputStreamManager& metadata, uint16_t tag, UnitsIterator& units);

}  // namespace ArchiveApi
