#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "core/common/error.h"
#include "network/browsing/smb/vsamba.h"

namespace Network {

struct SmbHost;

// All names of the SMB network are found whatever the case of their letters. What the browser has
// handed out stays until the browser ends; its fields are the browser's own.
struct SmbWorkgroup {
    Common::String Name;
    std::map<Common::String, SmbHost*> Hosts;
    std::mutex Queries;  // one at a time
};

struct SmbShare {
    Common::String Name, Comment;
    SmbHost* Host = nullptr;
    bool IsListed = true;    // and not just asked for
    std::string MountPoint;  // empty until it was asked for
    uint32_t MountCount = 0;
    bool IsMounted = false;
};

struct SmbHost {
    Common::String Name;          // in capitals
    Common::String ReportedName;  // as the host writes it
    std::string Address;          // empty while it isn't known
    SmbWorkgroup* Workgroup = nullptr;
    SmbHost* Master = nullptr;  // that knew of this one
    enum { NoMaster, NewMaster, AskedMaster } State = NoMaster;
    SmbCredentials Credentials;
    std::map<Common::String, SmbShare> Shares;
    std::optional<std::chrono::steady_clock::time_point> ListingTime;  // none: list them anew
    std::mutex Queries;                                                // one at a time

    // By which the helper lists and mounts its shares.
    const Common::String& GetOwnName() const { return ReportedName.empty() ? Name : ReportedName; }
};

// What the helper has reported of the SMB network: workgroups, their hosts, the hosts' shares;
// these can be mounted. Any thread may call it.
//
// Queries to one host, or about one workgroup, wait for each other. While the helper runs nobody
// else waits, nor while a callback does: it may call the browser.
class SambaBrowser {
public:
    // RunSmbHelper, which hands the password over unseen.
    using HelperRunner = std::function<int(const std::vector<std::string>& arguments,
                                           const std::optional<SmbCredentials>& credentials,
                                           const SmbHelperLineHandler& handler)>;

    // Gets credentials and sets them, for a share if it has a name; or gives the reason why not.
    using PasswordCallback =
        std::function<Common::Error(SmbHost& host, const Common::String& share)>;

    // Whom to ask about the network goes along with the helper.
    SambaBrowser(HelperRunner run_helper, std::function<std::vector<std::string>()> get_addresses)
        : run_helper_(std::move(run_helper)), get_addresses_(std::move(get_addresses)) {}
    SambaBrowser(const SambaBrowser&) = delete;
    SambaBrowser& operator=(const SambaBrowser&) = delete;
    ~SambaBrowser();  // unmounts what it has mounted

    void SetChangeCallback(std::function<void()> callback);  // for each new workgroup
    void SetPasswordCallback(PasswordCallback callback);

    // The first of these looks for master browsers; nobody does later.
    std::vector<SmbWorkgroup*> GetWorkgroups();
    SmbWorkgroup* FindWorkgroup(const Common::String& name);  // or null

    // One call asks only some of many master browsers; the next one goes on.
    std::vector<SmbHost*> GetHosts(SmbWorkgroup& workgroup);
    std::vector<SmbShare*> GetShares(SmbHost& host);  // asks again after five minutes

    // The object and those that follow it where it stands.
    std::vector<SmbWorkgroup*> GetSiblings(SmbWorkgroup& workgroup);
    std::vector<SmbHost*> GetSiblings(SmbHost& host);
    std::vector<SmbShare*> GetSiblings(SmbShare& share);

    // Null when nobody knows the host. A host that wants credentials first is given with the error
    // that says so; asked with them, it can be used.
    SmbHost* ResolveHost(const Common::String& name, Common::Error& error,
                         SmbWorkgroup* workgroup = nullptr,
                         const std::optional<SmbCredentials>& credentials = {});

    SmbShare& FindShare(SmbHost& host, const Common::String& name);  // one that isn't known is made
    SmbShare* FindShareByName(SmbHost& host, const Common::String& name);  // or null

    Common::String GetName(const SmbWorkgroup& workgroup) const { return workgroup.Name; }
    Common::String GetName(const SmbHost& host) const { return host.Name; }
    Common::String GetName(const SmbShare& share) const;
    Common::String GetShareComment(const SmbShare& share) const;
    SmbWorkgroup* GetHostWorkgroup(const SmbHost& host) const;
    std::string GetHostAddress(const SmbHost& host) const;

    // Without a user name there are none; they can't be taken back.
    std::optional<SmbCredentials> GetDefaultCredentials() const;
    std::optional<SmbCredentials> GetHostCredentials(const SmbHost& host) const;
    bool SetDefaultCredentials(const SmbCredentials& credentials);
    bool SetHostCredentials(SmbHost& host, const SmbCredentials& credentials);

    // Where the share is mounted, or will be. The folder is made by the first mount, and removed by
    // the last unmount.
    std::string QueryShareMountPoint(SmbShare& share);
    std::string MountShare(SmbHost& host, const Common::String& name);
    void UmountShare(SmbHost& host, const Common::String& name);

private:
    struct CacheEntry {
        SmbHost* Host;
        std::chrono::steady_clock::time_point Time;
    };
    struct Answer {
        int Status;
        SmbHost* Host;  // the last one that was reported
    };
    class NewsTeller;

    void DiscoverMasters();
    void AskMasters(SmbWorkgroup& workgroup);
    bool AskNextMaster(SmbWorkgroup& workgroup);
    void ListShares(SmbHost& host);
    bool ResolveHostIP(SmbHost& host, Common::Error& error,
                       const std::optional<SmbCredentials>& credentials = {});
    SmbHost* FindKnownHost(const Common::String& key, const SmbWorkgroup* workgroup);
    SmbHost* AskHostItself(const Common::String& key, const Common::String& name,
                           Common::Error& error, const std::optional<SmbCredentials>& credentials);
    SmbHost* QueryResolve(const std::string& name, const std::string& address = {});
    Answer AskForHosts(const std::vector<std::string>& arguments,
                       const std::optional<SmbCredentials>& credentials = {},
                       const std::optional<Common::String>& asked_name = u"");
    Common::Error AskPassword(SmbHost& host, const Common::String& share);
    std::optional<SmbCredentials> GetCredentialsFor(const SmbHost& host) const;

    void CheckShareMounted(SmbShare& share);
    bool Unmount(SmbShare& share);

    // Under the mutex.
    SmbHost& RegisterHost(const Common::String& workgroup, const Common::String& name);
    const std::string& GetMountPoint(SmbShare& share);

    const HelperRunner run_helper_;
    const std::function<std::vector<std::string>()> get_addresses_;
    std::once_flag has_discovered_;
    std::atomic<bool> has_news_ = false;  // that nobody was told yet

    mutable std::mutex mutex_;  // guards all fields; nobody holds it while the helper runs
    std::list<SmbHost> hosts_;
    std::map<Common::String, SmbWorkgroup> workgroups_;
    std::map<Common::String, CacheEntry> host_cache_;
    SmbCredentials default_credentials_;
    std::function<void()> change_callback_;
    PasswordCallback password_callback_;
};

// The one of this process, which runs the real helper.
SambaBrowser& GetSambaBrowser();

// A host's IPv4 address in the SMB network; empty when it isn't known.
std::string SmbResolveHostAddress(const std::string& host);

}  // namespace Network
