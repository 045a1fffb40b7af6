#include "configuration.h"

#include "agent/configuration_accessor.h"
#include "core/common/dynamic_caster.h"
#include "por/assign.h"
#include "secret_file.h"
#include "unit_file.h"

namespace Msp::Agent {
namespace {

class Accessor final : public Core::Component,
                       public Common::DynamicCasterImpl,
                       public ConfigurationAccessor {
public:
    explicit Accessor(const std::string& folder) : path_(folder + "/configuration.json") {
        RegisterInterface<ConfigurationAccessor>(*this);
    }

    uint32_t GetVersion() override { return 1; }

    Dto::Configuration GetConfiguration() override {
        const Dto::Configuration read;
        if (const Common::Descriptor file = OpenSecretFile(path_))
            Por::Util::Assign(read.Branch(), *ReadUnitFile(Common::PathOf(file)), read.Factory());
        return Dto::Configuration({read.Root(), &read.Branch(), read.Factory()});
    }

private:
    const std::string path_;
};

}  // namespace
}  // namespace Msp::Agent

std::unique_ptr<Core::Component> OpenConfiguration(const std::string& folder) {
    return std::make_unique<Msp::Agent::Accessor>(folder);
}
