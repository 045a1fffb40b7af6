/*
 * Checks the record that WriteNonresidentToStream makes of a first mark, a last mark and a number,
 * here 7. For each case the expected bytes are built with WriteValue and compared as a whole,
 * while a range that can't be stored has to throw and leave the stream empty.
 */
#include "archive/format/records/attribute_records.h"

#include <gtest/gtest.h>

#include "archive/format/units/input_streams.h"
#include "archive/format/units/marks.h"
#include "archive/format/units/output_streams.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

class ByteStream final : public SimpleOutputStream {
public:
    size_t Write(const void* data, size_t size) override {
        bytes.append(static_cast<const char*>(data), size);
        return size;
    }
    std::string bytes;
};

TEST(NonresidentPart, IsStoredWithTheUnitsUpToTheEndOfItsLastOne) {
    // Each mark made here points at offset 9 of its unit, which is the 9 expected behind the unit
    // offset in the record.
    const auto at = [](uint64_t unit, uint32_t size) { return MakeInputMark({unit, 9}, size); };
    // A span goes from the start of the first unit to the end of the last one: 0x30000 + 0x500 -
    // 0x10000 = 0x20500. Refused are an empty span, an end before the beginning, a span beyond 32
    // bits and a missing end.
    struct {
        std::shared_ptr<Mark> begin, end;
        uint32_t span;  // 0: refused
    } cases[] = {
        {at(0x10000, 0x8000), std::make_shared<EmulateEndMark>(0x30000), 0x20000},
        {at(0x10000, 0x8000), at(0x10000, 0x8000), 0x8000},
        {at(0x10000, 0x8000), std::make_shared<EmulateSummEndMark>(at(0x30000, 0x500)), 0x20500},
        {std::make_shared<BlockMark>(at(0x10000, 0x100), at(0x10100, 0x200)),
         std::make_shared<EmulateEndMark>(0x10000), 0x300},
        {at(0x10000, 0), at(0x10000, 0), 0},
        {at(0x10000, 1), at(0x8000, 1), 0},
        {at(0, 1), at(uint64_t{1} << 32, 1), 0},
        {at(0, 1), nullptr, 0},
    };
    for (const auto& c : cases) {
        ByteStream stream;
        const auto write = [&] { WriteNonresidentToStream(stream, {c.begin, c.end, 7}); };
        if (c.span == 0) {
            EXPECT_EQ(ThrownError(write).GetCode(), Messages::LibraryInternalError.code);
            EXPECT_EQ(stream.bytes, "");
            continue;
        }
        write();
        ByteStream expected;
        expected.WriteValue(c.begin->GetUnitOffset());
        for (const uint32_t value : {9u, 7u, c.span}) expected.WriteValue(value);
        EXPECT_EQ(stream.bytes, expected.bytes) << c.span;
    }
}

}  // namespace
}  // namespace ArchiveApi
