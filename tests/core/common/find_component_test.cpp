#include "core/common/find_component.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

struct Greeter {
    int value = 42;
};

struct Singer {};

class GreeterComponent final : public Core::Component, public DynamicCasterImpl, public Greeter {
public:
    GreeterComponent() { RegisterInterface<Greeter>(*this); }
    uint32_t GetVersion() override { return 7; }
};

// Has the same component as 272, whose name is known, and as 365.
class Components final : public Core::ComponentContainer {
public:
    Core::Component* GetComponent(uint32_t id) override {
        return id == 272 || id == 365 ? &greeter_ : nullptr;
    }

private:
    GreeterComponent greeter_;
};

TEST(ComponentRegistry, GivesTheInterfaceOfAComponent) {
    Components components;
    EXPECT_EQ(GetComponentByType<Greeter>(components, 272).value, 42);
    EXPECT_EQ(GetComponent<Greeter>(components, 365, 7).value, 42);

    GreeterComponent greeter;
    EXPECT_EQ(greeter.Cast(typeid(Greeter).name()), nullptr) << "not the name of the pointer type";
    EXPECT_EQ(greeter.Cast(nullptr), nullptr);
}

TEST(ComponentRegistry, TellsWhatIsMissing) {
    Components components;
    const std::string singer = typeid(Singer).name();
    const struct {
        std::function<void()> look_up;
        uint32_t code;
        std::string message;
    } cases[] = {
        {[&] { GetComponentByType<Greeter>(components, 185); }, 0xAC0002,
         "Cannot find a component with ID '185'."},
        {[&] { GetComponentByType<Greeter>(components, 273); }, 0xAC0002,
         "'Dml::ObjectRegistry' cannot be found."},
        {[&] { GetComponentByType<Singer>(components, 365); }, 0x17E0019,
         "Invalid cast of component with ID '365' to interface '" + singer + "'."},
        {[&] { GetComponentByType<Singer>(components, 272); }, 0x17E0019,
         "Invalid cast of component 'Dml::PostOffice' to interface '" + singer + "'."},
        {[&] { GetComponent<Greeter>(components, 185); }, 0x15D001C,
         "Cannot find a component with ID '185'."},
        {[&] { GetComponent<Greeter>(components, 365, 8); }, 0x15D001D,
         "The component with ID '365' has version '7'. The version must be '8' or later."},
        {[&] { GetComponent<Singer>(components, 365); }, 0x15D001E,
         "The component with ID '365' does not support the requested interface '" + singer + "'."},
    };
    for (const auto& c : cases) {
        try {
            c.look_up();
            ADD_FAILURE() << c.message;
        } catch (const Error& error) {
            EXPECT_EQ(error.GetCode(), c.code);
            EXPECT_EQ(ToString(error.GetMessage()), c.message);
        }
    }
}

}  // namespace
}  // namespace Common
