#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>

namespace RemotingUtils {

// Keeps transfers to a limit by the pause before each of them. What they leave unused is not made
// up for later. For one thread at a time.
//
//     Sleep(limiter.Throttle());
//     limiter.BeginTransfer();
//     Send(request);
//     limiter.EndTransfer(request.size());
class SpeedLimitator {
public:
    virtual void BeginTransfer() = 0;
    virtual void EndTransfer(uint64_t bytes) = 0;

    // Above 0: bytes per second. Below 0: minus the percentage, 1 to 99, of the speed that the
    // transfers themselves reach. 0, as at the start: no limit.
    virtual void SetSpeedLimit(int64_t limit) = 0;

    // The pause to make before the next transfer.
    virtual std::chrono::milliseconds Throttle() = 0;

    virtual ~SpeedLimitator() = default;
};

std::shared_ptr<SpeedLimitator> CreateSpeedLimitator(
    std::function<std::chrono::steady_clock::time_point()> now = std::chrono::steady_clock::now);

}  // namespace RemotingUtils
