/*
 * Keeps one context pointer per thread, so what one thread sets no other sees; any version but 1
 * is refused and changes nothing.
 */
#include "agent/operational_context.h"

namespace {

thread_local Core::OperationalContext* g_context = nullptr;

}  // namespace

bool GetOperationalContext(Core::OperationalContext** context, uint32_t version) {
    if (version != 1) return false;
    *context = g_context;
    return true;
}

bool SetOperationalContext(Core::OperationalContext* context, uint32_t version) {
    if (version != 1) return false;
    g_context = context;
    return true;
}
