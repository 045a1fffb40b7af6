/*
 * Takes a stack trace from within a call of the C++ library, which gives one frame with a known
 * name, and checks the columns of its line and the limit of 32 lines.
 */
#include "core/common/stack_trace.h"

#include <gmock/gmock.h>

#include <ostream>
#include <streambuf>

namespace Common {
namespace {

using testing::Contains;
using testing::MatchesRegex;

// Dumps the stack when the C++ library calls back.
struct DumpingBuffer : std::streambuf {
    // The buffer has no room of its own, so put() ends up here at the first character. Returning 0
    // rather than EOF reports success to the stream.
    int overflow(int) override {
        lines = DumpStackTrace();
        return 0;
    }

    std::vector<std::string> lines;
};

TEST(StackTrace, NamesEachFrameInColumns) {
    DumpingBuffer buffer;
    std::ostream(&buffer).put('x');
    EXPECT_THAT(
        buffer.lines,
        Contains(MatchesRegex(
            R"(/.*libstdc\+\+[^ ]+ +\( std::ostream::put\(char\) +\+ 0x\w+ +\)  \[0x\w+\])")));
    EXPECT_LE(buffer.lines.size(), 32u);
}

}  // namespace
}  // namespace Common
