#include <cerrno>

#include "core/common/exception.h"
#include "core/file/messages.h"
#include "core/text/string_utils.h"
#include "network/browsing/smb/browser.h"
#include "network/browsing/smb/messages.h"
#include "network/browsing/smb/news_teller.h"

namespace Network {
namespace {

using Common::Error;
using Common::String;
using Common::Utf16FromUtf8;
using Common::Utf8FromUtf16;
using std::chrono::steady_clock;

constexpr std::chrono::minutes kListingLife{5};    // of a host's shares
constexpr std::chrono::minutes kIgnoranceLife{1};  // after a host wasn't found

constexpr int kMostMasters = 8;  // that one call asks: any host can say that it is one

// Why a host could not be found.
Error GetVsambaError(int status, const String& host) {
    Error reason(Messages::SmbNetworkDisconnected);
    switch (status) {
        case SmbAccessDenied:
            reason = Error(Messages::FileAccessDenied);
            break;
        case SmbOutOfMemory:
            reason.AddReason(Error(Messages::SmbHostOutOfMemory));
            break;
        case SmbHostDown:
            Common::AddPosixError(reason, EHOSTDOWN);
            break;
        case SmbNotAccessible:
            reason.AddReason(Error(Messages::SmbHostNotAccessible));
            break;
        default:
            reason = Error(Messages::FileNotFound);
    }
    return Error(Messages::SmbHostNotResolved).With("hostName", host).AddReason(reason);
}

}  // namespace

// ---- What the helper reports

SmbHost& SambaBrowser::RegisterHost(const String& workgroup_name, const String& name) {
    const auto [entry, is_new] = workgroups_.try_emplace(Common::ToUpper(workgroup_name));
    SmbWorkgroup& workgroup = entry->second;
    if (is_new) {
        workgroup.Name = workgroup_name;
        has_news_ = true;
    }
    const String key = Common::ToUpper(name);
    SmbHost*& host = workgroup.Hosts[key];
    if (!host) {
        host = &hosts_.emplace_back();
        host->Name = key;
        host->Workgroup = &workgroup;
    }
    host_cache_[key] = {host, steady_clock::now()};
    return *host;
}

// With an asked name, which may be empty, the hosts' own names are noted; without one they aren't.
SambaBrowser::Answer SambaBrowser::AskForHosts(const std::vector<std::string>& arguments,
                                               const std::optional<SmbCredentials>& credentials,
                                               const std::optional<String>& asked_name) {
    SmbHost* last = nullptr;
    const int status = run_helper_(arguments, credentials, [&](const std::string& line) {
        const auto host = ParseHostLine(line);
        if (!host) return;
        const String reported = Utf16FromUtf8(host->Host);
        const bool has_asked = asked_name && !asked_name->empty();
        const std::lock_guard lock(mutex_);
        last = &RegisterHost(Utf16FromUtf8(host->Workgroup), has_asked ? *asked_name : reported);
        last->Address = host->Address;
        if (host->IsMaster && last->State == SmbHost::NoMaster) last->State = SmbHost::NewMaster;
        if (asked_name && *asked_name != reported) last->ReportedName = reported;
    });
    return {status, last};
}

// ---- Workgroups and their hosts

void SambaBrowser::DiscoverMasters() {
    const NewsTeller teller(*this);
    std::call_once(has_discovered_, [this] {
        AskForHosts({"masters"}, {}, {});
        for (const std::string& address : get_addresses_())
            AskForHosts({"masters", address}, {}, {});
    });
}

void SambaBrowser::AskMasters(SmbWorkgroup& workgroup) {
    const NewsTeller teller(*this);
    const std::lock_guard queries(workgroup.Queries);
    const auto ask_new_masters = [&] {
        int asked = 0;
        while (asked < kMostMasters && AskNextMaster(workgroup)) ++asked;
        return asked > 0;
    };
    if (ask_new_masters()) return;
    {
        const std::lock_guard lock(mutex_);
        for (const auto& [key, host] : workgroup.Hosts)
            if (host->State == SmbHost::AskedMaster) return;
    }
    const std::string name = Utf8FromUtf16(workgroup.Name);
    AskForHosts({"master", name}, {}, {});
    for (const std::string& address : get_addresses_())
        AskForHosts({"master", address, name}, {}, {});
    ask_new_masters();
}

// False when no master browser is left that hasn't been asked.
bool SambaBrowser::AskNextMaster(SmbWorkgroup& workgroup) {
    std::unique_lock lock(mutex_);
    SmbHost* master = nullptr;
    for (const auto& [key, host] : workgroup.Hosts)
        if (!master && host->State == SmbHost::NewMaster) master = host;
    if (!master) return false;
    master->State = SmbHost::AskedMaster;
    const std::string address = master->Address;
    lock.unlock();

    run_helper_({"hosts", address, Utf8FromUtf16(master->Name)}, {}, [&](const std::string& line) {
        const auto host = ParseHostListLine(line);
        if (!host) return;
        const std::lock_guard guard(mutex_);
        RegisterHost(Utf16FromUtf8(host->second), Utf16FromUtf8(host->first)).Master = master;
    });
    return true;
}

// ---- Addresses

SmbHost* SambaBrowser::FindKnownHost(const String& key, const SmbWorkgroup* workgroup) {
    const std::lock_guard lock(mutex_);
    if (workgroup && workgroup->Hosts.contains(key)) return workgroup->Hosts.at(key);
    const auto entry = host_cache_.find(key);
    if (entry == host_cache_.end()) return nullptr;
    SmbHost* const host = entry->second.Host;
    if (!host && steady_clock::now() - entry->second.Time > kIgnoranceLife)
        host_cache_.erase(entry);
    return host;
}

SmbHost* SambaBrowser::QueryResolve(const std::string& name, const std::string& address) {
    const auto arguments = address.empty() ? std::vector<std::string>{"resolve", name}
                                           : std::vector<std::string>{"resolve", address, name};
    const auto [status, host] = AskForHosts(arguments);
    if (status != SmbSuccess || !host) return host;

    // The host may know itself by another name than the one that was asked for.
    const std::lock_guard lock(mutex_);
    const auto asked = host->Workgroup->Hosts.find(Common::ToUpper(Utf16FromUtf8(name)));
    return asked == host->Workgroup->Hosts.end() ? host : asked->second;
}

SmbHost* SambaBrowser::ResolveHost(const String& name, Error& error, SmbWorkgroup* workgroup,
                                   const std::optional<SmbCredentials>& credentials) {
    const NewsTeller teller(*this);
    error = {};
    const String key = Common::ToUpper(name);
    if (key.empty()) {
        error = Error(Messages::FileNotFound);
        return nullptr;
    }
    if (SmbHost* const known = FindKnownHost(key, workgroup)) {
        if (GetHostWorkgroup(*known)) return known;
        const std::lock_guard queries(known->Queries);
        ResolveHostIP(*known, error, credentials);
        return known;
    }

    const std::string asked = Utf8FromUtf16(key);
    for (const std::string& address : get_addresses_())
        if (SmbHost* host = QueryResolve(asked, address)) return host;
    if (SmbHost* host = QueryResolve(asked)) return host;

    return AskHostItself(key, name, error, credentials);
}

SmbHost* SambaBrowser::AskHostItself(const String& key, const String& name, Error& error,
                                     const std::optional<SmbCredentials>& credentials) {
    auto [status, host] = AskForHosts({"status", Utf8FromUtf16(key)}, credentials, name);
    if (status != SmbSuccess) error = GetVsambaError(status, key);
    const std::lock_guard lock(mutex_);
    if (status == SmbAccessDenied) {
        // It is there, and can be completed with credentials.
        host = &hosts_.emplace_back();
        host->Name = key;
    }
    host_cache_[key] = {host, steady_clock::now()};
    return host;
}

// The caller holds the host's queries.
bool SambaBrowser::ResolveHostIP(SmbHost& host, Error& error,
                                 const std::optional<SmbCredentials>& credentials) {
    error = {};
    const auto log_on = credentials ? credentials : GetHostCredentials(host);
    if (!GetHostWorkgroup(host) && !log_on) {
        error = Error(Messages::FileAccessDenied);
        return false;
    }
    const auto is_known = [&] { return !GetHostAddress(host).empty(); };
    if (is_known()) return true;
    if (host.Name.empty()) {
        error = Error(Messages::FileNotFound);
        return false;
    }

    const std::string name = Utf8FromUtf16(host.Name);
    for (const std::string& address : get_addresses_()) {
        QueryResolve(name, address);
        if (is_known()) return true;
    }
    QueryResolve(name);
    if (is_known()) return true;
    std::unique_lock lock(mutex_);
    const std::string master = host.Master ? host.Master->Address : std::string();
    lock.unlock();
    if (!master.empty()) QueryResolve(name, master);
    if (is_known()) return true;

    Answer answer = AskForHosts({"status", name});
    if (answer.Status == SmbAccessDenied) {
        if (log_on && !log_on->UserName.empty() && !log_on->Password.empty())
            answer = AskForHosts({"status", name}, log_on);
        if (answer.Status != SmbSuccess) error = GetVsambaError(answer.Status, host.Name);
    }
    if (!answer.Host) return is_known();

    lock.lock();
    host_cache_[host.Name] = {answer.Host, steady_clock::now()};
    if (log_on) answer.Host->Credentials = *log_on;
    if (host.Address.empty()) {
        host.Address = answer.Host->Address;
        host.Workgroup = answer.Host->Workgroup;
    }
    return !host.Address.empty();
}

// ---- Shares

void SambaBrowser::ListShares(SmbHost& host) {
    const NewsTeller teller(*this);
    for (;;) {
        std::unique_lock queries(host.Queries);
        std::unique_lock lock(mutex_);
        if (host.ListingTime && steady_clock::now() - *host.ListingTime <= kListingLife) return;
        lock.unlock();
        Error error;
        if (!ResolveHostIP(host, error)) return Common::ThrowIfError(error);

        lock.lock();
        const SmbCredentials credentials = host.Credentials;
        const std::vector<std::string> arguments{"shares", host.Address,
                                                 Utf8FromUtf16(host.GetOwnName())};
        lock.unlock();
        const int status =
            run_helper_(arguments, GetCredentialsFor(host), [&](const std::string& line) {
                const auto reported = ParseShareLine(line);
                if (!reported) return;
                const String name = Utf16FromUtf8(reported->first);
                const std::lock_guard guard(mutex_);
                SmbShare& share = host.Shares[Common::ToUpper(name)];
                share.Name = name;
                share.Host = &host;
                share.Comment = Utf16FromUtf8(reported->second);
            });

        lock.lock();
        if (status == SmbSuccess) {
            if (host.Credentials == credentials) host.ListingTime = steady_clock::now();
            return;
        }
        lock.unlock();
        if (status == SmbOutOfMemory)
            throw Error(Messages::SmbNetworkDisconnected)
                .AddReason(Error(Messages::SmbHostOutOfMemory));
        if (status != SmbAccessDenied) {
            Error not_ready(Messages::DriveNotReady);
            if (status == SmbHostDown) throw Common::AddPosixError(not_ready, EHOSTDOWN);
            throw not_ready.AddReason(
                Error(Messages::SmbHelperFailed).With("Status", static_cast<uint64_t>(status)));
        }
        queries.unlock();
        Common::ThrowIfError(AskPassword(host, {}));
    }
}

}  // namespace Network
