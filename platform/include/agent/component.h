#pragma once

#include <cstdint>

// How the agent and its add-ons find each other's interfaces.
namespace Common {

class DynamicCaster {
public:
    virtual ~DynamicCaster() = default;

    // The object's own `Interface*` for the name `typeid(Interface*).name()`, or null.
    virtual void* Cast(const char* interface_name) = 0;
};

}  // namespace Common

namespace Core {

// A service of the agent, known by a number.
class Component : public virtual Common::DynamicCaster {
public:
    virtual uint32_t GetVersion() = 0;
};

class ComponentContainer {
public:
    virtual ~ComponentContainer() = default;
    virtual Component* GetComponent(uint32_t id) = 0;  // null when there is none
};

}  // namespace Core
