#include "service/service_holder.h"

#include <gtest/gtest.h>

#include "core/common/dynamic_caster.h"
#include "support/thrown_error.h"

namespace Core {
namespace {

// The post office under both ids, as if the agent had mixed them up.
class Components final : public ComponentContainer {
public:
    Component* GetComponent(uint32_t id) override {
        return id == 272 || id == 273 ? &post_office : nullptr;
    }

    struct PostOfficeComponent final : Component, Common::DynamicCasterImpl, Dml::PostOffice {
        PostOfficeComponent() { RegisterInterface<Dml::PostOffice>(*this); }
        uint32_t GetVersion() override { return 1; }
        std::shared_ptr<Async::Job> Report(Dml::RequestOrigin, const Dml::Query&,
                                           const std::shared_ptr<Dml::ReportReader>&,
                                           Async::ActionHandler&) override {
            return nullptr;
        }
    } post_office;
};

class NoComponents final : public ComponentContainer {
    Component* GetComponent(uint32_t) override { return nullptr; }
};

TEST(ServiceHolder, GivesTheAgentsServicesOrTellsWhichIsMissing) {
    Components components;
    const ServiceHolder holder(components);
    EXPECT_EQ(&holder.GetPostOffice(), &components.post_office);
    EXPECT_EQ(ThrownError([&] { holder.GetObjectRegistry(); }).GetCode(), 0x17E000Eu);

    NoComponents none;
    EXPECT_EQ(ThrownError([&] { ServiceHolder(none).GetPostOffice(); }).GetCode(), 0x17E000Bu);
}

}  // namespace
}  // namespace Core
