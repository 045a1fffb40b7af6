#pragma once

#include "archive/format/records/attribute_records.h"
#include "archive/format/units/input_streams.h"

namespace ArchiveApi {

// The bytes of a non-resident attribute, which outlives the stream.
class NonresidentInputStream final : public SimpleInputStream {
public:
    NonresidentInputStream(InputStreamManager& data, const NonresidentAttribute& attribute);

    size_t Read(void* buffer, size_t size) override;
    uint64_t Skip(uint64_t size) override;
    Common::Error GetError() override;  // UnexpectedEndOfStream at the end

    // Goes to the last key point that is not behind this offset, or to the beginning, and gives its
    // offset.
    uint64_t SetStreamToKeyPoint(uint64_t offset);

private:
    template <class Function>
    uint64_t ForEachPiece(uint64_t size, Function function);
    void OpenPart(UnitPosition begin, uint32_t size);

    InputStreamManager& data_;
    const NonresidentAttribute& attribute_;
    size_t next_part_ = 0;
    std::unique_ptr<SequenceInputStream> part_;
};

}  // namespace ArchiveApi
