/*
 * Takes a chunk from the pool in each of 100 rounds, detaches a buffer from it and pushes a task
 * that adds the buffer's size to a shared atomic sum. The sum is read only after Stop, so it comes
 * to 100 MiB only if no pushed task is dropped.
 */
#include "io/pipeline_environment.h"

#include <gtest/gtest.h>

namespace VizOdiziv::Concurrency::DataProcessing {
namespace {

class CountBytes final : public Task {
public:
    CountBytes(std::shared_ptr<Buffer> buffer, std::atomic<uint64_t>& sum)
        : buffer_(std::move(buffer)), sum_(sum) {}

private:
    void DoExecute() override { sum_ += buffer_->GetDataSize(); }

    const std::shared_ptr<Buffer> buffer_;
    // Refers to a local of the test, so no task may run once that test has returned.
    std::atomic<uint64_t>& sum_;
};

TEST(DataProcessing, SendsMoreThanItsMemoryHolds) {
    constexpr uint64_t kBlockSize = 1 << 20;
    std::atomic<uint64_t> sum = 0;
    const auto environment = CreateDataProcessingEnvironment(kBlockSize, 100, 0, 0, {});
    environment.Workflow->Start();
    for (int i = 0; i < 100; ++i) {
        const auto chunk = environment.Pool->Reserve(environment.BlockSize);
        // The task keeps the buffer after this round's chunk variable is gone.
        auto buffer = chunk->ObtainDetachedBuffer(environment.BlockSize);
        environment.Workflow->PushTask(std::make_shared<CountBytes>(std::move(buffer), sum), 1);
    }
    environment.Workflow->Stop();
    EXPECT_EQ(sum, 100 * kBlockSize);
}

}  // namespace
}  // namespace VizOdiziv::Concurrency::DataProcessing
