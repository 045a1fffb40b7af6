/*
 * Cuts what is written to a stream into units and hands them to the manager on their way to the
 * file. A sub-stream's bytes go through its stream into the current unit, behind a word that is
 * first written as zero and gets its count when the portion ends, at the close of the sub-stream
 * or at the change to the next unit. A mark holds a unit and a position in it, and gives an offset
 * only once that unit has its place in the file. Metadata is built in one unit instead, whose word
 * Flush fills in.
 */
#include "archive/format/units/output_streams.h"

#include <algorithm>

#include "archive/format/messages.h"
#include "archive/format/units/output_stream_manager.h"

namespace ArchiveApi {
namespace {

using Common::Error;

constexpr uint32_t kWordSize = 4;

// The count needs all bytes of the portion to be there: with the word at 100 and a unit size of
// 154, it is 50.
void WriteWord(OutputCompressionUnit& unit, uint32_t position, BlockType type) {
    const uint32_t word = PackSizeAndType(type, 0, unit.GetSize() - position - kWordSize);
    unit.WriteTo(position, &word, sizeof word);
}

// Shares the unit, so the place can still be looked up when the stream has let go of it.
class OutputMark final : public Mark {
public:
    OutputMark(std::shared_ptr<const OutputCompressionUnit> unit, uint32_t position)
        : unit_(std::move(unit)), position_(position) {}

    bool Resolve() override { return unit_->Resolve(position_).unit_offset != kNoOffset; }
    uint64_t GetUnitOffset() override { return GetPlace().unit_offset; }
    uint32_t GetUnitSize() override { return GetPlace().unit_size; }
    uint32_t GetOffsetInUnit() override { return GetPlace().offset_in_unit; }

private:
    // Throws while the unit has no offset, so the getters may be used only after Resolve has given
    // true.
    OutputCompressionUnit::Place GetPlace(Common::Here here = {}) const {
        const auto place = unit_->Resolve(position_);
        if (place.unit_offset == kNoOffset)
            throw Error(Common::RaisedText(Messages::LibraryInternalError, here));
        return place;
    }

