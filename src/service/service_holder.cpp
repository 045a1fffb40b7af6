#include "service/service_holder.h"

#include "core/common/dynamic_caster.h"
#include "core/common/error.h"
#include "por/memory/vocabulary_unit_factory.h"
#include "service/messages.h"

namespace Core {
namespace {

template <class Interface>
Interface& Find(ComponentContainer& components, uint32_t id, const Common::RaisedText& missing) {
    Component* const component = components.GetComponent(id);
    Interface* const found = component ? Common::FindInterface<Interface>(*component) : nullptr;
    if (!found) throw Common::Error(missing);
    return *found;
}

}  // namespace

Dml::PostOffice& ServiceHolder::GetPostOffice() const {
    return Find<Dml::PostOffice>(components_, Dml::kPostOfficeId, Messages::PostOfficeMissing);
}

Dml::ObjectRegistry& ServiceHolder::GetObjectRegistry() const {
    return Find<Dml::ObjectRegistry>(components_, Dml::kObjectRegistryId,
                                     Messages::ObjectRegistryMissing);
}

Por::Construction::UnitFactory& ServiceHolder::GetUnitFactory() const {
    return Por::Construction::GetDefaultVocabularyUnitFactory();
}

}  // namespace Core
