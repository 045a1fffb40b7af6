/*
 * Captures the environment of the thread that asks for work and hands it to the new thread. One
 * accessor is shared by everybody, whether they create a thread here or put it into the settings
 * of something that starts threads.
 */
#include "archive/items/archive_thread.h"

#include "tasks/thread_with_environment.h"

namespace VizOdiziv {
namespace {

class ArchiveThreadEnvironmentAccessor final : public Async::ThreadEnvironmentAccessor {
public:
    std::shared_ptr<Async::ThreadEnvironment> Capture() override {
        // Captured first, as it is needed in both cases; without a service it is returned alone
        // and no composite is built.
        auto context = Async::Detail::OperationalContextEnvironmentAccessor().Capture();
        Async::AsyncService* const service = Async::GetAsyncServiceInstance();
        if (!service) return context;
        auto both = std::make_shared<Async::Detail::CompositeThreadEnvironment>();
        both->Add(service->GetThreadEnvironmentAccessor()->Capture());
        both->Add(std::move(context));
        return both;
    }
};

}  // namespace

std::shared_ptr<Async::ThreadEnvironmentAccessor> GetArchiveThreadEnvironmentAccessor() {
    // The accessor has no state, so one instance serves all callers; the language makes its first
    // creation safe between threads.
    static const auto accessor = std::make_shared<ArchiveThreadEnvironmentAccessor>();
    return accessor;
}

std::shared_ptr<Common::ThreadAccessor> CreateArchiveThread(std::function<void()> job,
                                                            uint32_t priority) {
    // Capture runs here, on the calling thread. Moved into the job, it would see the new thread's
    // environment instead of the starter's.
    return Async::CreateThreadWithEnvironment(std::move(job), priority,
                                              GetArchiveThreadEnvironmentAccessor()->Capture());
}

}  // namespace VizOdiziv
