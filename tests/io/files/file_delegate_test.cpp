/*
 * Tests the file wrappers around a fake that writes down each call that reaches it as text, so one
 * expected string shows which calls were handed on, with what arguments and in what order. CallAll
 * drives a wrapper through the calls, and TakeCalls empties the record, so a check sees what
 * happened since the last one. Setting the fake's answer to an error shows how a failure moves to
 * the wrapper and what the wrapper then returns.
 */
#include "io/files/file_delegate.h"

#include <gtest/gtest.h>

#include <functional>
#include <limits>

#include "core/file/memory_file.h"
#include "io/files/combined_rio_file.h"
#include "io/files/crc32_file.h"
#include "io/files/file_stub.h"
#include "io/files/limited_ri_file.h"
#include "support/file_driver.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace Common;

// What a failed GetSize or seek gives in several cases below. As a lock length it makes start +
// length wrap around: 8 plus this is 7.
constexpr uint64_t kAllOnes = ~uint64_t{0};

// Notes the calls and answers each with the error set here. Reads and writes do half of the work.
class NotingFile final : public rio_file {
public:
    // The assignment is itself the argument, so the record holds the count done and not the size
    // asked for: a Read of 8 bytes is noted as "Read 4".
    void Read(void*, size_t size, size_t& count) override { Note("Read", count = size / 2); }
    void Write(const void*, size_t size, size_t& count) override {
        Note("Write", count = size / 2);
    }
    void Flush() override { Note("Flush"); }
    void Truncate(int64_t size) override { Note("Truncate", size); }
    void Rewind() override { Note("Rewind"); }
    uint64_t GetSize() override { return Note("GetSize"); }
    uint64_t Seek(int64_t position) override { return Note("Seek", position); }
    uint64_t SeekRel(int64_t distance) override { return Note("SeekRel", distance); }
    uint64_t SeekEnd(int64_t distance) override { return Note("SeekEnd", distance); }
    void LockShared(uint64_t start, uint64_t length, bool wait) override {
        Note("LockShared", start, length, wait);
    }
    void LockExclusive(uint64_t start, uint64_t length, bool wait) override {
        Note("LockExclusive", start, length, wait);
    }
    void Unlock(uint64_t start, uint64_t length) override { Note("Unlock", start, length); }
    void IOCTL(IoctlRequest&) override { Note("IOCTL"); }

    // Empties the record as it returns it. A call left untaken would turn up in the next
    // comparison.
    std::string TakeCalls() { return std::exchange(calls_, ""); }

    // Stays in force until it is changed, so a test sets it once to make all later calls fail.
    Error answer;

private:
    // Joins the name and the arguments with spaces and ends the call with "; ". A bool comes out
    // as 1 or 0. The result 42 can't be mistaken for 0 or kAllOnes, which the wrappers return by
    // themselves.
    template <class... Arguments>
    uint64_t Note(const char* name, Arguments... arguments) {
        calls_ += name;
        ((calls_ += " " + std::to_string(arguments)), ...);
        calls_ += "; ";
        // Set after noting, so a call that fails is on record too.
        SetError(answer);
        return 42;
    }

    std::string calls_;
};

// Makes every call that changes nothing in a healthy file, and gives the results.
std::vector<uint64_t> CallAll(ri_file& file) {
    char buffer[8];
    // Neither 0 nor 4, so the tests can tell that Read has set it.
    size_t count = 7;
    IoctlRequest request("NONE");
    file.Read(buffer, 8, count);
    file.Rewind();
    file.LockShared(1, 2, true);
    file.Unlock(1, 2);
    file.IOCTL(request);
    // A braced list is evaluated from left to right, which fixes the order of these four calls in
    // the record.
    return {count, file.GetSize(), file.Seek(1), file.SeekRel(2), file.SeekEnd(3)};
}

