#pragma once

#include "agent/component.h"
#include "agent/data_management.h"
#include "por/unit_factory.h"

namespace Core {

// The way to the agent's data management. What it gives belongs to the agent.
// Who reads the catalogue hands it on in a Dml::ServiceHolder (service/catalogue_report.h).
class ServiceHolder {
public:
    explicit ServiceHolder(ComponentContainer& components) : components_(components) {}

    // Throw PostOfficeMissing and ObjectRegistryMissing where the agent has no such component.
    Dml::PostOffice& GetPostOffice() const;
    Dml::ObjectRegistry& GetObjectRegistry() const;

    // For the units of requests and replies.
    Por::Construction::UnitFactory& GetUnitFactory() const;

private:
    ComponentContainer& components_;
};

}  // namespace Core
