#include "hostdeck/addon.h"

#include "core/common/tracing.h"

namespace VizOdiziv::Hostdeck {

void HostdeckAddon::OnInitialized() {
    Common::TraceTextAtLevel2(u"Hostdeck: started");
    stop_event_.Wait();
}

}  // namespace VizOdiziv::Hostdeck
