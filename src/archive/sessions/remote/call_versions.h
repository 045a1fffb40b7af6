#pragma once

#include "core/common/error.h"

namespace Core {

constexpr uint32_t kUnknownMethod = 0xB9000C;  // an error without a text

// Nobody here needs to know what the numbers mean; callers elsewhere may.
struct MethodInfo {
    uint32_t First = 0, Second = 2;
};

// What a component that other agents may call tells of itself.
class ComponentInfo {
public:
    virtual uint32_t GetComponentId() const = 0;
    virtual uint32_t Reserved2() const = 0;  // 1

    // Methods count from 1. For one that isn't there the error is kUnknownMethod, and `info` stays.
    virtual Common::Error GetMethodInfo(uint32_t method, MethodInfo& info) const = 0;

    virtual uint32_t GetContentVersion() const = 0;  // of its calls: all agents are sent this one
    virtual uint32_t Reserved5() const = 0;          // 1
    virtual uint32_t Reserved6() const = 0;          // 0
    virtual ~ComponentInfo() = default;
};

}  // namespace Core

namespace VizOdiziv {

enum RemoteComponent : uint32_t {
    ServerServices = 0,   // of the agent that is called, for its clients
    ClientServices = 1,   // of the client, for that agent
    ArchiveBridge = 324,  // archive sessions: session_methods.h
};

// Throws for any other component.
const Core::ComponentInfo& GetComponentInfo(uint32_t component);

}  // namespace VizOdiziv
