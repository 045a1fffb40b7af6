#include "agent/operational_context.h"

namespace {

thread_local Core::OperationalContext* current_context = nullptr;

}  // namespace

bool GetOperationalContext(Core::OperationalContext** context, uint32_t version) {
    if (version != 1) return false;
    *context = current_context;
    return true;
}

bool SetOperationalContext(Core::OperationalContext* context, uint32_t version) {
    if (version != 1) return false;
    current_context = context;
    return true;
}
