/*
 * Finds a registered interface by the text of its type name, not by the pointer.
 */
#include "core/common/dynamic_caster.h"

namespace Common {

void* DynamicCasterImpl::Cast(const char* interface_name) {
    if (!interface_name) return nullptr;
    const auto found = interfaces_.find(interface_name);
    return found == interfaces_.end() ? nullptr : found->second;
}

}  // namespace Common
