#include "tasks/speed_limiter.h"

#include <algorithm>

namespace RemotingUtils {
namespace {

using Seconds = std::chrono::duration<double>;
using Time = std::chrono::time_point<std::chrono::steady_clock, Seconds>;

// For a percentage. A transfer may last for hours, while its line is broken or the machine sleeps:
// no pause has to make up for that.
constexpr std::chrono::minutes kLongestPause(2);

// The next transfer is due when this one would have ended, had it been as slow as it should.
class SpeedLimitatorImpl final : public SpeedLimitator {
public:
    explicit SpeedLimitatorImpl(std::function<Time()> now) : now_(std::move(now)) {}

    void SetSpeedLimit(int64_t limit) override {
        limit_ = limit;
        due_ = {};
    }

    void BeginTransfer() override { start_ = now_(); }

    void EndTransfer(uint64_t bytes) override {
        due_ = std::max(due_, start_);
        if (limit_ > 0) due_ += Seconds(static_cast<double>(bytes) / static_cast<double>(limit_));
        if (limit_ < 0) {
            const Time now = now_();
            due_ += (now - start_) * 100.0 / static_cast<double>(-limit_);
            due_ = std::min<Time>(due_, now + kLongestPause);
        }
    }

    std::chrono::milliseconds Throttle() override {
        return std::chrono::round<std::chrono::milliseconds>(std::max(due_ - now_(), Seconds(0)));
    }

private:
    const std::function<Time()> now_;
    int64_t limit_ = 0;
    Time start_, due_;
};

}  // namespace

std::shared_ptr<SpeedLimitator> CreateSpeedLimitator(
    std::function<std::chrono::steady_clock::time_point()> now) {
    return std::make_shared<SpeedLimitatorImpl>(std::move(now));
}

}  // namespace RemotingUtils
