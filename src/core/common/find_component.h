#pragma once

#include <string>
#include <typeinfo>

#include "core/common/dynamic_caster.h"
#include "core/common/error.h"
#include "core/common/messages.h"

// Finds the agent's components, which belong to the agent and outlive the module's use of them.
namespace Common {

// The errors for a missing component and for one without the wanted interface. They name the
// component where the module knows its name.
Error MakeNotFoundError(uint32_t id, Here here = {});
Error MakeBadCastError(uint32_t id, const std::string& interface_name, Here here = {});

// The interface of the component with that id. Throws one of the two errors above.
template <class Interface>
Interface& GetComponentByType(Core::ComponentContainer& components, uint32_t id, Here here = {}) {
    Core::Component* const component = components.GetComponent(id);
    if (!component) throw MakeNotFoundError(id, here);
    if (Interface* const found = FindInterface<Interface>(*component)) return *found;
    throw MakeBadCastError(id, typeid(Interface).name(), here);
}

// The same, with errors of its own and for components that must not be too old.
template <class Interface>
Interface& GetComponent(Core::ComponentContainer& components, uint32_t id,
                        uint32_t minimum_version = 0, Here here = {}) {
    Core::Component* const component = components.GetComponent(id);
    if (!component) throw Error(RaisedText(Messages::ComponentNotFound, here), id);
    const uint32_t version = component->GetVersion();
    if (version < minimum_version)
        throw Error(RaisedText(Messages::ComponentTooOld, here), id, version, minimum_version);
    if (Interface* const found = FindInterface<Interface>(*component)) return *found;
    throw Error(RaisedText(Messages::ComponentLacksInterface, here), id, typeid(Interface).name());
}

}  // namespace Common
