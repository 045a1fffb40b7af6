#include "hostdeck/addon.h"

#include <sys/stat.h>

#include "core/common/tracing.h"
#include "hostdeck/messages.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::TraceErrorAtLevel4;
using Common::TraceTextAtLevel2;

namespace {

constexpr char kAgentDataFolder[] = "/var/lib/Quorvan";

}  // namespace

HostdeckAddon::HostdeckAddon(Core::ComponentContainer& components) : components_(components) {}

void HostdeckAddon::OnInitialized() {
    TraceTextAtLevel2(u"Hostdeck: started");
    if (!CheckStart()) return;
    try {
        if (Initialize()) Run();
    } catch (...) {
        TraceErrorAtLevel4(
            Error(Messages::RunError).AddReason(Common::ConvertAnyExceptionToError()));
    }
    Shutdown();
}

bool HostdeckAddon::CheckStart() {
    std::optional<bool> is_on;
    while (!(is_on = settings_.Update()))
        if (stop_event_.Wait(1000)) return false;
    if (!*is_on) {
        TraceTextAtLevel2(u"Hostdeck addon stoped");
        TraceTextAtLevel2(u"Hostdeck: exit");
        return false;
    }
    // A mount that is still in use keeps nobody from the other requests. It goes in time.
    const auto purge = [&] {
        mounts_.PurgeBrokenMounts();
        mounts_.PurgeAllDevices(kHost);
    };
    Common::TraceExceptionOf(purge, 4);
    return true;
}

bool HostdeckAddon::Initialize() {
    if (!InitTransport()) return false;
    if (!task_manager_.Start()) {
        TraceTextAtLevel2(u"Hostdeck: InitTaskManager: not started");
        return false;
    }
    chmod(kAgentDataFolder, 0751);  // panels go through it to their folders
    return true;
}

bool HostdeckAddon::InitTransport() {
    for (int i = 0; i < 5; ++i) {
        TraceTextAtLevel2(u"Hostdeck: InitTransport: try init transport layer");
        if (transport_.Init()) return true;
        if (stop_event_.Wait(10'000)) return false;
    }
    TraceErrorAtLevel4(Error(Messages::TransportInitFailed));
    return false;
}

// Without it each request logs in by itself.
void HostdeckAddon::Authorize() {
    for (int i = 0; i < 5 && !stop_event_.Wait(0); ++i) {
        TraceTextAtLevel2(u"Hostdeck: authorization");
        try {
            if (transport_.Authorization()) return;
        } catch (const Error& error) {
            TraceErrorAtLevel4(Error(Messages::CannotGetToken).AddReason(error));
        }
    }
}

void HostdeckAddon::Run() {
    constexpr uint32_t kPurgePeriod = 300;  // in turns of a second
    Authorize();
    for (uint32_t turn = 0;;) {
        bool is_purged = true;
        const auto purge = [&] { is_purged = mounts_.PurgeByTimeout(Mounts::kLongestStay, kHost); };
        if (turn % kPurgePeriod == 0) {
            Common::TraceExceptionOf(purge, 4);
            if (is_purged) Common::TraceExceptionOf([&] { mounts_.PurgeOfLeftContainers(); }, 4);
        }
        if (is_purged) ++turn;  // else it is tried again
        if (!settings_.Update().value_or(true)) {
            TraceTextAtLevel2(u"Hostdeck addon stoped");
            return TraceTextAtLevel2(
                u"Hostdeck: add-on is stopped after update settings from register");
        }
        if (stop_event_.Wait(1000)) return TraceTextAtLevel2(u"Hostdeck: add-on is stopped");
    }
}

void HostdeckAddon::RequestStop() {
    task_manager_.Close();
    // They end the mount tool, what another agent is asked and all else that requests wait for.
    stop_event_.Set();
    canceller_->Cancel();
}

void HostdeckAddon::Shutdown() {
    RequestStop();
    transport_.Stop();
    task_manager_.Stop();
    Common::TraceExceptionOf([&] { mounts_.PurgeAllDevices(kHost); }, 4);  // now nobody mounts
}

}  // namespace VizOdiziv::Hostdeck
