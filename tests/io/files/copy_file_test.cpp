#include "io/files/copy_file.h"

#include <gmock/gmock.h>

#include "core/file/memory_file.h"
#include "core/file/posix_folder.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using namespace Common;

class Steps final : public ProgressUnit {
public:
    double GetTotal() override { return 0; }
    double GetCurrent() override { return 0; }
    void SetCurrent(double) override {}
    void IncreaseCurrent(double delta) override { steps.push_back(delta); }
    void Finalize(const Error&) override {}

    std::vector<double> steps;
};

class CopyFile : public PosixFolder {};

TEST_F(CopyFile, CopiesInBlocksToTheEnd) {
    const std::string text = std::string(5 << 19, 'x') + "end";
    buf_ifile source(text.data(), text.size());
    MemoryFile copy;
    const auto progress = std::make_shared<Steps>();
    const CopyResult result = CopyStream(source, copy, {.FlushOutput = true, .Progress = progress});
    EXPECT_EQ(result.Status, CS_COMPLETED);
    EXPECT_EQ(result.BytesCopied, text.size());
    EXPECT_TRUE(std::string(copy.GetData(), copy.GetSize()) == text);
    EXPECT_THAT(progress->steps, testing::ElementsAre(1 << 20, 1 << 20, (1 << 19) + 3));
}

TEST_F(CopyFile, TellsWhichFileFailed) {
    Shell("echo text > file");
    const struct {
        String source, destination;
        CopyStatus status;
        uint64_t copied;
        uint32_t reason;
    } cases[] = {
        {u".", u"/dev/null", CS_READ_FAILED, 0, 0x40001},
        {u"file", u"/dev/full", CS_WRITE_FAILED, 0, 0x40004},
        {u"file", u"/dev/null", CS_WRITE_FAILED, 5, 0x40003},  // which can't be flushed
    };
    for (const auto& c : cases) {
        const auto source = dir_->OpenI(c.source, kShared);
        const auto destination = dir_->OpenO(c.destination, kShared);
        const CopyResult result = CopyStream(*source, *destination, {.FlushOutput = true});
        EXPECT_EQ(result.Status, c.status);
        EXPECT_EQ(result.BytesCopied, c.copied);
        EXPECT_EQ(result.Error.GetCode(), 0x15D0012u);
        EXPECT_EQ(result.Error.GetReason().GetCode(), c.reason);
    }
}

TEST_F(CopyFile, NeedsABufferAndAProgress) {
    struct EmptyBuffer : StreamBufferProvider {
        void Generate(std::shared_ptr<std::vector<uint8_t>>& buffer) override {
            buffer = std::make_shared<std::vector<uint8_t>>();
        }
    };
    MemoryFile file;
    for (const CopyOptions& options :
         {CopyOptions{.BufferProvider = nullptr}, CopyOptions{.Progress = nullptr},
          CopyOptions{.BufferProvider = std::make_shared<EmptyBuffer>()}})
        EXPECT_EQ(ThrownError([&] { CopyStream(file, file, options); }).GetCode(), 0x15D001Fu);
}

}  // namespace
}  // namespace VizOdiziv
