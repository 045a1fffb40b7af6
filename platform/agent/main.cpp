// agent MODULE.so [FOLDER]: loads the module as the backup agent does, runs its detection scripts
// on this machine, and its service until Ctrl-C. The agent's own data comes from the folder, as
// components.h says.

#include <dlfcn.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/file.h>

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <vector>

#include "agent/addon.h"
#include "agent/machine_management.h"
#include "agent/service.h"
#include "components.h"
#include "console_tracer.h"
#include "core/common/error_text.h"
#include "core/process/command.h"
#include "private_folders.h"

namespace {

class Registry final : public Core::AddonRegistry {
public:
    void RegisterAddon(std::unique_ptr<Core::Addon> addon) override {
        addons.push_back(std::move(addon));
    }

    std::vector<std::unique_ptr<Core::Addon>> addons;
};

// The module stays loaded until the process ends: errors of its making refer to its texts.
decltype(&LoadAddons) OpenModule(const char* file) {
    void* const module = dlopen(file, RTLD_NOW | RTLD_LOCAL);
    return module ? reinterpret_cast<decltype(&LoadAddons)>(dlsym(module, "LoadAddons")) : nullptr;
}

void RunDetectionScript(const std::string& script) {
    std::string identifier;
    const int status = Common::RunCommandCaptureOutput(
        identifier, "exec /usr/bin/python3 -c \"$SCRIPT\"", false, {"SCRIPT=" + script});
    std::printf("   exit status %d, %s", status,
                identifier.empty() ? "not found\n" : identifier.c_str());
}

void Serve(Core::ServiceAddOn& service, const std::string& folder, const sigset_t& stop_signals) {
    Components components(folder);
    const auto life_cycle = service.CreateLifeCycle(components);
    if (const Common::Error error = life_cycle->Start()) throw error;
    components.server.SetStatus(Core::ServerRuns);

    std::printf("Serving until Ctrl-C\n");
    int signal;
    sigwait(&stop_signals, &signal);

    components.server.SetStatus(Core::ServerStops);
    if (const Common::Error error = life_cycle->Stop()) throw error;
    std::printf("Stopped\n");
}

void Run(const std::vector<std::unique_ptr<Core::Addon>>& addons, const std::string& folder,
         const sigset_t& stop_signals) {
    Core::ServiceAddOn* service = nullptr;
    for (size_t i = 0; i < addons.size(); ++i) {
        Core::Addon& addon = *addons[i];
        addon.Initialize({nullptr, 2});
        std::printf("%zu. %s, version %u\n", i + 1, addon.GetDescription().c_str(),
                    addon.GetVersion());
        if (auto* const panel =
                Common::FindInterface<MachineManagement::DetectApplicationScriptProvider>(addon))
            RunDetectionScript(panel->GetDetectionScript());
        if (auto* const found = Common::FindInterface<Core::ServiceAddOn>(addon)) service = found;
    }
    if (service) Serve(*service, folder, stop_signals);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 2 && argc != 3) {
        std::fprintf(stderr, "Usage: agent MODULE.so [FOLDER]\n");
        return 2;
    }
    std::setvbuf(stdout, nullptr, _IOLBF, 0);

    // Blocked before any thread starts, so that they wait until the service runs.
    sigset_t stop_signals;
    sigemptyset(&stop_signals);
    sigaddset(&stop_signals, SIGINT);
    sigaddset(&stop_signals, SIGTERM);
    sigprocmask(SIG_BLOCK, &stop_signals, nullptr);

    // The outside programs that the module runs lie in its folder and find their data by this.
    const std::string data = std::filesystem::absolute(argc == 3 ? argv[2] : "/nonexistent");
    setenv("AGENT_DATA", data.c_str(), true);
    const char* const path = getenv("PATH");
    setenv("PATH", ("/usr/lib/Quorvan/Tessarine:" + std::string(path ? path : "")).c_str(), true);

    if (MakeModuleFoldersPrivate(data))
        // By this lock, which ends with the process, tools/ask sees that requests there are served.
        flock(open((data + "/agent.lock").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600), LOCK_SH);
    else
        std::fprintf(stderr,
                     "The module uses this machine's own folders: private ones failed: %s\n",
                     std::strerror(errno));

    static ConsoleTracer tracer;
    Logging_SetTracer(&tracer);
    const auto load_addons = OpenModule(argv[1]);
    if (!load_addons) {
        std::fprintf(stderr, "%s\n", dlerror());
        return 1;
    }
    try {
        Registry registry;
        load_addons(registry);
        Run(registry.addons, data, stop_signals);
        return 0;
    } catch (const Common::Error& error) {
        std::fprintf(stderr, "%s\n", Common::ToString(Common::ErrorToText(error)).c_str());
        return 1;
    }
}
