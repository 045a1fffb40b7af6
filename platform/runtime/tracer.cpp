/*
 * Holds the current tracer, never null: one that drops events serves at first and whenever null is
 * set.
 */
#include "agent/tracer.h"

#include <atomic>

namespace {
Logging::Tracer g_silent_tracer;
std::atomic<Logging::Tracer*> g_tracer = &g_silent_tracer;
}  // namespace

Logging::Tracer* Logging_GetTracer() { return g_tracer; }

void Logging_SetTracer(Logging::Tracer* tracer) { g_tracer = tracer ? tracer : &g_silent_tracer; }
