#pragma once

#include <cstdint>

namespace Common {
class Error;
}

// The agent's log. Levels: 1 debug, 2 information, 3 warning, 4 error, 5 critical error.
namespace Logging {

// Takes one event a call, on any thread. The module leaves the context null. As everywhere in this
// folder, the order of the virtual functions is part of the interface.
class Tracer {
public:
    virtual ~Tracer() = default;
    virtual void WriteText(void* /*context*/, int32_t /*level*/, uint16_t /*id1*/, uint16_t /*id2*/,
                           const char16_t* /*text*/) {}
    virtual void WriteData(void* /*context*/, int32_t /*level*/, uint16_t /*id1*/, uint16_t /*id2*/,
                           uint64_t /*value1*/, uint64_t /*value2*/, uint32_t /*value3*/) {}
    virtual void WriteError(void* /*context*/, int32_t /*level*/, const Common::Error&) {}
};

}  // namespace Logging

// To be asked afresh for every event, since the agent may change it.
extern "C" Logging::Tracer* Logging_GetTracer();

// For the program that loads the module. Without a tracer of its own, events are dropped; null
// brings that back.
extern "C" void Logging_SetTracer(Logging::Tracer* tracer);