    const std::shared_ptr<const OutputCompressionUnit> unit_;
    const uint32_t position_;
};

}  // namespace

// ---- Streams

OutputStream::OutputStream(OutputStreamManager& manager, uint32_t data_type, bool gather_small)
    : manager_(manager),
      data_type_(data_type),
      gather_small_(gather_small),
      unit_(manager.CreateUnit(BLOCK_TYPE_SINGLE, manager.GetCompressionLevel(), data_type)) {}

std::unique_ptr<OutputSubStream> OutputStream::CreateSubStream() {
    BeginPortion();
    // The word alone can fill the unit, as from 2'080'557 bytes to 2'080'561. The sub-stream then
    // starts in the next unit with a word of its own, and the one here gets the count 0.
    if (GetUnit().GetSize() >= kFullUnitSize) StartNextUnit();
    return std::make_unique<OutputSubStream>(*this);
}

std::shared_ptr<Mark> OutputStream::GetMark() const {
    return std::make_shared<OutputMark>(unit_, GetUnit().GetSize());
}

OutputCompressionUnit& OutputStream::GetUnit() const {
    if (!unit_) throw Error(Messages::InvalidApiUsage);
    return *unit_;
}

// A unit that has become full gives way at once, so that a mark taken then lies in the next one.
size_t OutputStream::Write(const void* data, size_t size) {
    // Where a sub-stream begins at the very end of a unit, the unit takes so much of it, with the
    // word.
    constexpr uint32_t kLeastPortion = 20;

    GetUnit();
    if (manager_.GetError()) return 0;
    size_t written = 0;
    while (written < size) {
        // A word at 2'080'550 moves the limit to 2'080'570, so 16 bytes may follow it here. The
        // unit is below the full size whenever the loop gets here, so the subtraction can't wrap.
        const uint32_t limit = std::max(kFullUnitSize, header_position_ + kLeastPortion);
        const size_t count = std::min<size_t>(size - written, limit - unit_->GetSize());
        unit_->Write(static_cast<const uint8_t*>(data) + written, count);
        written += count;
        if (unit_->GetSize() >= kFullUnitSize && !StartNextUnit()) break;
    }
    return written;
}

// Stops at the current word, so neither it nor the sub-streams before it are touched: with the
// word at 100 and a size of 154, a request for 80 takes back 50.
uint32_t OutputStream::RemoveLast(uint32_t size) {
    const uint32_t count = std::min(size, GetUnit().GetSize() - header_position_ - kWordSize);
    unit_->RemoveLast(count);
    return count;
}

void OutputStream::BeginPortion() {
    header_position_ = GetUnit().GetSize();
    constexpr uint32_t kNoWord = 0;
    unit_->Write(&kNoWord, sizeof kNoWord);
}

void OutputStream::EndPortion() {
    // A sub-stream may be destroyed after its stream was closed, and then there is no unit to
    // write to.
    if (unit_) WriteWord(*unit_, header_position_, BLOCK_TYPE_MIDDLE);
}

bool OutputStream::StartNextUnit() {
    // Must come before the exchange, since it needs the old unit together with the word's position
    // in it.
    EndPortion();
    // The new unit starts as the last one and is changed only if another follows. Three units so
    // become FIRST, MIDDLE, LAST.
    unit_->SetType(unit_->GetType() == BLOCK_TYPE_SINGLE ? BLOCK_TYPE_FIRST : BLOCK_TYPE_MIDDLE);
    const auto full = std::exchange(
        unit_, manager_.CreateUnit(BLOCK_TYPE_LAST, manager_.GetCompressionLevel(), data_type_));
    // Done before the hand-over, so the stream has a unit with a word in it even when that fails.
    BeginPortion();
    return HandOver(full);
}

bool OutputStream::HandOver(const std::shared_ptr<OutputCompressionUnit>& unit) {
    constexpr uint32_t kSmallUnitLimit = 0x40000;
    const uint32_t size = unit->GetSize();
    Error error;
    // Only a whole stream may be gathered, as the units of a longer one need their own types. One
    // of exactly 0x40000 bytes is queued by itself.
    if (gather_small_ && unit->GetType() == BLOCK_TYPE_SINGLE && size < kSmallUnitLimit)
        error = manager_.GatherSmallUnit(*unit);
    else
        error = manager_.InsertUnitToQueue(unit);
    if (error) return false;
    // Counts the words as well as the data, and only for units that were accepted.
    manager_.AddDataSize(data_type_, size);
    return true;
}

// On failure the unit is kept and the stream stays open. A second call after success does nothing
// and gives true.
bool OutputStream::Close() {
    if (!unit_) return true;
    if (manager_.GetError()) return false;
    // Each sub-stream writes a word, so this is a stream that never had one. It leaves no unit in
    // the file.
    if (unit_->GetSize() == 0)
        manager_.GetWriter().GetPool().ReturnBuffer(unit_->TakeBuffer());
    else if (!HandOver(unit_))
        return false;
    unit_.reset();
    return true;
}

// ---- Sub-streams

OutputStream& OutputSubStream::GetStream() const {
    if (!stream_) throw Error(Messages::InvalidApiUsage);
    return *stream_;
}

size_t OutputSubStream::Write(const void* data, size_t size) {
    return GetStream().Write(data, size);
}

uint32_t OutputSubStream::RemoveLast(uint32_t size) { return GetStream().RemoveLast(size); }

std::shared_ptr<Mark> OutputSubStream::GetMark() const { return GetStream().GetMark(); }

void OutputSubStream::Close() {
    // The pointer is cleared first, so the destructor does nothing after an explicit Close.
    if (stream_) std::exchange(stream_, nullptr)->EndPortion();
}

// ---- Metadata

uint64_t FlushOffsetHolder::GetOffset() const {
    // Without the wait, a unit still in the queue would look like one that can't be written.
    writer_.WaitFor(*unit_);
    const uint64_t offset = unit_->Resolve(0).unit_offset;
    return offset == kNoOffset ? 0 : offset;
}

bool FlushOffsetHolder::IsStreamHealthy() const { return !writer_.GetError(); }

RandomOutputStream::RandomOutputStream(OutputStreamManager& manager, BlockType type,
                                       uint32_t compression_level)
    : manager_(manager),
      unit_(manager.CreateUnit(type, compression_level, TYPE_DATA_NON_RESIDENT)) {
    // Keeps the place of the word for Flush, so the first position a caller gets is 4.
    Reserve(kWordSize);
}

OutputCompressionUnit& RandomOutputStream::GetUnit() const {
    if (!unit_) throw Error(Messages::LibraryInternalError);
    return *unit_;
}

size_t RandomOutputStream::Write(const void* data, size_t size) {
    GetUnit().Write(data, size);
    return size;
}

void RandomOutputStream::WriteTo(uint32_t position, const void* data, size_t size) {
    // Comparing with the rest avoids a sum that could overflow. At a size of 12, two bytes at
    // position 10 pass and three throw.
    if (position > GetPosition() || size > GetPosition() - position)
        throw Error(Messages::LibraryInternalError);
    unit_->WriteTo(position, data, size);
}

uint32_t RandomOutputStream::Reserve(uint32_t size) {
    const uint32_t position = GetPosition();
    for (uint32_t left = size; left > 0; --left) WriteValue<uint8_t>(0);
    return position;
}

uint32_t RandomOutputStream::GetPosition() const { return GetUnit().GetSize(); }

FlushOffsetHolder RandomOutputStream::Flush() {
    constexpr uint32_t kMostSize = 0x800000;
    const uint32_t size = GetUnit().GetSize();
    // The size includes the word; exactly 8 MiB still passes.
    if (size > kMostSize) throw Error(Messages::BlockTooBig).With("size", size);
    WriteWord(*unit_, 0, unit_->GetType());
    const Error error = manager_.InsertUnitToQueue(unit_);
    if (error) throw Error(Messages::ArchiveWriteError).AddReason(error);
    // The holder takes over the unit to ask it for its place, and the null left here makes later
    // calls throw.
    return FlushOffsetHolder(manager_.GetWriter(), std::exchange(unit_, nullptr));
}

}  // namespace ArchiveApi
