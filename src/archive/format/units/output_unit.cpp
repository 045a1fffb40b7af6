/*
 * Holds the data of one unit while it is filled, turns it into the bytes for the file, and
 * afterwards answers where a position in it lies. The buffer keeps room in front for header and
 * length, so a stored unit is finished without moving its data.
 */
#include "archive/format/units/output_unit.h"

#include <algorithm>
#include <cstring>

namespace ArchiveApi {
namespace {

constexpr size_t kDataStart = kHeaderRoom + sizeof(uint32_t);

}  // namespace

void OutputCompressionUnit::Write(const void* data, size_t size) {
    const size_t end = kDataStart + size_ + size;
    // The buffer's size is only its capacity; size_ tells how much is data. Doubling keeps many
    // small writes cheap.
    if (buffer_.size() < end) buffer_.resize(std::max(end, 2 * buffer_.size()));
    size_ += size;
    WriteTo(size_ - size, data, size);
}

void OutputCompressionUnit::WriteTo(uint32_t position, const void* data, size_t size) {
    if (size != 0) std::memcpy(&buffer_[kDataStart + position], data, size);
}

// The container's size before the write is where this data begins. If that is 300, position 8 here
// resolves to 308 there.
void OutputCompressionUnit::MoveTo(std::shared_ptr<OutputCompressionUnit> container) {
    offset_in_container_ = container->size_;
    container->Write(&buffer_[kDataStart], size_);
    container_ = std::move(container);
}

std::span<const uint8_t> OutputCompressionUnit::PrepareWrite(UnitCompressor& compressor,
                                                             std::vector<uint8_t>& spare,
                                                             uint32_t padding, uint16_t version) {
    // The length is packed together with the data, so it must be in place before Pack.
    std::memcpy(&buffer_[kHeaderRoom], &size_, sizeof size_);
    size_t packed_size = sizeof size_ + size_;
    if (compression_level_ != 0) {
        packed_size =
            compressor.Pack(compression_level_, {&buffer_[kHeaderRoom], packed_size}, spare);
        buffer_.swap(spare);
    }
    return FinishUnit(buffer_, packed_size, type_,
                      compression_level_ == 0 ? COMPRESSION_STORED : COMPRESSION_ZLIB, padding,
                      version);
}

// The offset is stored last: a thread that sees it in Resolve also sees the size.
void OutputCompressionUnit::SetPlace(uint64_t offset, uint32_t unit_size) {
    unit_size_ = unit_size;
    unit_offset_ = offset;
}

OutputCompressionUnit::Place OutputCompressionUnit::Resolve(uint32_t position) const {
    if (container_) return container_->Resolve(offset_in_container_ + position);
    const uint64_t offset = unit_offset_;  // before the size, which holds once there is an offset
    return {offset, offset == kNoOffset ? 0 : unit_size_, position};
}

}  // namespace ArchiveApi
