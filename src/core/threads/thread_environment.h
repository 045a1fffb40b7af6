#pragma once

#include <memory>
#include <vector>

#include "agent/operational_context.h"

// State that belongs to a thread and must go along with work that another thread takes over.
namespace Async {

// A captured state, unchanged ever after. All but Clone act on the calling thread.
class ThreadEnvironment {
public:
    virtual ~ThreadEnvironment() = default;
    virtual void Apply() = 0;    // puts the state in place on a thread that works for its owner
    virtual void Leave() = 0;    // takes it away again
    virtual void Restore() = 0;  // gives the thread that it was captured on its own state back
    virtual std::shared_ptr<ThreadEnvironment> Clone() const = 0;
};

class ThreadEnvironmentAccessor {
public:
    virtual ~ThreadEnvironmentAccessor() = default;
    virtual std::shared_ptr<ThreadEnvironment> Capture() = 0;  // the calling thread's state
};

namespace Detail {

// Several environments as one; each operation reaches them in the order they were added.
class CompositeThreadEnvironment final : public ThreadEnvironment {
public:
    void Add(std::shared_ptr<ThreadEnvironment> environment);

    void Apply() override;
    void Leave() override;
    void Restore() override;
    std::shared_ptr<ThreadEnvironment> Clone() const override;

private:
    std::vector<std::shared_ptr<ThreadEnvironment>> members_;
};

// Captures the operational context. Where its environment is applied, the thread sees only the data
// of that context: progress and handlers set there never reach the original.
class OperationalContextEnvironmentAccessor final : public ThreadEnvironmentAccessor {
public:
    std::shared_ptr<ThreadEnvironment> Capture() override;
};

// The calling thread's operational context; null without one. Only what such an environment has put
// there lives as long as it is held: all others belong to the agent.
std::shared_ptr<Core::OperationalContext> HoldOperationalContext();

}  // namespace Detail
}  // namespace Async
