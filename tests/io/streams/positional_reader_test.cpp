/*
 * Reads ranges of a ten-digit file, first through a positional reader and then through a stream
 * laid over one range of it. Each digit equals its offset, so the expected texts show which bytes
 * were read. The reader cuts a range at the end of the file, whereas the stream treats a file that
 * ends inside its range as an error.
 */
#include "io/streams/positional_reader.h"

#include <gtest/gtest.h>

#include "support/file_driver.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

std::string ToText(const std::unique_ptr<Buffer>& buffer) {
    return {reinterpret_cast<const char*>(buffer->GetData()), buffer->GetDataSize()};
}

std::shared_ptr<PositionalReader> ReadDigits() {
    return CreatePositionalReaderOverFile(MakePlainFile("0123456789"));
}

TEST(PositionalReader, GivesWhatTheFileHasOfARange) {
    const auto reader = ReadDigits();
    // Each range is a position and a size. {8, UINT64_MAX} must stop at the end although the sum
    // of the two overflows, and {10, 1} starts right at the end.
    const struct {
        BlockRange range;
        std::string expected;
    } cases[] = {
        {{2, 3}, "234"}, {{8, UINT64_MAX}, "89"}, {{10, 1}, ""}, {{UINT64_MAX, 5}, ""},
        {{4, 0}, ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ToText(reader->ReadBlock(u"", c.range)), c.expected) << c.range.Position;
    EXPECT_EQ(reader->GetSize(u""), 10u);
}

TEST(StreamOverPositionalReader, MovesInsideItsRange) {
    const auto stream = CreateStreamOverPositionalReader(ReadDigits(), u"", {3, 5});
    EXPECT_EQ(ToText(stream->Read(2)), "34");
    // Offset 4 in the range is offset 7 in the file, the last byte of 3 to 7. The position stays
    // at 2 for the next read.
    EXPECT_EQ(ToText(stream->PRead(4, 100)), "7");
    EXPECT_EQ(ToText(stream->Read(UINT64_MAX)), "567");
    EXPECT_EQ(ToText(stream->Read(1)), "");
    stream->SetPosition(1);
    EXPECT_EQ(ToText(stream->Read(1)), "4");
    EXPECT_EQ(stream->GetPosition(), 2u);
}

TEST(StreamOverPositionalReader, TakesNoCutFileForAWholeOne) {
    // The range promises 5 bytes from 7 but the file has 3. The first read comes back short, and
    // the next one throws because 2 promised bytes are still owed.
    const auto cut = CreateStreamOverPositionalReader(ReadDigits(), u"", {7, 5});
    EXPECT_EQ(ToText(cut->Read(5)), "789");
    EXPECT_EQ(ThrownError([&] { cut->Read(2); }).GetCode(), Messages::EndOfFile.code);

    // The range wraps round to the start of the file.
    const auto wrapped = CreateStreamOverPositionalReader(ReadDigits(), u"", {UINT64_MAX, 5});
    // UINT64_MAX + 1 wraps to 0, where the file does have bytes; they must not be given out.
    EXPECT_EQ(ThrownError([&] { wrapped->PRead(1, 2); }).GetCode(), Messages::EndOfFile.code);
}

}  // namespace
}  // namespace VizOdiziv
