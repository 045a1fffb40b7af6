/*
 * Tests two adapters that put a random access interface over streams which can only go forwards.
 * Each adapter has a position of its own besides the place the stream beneath has reached, and the
 * tests drive the two apart to see which requests are still served. CountingStream gives bytes
 * that can be worked out from their offset, and TextStream collects what reaches it, with a full
 * stop for Close.
 */
#include "io/streams/forward_only_streams.h"

#include <gtest/gtest.h>

#include "core/file/messages.h"
#include "support/thrown_error.h"
#include "tasks/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;

// Thrown by both adapters for a position that the stream beneath has already passed.
constexpr uint32_t kNotSupported = 0x15D0016;

// A stream whose byte at n is n % 251. It fails once at `failure`.
class CountingStream final : public InputStream {
public:
    explicit CountingStream(uint64_t size, uint64_t failure = UINT64_MAX)
        : size_(size), failure_(failure) {}

    std::unique_ptr<Buffer> Read(uint64_t size) override {
        // Looked at only when a read starts, so a read that begins before `failure_` and runs
        // across it succeeds, and the next one throws.
        if (position_ >= failure_) {
            // Cleared before the throw, with `position_` unmoved, so a retry goes on from the same
            // byte.
            failure_ = UINT64_MAX;
            throw Error(Messages::DriveNotReady);
        }
        // `position_` never passes `size_`, so the difference cannot wrap; at the end it is 0 and
        // the buffer is empty.
        auto buffer = CreateUninitializedBuffer(std::min(size, size_ - position_));
        for (uint64_t i = 0; i < buffer->GetDataSize(); ++i)
            buffer->GetData()[i] = position_++ % 251;
        return buffer;
    }

private:
    const uint64_t size_;
    uint64_t failure_, position_ = 0;
};

std::shared_ptr<RandomAccessInputStream> MakeInput(uint64_t size, uint64_t failure = UINT64_MAX) {
    return CreateRandomAccessInputStreamStub(std::make_unique<CountingStream>(size, failure));
}

TEST(RandomAccessInputStreamStub, ReadsForwards) {
    const auto stream = MakeInput(400000);
    EXPECT_EQ(stream->PRead(300000, 1)->GetData()[0], 300000 % 251);
    // The positional read took the stream beneath to 300001 but left this position at 0, so the
    // plain read that follows would have to go back.
    EXPECT_EQ(stream->GetPosition(), 0u);
    EXPECT_EQ(ThrownError([&] { stream->Read(1); }).GetCode(), kNotSupported);
    stream->SetPosition(300001);
    EXPECT_EQ(stream->Read(10)->GetData()[0], 300001 % 251);
    EXPECT_EQ(stream->GetPosition(), 300011u);

    // Skipping to 500000 runs out of bytes at 400000 and is an error, while 400000 itself is the
    // end and gives an empty buffer.
    EXPECT_EQ(ThrownError([&] { stream->PRead(500000, 1); }).GetCode(), Messages::EndOfFile.code);
    EXPECT_EQ(stream->PRead(400000, 1)->GetDataSize(), 0u);
}

TEST(RandomAccessInputStreamStub, KnowsWhereItIsAfterASkipThatFailed) {
    const auto stream = MakeInput(400000, 131072);
    EXPECT_TRUE(ThrownError([&] { stream->PRead(300000, 1); }));
    // The skip has to resume from where it broke off. An adapter that had lost count of the bytes
    // already dropped would land on another byte than 300000 % 251 = 55.
    EXPECT_EQ(stream->PRead(300000, 1)->GetData()[0], 300000 % 251);
}

struct TextStream final : OutputStream {
    void Write(std::shared_ptr<Buffer> buffer) override {
        // Throws before the append, so a refused buffer leaves no trace. The first byte is read
        // without a check, so buffers must not be empty.
        if (buffer->GetData()[0] == '!') throw Error(Messages::DriveNotReady);
        text.append(reinterpret_cast<const char*>(buffer->GetData()), buffer->GetDataSize());
    }
    void Close() override { text += '.'; }
    std::string text;
};

TEST(RandomAccessOutputStreamStub, WritesAtTheEndOnly) {
    TextStream text;
    const auto stream = CreateRandomAccessOutputStreamStub(Borrow(text));
    stream->Write(ToBuffer("abc", 3));
    // Offset 3 is the end after "abc", so this is taken. The end moves to 5 but the position stays
    // at 3, which is why the next plain write is refused.
    stream->PWrite(3, ToBuffer("de", 2));
    EXPECT_EQ(stream->GetPosition(), 3u);
    EXPECT_EQ(ThrownError([&] { stream->Write(ToBuffer("x", 1)); }).GetCode(), kNotSupported);
    EXPECT_EQ(ThrownError([&] { stream->PWrite(4, ToBuffer("x", 1)); }).GetCode(), kNotSupported);
    EXPECT_EQ(ThrownError([&] { stream->Truncate(4); }).GetCode(), kNotSupported);
    // Equal to the length written so far, so there is nothing to cut.
    stream->Truncate(5);
    stream->SetPosition(5);
    stream->Write(ToBuffer("f", 1));
    stream->Close();
    EXPECT_EQ(text.text, "abcdef.");
}

TEST(RandomAccessOutputStreamStub, TakesNothingAfterAFailureOrItsEnd) {
    for (const bool fails : {true, false}) {
        TextStream text;
        const auto stream = CreateRandomAccessOutputStreamStub(Borrow(text));
        stream->Write(ToBuffer("a", 1));
        if (fails)
            EXPECT_TRUE(ThrownError([&] { stream->Write(ToBuffer("!", 1)); }));
        else
            stream->Close();
        const uint32_t invalid = Messages::ObjectInvalid.code;
        EXPECT_EQ(ThrownError([&] { stream->Write(ToBuffer("b", 1)); }).GetCode(), invalid);
        EXPECT_EQ(ThrownError([&] { stream->Close(); }).GetCode(), invalid);
        // Neither the later write nor the second Close got through to the stream, or there would
        // be a "b" or another full stop.
        EXPECT_EQ(text.text, fails ? "a" : "a.");
    }
}

}  // namespace
}  // namespace VizOdiziv
