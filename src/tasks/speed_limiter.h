#pragma once

#include <chrono>
#include <cstdint>
#include <memory>

namespace RemotingUtils {

// Slows a row of transfers down to a limit, by a pause before each of them that grows while they
// are too fast and shrinks while they are too slow. For one thread at a time.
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

// The speed that is held against the limit is that of the last whole window.
std::shared_ptr<SpeedLimitator> CreateSpeedLimitator(
    std::chrono::milliseconds window = std::chrono::milliseconds(3000));

}  // namespace RemotingUtils
