#pragma once

#include <atomic>

#include "hostdeck/exchange/methods.h"
#include "hostdeck/exchange/task_manager.h"
#include "hostdeck/requests/backup_access.h"
#include "hostdeck/requests/mount_tool.h"
#include "hostdeck/resource_locks.h"
#include "hostdeck/server/management_server.h"
#include "hostdeck/settings.h"
#include "service/service_addon.h"
#include "tasks/canceller.h"

namespace VizOdiziv::Hostdeck {

// The hosting-panel add-on at work: takes in the requests of panels and carries them out. It keeps
// no state between them, but asks the management server, the agent's catalogue and the mount tool.
class HostdeckAddon final : public ServiceLifeCycleHandler, public HostdeckHandler {
public:
    explicit HostdeckAddon(Core::ComponentContainer& components);

    void OnInitialized() override;
    void RequestStop() override;

    // Those of HostdeckHandler.
    Operation GetRecoveryPoints;
    Operation GetPanelMetaData;
    Operation Mount;
    Operation UMount;
    Operation UmountAll;
    Operation Recover;
    Operation GetPermissions;
    Operation RunBackup;
    Operation GetBackupInfo;
    Operation GetBackupProgress;
    Operation GetBackupPlanInfo;
    Operation ConfigureBackup;
    Operation EditBackupPlan;
    Operation GetCloudArchivesTotalSize;
    Operation GetBackupConsoleSsoUrl;
    Operation GetCloudGroupInfo;
    Operation GetCloudUserInfo;
    Operation SetCloudUserInfo;

private:
    bool CheckStart();
    bool Initialize();
    bool InitTransport();
    void Run();
    void Authorize();
    void Shutdown();

    HostdeckError GetResourcePlanId(const HostdeckResource& resource, std::string& plan_id);

    // ---- Plans (backup_plans.cpp)

    HostdeckError EnableBackup(const HostdeckResource& resource, const BackupPlanRequest& plan);
    HostdeckError DisableBackup(const HostdeckResource& resource);
    HostdeckError WaitForApplications(const HostdeckResource& resource);
    HostdeckError CreatePlan(const HostdeckResource& resource, BackupPlanRequest plan);

    Core::ComponentContainer& components_;
    Common::Event stop_event_{true, false};
    const std::shared_ptr<Canceller> canceller_ = CreateStandardCanceller();
    TransportLayer transport_{components_, std::bind_front(&Catalogue::GetPlanTimes, &catalogue_)};
    AddonSettings settings_{stop_event_};
    const Catalogue catalogue_{components_, *canceller_};
    BackupAccess backups_{components_, catalogue_, stop_event_};
    Mounts mounts_{stop_event_};
    ResourceLocks configuration_locks_;  // held while a resource's plan is chosen or changed
    ForEachId<std::atomic<uint32_t>> switched_off_;  // how often each resource was
    TaskManager task_manager_{*this};                // ends first: its workers use all others
};

class HostdeckFactory final : public ServiceLifeCycleHandlerFactory {
public:
    std::unique_ptr<ServiceLifeCycleHandler> Create(Core::ComponentContainer& components) override {
        return std::make_unique<HostdeckAddon>(components);
    }
};

}  // namespace VizOdiziv::Hostdeck
