#pragma once

#include "archive/format/units/marks.h"
#include "archive/format/units/simple_input_stream.h"
#include "archive/format/units/unit_reader.h"

// Streams over the unpacked data of units. A stream lives in two forms there:
//
//     | u32 length | data ... |                          within one unit: InputStream
//     | word | data ... |  | word | data ... |  ...      over several: SequenceInputStream
//
// The size in a word (see unit.h) is that of the data behind it in the same unit.
//
// Read and Skip give less than asked for only at the end, or before something that is damaged or
// missing. The next call then throws that, so a piece that is gone never passes for the end.
namespace ArchiveApi {

// MetadataReadError, with the position as its parameters "AbsoluteOffset" and "Offset".
Common::Error MakeMetadataReadError(UnitPosition position, Common::Here here = {});

// A place in data that was written earlier. Without a size of its unit, GetUnitSize throws
// LibraryInternalError.
std::shared_ptr<Mark> MakeInputMark(UnitPosition position, uint32_t unit_size = ~uint32_t{0});

// A window over the data of one unit. Copies are cheap, and read on their own. What a function
// gives as a stream is null when that would be empty.
class InputStream final : public SimpleInputStream {
public:
    InputStream(InputStreamManager& manager, UnitPosition start, uint32_t size)
        : manager_(&manager), start_(start), size_(size) {}
    // The stream whose length stands at this position. Throws MetadataReadError when it can't be
    // read.
    static std::unique_ptr<InputStream> CreateInstance(InputStreamManager& manager,
                                                       UnitPosition position);

    size_t Read(void* buffer, size_t size) override;
    uint64_t Skip(uint64_t size) override;
    Common::Error GetError() override;  // UnexpectedEndOfStream at the end

    bool IsAtEnd() const { return current_ >= size_; }
    uint32_t GetSize() const { return size_; }
    UnitPosition GetStartPosition() const { return start_; }
    UnitPosition GetPosition() const {
        return {start_.unit_offset, start_.offset_in_unit + current_};
    }

    // What comes next, and goes on behind it: a u32 length and so many bytes, or all that is left.
    // A length that reaches past the end throws InvalidApiUsage.
    std::unique_ptr<InputStream> SliceFromCurrent();
    std::unique_ptr<InputStream> SliceToEnd();
    // The same to read later.
    RawAccessRecord RawAccessFromCurrent();
    RawAccessRecord RawAccessToEnd();

private:
    InputStreamManager* manager_;
    UnitPosition start_;
    uint32_t size_;
    uint32_t current_ = 0;
};

// Tells where the pieces of a stream begin, each in a unit of its own.
class PositionProducer {
public:
    virtual ~PositionProducer() = default;
    virtual UnitPosition GetNextPosition() = 0;  // invalid after the last one
};

// The pieces of a stream of the data file that begins here. Where one is missing, it throws
// DataReadError after those before it.
std::unique_ptr<PositionProducer> MakeDefaultPositionProducer(InputStreamManager& manager,
                                                              UnitPosition start);

constexpr uint64_t kNoLimit = ~uint64_t{0};

// A stream over several units.
class SequenceInputStream final : public SimpleInputStream {
public:
    // Without a limit the stream begins with the word in front of its first piece. With one it
    // begins at any byte of its data, and has so many bytes; fewer are an error.
    SequenceInputStream(InputStreamManager& manager, std::unique_ptr<PositionProducer> producer,
                        uint64_t limit = kNoLimit);

    size_t Read(void* buffer, size_t size) override { return Pass(buffer, size); }
    uint64_t Skip(uint64_t size) override { return Pass(nullptr, size); }
    Common::Error GetError() override;  // UnexpectedEndOfStream at the end

    // Of the next byte; at the end that behind the last one, if there was any.
    UnitPosition GetPosition() const { return position_; }

    // The next bytes, which must lie in one unit, else InvalidApiUsage is thrown; and goes on
    // behind them. Null for none. Their length is given, or stands in front as a u32.
    std::unique_ptr<InputStream> SliceFromCurrent(uint32_t size);
    std::unique_ptr<InputStream> SliceFromCurrent();

private:
    void FindNextByte();
    void OpenPiece(UnitPosition start);
    uint64_t Pass(void* buffer, uint64_t size);  // skips without a buffer

    InputStreamManager& manager_;
    std::unique_ptr<PositionProducer> producer_;
    UnitPosition position_;
    uint32_t left_in_unit_ = 0;
    const bool is_limited_;
    uint64_t left_;        // 0 at the end
    Common::Error error_;  // what keeps the stream from going on
};

}  // namespace ArchiveApi
