#pragma once

#include <atomic>
#include <cstdint>

namespace VizOdiziv {

// Gives out the handles 1, 2, 3 and so on, to any thread.
class HandleGenerator {
public:
    uint64_t Generate() { return ++last_; }

private:
    std::atomic<uint64_t> last_ = 0;
};

}  // namespace VizOdiziv
