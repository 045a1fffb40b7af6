/*
 * Checks both forms of the checked file operations: one throws, the other puts its error into a
 * variable. The variable links a run of calls, for once it holds an error the later calls do
 * nothing and return false. AwkwardFile supplies the failures, while MemoryFile shows that skipped
 * calls leave the file alone.
 */
#include "core/file/checked_operations.h"

#include <gtest/gtest.h>

#include <functional>

#include "core/file/memory_file.h"
#include "support/thrown_error.h"

namespace Common {
namespace {

// Holds four bytes. Reports its end by an error, takes only half of what is written and answers
// every request with the error set here.
class AwkwardFile final : public memory_reader<rio_file> {
public:
    void Read(void* buffer, size_t size, size_t& count) override {
        // The count stays valid beside the error: a read of 8 bytes from the start gives 4 bytes
        // and the end of the file.
        memory_reader::Read(buffer, size, count);
        if (count < size) SetError(Error(Messages::EndOfFile));
    }
    // No error is set, so CheckedWrite has to notice by itself that of 5 bytes just 2 were taken.
    void Write(const void*, size_t size, size_t& count) override { count = size / 2; }
    void Flush() override { SetError(Error(Messages::CannotWriteFile)); }
    void Truncate(int64_t) override {}
    void IOCTL(IoctlRequest&) override { SetError(answer); }

    Error answer;

private:
    std::span<const char> GetBytes() const override { return {"abcd", 4}; }
};

TEST(CheckedOperations, ThrowAtThePlaceOfTheCallerAndLeaveTheFileUsable) {
    AwkwardFile file;
    IoctlRequest unknown("NONE");
    file.answer = Error(Messages::NotSupported);
    char buffer[8];

    // Every failure comes out under the same code, with what the file reported, or what the short
    // write amounts to, as its reason.
    const struct {
        std::function<void()> operation;
        uint32_t reason;
    } cases[] = {
        {[&] { CheckedRead(file, buffer, 5); }, 0x40002},
        {[&] { CheckedWrite(file, buffer, 5); }, 0x40004},
        {[&] { CheckedFlush(file); }, 0x40003},
        {[&] { CheckedIoctl(file, unknown); }, 0x4000E},
    };
    for (const auto& [operation, reason] : cases) {
        const Error error = ThrownError(operation);
        EXPECT_EQ(error.GetCode(), 0x15D0012u);
        EXPECT_EQ(error.GetReason().GetCode(), reason);
        // The place is that of the call in the lambdas above, not one inside the operations.
        EXPECT_STREQ(error.GetLocation().file, "tests/core/file/checked_operations_test.cpp");
        // The error has been taken out of the file; left there, it would spoil the next case.
        EXPECT_TRUE(file.IsOk());
    }

    // NotSupported is swallowed here, while the other error below is thrown.
    CheckedIoctlIfSupported(file, unknown);
    file.answer = Error(Messages::CannotReadFile);
    EXPECT_EQ(ThrownError([&] { CheckedIoctlIfSupported(file, unknown); }).GetCode(), 0x15D0012u);

    // From 1 the file moves by 2 to position 3, where one byte is left. A read at the very end
    // then gives 0 bytes and doesn't throw.
    CheckedSeek(file, 1);
    EXPECT_EQ(CheckedSeekRel(file, 2), 3u);
    EXPECT_EQ(CheckedReadSome(file, buffer, 8), 1u);
    EXPECT_EQ(buffer[0], 'd');
    EXPECT_EQ(CheckedReadSome(file, buffer, 8), 0u);
    EXPECT_TRUE(file.IsOk());
}

TEST(CheckedOperations, DoNothingOnceTheVariableHoldsAnError) {
    MemoryFile file;
    Error error;
    EXPECT_TRUE(CheckedWrite(file, "abcd", 4, error));
    EXPECT_TRUE(CheckedSeek(file, 2, error));
    char buffer[4];
    // Two bytes are left behind position 2, so reading 4 hits the end and sets the variable.
    EXPECT_FALSE(CheckedRead(file, buffer, 4, error));
    EXPECT_EQ(error.GetReason().GetCode(), 0x40002u);

    // The 7s show that skipped calls still set their results to 0.
    size_t count = 7;
    uint64_t position = 7;
    IoctlRequest unknown("NONE");
    EXPECT_FALSE(CheckedSeek(file, 0, error));
    EXPECT_FALSE(CheckedSeekRel(file, -1, position, error));
    EXPECT_FALSE(CheckedReadSome(file, buffer, 4, count, error));
    EXPECT_FALSE(CheckedWrite(file, "efgh", 4, error));
    EXPECT_FALSE(CheckedFlush(file, error));
    error = Error(Messages::NotSupported);  // not that of this request
    EXPECT_FALSE(CheckedIoctlIfSupported(file, unknown, error));
    EXPECT_EQ(error.GetCode(), 0x4000Eu);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(position, 0u);
    EXPECT_EQ(file.GetSize(), 4u);
    // The failed read had moved to the end, and the skipped seeks did not change that.
    EXPECT_EQ(CheckedSeekRel(file, 0), 4u);
}

TEST(CheckedOperations, TakeTheEndOfTheFileForASuccessThatEndsTheRun) {
    AwkwardFile file;
    Error error;
    char buffer[8];
    size_t count;
    // The 4 bytes count as a success though the variable now holds the end of the file, so a loop
    // handles them first and stops at the next call.
    EXPECT_TRUE(CheckedReadSome(file, buffer, 8, count, error));
    EXPECT_EQ(count, 4u);
    EXPECT_EQ(error.GetCode(), 0x40002u);
    EXPECT_FALSE(CheckedReadSome(file, buffer, 8, count, error));
}

}  // namespace
}  // namespace Common
