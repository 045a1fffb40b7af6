#pragma once

#include <atomic>
#include <memory>

#include "archive/format/units/compress.h"

namespace ArchiveApi {

// How much data a unit takes before it is written and the next one begins.
constexpr uint32_t kFullUnitSize = 2'080'561;

// Room for a full unit, before and after it is packed.
constexpr size_t kUnitBufferSize = 0x200000;

// A unit on its way into the file. The thread that owns its stream fills it, one of the pool packs
// it, and that of its file writes it. From then on it has no data, but tells the marks in it where
// it lies.
class OutputCompressionUnit {
public:
    // The buffer may have any size and contents.
    OutputCompressionUnit(BlockType type, uint32_t compression_level, uint32_t data_type,
                          std::vector<uint8_t> buffer)
        : type_(type),
          compression_level_(compression_level),
          data_type_(data_type),
          buffer_(std::move(buffer)) {}

    // ---- Filling

    void Write(const void* data, size_t size);                       // at the end
    void WriteTo(uint32_t position, const void* data, size_t size);  // over what is there
    void RemoveLast(uint32_t size) { size_ -= size; }

    // Appends the data to a unit for several streams. Marks then refer to that one.
    void MoveTo(std::shared_ptr<OutputCompressionUnit> container);

    BlockType GetType() const { return type_; }
    void SetType(BlockType type) { type_ = type; }
    uint32_t GetDataType() const { return data_type_; }
    uint32_t GetSize() const { return size_; }  // of the data

    // ---- Writing

    // Gives the bytes for the file, which lie in the unit's buffer. `spare` is another buffer; the
    // two may be exchanged.
    std::span<const uint8_t> PrepareWrite(UnitCompressor& compressor, std::vector<uint8_t>& spare,
                                          uint32_t padding, uint16_t version);
    size_t GetBufferSize() const { return buffer_.size(); }
    std::vector<uint8_t> TakeBuffer() { return std::exchange(buffer_, {}); }
    void SetPlace(uint64_t offset, uint32_t unit_size);

    // ---- Where a place in the data lies

    struct Place {
        uint64_t unit_offset;  // kNoOffset: not written yet
        uint32_t unit_size, offset_in_unit;
    };
    Place Resolve(uint32_t position) const;

private:
    BlockType type_;
    const uint32_t compression_level_, data_type_;
    std::vector<uint8_t> buffer_;  // room for the header | u32 length | data
    uint32_t size_ = 0;

    std::atomic<uint64_t> unit_offset_ = kNoOffset;  // set last
    uint32_t unit_size_ = 0;
    std::shared_ptr<const OutputCompressionUnit> container_;
    uint32_t offset_in_container_ = 0;
};

}  // namespace ArchiveApi
