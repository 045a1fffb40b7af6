#pragma once

#include <functional>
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

// A backup that a request may mean, and what opens it.
struct SliceParams {
    Common::String Uri;  // its own, but that of its archive until the agent has told a better one
    Common::String Password = {};                           // of the archive
    AccessManagement::ProfileCredentials Credentials = {};  // of the share that holds it
    Common::String Stream = {};                             // the URI of the archive
    std::optional<int64_t> Time = {};                       // of its creation
    Por::ConstUnit Row = {};  // of the catalogue; without a unit where that doesn't know it
    bool IsByTime = false;    // the panel has named its time, and not its URI with the password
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

    // ---- Backups and what opens them (backup_access.cpp, backup_credentials.cpp). All requests
    // for a backup go this way. Failures are thrown.

    // The backups that a request may mean, never none. Several may have the time that it names, as
    // copies do: then the next one counts if one can't be opened. A container gets its own alone.
    std::vector<SliceParams> FindSlices(const HostdeckResource& resource,
                                        const Json::Value& parameters, Common::MessageId not_found);
    // Adds what opens the backup and asks the agent for it, which also tells what is missing.
    void OpenSlice(const HostdeckResource& resource, SliceParams& slice);
    // Calls it for one backup after the other until it succeeds. Throws the first failure if it
    // never does.
    void UseFirst(std::vector<SliceParams>& slices, const std::function<void(SliceParams&)>& use);

    // The logon to the share that holds a backup, by the plan that made it. That may be null.
    AccessManagement::ProfileCredentials ResolveCredentialsForSlice(
        const HostdeckResource& resource, const Common::Guid& maker, const Common::String& slice);
    // Adds the archive's password if it has one and the panel had none to give.
    void LoadArchivePassword(const HostdeckResource& resource, SliceParams& slice);
    using MakeProfileKey = std::function<Common::String(const Common::Guid& plan)>;
    std::optional<AccessManagement::ProfileCredentials> FindSecret(const HostdeckResource& resource,
                                                                   const Common::Guid& maker,
                                                                   uint32_t kind,
                                                                   const MakeProfileKey& make_key);

    // ---- Mounts (mount_requests.cpp)

    void UpdateCertificate();
    Mounts::Options MakeMountOptions(const HostdeckResource& resource, const SliceParams& slice);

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
