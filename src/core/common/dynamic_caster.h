#pragma once

#include <map>
#include <string>
#include <type_traits>
#include <typeinfo>

#include "agent/component.h"

namespace Common {

// The object's interface, or null when it has none of that type.
template <class Interface>
Interface* FindInterface(DynamicCaster& object) {
    return static_cast<Interface*>(object.Cast(typeid(Interface*).name()));
}

// Answers Cast from the interfaces that a subclass registers.
class DynamicCasterImpl : public virtual DynamicCaster {
public:
    void* Cast(const char* interface_name) override;

protected:
    // The part must belong to this object: `RegisterInterface<Core::ServiceAddOn>(*this)`.
    template <class Interface>
    void RegisterInterface(std::type_identity_t<Interface>& part) {
        interfaces_[typeid(Interface*).name()] = &part;
    }

private:
    std::map<std::string, void*> interfaces_;
};

}  // namespace Common
