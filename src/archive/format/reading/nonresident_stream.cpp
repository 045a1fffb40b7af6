/*
 * Reads an attribute that is stored in parts as one run of bytes. `Read` and `Skip` share a loop
 * that uses up the open part, then opens the next, so `part_` and `next_part_` together are the
 * position. `SetStreamToKeyPoint` sets both anew, and may begin in the middle of a part.
 */
#include "archive/format/reading/nonresident_stream.h"

namespace ArchiveApi {

NonresidentInputStream::NonresidentInputStream(InputStreamManager& data,
                                               const NonresidentAttribute& attribute)
    : data_(data), attribute_(attribute) {}

void NonresidentInputStream::OpenPart(UnitPosition begin, uint32_t size) {
    part_ = std::make_unique<SequenceInputStream>(data_, MakeDefaultPositionProducer(data_, begin),
                                                  size);
}

// Calls the function, which gives how much it did, for one part after the other. What comes before
// damage counts; the next call meets the damage again.
template <class Function>
uint64_t NonresidentInputStream::ForEachPiece(uint64_t size, Function function) {
    uint64_t done = 0;
    try {
        while (done < size) {
            const uint64_t count = part_ ? function(*part_, done) : 0;
            done += count;
            // A count of 0 means that the open part is used up, or that none is open. Then the
            // next one is taken; empty parts open no stream and are passed over.
            if (count > 0) continue;
            if (next_part_ == attribute_.parts.size()) break;
            const NonresidentPart& part = attribute_.parts[next_part_++];
            part_.reset();
            if (part.size > 0)
                OpenPart({part.begin->GetUnitOffset(), part.begin->GetOffsetInUnit()}, part.size);
        }
    } catch (const Common::Error&) {
        if (done == 0) throw;
    }
    return done;
}

size_t NonresidentInputStream::Read(void* buffer, size_t size) {
    return ForEachPiece(size, [&](SequenceInputStream& part, uint64_t done) {
        return part.Read(static_cast<uint8_t*>(buffer) + done, size - done);
    });
}

uint64_t NonresidentInputStream::Skip(uint64_t size) {
    return ForEachPiece(
        size, [&](SequenceInputStream& part, uint64_t done) { return part.Skip(size - done); });
}

Common::Error NonresidentInputStream::GetError() {
    return Common::Error(Messages::UnexpectedEndOfStream);
}

uint64_t NonresidentInputStream::SetStreamToKeyPoint(uint64_t offset) {
    part_.reset();
    next_part_ = 0;
    // The first key point behind the offset, so the one before it is wanted. With key points at
    // 1000 and 5000, offset 4000 leads to 1000.
    auto key_point = attribute_.key_points.upper_bound(offset);
    if (offset == 0 || key_point == attribute_.key_points.begin()) return 0;
    --key_point;

    const uint64_t start = key_point->first;
    Mark& mark = *key_point->second;
    uint64_t part_end = 0;
    while (next_part_ != attribute_.parts.size()) {
        part_end += attribute_.parts[next_part_++].size;
        // A key point right at the end of a part belongs to the next one. With parts of 800 and
        // 700 bytes and a start of 1000, the second is opened at the mark, for the 1500 - 1000 =
        // 500 bytes left of it.
        if (part_end <= start) continue;
        OpenPart({mark.GetUnitOffset(), mark.GetOffsetInUnit()}, part_end - start);
        break;
    }
    return start;
}

}  // namespace ArchiveApi
