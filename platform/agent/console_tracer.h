#pragma once

#include "agent/tracer.h"

// Writes each event to the standard error, as a line with its time and level.
class ConsoleTracer final : public Logging::Tracer {
public:
    void WriteText(void* context, int32_t level, uint16_t id1, uint16_t id2,
                   const char16_t* text) override;
    void WriteError(void* context, int32_t level, const Common::Error& error) override;
};