TEST(FileDelegate, HandsOnEveryCallUntilOneFails) {
    const auto file = std::make_shared<NotingFile>();
    RioFileDelegate delegate(file);
    // Both wrappers share one fake, so the record of one must be taken before the other runs.
    ri_file_delegate_holder holder(file);
    const std::string all =
        "Read 4; Rewind; LockShared 1 2 1; Unlock 1 2; IOCTL; GetSize; Seek 1; SeekRel 2; "
        "SeekEnd 3; ";
    for (ri_file* const reader : std::initializer_list<ri_file*>{&delegate, &holder}) {
        EXPECT_EQ(CallAll(*reader), (std::vector<uint64_t>{4, 42, 42, 42, 42}));
        EXPECT_EQ(file->TakeCalls(), all);
    }
    size_t count = 7;
    delegate.Write("12345678", 8, count);
    delegate.Flush();
    delegate.Truncate(5);
    delegate.LockExclusive(1, 2, false);
    EXPECT_EQ(file->TakeCalls(), "Write 4; Flush; Truncate 5; LockExclusive 1 2 0; ");

    // The delegate drops empty reads and writes itself, while the holder hands an empty read on.
    delegate.Read(nullptr, 0, count);
    delegate.Write(nullptr, 0, count);
    EXPECT_EQ(file->TakeCalls(), "");
    holder.Read(nullptr, 0, count);
    EXPECT_EQ(file->TakeCalls(), "Read 0; ");

    file->answer = Error(Messages::DriveNotReady);
    // After a failure the two differ in what GetSize and the seeks return: all ones from the
    // delegate, 0 from the holder.
    const std::pair<ri_file*, uint64_t> readers[] = {{&delegate, kAllOnes}, {&holder, 0}};
    for (const auto& [reader, failed] : readers) {
        char buffer[8];
        reader->Read(buffer, 8, count);
        EXPECT_EQ(count, 4u) << "what was read before the failure counts";
        // The error has moved from the wrapped file to the wrapper, so the fake can be used for
        // the next reader.
        EXPECT_TRUE(file->IsOk());
        // With the error still pending in the wrapper no call gets through: the count becomes 0,
        // and the record holds just the Read made before.
        EXPECT_EQ(CallAll(*reader), (std::vector<uint64_t>{0, failed, failed, failed, failed}));
        EXPECT_EQ(file->TakeCalls(), "Read 4; ");
        EXPECT_EQ(reader->TakeError().GetCode(), Messages::DriveNotReady.code);
    }
}

TEST(Crc32File, SumsUpWhatWasTaken) {
    Crc32File<o_file, NullOFile> sum;
    Write(sum, "1234", 4);
    Write(sum, nullptr, 0);
    Write(sum, "56789", 5);
    // The well-known CRC-32 check value of the digits 1 to 9. Cutting them into 4, 0 and 5 bytes
    // must not change the sum.
    EXPECT_EQ(sum.GetCrc32(), 0xCBF43926u);

    Crc32File<rio_file, RioFileDelegate> half(std::make_shared<NotingFile>());
    // The fake takes half of the 18 bytes, which are the nine digits. The dots were not written
    // and must stay out of the sum.
    Write(half, "123456789.........", 18);
    EXPECT_EQ(half.GetCrc32(), 0xCBF43926u);
}

TEST(LimitedRiFile, RefusesWhatIsNoWindow) {
    constexpr int64_t kFarthest = std::numeric_limits<int64_t>::max();
    // An offset plus size may reach the largest int64_t but not pass it: 3 + (kFarthest - 3) is
    // accepted, 3 + (kFarthest - 2) is refused. A window past the end of these 4 bytes is no
    // error. A negative offset has an error code of its own, and code 0 stands for nothing thrown.
    const struct {
        int64_t offset, size;
        uint32_t error;
    } cases[] = {
        {3, 0, 0},
        {3, kFarthest - 3, 0},
        {3, -1, 0x4001F},
        {3, kFarthest - 2, 0x4001F},
        {kFarthest, kFarthest, 0x4001F},
        {-1, 3, 0x40005},
    };
    const std::shared_ptr<ri_file> files[] = {MakePlainFile("0123"),
                                              std::make_shared<buf_ifile>("0123", 4)};
    for (const auto& [offset, size, error] : cases)
        for (const auto& file : files) {
            const auto create = [&] { CreateLimitedRiFile(file, offset, size); };
            EXPECT_EQ(ThrownError(create).GetCode(), error) << offset << " " << size;
        }
    const std::shared_ptr<rio_file> failed = MakePlainFile("0123");
    // An error the file already carries is thrown at creation, so no window is made over a broken
    // file.
    failed->SetError(Error(Messages::DriveNotReady));
    EXPECT_EQ(ThrownError([&] { CreateLimitedRiFile(failed, 0, 3); }).GetCode(),
              Messages::DriveNotReady.code);
}

TEST(LimitedRiFile, LocksOnlyTheWindow) {
    const auto file = std::make_shared<NotingFile>();
    const auto window = CreateLimitedRiFile(file, 100, 10);
    // Drops whatever calls the creation made, so that the cases see just their own.
    file->TakeCalls();
    // The window covers bytes 100 to 109. Starts are moved by 100 and lengths cut at its end:
    // start 8 leaves 2 bytes, whether 3 are asked for or so many that the sum wraps around. A
    // start at or beyond 10 makes no call, since a length of 0 would mean "to the end" and not
    // "nothing".
    const struct {
        uint64_t start, length;
        const char* calls;
    } cases[] = {
        {2, 3, "LockShared 102 3 1; Unlock 102 3; "},
        {8, 3, "LockShared 108 2 1; Unlock 108 2; "},
        {8, kAllOnes, "LockShared 108 2 1; Unlock 108 2; "},
        {8, 0, "LockShared 108 2 1; Unlock 108 2; "},  // to the end
        {10, 5, ""},
        {kAllOnes, 5, ""},
    };
    for (const auto& [start, length, calls] : cases) {
        window->LockShared(start, length, true);
        // Unlock must cut the range just as LockShared did, or a part would stay locked.
        window->Unlock(start, length);
        EXPECT_EQ(file->TakeCalls(), calls) << start << " " << length;
    }
}

