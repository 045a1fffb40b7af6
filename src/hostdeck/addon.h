#pragma once

#include <mutex>
#include <optional>

#include "agent/archive_manager.h"
#include "hostdeck/exchange/methods.h"
#include "hostdeck/exchange/task_manager.h"
#include "hostdeck/requests/catalogue.h"
#include "hostdeck/requests/mount_tool.h"
#include "hostdeck/server/management_server.h"
#include "hostdeck/settings.h"
#include "service/profile.h"
#include "service/service_addon.h"
#include "tasks/canceller.h"

namespace VizOdiziv::Hostdeck {

// What opens a backup.
struct SliceParams {
    Common::String Uri;
    Common::String Password;                           // of the archive
    AccessManagement::ProfileCredentials Credentials;  // of the share that holds it
    std::optional<int64_t> Time = {};  // of its creation, where the URI may be that of the archive
};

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

    // ---- Backups and what opens them (backup_access.cpp, backup_credentials.cpp).
    // Failures are thrown.

    AccessManagement::Facade::PersistentProfile GetOwnerProfile(const std::string& plan_id);
    AccessManagement::ProfileCredentials ResolveCredentialsForSlice(
        const HostdeckResource& resource, const Common::String& slice);
    Common::String LoadArchivePassword(const HostdeckResource& resource,
                                       const Por::ConstUnit& slice);

    // What opens the backup of that time.
    SliceParams GetSliceParamsFromPit(const HostdeckResource& resource, int64_t point);

    // What opens the backup that a request names by its URI. A container's has to be its own; if it
    // names an archive, which others may share, that is its first backup there.
    SliceParams GetSliceParamsFromUri(const HostdeckResource& resource,
                                      const SliceOptions& options);
    // That of the row's backup alone. If the catalogue has only its archive's, the agent is asked,
    // with the password and the credentials that are there already.
    void SetSliceUri(SliceParams& slice, const Por::ConstUnit& row);
    ArchiveManagement::SliceDescription FindSliceByUri(const SliceParams& slice);

    // ---- Mounts (mount_requests.cpp)

    void UpdateCertificate();
    Mounts::Options MakeMountOptions(const HostdeckResource& resource, const Common::String& stream,
                                     int64_t point, const Common::String& password);

    // ---- Plans (backup_plans.cpp)

    HostdeckError EnableBackup(const HostdeckResource& resource, const BackupPlanRequest& plan);
    HostdeckError DisableBackup(const HostdeckResource& resource);
    HostdeckError WaitForApplications(const HostdeckResource& resource);
    HostdeckError CreatePlan(const HostdeckResource& resource, const BackupPlanRequest& plan);
    HostdeckError ChangePlan(const std::string& plan_id, const BackupPlanRequest& plan);

    Core::ComponentContainer& components_;
    Common::Event stop_event_{true, false};
    const std::shared_ptr<Canceller> canceller_ = CreateStandardCanceller();  // of archives
    TransportLayer transport_{components_};
    AddonSettings settings_;
    const Catalogue catalogue_{components_};
    Mounts mounts_{stop_event_};
    ResourceLocks configuration_locks_;  // held while a resource's plan is chosen or changed
    TaskManager task_manager_{*this};    // ends first: its workers use all others
};

class HostdeckFactory final : public ServiceLifeCycleHandlerFactory {
public:
    std::unique_ptr<ServiceLifeCycleHandler> Create(Core::ComponentContainer& components) override {
        return std::make_unique<HostdeckAddon>(components);
    }
};

}  // namespace VizOdiziv::Hostdeck
