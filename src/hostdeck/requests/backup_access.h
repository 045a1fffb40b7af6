#pragma once

#include <functional>

#include "agent/archive_manager.h"
#include "core/threads/event.h"
#include "hostdeck/json_rpc_error.h"
#include "hostdeck/requests/catalogue.h"

// The one way to a backup. What a resource may open is decided here, by what the catalogue knows as
// its own.
namespace VizOdiziv::Hostdeck {

enum class BackupUse { Read, Mount, Recover };

// A backup that the request may open, with what opens it. `Id` and `Uri` are its own here, but may
// be the archive's where the machine names that, or mounts by time.
class OpenedBackup : public FoundBackup {
public:
    Common::String Password;                     // of the archive
    AccessManagement::ProfileCredentials Logon;  // to the share that holds it
    bool HasOneOwner;                            // who asks, to whom all files in it belong

private:
    friend class BackupAccess;  // nobody else can make or copy one
    explicit OpenedBackup(const FoundBackup& found) : FoundBackup(found) {}
    OpenedBackup(OpenedBackup&&) = default;
};

class BackupAccess {
public:
    BackupAccess(Core::ComponentContainer& components, const Catalogue& catalogue,
                 Common::Event& stop)
        : components_(components), catalogue_(catalogue), stop_(stop) {}

    // Calls it with the backup that the parameters of the request name. Several may have the time
    // that they name, as copies do: then with one after the other, until one can be opened and the
    // call succeeds. Throws the first failure if none does.
    void Use(const HostdeckResource& resource, const Json::Value& parameters, BackupUse use,
             const std::function<void(const OpenedBackup&)>& call);

    // The time of the backup that the parameters name by its URI.
    int64_t GetTime(const HostdeckResource& resource, const Json::Value& parameters);

private:
    struct Request;

    std::vector<FoundBackup> Find(const Request& request) const;
    OpenedBackup Open(const Request& request, const FoundBackup& found, bool must_ask);
    // Asks the agent for the backup, which also tells what the catalogue didn't.
    void Confirm(const Request& request, const Common::String& address, OpenedBackup& backup) const;
    // What it lists there, of the backup's time if that is known. Tells whether there are others.
    std::vector<ArchiveManagement::SliceDescription> List(const Request& request,
                                                          const Common::String& address,
                                                          const OpenedBackup& backup,
                                                          bool* has_several = nullptr) const;

    // Secrets (backup_credentials.cpp). The plan is the one that made the backup; it may be null.
    using ProfileEntry = std::pair<Common::Guid, Common::String>;  // the profile's owner, and a key
    Common::String FindPassword(const HostdeckResource& resource, const Common::Guid& plan) const;
    AccessManagement::ProfileCredentials FindLogon(const HostdeckResource& resource,
                                                   const Common::Guid& plan,
                                                   const Common::String& address) const;
    std::optional<AccessManagement::ProfileCredentials> FindFirst(
        const Common::Guid& plan, uint32_t kind, const std::vector<ProfileEntry>& entries) const;

    Core::ComponentContainer& components_;
    const Catalogue& catalogue_;
    Common::Event& stop_;
};

}  // namespace VizOdiziv::Hostdeck
