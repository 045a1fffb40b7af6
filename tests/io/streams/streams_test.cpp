/*
 * Tests the streams over files and buffers, the files over streams, and the copying between them.
 * SlowFile and NotingFile stand at the ends: one gives short reads and can fail, the other records
 * writes, flushes and its own destruction in a list that outlives it. The order of those notes
 * shows what a stream does to its file and when it lets go of it. Errors are checked at two
 * levels, the code that the stream or file reports and the reason wrapped inside it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "core/file/memory_file.h"
#include "io/streams/copy_stream.h"
#include "io/streams/files_over_streams.h"
#include "io/streams/input_streams.h"
#include "io/streams/output_streams.h"
#include "support/file_driver.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using testing::ElementsAre;

const std::string kDigits = "0123456789";

std::string ToText(Buffer& buffer) {
    return {reinterpret_cast<const char*>(buffer.GetData()), buffer.GetDataSize()};
}

std::unique_ptr<Buffer> ToBuffer(const std::string& text) {
    return VizOdiziv::ToBuffer(text.data(), text.size());
}

TEST(InputStreams, GiveNothingFromImpossiblePositions) {
    const auto over_file = CreateInputStreamOverRiFile(MakePlainFile(kDigits));
    const auto over_buffer = CreateInputStreamOverBuffer(ToBuffer(kDigits));
    for (auto* const stream : {over_file.get(), over_buffer.get()}) {
        stream->SetPosition(4);
        // The first offset is just past the last digit and the second far beyond it. Both give an
        // empty buffer and leave the position at 4.
        for (const uint64_t offset : {uint64_t{10}, uint64_t{1} << 40})
            EXPECT_EQ(stream->PRead(offset, 5)->GetDataSize(), 0u);
        EXPECT_EQ(stream->GetPosition(), 4u);
    }
    // A buffer has nothing to seek, so even this offset is merely past the end. The file cannot
    // seek there, and the stream throws its own error with the file's as the reason.
    EXPECT_EQ(over_buffer->PRead(UINT64_MAX, 5)->GetDataSize(), 0u);
    const Error error = ThrownError([&] { over_file->PRead(UINT64_MAX, 5); });
    EXPECT_EQ(error.GetCode(), 0x15D0012u);
    EXPECT_EQ(error.GetReason().GetCode(), Messages::CannotSeekFile.code);
    // The failed positional read left the stream at 4, so 6 of the 9 bytes asked for are there.
    EXPECT_EQ(ToText(*over_file->Read(9)), "456789");
}

// Gives the digits, three at a time.
class SlowFile final : public Common::memory_reader<Common::ri_file> {
public:
    void Read(void* buffer, size_t size, size_t& count) override {
        // Thrown as a plain exception rather than set as the file's error, so a stream that
        // restores its position only after file errors would be caught.
        if (lacks_memory) throw std::bad_alloc();
        memory_reader::Read(buffer, std::min<size_t>(size, 3), count);
    }

    bool lacks_memory = false;

private:
    std::span<const char> GetBytes() const override { return kDigits; }
};

TEST(InputStreams, KeepTheirPositionWhateverAPositionalReadThrows) {
    SlowFile file;
    const auto stream = CreateInputStreamOverRiFile(Borrow(file));
    stream->SetPosition(4);
    file.lacks_memory = true;
    EXPECT_THROW(stream->PRead(1, 2), std::bad_alloc);
    EXPECT_EQ(stream->GetPosition(), 4u);
}

TEST(InputStreams, TakeTheErrorOfTheirFile) {
    SlowFile file;
    const auto stream = CreateInputStreamOverIFile(Borrow(file));
    file.SetError(Error(Messages::EndOfFile));  // how some files report the end
    // EndOfFile set on the file counts as an ordinary end and gives an empty buffer; the other
    // error set below is thrown.
    EXPECT_EQ(stream->Read(100)->GetDataSize(), 0u);
    file.SetError(Error(Messages::DriveNotReady));
    EXPECT_EQ(ThrownError([&] { stream->Read(1); }).GetCode(), 0x15D0012u);
    // Neither call above consumed a byte or left its error behind. One read of the stream passes
    // on one short read of the file and does not go on to fill the 100 bytes.
    EXPECT_EQ(ToText(*stream->Read(100)), "012");
}

// Through one stream, or through two over one file that share a mutex.
TEST(InputStreams, MayBeReadByThreads) {
    std::string text;
    // The bytes repeat only after 256, so a read at a slightly wrong offset gives a different
    // text.
    for (int i = 0; i < 1000; ++i) text += static_cast<char>(i);
    const std::shared_ptr<Common::ri_file> file = MakePlainFile(text);
    // One thread takes the even offsets and the other the odd ones. Near the end `substr` shortens
    // the expected text just as the stream shortens its read, for example to 2 bytes at 998.
    const auto read = [&](RandomAccessInputStream& stream, int start) {
        for (int i = start; i < 1000; i += 2)
            ASSERT_EQ(ToText(*stream.PRead(i, 7)), text.substr(i, 7));
    };
    const auto read_both = [&](RandomAccessInputStream& first, RandomAccessInputStream& second) {
        std::thread other([&] { read(first, 0); });
        read(second, 1);
        other.join();
    };
    const auto stream = CreateInputStreamOverRiFile(file);
    read_both(*stream, *stream);

    // Both streams move the position of one file. With a mutex each, one thread could seek between
    // the other's seek and its read.
    const auto mutex = std::make_shared<Common::Mutex>();
    const auto wrap = [&] {
        return CreateThreadSafeRandomAccessInputStream(CreateInputStreamOverRiFile(file), mutex);
    };
    // The two temporary streams live until the end of this statement, and `read_both` joins its
    // thread before that.
    read_both(*wrap(), *wrap());
}

// Notes what happens to it, and has little room.
class NotingFile final : public Common::o_file {
public:
    NotingFile(std::vector<std::string>& notes, size_t room) : notes_(notes), room_(room) {}
    ~NotingFile() override { notes_.push_back("released"); }

    void Write(const void* data, size_t size, size_t& count) override {
        // Takes what fits and reports the rest through `count`, without setting an error, so the
        // stream must notice the short write itself.
        count = std::min(size, room_);
        room_ -= count;
        notes_.emplace_back(static_cast<const char*>(data), count);
    }
    void Flush() override {
        notes_.push_back("flushed");
        // Fails only when the room was used up exactly. With "abc", a room of 3 lets the write
        // pass and the flush fail, and a room of 9 lets both pass.
        if (room_ == 0) SetError(Error(Messages::CannotWriteFile));
    }

private:
    std::vector<std::string>& notes_;
    size_t room_;
};

TEST(OutputStreams, FlushOnceWhenClosed) {
    std::vector<std::string> notes;
    auto stream = CreateOutputStreamOverOFile(std::make_unique<NotingFile>(notes, 9));
    stream->Write(ToBuffer("abc"));
    stream->Close();
    // Close itself releases the file, so destroying the stream later adds no fourth note.
    EXPECT_THAT(notes, ElementsAre("abc", "flushed", "released"));
    EXPECT_EQ(ThrownError([&] { stream->Close(); }).GetCode(), 0x15D0015u);
    EXPECT_EQ(ThrownError([&] { stream->Write(ToBuffer("d")); }).GetCode(), 0x15D0015u);
    stream.reset();
    EXPECT_EQ(notes.size(), 3u);

    notes.clear();
    stream = CreateOutputStreamOverOFile(std::make_unique<NotingFile>(notes, 2));
    const Error error = ThrownError([&] { stream->Write(ToBuffer("abc")); });
    EXPECT_EQ(error.GetCode(), 0x15D0012u);
    EXPECT_EQ(error.GetReason().GetCode(), Messages::DiskFull.code);
    stream.reset();  // without Close
    // Without Close there is no flush. The two bytes that fitted had already reached the file when
    // the write was reported as a full disk.
    EXPECT_THAT(notes, ElementsAre("ab", "released"));
}

TEST(OutputStreams, CloseTheirOriginOnceTheFileIsFlushed) {
    std::vector<std::string> notes;
    const auto write_and_close = [&](size_t room) {
        notes.clear();
        // The second stream is the origin. Both files write to the same notes, so the list shows
        // the order between them.
        const auto stream = CreateOutputStreamOverOFile(
            std::make_unique<NotingFile>(notes, room),
            CreateOutputStreamOverOFile(std::make_unique<NotingFile>(notes, 9)));
        stream->Write(ToBuffer("abc"));
        return ThrownError([&] { stream->Close(); }).GetCode();
    };
    EXPECT_EQ(write_and_close(9), 0u);
    EXPECT_THAT(notes, ElementsAre("abc", "flushed", "released", "flushed", "released"));
    EXPECT_EQ(write_and_close(3), 0x15D0012u);
    // The flush failed, so the origin was not closed: its file is released without having been
    // flushed.
    EXPECT_THAT(notes, ElementsAre("abc", "flushed", "released", "released"));
}

TEST(FilesOverStreams, KeepTheErrorOfTheirStream) {
    OFileOverBlob blob;
    const std::shared_ptr<OutputStream> stream = CreateOutputStreamOverOFile(Borrow(blob));
    const auto file = CreateOFileOverOutputStream(stream);
    // Closed behind the file's back, so that each write through the file fails.
    stream->Close();
    size_t count = 9;
    // The second failure must not replace or wrap the first error, whose reason is still the
    // closed stream. The 9 in `count` shows that a failed write sets it to 0.
    for (int i = 0; i < 2; ++i) {
        file->Write("a", 1, count);
        EXPECT_EQ(count, 0u);
    }
    const Error error = file->TakeError();
    EXPECT_EQ(error.GetCode(), Messages::CannotWriteFile.code);
    EXPECT_EQ(error.GetReason().GetCode(), 0x15D0015u);
}

TEST(FilesOverStreams, BlobThatCannotGrowIsAFullDisk) {
    OFileOverBlob blob;
    size_t count = 9;
    Common::Write(blob, "ab", 2);
    Common::Write(blob, "c", 1);
    // The size is far more than "d" holds, so the blob must fail before it copies anything. The
    // three bytes written earlier stay.
    blob.Write("d", size_t{INT64_MAX}, count);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(blob.TakeError().GetCode(), Messages::DiskFull.code);
    EXPECT_THAT(blob.GetBlob(), ElementsAre('a', 'b', 'c'));
    // A null pointer with a size is an error of the caller and is thrown, not kept in the file
    // like a full disk.
    EXPECT_EQ(ThrownError([&] { blob.Write(nullptr, 1, count); }).GetCode(), 0x15D001Fu);
}

TEST(FilesOverStreams, RefuseMoreThanTheyAskedFor) {
    struct : InputStream {
        std::unique_ptr<Buffer> Read(uint64_t size) override {
            // One byte too many: for a request of 2, copying all 3 would write over the terminator
            // of `bytes`. The file must refuse before it copies, so "ab" is unchanged.
            return CreateUninitializedBuffer(size + 1);
        }
    } stream;
    const auto file = CreateIFileOverInputStream(Borrow<InputStream>(stream));
    char bytes[] = "ab";
    size_t count = 9;
    file->Read(bytes, 2, count);
    EXPECT_EQ(count, 0u);
    EXPECT_STREQ(bytes, "ab");
    EXPECT_EQ(file->TakeError().GetCode(), Messages::CannotReadFile.code);
}

TEST(CopyStream, CopiesUntilNothingIsLeft) {
    std::vector<std::string> notes;
    const auto output = CreateOutputStreamOverOFile(std::make_unique<NotingFile>(notes, 99));
    const auto input = CreateInputStreamOverBuffer(ToBuffer(kDigits));
    // A block size of 0 is refused before any input is taken, as the next copy still starts with
    // "0123".
    EXPECT_EQ(ThrownError([&] { CopyStream(*input, *output, 0); }).GetCode(), 0x15D001Fu);
    CopyStream(*input, *output, 4);
    // The input is already at its end, so this adds no note, not even an empty one.
    CopyStream(*input, *output, 4);
    EXPECT_THAT(notes, ElementsAre("0123", "4567", "89"));

    notes.clear();
    // Each read gives 3 bytes of the 5 asked for and is written as it comes. A short read does not
    // end the copy; only an empty one does.
    CopyStream(*CreateInputStreamOverIFile(std::make_unique<SlowFile>()), *output, 5);
    EXPECT_THAT(notes, ElementsAre("012", "345", "678", "9"));
}

}  // namespace
}  // namespace VizOdiziv
