#include "core/threads/operational_context.h"

#include <dlfcn.h>
#include <gmock/gmock.h>

#include "core/threads/operational_context_fixture.h"

namespace {

bool agent_refuses = false;

}  // namespace

// These stand before the agent's own functions, which never refuse.
bool GetOperationalContext(Core::OperationalContext** context, uint32_t version) {
    static const auto agents = reinterpret_cast<decltype(&GetOperationalContext)>(
        dlsym(RTLD_NEXT, "GetOperationalContext"));
    return !agent_refuses && agents(context, version);
}

bool SetOperationalContext(Core::OperationalContext* context, uint32_t version) {
    static const auto agents = reinterpret_cast<decltype(&SetOperationalContext)>(
        dlsym(RTLD_NEXT, "SetOperationalContext"));
    return !agent_refuses && agents(context, version);
}

namespace Core {
namespace {

TEST(OperationalContextAccessor, ReportsARefusalOfTheAgent) {
    TestContext context;
    const OperationalContextAccessorImpl accessor;
    accessor.SetContext(&context);
    agent_refuses = true;
    EXPECT_EQ(accessor.GetContext(), nullptr);
    try {
        accessor.SetContext(nullptr);
        ADD_FAILURE() << "no error";
    } catch (const Common::Error& error) {
        EXPECT_EQ(error.GetCode(), 0xB70007u);
        EXPECT_THAT(error.GetLocation().function, testing::StrEq("SetContext"));
    }
    agent_refuses = false;
    EXPECT_EQ(accessor.GetContext(), &context);
    accessor.SetContext(nullptr);
    EXPECT_EQ(accessor.GetContext(), nullptr);
}

TEST(BaseOperationalContext, KeepsTheFirstSnapshotThatSucceeds) {
    auto context = std::make_unique<TestContext>();
    context->user = nullptr;
    EXPECT_THROW(context->GetData(), Common::Error);

    context->user = std::make_unique<TestUser>();
    const auto data = context->GetData();
    EXPECT_EQ(context->GetData(), data);
    EXPECT_NE(&data->GetUserInfo(), context->user.get()) << "a copy";
    const uint32_t line = context->location.line;
    context.reset();

    EXPECT_EQ(data->GetCreationLocation().line, line);
    EXPECT_EQ(*data->GetProperties(), (NamedTexts{{"Key", u"value"}}));
    EXPECT_EQ(data->GetClientId(), 5u);
    EXPECT_EQ(data->GetRequestContentVersion(), 3u);
}

}  // namespace
}  // namespace Core
