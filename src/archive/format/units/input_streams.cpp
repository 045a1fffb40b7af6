#include "archive/format/units/input_streams.h"

#include <algorithm>

#include "core/common/exception.h"

namespace ArchiveApi {
namespace {

using Common::Error;

constexpr uint32_t kWordSize = 4;

class InputMark final : public Mark {
public:
    InputMark(UnitPosition position, uint32_t unit_size)
        : position_(position), unit_size_(unit_size) {}

    bool Resolve() override { return true; }
    uint64_t GetUnitOffset() override { return position_.unit_offset; }
    uint32_t GetOffsetInUnit() override { return position_.offset_in_unit; }
    uint32_t GetUnitSize() override {
        if (unit_size_ == ~uint32_t{0}) throw Error(Messages::LibraryInternalError);
        return unit_size_;
    }

private:
    const UnitPosition position_;
    const uint32_t unit_size_;
};

std::unique_ptr<InputStream> MakeSlice(const RawAccessRecord& record) {
    if (record.size == 0) return {};
    return std::make_unique<InputStream>(*record.manager, record.position, record.size);
}

// The units of one stream lie one behind the other, and their types tell where it ends.
class DefaultPositionProducer final : public PositionProducer {
public:
    DefaultPositionProducer(InputStreamManager& manager, UnitPosition start)
        : manager_(manager), next_(start) {}