TEST(CombinedRioFile, ReadsHereAndWritesThere) {
    const auto reader = std::make_shared<NotingFile>(), writer = std::make_shared<NotingFile>();
    const auto file = CreateCombinedRioFile(reader, writer);
    size_t count;
    // Reads, seeks, shared locks and the size come from the reader; the writer sees none of them.
    EXPECT_EQ(CallAll(*file), (std::vector<uint64_t>{4, 42, 42, 42, 42}));
    EXPECT_EQ(writer->TakeCalls(), "");
    reader->TakeCalls();
    file->Write("1234", 4, count);
    file->Flush();
    EXPECT_EQ(writer->TakeCalls(), "Write 2; Flush; ");
    EXPECT_EQ(reader->TakeCalls(), "");

    IoctlRequest request("NONE");
    // The reader gets a request first. NotSupported from it is swallowed and the request goes on
    // to the writer, whereas another error stays with the combined file and the writer is not
    // asked.
    reader->answer = Error(Messages::NotSupported);
    file->IOCTL(request);
    EXPECT_TRUE(file->IsOk());
    EXPECT_EQ(writer->TakeCalls(), "IOCTL; ");
    reader->answer = Error(Messages::DriveNotReady);
    file->IOCTL(request);
    EXPECT_EQ(file->TakeError().GetCode(), Messages::DriveNotReady.code);
    EXPECT_EQ(writer->TakeCalls(), "");

    // The refused Truncate leaves its error pending, and this stops the Write: its count is 0 and
    // the writer hears nothing. Once TakeError has cleared it, LockExclusive is refused in its own
    // right.
    file->Truncate(0);
    file->Write("1234", 4, count);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(file->TakeError().GetCode(), Messages::NotSupported.code);
    file->LockExclusive(0, 1, false);
    EXPECT_EQ(file->TakeError().GetCode(), Messages::NotSupported.code);
    EXPECT_EQ(writer->TakeCalls(), "");
}

TEST(FileStub, IsEmptyOrRefusesEverything) {
    const auto writer = CreateOFileStub();
    const auto empty = CreateRioFileStub(true), failing = CreateRioFileStub(false);
    char buffer[1];
    size_t count = 7;
    // The comma in a call returns the count after the function has set it. A refused write gives 0
    // from the write-only stub but all ones from the other, and SeekEnd(0) works on the empty stub
    // while a move away from 0 does not.
    const struct {
        const char* name;
        file_object& file;
        std::function<uint64_t()> call;
        uint64_t result;
        bool succeeds;
    } cases[] = {
        {"o Write", *writer, [&] { return writer->Write("x", 1, count), count; }, 0, false},
        {"o Flush", *writer, [&] { return writer->Flush(), 0; }, 0, false},
        {"Read", *empty, [&] { return empty->Read(buffer, 1, count), count; }, 0, true},
        {"GetSize", *empty, [&] { return empty->GetSize(); }, 0, true},
        {"Rewind", *empty, [&] { return empty->Rewind(), 0; }, 0, true},
        {"SeekEnd 0", *empty, [&] { return empty->SeekEnd(0); }, 0, true},
        {"SeekRel 1", *empty, [&] { return empty->SeekRel(1); }, kAllOnes, false},
        {"Write", *empty, [&] { return empty->Write("x", 1, count), count; }, kAllOnes, false},
        {"Truncate", *empty, [&] { return empty->Truncate(0), 0; }, 0, false},
        {"Read", *failing, [&] { return failing->Read(buffer, 1, count), count; }, kAllOnes, false},
        {"GetSize", *failing, [&] { return failing->GetSize(); }, kAllOnes, false},
        {"Seek 0", *failing, [&] { return failing->Seek(0); }, kAllOnes, false},
    };
    for (const auto& [name, file, call, result, succeeds] : cases) {
        // The call has to come before TakeError, which also clears the stub for the next case that
        // uses it.
        EXPECT_EQ(call(), result) << name;
        EXPECT_EQ(file.TakeError().GetCode(), succeeds ? 0 : Messages::NotSupported.code) << name;
    }
}

}  // namespace
}  // namespace VizOdiziv
