#include "network/browsing/smb/browser.h"

#include <algorithm>

#include "core/common/exception.h"
#include "core/file/messages.h"
#include "core/text/string_utils.h"
#include "network/browsing/resolve_host.h"
#include "network/browsing/smb/news_teller.h"
#include "network/browsing/smb/resolver_settings.h"

namespace Network {
namespace {

SmbHost* GetPointer(SmbHost* host) { return host; }
auto* GetPointer(auto& value) { return &value; }

// The values of a map from the key on, as pointers.
auto ListFrom(auto& map, const Common::String& key = {}) {
    std::vector<decltype(GetPointer(map.begin()->second))> values;
    for (auto entry = map.lower_bound(key); entry != map.end(); ++entry)
        values.push_back(GetPointer(entry->second));
    return values;
}

}  // namespace

void SambaBrowser::SetChangeCallback(std::function<void()> callback) {
    const std::lock_guard lock(mutex_);
    change_callback_ = std::move(callback);
}

void SambaBrowser::SetPasswordCallback(PasswordCallback callback) {
    const std::lock_guard lock(mutex_);
    password_callback_ = std::move(callback);
}

Common::Error SambaBrowser::AskPassword(SmbHost& host, const Common::String& share) {
    std::unique_lock lock(mutex_);
    const PasswordCallback callback = password_callback_;
    lock.unlock();
    return callback ? callback(host, share) : Common::Error(Messages::FileAccessDenied);
}

std::vector<SmbWorkgroup*> SambaBrowser::GetWorkgroups() {
    DiscoverMasters();
    const std::lock_guard lock(mutex_);
    return ListFrom(workgroups_);
}

SmbWorkgroup* SambaBrowser::FindWorkgroup(const Common::String& name) {
    DiscoverMasters();
    const std::lock_guard lock(mutex_);
    const auto found = workgroups_.find(Common::ToUpper(name));
    return found == workgroups_.end() ? nullptr : &found->second;
}

std::vector<SmbHost*> SambaBrowser::GetHosts(SmbWorkgroup& workgroup) {
    AskMasters(workgroup);
    const std::lock_guard lock(mutex_);
    return ListFrom(workgroup.Hosts);
}

std::vector<SmbShare*> SambaBrowser::GetShares(SmbHost& host) {
    ListShares(host);
    const std::lock_guard lock(mutex_);
    std::vector<SmbShare*> shares = ListFrom(host.Shares);
    std::erase_if(shares, [](const SmbShare* share) { return !share->IsListed; });
    return shares;
}

std::vector<SmbWorkgroup*> SambaBrowser::GetSiblings(SmbWorkgroup& workgroup) {
    const std::lock_guard lock(mutex_);
    return ListFrom(workgroups_, Common::ToUpper(workgroup.Name));
}

std::vector<SmbHost*> SambaBrowser::GetSiblings(SmbHost& host) {
    if (!GetHostWorkgroup(host)) {
        const NewsTeller teller(*this);
        const std::lock_guard queries(host.Queries);
        Common::Error error;
        ResolveHostIP(host, error);
        if (!GetHostWorkgroup(host)) {
            Common::ThrowIfError(error);
            return {};
        }
    }
    const std::lock_guard lock(mutex_);
    return ListFrom(host.Workgroup->Hosts, host.Name);
}

std::vector<SmbShare*> SambaBrowser::GetSiblings(SmbShare& share) {
    const std::lock_guard lock(mutex_);
    return ListFrom(share.Host->Shares, Common::ToUpper(share.Name));
}

SmbShare& SambaBrowser::FindShare(SmbHost& host, const Common::String& name) {
    if (name.empty()) throw Common::Error(Messages::FileNotFound);
    const std::lock_guard lock(mutex_);
    const auto [share, is_new] = host.Shares.try_emplace(Common::ToUpper(name));
    if (is_new) {
        share->second.Name = name;
        share->second.Host = &host;
        share->second.IsListed = false;
    }
    return share->second;
}

SmbShare* SambaBrowser::FindShareByName(SmbHost& host, const Common::String& name) {
    const std::lock_guard lock(mutex_);
    const auto found = host.Shares.find(Common::ToUpper(name));
    return found == host.Shares.end() ? nullptr : &found->second;
}

Common::String SambaBrowser::GetName(const SmbShare& share) const {
    const std::lock_guard lock(mutex_);
    return share.Name;
}

Common::String SambaBrowser::GetShareComment(const SmbShare& share) const {
    const std::lock_guard lock(mutex_);
    return share.Comment;
}

SmbWorkgroup* SambaBrowser::GetHostWorkgroup(const SmbHost& host) const {
    const std::lock_guard lock(mutex_);
    return host.Workgroup;
}

std::string SambaBrowser::GetHostAddress(const SmbHost& host) const {
    const std::lock_guard lock(mutex_);
    return host.Address;
}

namespace {

std::optional<SmbCredentials> IfGiven(const SmbCredentials& credentials) {
    if (credentials.UserName.empty()) return std::nullopt;
    return credentials;
}

}  // namespace

std::optional<SmbCredentials> SambaBrowser::GetDefaultCredentials() const {
    const std::lock_guard lock(mutex_);
    return IfGiven(default_credentials_);
}

std::optional<SmbCredentials> SambaBrowser::GetHostCredentials(const SmbHost& host) const {
    const std::lock_guard lock(mutex_);
    return IfGiven(host.Credentials);
}

std::optional<SmbCredentials> SambaBrowser::GetCredentialsFor(const SmbHost& host) const {
    const auto credentials = GetHostCredentials(host);
    return credentials ? credentials : GetDefaultCredentials();
}

bool SambaBrowser::SetDefaultCredentials(const SmbCredentials& credentials) {
    if (credentials.UserName.empty()) return false;
    const std::lock_guard lock(mutex_);
    default_credentials_ = credentials;
    return true;
}

bool SambaBrowser::SetHostCredentials(SmbHost& host, const SmbCredentials& credentials) {
    if (credentials.UserName.empty()) return false;
    const std::lock_guard lock(mutex_);
    if (host.Credentials == credentials) return true;
    host.Credentials = credentials;
    host.ListingTime.reset();  // others may be shown to this user
    return true;
}

SambaBrowser& GetSambaBrowser() {
    static SambaBrowser browser([](const auto&... arguments) { return RunSmbHelper(arguments...); },
                                GetBrowseQueryAddresses);
    return browser;
}

std::string SmbResolveHostAddress(const std::string& host) {
    SambaBrowser& browser = GetSambaBrowser();
    Common::Error ignored;
    const SmbHost* found = browser.ResolveHost(Common::Utf16FromUtf8(host), ignored);
    return found ? browser.GetHostAddress(*found) : std::string();
}

AddressList ResolveHost(const std::string& host, uint16_t port) {
    const AddressList addresses = ResolveAddresses(host, AF_UNSPEC, port);
    if (!addresses.empty() || host.empty()) return addresses;
    return ResolveAddresses(SmbResolveHostAddress(host), AF_INET, port);
}

}  // namespace Network