    UnitPosition GetNextPosition() override;

private:
    InputStreamManager& manager_;
    UnitPosition next_;
    Error missing_;  // what to say of the unit behind the last one, which should go on
};

UnitPosition DefaultPositionProducer::GetNextPosition() {
    Common::ThrowIfError(missing_);
    const UnitPosition current = next_;
    if (!current.IsValid()) return current;
    const uint64_t size = manager_.GetUnitSize(current.unit_offset);
    if (size == 0) throw Error(Messages::DataReadError).With("CurrentOffset", current.unit_offset);
    const uint8_t type = manager_.GetBlockTypeAt(current.unit_offset);
    if (type == BLOCK_TYPE_SINGLE || type == BLOCK_TYPE_LAST || type == BLOCK_TYPE_GATHERED) {
        next_ = {};
        return current;
    }

    const uint64_t next_offset = RoundUp(current.unit_offset + size, manager_.GetPaddingSize());
    const UnitState state = manager_.GetUnitState(next_offset, CHECK_END);
    const bool is_unit = state == UNIT_VALID || state == UNIT_LISTED;
    const uint8_t next_type = is_unit ? manager_.GetBlockTypeAt(next_offset) : 0;
    const bool is_filler = type == BLOCK_TYPE_FILLER || type == BLOCK_TYPE_FILLER_NEXT;
    const bool goes_on = is_filler ? next_type == BLOCK_TYPE_FILLER_NEXT
                                   : next_type == BLOCK_TYPE_MIDDLE || next_type == BLOCK_TYPE_LAST;
    next_ = goes_on ? UnitPosition{next_offset, 0} : UnitPosition();
    if (!goes_on && !is_filler)
        missing_ = Error(Messages::DataReadError)
                       .With("CurrentBlockType", type)
                       .With("CurrentOffset", current.unit_offset)
                       .With("NextBlockType", next_type)
                       .With("NextOffset", next_offset);
    return current;
}

}  // namespace

Error MakeMetadataReadError(UnitPosition position, Common::Here here) {
    return Error(Common::RaisedText(Messages::MetadataReadError, here))
        .With("AbsoluteOffset", position.unit_offset)
        .With("Offset", position.offset_in_unit);
}

std::shared_ptr<Mark> MakeInputMark(UnitPosition position, uint32_t unit_size) {
    return std::make_shared<InputMark>(position, unit_size);
}

std::unique_ptr<PositionProducer> MakeDefaultPositionProducer(InputStreamManager& manager,
                                                              UnitPosition start) {
    return std::make_unique<DefaultPositionProducer>(manager, start);
}

// ---- InputStream

std::unique_ptr<InputStream> InputStream::CreateInstance(InputStreamManager& manager,
                                                         UnitPosition position) {
    uint32_t size;
    if (manager.ReadAt(position, &size, sizeof size) != sizeof size ||
        position.offset_in_unit + sizeof size + size >
            manager.GetUnpackedSize(position.unit_offset))
        throw MakeMetadataReadError(position);
    position.offset_in_unit += sizeof size;
    return std::make_unique<InputStream>(manager, position, size);
}

size_t InputStream::Read(void* buffer, size_t size) {
    size = std::min<size_t>(size, size_ - current_);
    if (size == 0) return 0;
    const UnitPosition position = GetPosition();
    if (manager_->ReadAt(position, buffer, size) != size) throw MakeMetadataReadError(position);
    current_ += size;
    return size;
}

uint64_t InputStream::Skip(uint64_t size) {
    size = std::min<uint64_t>(size, size_ - current_);
    current_ += size;
    return size;
}

Error InputStream::GetError() {
    return IsAtEnd() ? Error(Messages::UnexpectedEndOfStream) : Error();
}

std::unique_ptr<InputStream> InputStream::SliceFromCurrent() {
    return MakeSlice(RawAccessFromCurrent());
}

std::unique_ptr<InputStream> InputStream::SliceToEnd() { return MakeSlice(RawAccessToEnd()); }

RawAccessRecord InputStream::RawAccessFromCurrent() {
    const uint32_t size = ReadExact<uint32_t>(*this);
    if (size > size_ - current_) throw Error(Messages::InvalidApiUsage);
    const RawAccessRecord record{manager_, GetPosition(), size};
    current_ += size;
    return record;
}

RawAccessRecord InputStream::RawAccessToEnd() {
    const RawAccessRecord record{manager_, GetPosition(), size_ - current_};
    current_ = size_;
    return record;
}

// ---- SequenceInputStream

SequenceInputStream::SequenceInputStream(InputStreamManager& manager,
                                         std::unique_ptr<PositionProducer> producer, uint64_t limit)
    : manager_(manager),
      producer_(std::move(producer)),
      is_limited_(limit != kNoLimit),
      left_(limit) {
    try {
        FindNextByte();
    } catch (const Error& error) {
        error_ = error;
    }
}

void SequenceInputStream::FindNextByte() {
    while (left_in_unit_ == 0 && left_ > 0) {
        const UnitPosition start = producer_->GetNextPosition();
        if (start.IsValid()) {
            OpenPiece(start);
        } else if (is_limited_) {
            throw Error(Messages::StreamTooShort);
        } else {
            left_ = 0;
        }
    }
}

void SequenceInputStream::OpenPiece(UnitPosition start) {
    const bool is_first = !position_.IsValid();
    // Only the last piece may end before its unit does.
    if (!is_first && position_.offset_in_unit < manager_.GetUnpackedSize(position_.unit_offset))
        throw Error(Messages::DataReadError);
    if (is_limited_) {
        if (!is_first) start.offset_in_unit += kWordSize;
        const uint32_t unpacked_size = manager_.GetUnpackedSize(start.unit_offset);
        if (start.offset_in_unit > unpacked_size) throw Error(Messages::DataReadError);
        left_in_unit_ = unpacked_size - start.offset_in_unit;
    } else {
        uint32_t word;
        if (manager_.ReadAt(start, &word, kWordSize) != kWordSize)
            throw Error(Messages::DataReadError);
        start.offset_in_unit += kWordSize;
        left_in_unit_ = GetPackedSize(word);
    }
    position_ = start;
}

uint64_t SequenceInputStream::Pass(void* buffer, uint64_t size) {
    uint64_t done = 0;
    try {
        while (done < size && left_ > 0 && !error_) {
            const uint32_t part = std::min({uint64_t{left_in_unit_}, left_, size - done});
            if (buffer &&
                manager_.ReadAt(position_, static_cast<uint8_t*>(buffer) + done, part) != part)
                throw Error(Messages::DataReadError);
            position_.offset_in_unit += part;
            left_in_unit_ -= part;
            if (is_limited_) left_ -= part;
            done += part;
            FindNextByte();
        }
    } catch (const Error& error) {
        error_ = error;
    }
    if (done == 0 && size > 0) Common::ThrowIfError(error_);
    return done;
}

Error SequenceInputStream::GetError() {
    return left_ == 0 ? Error(Messages::UnexpectedEndOfStream) : error_;
}

std::unique_ptr<InputStream> SequenceInputStream::SliceFromCurrent(uint32_t size) {
    if (size == 0) return {};
    Common::ThrowIfError(error_);
    if (size > std::min<uint64_t>(left_in_unit_, left_)) throw Error(Messages::InvalidApiUsage);
    auto slice = std::make_unique<InputStream>(manager_, position_, size);
    Skip(size);
    return slice;
}

std::unique_ptr<InputStream> SequenceInputStream::SliceFromCurrent() {
    return SliceFromCurrent(ReadExact<uint32_t>(*this));
}

}  // namespace ArchiveApi
