/*
 * Checks that a thread made by CreateArchiveThread sees the operational context of the thread that
 * made it, with and without an async service. The service hands out an environment whose Apply
 * writes to a log, which shows the order in which the two are set up on the new thread.
 */
#include "archive/items/archive_thread.h"

#include <gtest/gtest.h>

#include "agent/async_service.h"
#include "core/threads/operational_context_fixture.h"

namespace VizOdiziv {
namespace {

const Core::OperationalContextAccessorImpl kAccessor;

// Notes whether the operational context was there already when it was applied.
struct Service final : Async::AsyncService, Async::ThreadEnvironmentAccessor {
    struct Environment final : Async::ThreadEnvironment {
        explicit Environment(std::string& environment_log) : log(environment_log) {}
        // Runs on the new thread; "first " means that the context was not set there yet.
        void Apply() override { log += kAccessor.GetContext() ? "late " : "first "; }
        void Leave() override {}
        void Restore() override {}
        std::shared_ptr<ThreadEnvironment> Clone() const override { return nullptr; }
        // Belongs to the Service, which therefore has to outlive the thread; Wait in client_seen
        // sees to that.
        std::string& log;
    };

    Service() { SetAsyncService(this); }
    ~Service() override { SetAsyncService(nullptr); }
    void GetThreadEnvironment(std::shared_ptr<Async::ThreadEnvironment>*) override {}
    Async::ThreadEnvironmentAccessor* GetThreadEnvironmentAccessor() override { return this; }
    Async::SynchronizationCallbackStorage* GetSynchronizationCallbackStorage() override {
        return nullptr;
    }
    std::shared_ptr<Async::ThreadEnvironment> Capture() override {
        return std::make_shared<Environment>(log);
    }

    std::string log;
};

TEST(ArchiveThreadEnvironment, CarriesTheContextOfWhoeverStartsTheThread) {
    Core::TestContext context;
    kAccessor.SetContext(&context);
    const auto client_seen = [] {
        uint64_t client = 0;
        const auto get_client = [&] {
            // Without a context client stays 0, which the last check expects.
            if (auto* const there = kAccessor.GetContext()) client = there->GetClientId();
        };
        CreateArchiveThread(get_client)->Wait();
        return client;
    };
    EXPECT_EQ(client_seen(), 5u);
    {
        Service service;
        EXPECT_EQ(client_seen(), 5u);
        EXPECT_EQ(service.log, "first ");
    }
    // The context is a local object, so the accessor must let go of it before the test ends.
    kAccessor.SetContext(nullptr);
    EXPECT_EQ(client_seen(), 0u);
}

}  // namespace
}  // namespace VizOdiziv
