#include "service/addon_impl.h"

#include <atomic>

#include "core/common/safe_assert.h"
#include "core/common/tracing.h"

namespace Core {

void AddonImpl::Initialize(const AddonContext& context) {
    SetGlobalAddonLoaderProvider(context.loader_provider);
    Common::SetTraceLevelThreshold(static_cast<int32_t>(context.trace_level));
}

void SetGlobalAddonLoaderProvider(AddonLoaderProvider* provider) {
    static std::atomic<AddonLoaderProvider*> global_provider;
    AddonLoaderProvider* const previous = global_provider.exchange(provider);
    if (previous && previous != provider)
        SAFE_ASSERT(!"AddonLoaderProviderClient: global instance is being set more than once.");
}

}  // namespace Core
