#pragma once

#include "dto/management_connection.h"

namespace Msp::Agent {

constexpr uint32_t kConfigurationAccessorId = 594;

class ConfigurationAccessor {
public:
    virtual ~ConfigurationAccessor() = default;
    virtual Dto::Configuration GetConfiguration() = 0;  // a copy for the caller
};

}  // namespace Msp::Agent
