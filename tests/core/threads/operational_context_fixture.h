#pragma once

#include "core/threads/operational_context.h"

namespace Core {

struct TestUser final : UserInfo {
    Common::Error GetTokenString1(Common::String&) const override { return {}; }
    Common::Error GetTokenString2(Common::String&) const override { return {}; }
    Common::Error GetTokenFlag1(bool&) const override { return {}; }
    Common::Error IsAdministrator(bool&) const override { return {}; }
    Common::Error GetAdministratorFlag(bool&) const override { return {}; }
    Common::Error GetTokenFlag5(bool&) const override { return {}; }
    Common::Error CheckGroupMembership(const Common::String&, bool&) const override { return {}; }
    Common::Error CopyToken(void*&) const override { return {}; }
    std::shared_ptr<UserInfo> Clone() const override { return std::make_shared<TestUser>(*this); }
};

// A context of a request by the client 5.
struct TestContext : BaseOperationalContext {
    const Common::SourceLocation& GetCreationLocation() const override { return location; }
    void GetProperties(NamedTexts& properties) const override { properties = {{"Key", u"value"}}; }
    const UserInfo& GetUserInfo() const override {
        if (!user) throw Common::Error(1);
        return *user;
    }
    Common::Error HandleEvent(const NamedTexts&, uint32_t&, NamedTexts&) override {
        return Common::Error(2);
    }
    void Reserved6() override {}
    void* Reserved7() override { return this; }
    void SetProgress(const OperationalProgress& progress) override { current = progress.current; }
    void SetOperationalHandler(std::shared_ptr<OperationalHandler>) override {}
    uint64_t GetClientId() const override { return 5; }
    Common::Error GetConnectionText(Common::String& text) const override {
        text = u"connection";
        return {};
    }
    uint64_t GetRequestContentVersion() const override { return 3; }
    Common::Error AddSessionHandler(void*, void*) override { return Common::Error(3); }

    Common::SourceLocation location = Common::Here();
    std::unique_ptr<UserInfo> user = std::make_unique<TestUser>();
    uint32_t current = 0;
};

}  // namespace Core
