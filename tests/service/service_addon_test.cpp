#include "service/service_addon.h"

#include <gmock/gmock.h>

#include <cstring>
#include <functional>
#include <future>

#include "agent/service.h"
#include "core/common/dynamic_caster.h"
#include "core/common/safe_assert.h"
#include "core/common/tracing.h"
#include "core/threads/event.h"
#include "service/addon_impl.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using testing::ElementsAre;

class Server final : public Core::Component,
                     public Common::DynamicCasterImpl,
                     public Core::ServerEnvironment,
                     public Core::ComponentContainer {
public:
    Server() { RegisterInterface<Core::ServerEnvironment>(*this); }
    uint32_t GetVersion() override { return 1; }
    Core::Component* GetComponent(uint32_t id) override { return id == 185 ? this : nullptr; }

    Error RegisterStatusHandler(const Common::SourceLocation&,
                                Core::ServerStatusHandler& registered) override {
        if (refusal) return refusal;
        EXPECT_NE(handler, &registered) << "it would be called twice";
        handler = &registered;
        return {};
    }
    Error UnregisterStatusHandler(const Common::SourceLocation&,
                                  Core::ServerStatusHandler&) override {
        if (before_it_unregisters) before_it_unregisters();
        if (!refusal) handler = nullptr;
        return refusal;
    }

    Error refusal;
    std::function<void()> before_it_unregisters;
    Core::ServerStatusHandler* handler = nullptr;
};

// What the handler of a test has done, which outlives the handler.
struct Log {
    std::atomic<int> runs = 0;
    std::atomic<int> ends = 0;
    Common::Event running{false, false};
};

class Handler final : public ServiceLifeCycleHandler {
public:
    explicit Handler(Log& log) : log_(log) {}
    void OnInitialized() override {
        EXPECT_FALSE(stop_.Wait(0)) << "an earlier run was asked to stop, not this one";
        ++log_.runs;
        log_.running.Set();
        stop_.Wait();
        ++log_.ends;
        throw std::runtime_error("must not end the agent");
    }
    void RequestStop() override {
        stop_.Set();
        throw Error(8);
    }

private:
    Log& log_;
    Common::Event stop_{true, false};
};

class Factory final : public ServiceLifeCycleHandlerFactory {
public:
    explicit Factory(Log& log) : log_(log) {}
    std::unique_ptr<ServiceLifeCycleHandler> Create(Core::ComponentContainer&) override {
        return std::make_unique<Handler>(log_);
    }

private:
    Log& log_;
};

class ServiceAddonTest : public testing::Test {
protected:
    std::shared_ptr<Core::ServiceAddOnLifeCycle> CreateLifeCycle() {
        return Common::FindInterface<Core::ServiceAddOn>(*addon_)->CreateLifeCycle(server_);
    }

    void Run() {
        server_.handler->OnServerStatusChanged(Core::ServerRuns);
        log_.running.Wait();
    }

    Log log_;
    Server server_;
    const std::unique_ptr<Core::Addon> addon_ =
        CreateServiceAddon(std::make_unique<Factory>(log_), "Test add-on");
};

TEST_F(ServiceAddonTest, RunsTheHandlerWhileTheServerRuns) {
    const auto life_cycle = CreateLifeCycle();
    EXPECT_FALSE(life_cycle->IsStarted());
    EXPECT_FALSE(life_cycle->Start());
    EXPECT_TRUE(life_cycle->IsStarted());
    EXPECT_EQ(log_.runs, 0) << "only the server's status starts it";

    Run();
    for (uint32_t status : {0, 2, 3}) server_.handler->OnServerStatusChanged(status);
    EXPECT_EQ(log_.runs, 1);
    EXPECT_EQ(log_.ends, 0);
    server_.handler->OnServerStatusChanged(Core::ServerStops);
    EXPECT_EQ(log_.ends, 1) << "returns when the handler has ended";
    server_.handler->OnServerStatusChanged(Core::ServerStops);

    Run();
    EXPECT_FALSE(life_cycle->Stop());
    EXPECT_EQ(log_.runs, 2);
    EXPECT_EQ(log_.ends, 2);
    EXPECT_FALSE(life_cycle->IsStarted());
    EXPECT_EQ(server_.handler, nullptr);
}

