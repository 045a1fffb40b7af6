#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include "agent/operational_context.h"

namespace Core {

constexpr uint32_t kCannotSetContext = 0xB70007;

// The operational context that the agent keeps for the calling thread.
class OperationalContextAccessorImpl {
public:
    // Null when there is none, and when the agent refuses, which is traced.
    OperationalContext* GetContext() const;

    // Null clears it. Throws kCannotSetContext when the agent refuses.
    void SetContext(OperationalContext* context) const;
};

// What all contexts made here have in common: the snapshot of their data.
class BaseOperationalContext : public OperationalContext {
public:
    // Takes the snapshot at the first call that succeeds and gives the same one ever after. Throws
    // what the context's own operations throw.
    std::shared_ptr<const OperationalContextData> GetData() override;

private:
    std::mutex mutex_;
    std::shared_ptr<const OperationalContextData> data_;
};

}  // namespace Core
