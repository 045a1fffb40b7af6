#include "core/threads/thread_environment.h"

#include <gmock/gmock.h>

#include <thread>

#include "core/threads/operational_context_fixture.h"

namespace Async::Detail {
namespace {

using Core::OperationalContextAccessorImpl;

TEST(OperationalContextEnvironment, ShowsOtherThreadsOnlyTheDataOfTheContext) {
    Core::TestContext context;
    const OperationalContextAccessorImpl accessor;
    accessor.SetContext(&context);
    const auto environment = OperationalContextEnvironmentAccessor().Capture()->Clone();

    std::thread([&] {
        EXPECT_EQ(accessor.GetContext(), nullptr);
        environment->Apply();
        Core::OperationalContext& seen = *accessor.GetContext();
        EXPECT_EQ(seen.GetData(), context.GetData());
        EXPECT_EQ(seen.GetClientId(), 5u);
        EXPECT_EQ(seen.GetRequestContentVersion(), 3u);
        EXPECT_EQ(seen.GetCreationLocation().line, context.location.line);
        EXPECT_EQ(&seen.GetUserInfo(), &context.GetData()->GetUserInfo());
        Core::NamedTexts properties = {{"Old", u""}};
        seen.GetProperties(properties);
        EXPECT_EQ(properties, (Core::NamedTexts{{"Key", u"value"}}));

        seen.SetProgress({10, 4, {}, {}, 0});
        uint32_t answer = 8;
        EXPECT_FALSE(seen.HandleEvent({}, answer, properties));
        EXPECT_FALSE(seen.AddSessionHandler(nullptr, nullptr));
        Common::String text = u"unchanged";
        EXPECT_FALSE(seen.GetConnectionText(text));
        EXPECT_EQ(text, u"unchanged");

        environment->Leave();
        EXPECT_EQ(accessor.GetContext(), nullptr);
    }).join();
    EXPECT_EQ(context.current, 0u);

    environment->Leave();
    environment->Restore();
    EXPECT_EQ(accessor.GetContext(), &context);
    accessor.SetContext(nullptr);
}

TEST(OperationalContextEnvironment, ClearsTheContextWhereThereIsNothingToShow) {
    struct WithoutData : Core::TestContext {
        std::shared_ptr<const Core::OperationalContextData> GetData() override { return nullptr; }
    } without_data;
    Core::TestContext other;
    const OperationalContextAccessorImpl accessor;
    for (Core::OperationalContext* context : {static_cast<Core::TestContext*>(&without_data),
                                              static_cast<Core::TestContext*>(nullptr)}) {
        accessor.SetContext(context);
        const auto environment = OperationalContextEnvironmentAccessor().Capture();
        accessor.SetContext(&other);
        environment->Apply();
        EXPECT_EQ(accessor.GetContext(), nullptr);
        environment->Restore();
        EXPECT_EQ(accessor.GetContext(), context);
    }
}

TEST(CompositeThreadEnvironment, ReachesItsMembersInTheirOrder) {
    struct Member : ThreadEnvironment {
        Member(std::string member_name, std::string& calls) : name(member_name), log(calls) {}
        void Apply() override { log += " apply " + name; }
        void Leave() override { log += " leave " + name; }
        void Restore() override { log += " restore " + name; }
        std::shared_ptr<ThreadEnvironment> Clone() const override {
            return std::make_shared<Member>(name + "'", log);
        }

        std::string name;
        std::string& log;
    };
    std::string log;
    CompositeThreadEnvironment environment;
    environment.Add(std::make_shared<Member>("a", log));
    environment.Add(std::make_shared<Member>("b", log));
    environment.Apply();
    environment.Leave();
    environment.Clone()->Restore();
    EXPECT_EQ(log, " apply a apply b leave a leave b restore a' restore b'");
}

}  // namespace
}  // namespace Async::Detail