TEST_F(ServiceAddonTest, RunsOneLifeCycleAfterTheOther) {
    const auto first = CreateLifeCycle(), stopped = CreateLifeCycle(), next = CreateLifeCycle();
    EXPECT_FALSE(first->Start());
    EXPECT_FALSE(first->Start()) << "changes nothing";
    Run();
    for (const auto& other : {stopped, next}) {
        EXPECT_FALSE(other->Start());
        server_.handler->OnServerStatusChanged(Core::ServerRuns);
    }
    EXPECT_FALSE(stopped->Stop());
    EXPECT_FALSE(log_.running.Wait(100)) << "while the first one works";
    EXPECT_FALSE(first->Stop());
    log_.running.Wait();
    EXPECT_FALSE(next->Stop());
    EXPECT_EQ(log_.runs, 2);
    EXPECT_EQ(log_.ends, 2);
}

TEST_F(ServiceAddonTest, StopsWhatBeginsMeanwhile) {
    const auto life_cycle = CreateLifeCycle();
    EXPECT_FALSE(life_cycle->Start());
    server_.before_it_unregisters = [&] { Run(); };
    EXPECT_FALSE(life_cycle->Stop());
    EXPECT_EQ(log_.runs, 1);
    EXPECT_EQ(log_.ends, 1);
}

TEST_F(ServiceAddonTest, StartsAnewOnceAStopHasEnded) {
    const auto life_cycle = CreateLifeCycle();
    EXPECT_FALSE(life_cycle->Start());
    std::future<Error> start;
    server_.before_it_unregisters = [&] {
        start = std::async(std::launch::async, [&] { return life_cycle->Start(); });
        start.wait_for(std::chrono::milliseconds(100));
    };
    EXPECT_FALSE(life_cycle->Stop());
    EXPECT_FALSE(start.get());
    EXPECT_NE(server_.handler, nullptr);
    server_.before_it_unregisters = {};
}

TEST_F(ServiceAddonTest, StopsWhenItIsReleased) {
    auto life_cycle = CreateLifeCycle();
    EXPECT_FALSE(life_cycle->Start());
    Run();
    life_cycle.reset();
    EXPECT_EQ(log_.ends, 1);
    EXPECT_EQ(server_.handler, nullptr);
}

TEST_F(ServiceAddonTest, ReportsARefusalOfTheServer) {
    auto life_cycle = CreateLifeCycle();
    const auto check = [](const Error& error, uint32_t code, const std::string& message) {
        EXPECT_EQ(error.GetCode(), code);
        EXPECT_EQ(Common::ToString(error.GetMessage()), message);
        EXPECT_EQ(error.GetNumberParameter("TraceLevel"), 1u);
        EXPECT_EQ(error.GetReason().GetCode(), 7u);
    };

    server_.refusal = Error(7);
    check(life_cycle->Start(), 0xB90016,
          "Failed to start the lifecycle of service add-on 'Test add-onLifeCycle'.");
    EXPECT_FALSE(life_cycle->IsStarted());

    server_.refusal = {};
    EXPECT_FALSE(life_cycle->Start());
    Run();
    server_.refusal = Error(7);
    check(life_cycle->Stop(), 0xB90017,
          "Failed to stop the lifecycle of service add-on 'Test add-onLifeCycle'.");
    EXPECT_FALSE(life_cycle->IsStarted());
    EXPECT_EQ(log_.ends, 1);

    server_.refusal = {};
    life_cycle.reset();
    EXPECT_EQ(server_.handler, nullptr) << "the server must not call what is gone";
}

TEST(AddonImpl, SetsTheLoaderProviderAndTheTraceThresholdOfTheModule) {
    static int reports = 0;
    Common::SetSafeAssertHandler([](int32_t, uint16_t, uint16_t, const char* text) {
        if (std::strstr(text, "more than once")) ++reports;
    });
    const auto provider = [](uintptr_t address) {
        return reinterpret_cast<Core::AddonLoaderProvider*>(address);
    };

    Core::AddonImpl first("first"), second("second");
    first.Initialize({nullptr, 2});
    first.Initialize({provider(8), 3});
    second.Initialize({provider(8), 4});
    EXPECT_EQ(Common::GetTraceLevelThreshold(), 4);
    EXPECT_EQ(reports, 0);
    second.Initialize({provider(16), 2});
    second.Initialize({provider(16), 2});
    EXPECT_EQ(reports, 1);
}

}  // namespace
}  // namespace VizOdiziv
