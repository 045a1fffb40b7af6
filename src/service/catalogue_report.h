#pragma once

#include "agent/data_management.h"
#include "core/common/source_location.h"
#include "tasks/job_control.h"

// Reads the agent's catalogue:
//
//     const auto holder = CreateServiceHolder(&post_office, &object_registry, &factory);
//     const Query query = SetMask(Query(pattern, Por::ConstUnit()), mask.Clone(), factory);
//     const auto report = Report(holder, RequestOrigin(Common::Here()), query, reader);
//     const Common::Error result = Async::PerformSynchronously(*report, canceller);
namespace Dml {

// The agent's services, none of which it owns.
struct ServiceHolder {
    PostOffice* post_office;
    ObjectRegistry* object_registry;
    Por::Construction::UnitFactory* unit_factory;
};

std::shared_ptr<ServiceHolder> CreateServiceHolder(PostOffice* post_office,
                                                   ObjectRegistry* object_registry,
                                                   Por::Construction::UnitFactory* unit_factory);

// Throws ServiceHolderLacks for a holder without one.
PostOffice& RequirePostOffice(const ServiceHolder& holder, Common::Here here = {});

// The query with a mask: a composite of the properties that are wanted of each object, at the
// bottom nil. The given query stays as it is.
Query SetMask(const Query& query, std::unique_ptr<Por::Construction::Unit> mask,
              Por::Construction::UnitFactory& factory);

// An action, to be performed once, that gives the reader all objects that the query asks for.
// Nobody is asked before. The reader has to last until the action has completed. Throws what
// RequirePostOffice throws.
std::unique_ptr<Async::Action> Report(const std::shared_ptr<ServiceHolder>& holder,
                                      const RequestOrigin& origin, const Query& query,
                                      ReportReader& reader);

}  // namespace Dml
