#include "tasks/speed_limiter.h"

#include <algorithm>
#include <optional>

namespace RemotingUtils {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr uint64_t kUnlimited = UINT64_MAX;
constexpr int kTransfersInSample = 5;
constexpr milliseconds kPauseStep(10);

milliseconds Since(Clock::time_point start) {
    return std::chrono::duration_cast<milliseconds>(Clock::now() - start);
}

// In whole thousands of bytes per second.
uint64_t GetSpeed(uint64_t bytes, milliseconds time) {
    return time.count() == 0 ? kUnlimited : bytes / static_cast<uint64_t>(time.count()) * 1000;
}

class SpeedLimitatorImpl final : public SpeedLimitator {
public:
    explicit SpeedLimitatorImpl(milliseconds window) : window_(window) {}

    void SetSpeedLimit(int64_t limit) override { limit_ = limit; }

    void BeginTransfer() override {
        if (limit_ != 0) transfer_start_ = Clock::now();
    }

    void EndTransfer(uint64_t bytes) override {
        if (limit_ == 0) return;
        AddToSample(bytes);
        AddToWindow(bytes);
    }

    milliseconds Throttle() override {
        if (limit_ == 0) return {};
        const uint64_t limit = GetEffectiveLimit();
        if (measured_speed_ > limit) pause_ += kPauseStep;
        if (measured_speed_ < limit) pause_ = std::max(pause_, kPauseStep) - kPauseStep;
        return pause_;
    }

private:
    uint64_t GetEffectiveLimit() const {
        if (limit_ > 0) return static_cast<uint64_t>(limit_);
        if (transfer_speed_ == 0) return kUnlimited;  // not yet measured
        return transfer_speed_ / 100 * static_cast<uint64_t>(-limit_);
    }

    void AddToSample(uint64_t bytes) {
        sample_time_ += Since(transfer_start_);
        sample_bytes_ += bytes;
        if (++sample_size_ < kTransfersInSample) return;
        transfer_speed_ = GetSpeed(sample_bytes_, sample_time_);
        sample_size_ = 0;
        sample_time_ = milliseconds(0);
        sample_bytes_ = 0;
    }

    // The first transfer only opens the first window.
    void AddToWindow(uint64_t bytes) {
        window_bytes_ += bytes;
        if (window_start_) {
            const milliseconds length = Since(*window_start_);
            if (length <= window_) return;
            measured_speed_ = GetSpeed(window_bytes_, length);
        }
        window_start_ = Clock::now();
        window_bytes_ = 0;
    }

    const milliseconds window_;
    int64_t limit_ = 0;
    milliseconds pause_{0};

    // The speed of the transfers themselves, from samples of a few transfers.
    Clock::time_point transfer_start_;
    uint64_t transfer_speed_ = 0;
    int sample_size_ = 0;
    milliseconds sample_time_{0};
    uint64_t sample_bytes_ = 0;

    // The speed with the pauses between them, from windows of time.
    std::optional<Clock::time_point> window_start_;
    uint64_t measured_speed_ = 0;
    uint64_t window_bytes_ = 0;
};

}  // namespace

std::shared_ptr<SpeedLimitator> CreateSpeedLimitator(milliseconds window) {
    return std::make_shared<SpeedLimitatorImpl>(window);
}

}  // namespace RemotingUtils
