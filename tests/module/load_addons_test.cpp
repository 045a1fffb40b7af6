/*
 * Loads the built module as a shared library and looks at it from outside: the add-ons it
 * registers, the errors it throws and the symbols it exports. Registry collects the add-ons, or
 * drops them, and a single test calls the copy of LoadAddons linked into the test program, so that
 * it can register a trigger with the controller.
 */
#include <dlfcn.h>
#include <gmock/gmock.h>

#include <cstdio>

#include "agent/addon.h"
#include "agent/service.h"
#include "core/common/dynamic_caster.h"
#include "service/loading_triggers.h"

namespace Common {
namespace {

using testing::StrEq;

class Registry final : public Core::AddonRegistry {
public:
    void RegisterAddon(std::unique_ptr<Core::Addon> addon) override {
        // When `keeps` is off, the add-on is destroyed as this method returns.
        if (keeps) addons.push_back(std::move(addon));
    }

    bool keeps = true;
    std::vector<std::unique_ptr<Core::Addon>> addons;
};

class NoComponents final : public Core::ComponentContainer {
public:
    // Finds nothing, which makes CreateLifeCycle fail with the error that the test needs.
    Core::Component* GetComponent(uint32_t) override { return nullptr; }
};

// Loads the built module, as the agent does, and leaves it loaded.
decltype(&LoadAddons) GetLoadAddons() {
    // The handle is never closed, because the add-ons run code of the module and would crash if it
    // were unloaded before them.
    void* const module = dlopen(MODULE_FILE, RTLD_NOW | RTLD_LOCAL);
    EXPECT_NE(module, nullptr) << dlerror();
    return reinterpret_cast<decltype(&LoadAddons)>(dlsym(module, "LoadAddons"));
}

TEST(Module, BringsItsAddonsInOrder) {
    Registry registry;
    // The first round drops each add-on at once. The second must still bring the full list, so
    // loading may not depend on the earlier add-ons being alive.
    registry.keeps = false;
    GetLoadAddons()(registry);
    registry.keeps = true;
    GetLoadAddons()(registry);

    std::vector<std::string> descriptions;
    for (const auto& addon : registry.addons) {
        descriptions.push_back(addon->GetDescription());
        EXPECT_EQ(addon->GetVersion(), 1u);
    }
    EXPECT_THAT(descriptions,
                testing::ElementsAre(
                    "cPanel detection script add-on", "Plesk detection script add-on",
                    "DirectAdmin detection script add-on", "ISPManager detection script add-on",
                    "VirtualMin detection script add-on", "Hostdeck panel add-on"));
}

class Trigger final : public Core::AddonLoadingTrigger {
public:
    void OnAddonsLoading(Core::AddonRegistry& registry) override {
        // The trigger has to be called before the first add-on is registered. The cast holds
        // because the test passes a Registry.
        EXPECT_TRUE(static_cast<Registry&>(registry).addons.empty());
        registries.push_back(&registry);
    }

    std::vector<Core::AddonRegistry*> registries;
};

TEST(Module, TellsItsOwnComponentsFirst) {
    const auto trigger = std::make_shared<Trigger>();
    // The controller is shared by the whole process and holds the trigger after this test ends.
    Core::AddonController::Instance().Register(trigger);
    Registry registry;
    LoadAddons(registry);  // of the module's code that is linked to the tests
    EXPECT_THAT(trigger->registries, testing::ElementsAre(&registry));
}

// The agent reads the records of the module by their offsets.
TEST(Module, RaisesErrorsThatTheAgentReads) {
    Registry registry;
    GetLoadAddons()(registry);
    // The service is the last add-on in the order checked above. Cast is asked by the mangled name
    // of the pointer type Core::ServiceAddOn*, and its result may be cast to that type only.
    auto* const service =
        static_cast<Core::ServiceAddOn*>(registry.addons.back()->Cast("PN4Core12ServiceAddOnE"));
    ASSERT_NE(service, nullptr);
    try {
        NoComponents components;
        service->CreateLifeCycle(components);
        FAIL() << "there is no server environment";
    } catch (const Error& error) {
        const auto* const record = reinterpret_cast<const char*>(error.GetRecord());
        // Reads a pointer stored in the record at the offset, while `number` below reads 32 bits
        // in place. The offsets are fixed by the agent, so moving a field of the record breaks it
        // even though the module still compiles.
        const auto text = [&](size_t offset) {
            return *reinterpret_cast<const char* const*>(record + offset);
        };
        const auto number = [&](size_t offset) {
            return *reinterpret_cast<const uint32_t*>(record + offset);
        };
        EXPECT_EQ(number(8), 0xAC0002u);
        EXPECT_EQ(text(16), nullptr) << "no reason";
        EXPECT_THAT(text(40), StrEq("service/service_addon.cpp"));
        EXPECT_THAT(text(48), StrEq("CreateLifeCycle"));
        EXPECT_GT(number(56), 0u);
        // Unlike the texts above, the message is not reached by a pointer: offset 72 holds its
        // distance from the start of the record.
        EXPECT_EQ(String(reinterpret_cast<const char16_t*>(record + number(72))),
                  u"Cannot find a component with ID '185'.");
        EXPECT_THAT(error.GetAnsiParameter("$module"), StrEq("hostdeck_agent_lxa64_28500"));
    }
}

TEST(Module, ExportsNothingButLoadAddons) {
    // Lists the names that the dynamic linker can see. One more exported symbol, even from a
    // library linked in, makes the comparison fail.
    FILE* const symbols =
        popen("nm -D --defined-only --format=just-symbols '" MODULE_FILE "'", "r");
    // Zeroed, and filled up to one byte less than its size, so the text is terminated however much
    // is read.
    char names[256] = {};
    std::fread(names, 1, sizeof names - 1, symbols);
    EXPECT_EQ(pclose(symbols), 0);
    EXPECT_THAT(names, StrEq("LoadAddons\n"));
}

}  // namespace
}  // namespace Common
