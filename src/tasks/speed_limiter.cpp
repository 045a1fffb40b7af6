#include "tasks/speed_limiter.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <thread>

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
        const std::lock_guard lock(mutex_);
        limit_ = limit;
        due_ = {};
    }

    void BeginTransfer() override {
        const std::lock_guard lock(mutex_);
        starts_[std::this_thread::get_id()] = now_();
    }

    void EndTransfer(uint64_t bytes) override {
        const std::lock_guard lock(mutex_);
        const Time now = now_(), start = starts_[std::this_thread::get_id()];
        due_ = std::max(due_, start);
        if (limit_ > 0) due_ += Seconds(static_cast<double>(bytes) / static_cast<double>(limit_));
        if (limit_ < 0) {
            // Time that several share counts once.
            due_ += (now - std::max(start, last_end_)) * 100.0 / static_cast<double>(-limit_);
            due_ = std::min<Time>(due_, now + kLongestPause);
        }
        last_end_ = now;
    }

    std::chrono::milliseconds Throttle() override {
        const std::lock_guard lock(mutex_);
        return std::chrono::round<std::chrono::milliseconds>(std::max(due_ - now_(), Seconds(0)));
    }

private:
    const std::function<Time()> now_;
    std::mutex mutex_;  // guards all below
    int64_t limit_ = 0;
    std::map<std::thread::id, Time> starts_;  // of each thread's last transfer
    Time last_end_, due_;
};

}  // namespace

std::shared_ptr<SpeedLimitator> CreateSpeedLimitator(
    std::function<std::chrono::steady_clock::time_point()> now) {
    return std::make_shared<SpeedLimitatorImpl>(std::move(now));
}

}  // namespace RemotingUtils
