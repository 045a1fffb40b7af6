#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>

#include "core/common/guid.h"
#include "core/file/messages.h"
#include "core/process/unmount.h"
#include "network/browsing/smb/browser.h"
#include "network/browsing/smb/messages.h"
#include "network/browsing/smb/news_teller.h"

namespace Network {
namespace {

using Common::Error;
using Common::String;

std::string CreateSmbMountPointName() {
    static const std::string base = [] {
        char path[PATH_MAX];
        return std::string(realpath("/var/run", path) ? path : "/var/run") + "/.mnt_net_smb_";
    }();
    Common::Guid guid;
    if (!guid.Generate()) throw Error(Messages::CannotCreateFile);
    return base + guid.ToString();
}

void CreateMountPoint(const std::string& path) {
    if (!mkdir(path.c_str(), 0700) || errno == EEXIST) return;
    throw Common::AddPosixError(Error(Messages::CannotCreateFile), errno);
}

Error MakeMountShareError(const String& share, const Error& reason) {
    return Error(Messages::SmbShareNotMounted, share).AddReason(reason);
}

Error GetReason(int status) {
    if (status == SmbOutOfMemory)
        return Error(Messages::SmbNetworkDisconnected)
            .AddReason(Error(Messages::SmbHostOutOfMemory));
    if (status == SmbNotAccessible)
        return Error(Messages::SmbNetworkDisconnected)
            .AddReason(Error(Messages::SmbHostNotAccessible));
    Error error(Messages::DriveNotReady);
    return status == SmbHostDown ? Common::AddPosixError(error, EHOSTDOWN) : error;
}

}  // namespace

const std::string& SambaBrowser::GetMountPoint(SmbShare& share) {
    if (share.MountPoint.empty()) share.MountPoint = CreateSmbMountPointName();
    return share.MountPoint;
}

std::string SambaBrowser::QueryShareMountPoint(SmbShare& share) {
    const std::lock_guard lock(mutex_);
    return GetMountPoint(share);
}

std::string SambaBrowser::MountShare(SmbHost& host, const String& name) try {
    if (name.empty()) throw Error(Messages::CannotOpenFile);
    const NewsTeller teller(*this);
    for (;;) {
        std::unique_lock queries(host.Queries);
        SmbShare* const share = FindShareByName(host, name);
        if (share) CheckShareMounted(*share);
        std::unique_lock lock(mutex_);
        if (share && share->IsMounted) {
            ++share->MountCount;
            return share->MountPoint;
        }
        lock.unlock();
        Error error;
        if (!ResolveHostIP(host, error)) throw error;

        // A share that nobody knows yet is kept only once it is mounted.
        lock.lock();
        const std::string folder = share ? GetMountPoint(*share) : CreateSmbMountPointName();
        const std::vector<std::string> arguments{
            "mount", host.Address, Common::Utf8FromUtf16(host.GetOwnName()),
            Common::Utf8FromUtf16(share ? share->Name : name), folder};
        lock.unlock();
        CreateMountPoint(folder);
        const int status = run_helper_(arguments, GetCredentialsFor(host), {});
        if (status == SmbSuccess) {
            SmbShare& mounted = FindShare(host, name);
            lock.lock();
            mounted.MountPoint = folder;
            mounted.IsMounted = mounted.IsListed = true;
            ++mounted.MountCount;
            return folder;
        }
        if (!share) rmdir(folder.c_str());
        if (status != SmbAccessDenied) throw GetReason(status);
        queries.unlock();
        if (const Error refusal = AskPassword(host, name)) throw refusal;
    }
} catch (const Error& reason) {
    throw MakeMountShareError(name, reason);
}

void SambaBrowser::UmountShare(SmbHost& host, const String& name) {
    const std::lock_guard queries(host.Queries);
    SmbShare* const share = FindShareByName(host, name);
    if (!share) throw Error(Messages::FileNotFound);
    std::unique_lock lock(mutex_);
    if (share->MountCount >= 2) {
        --share->MountCount;
        return;
    }
    share->MountCount = 0;
    if (!share->IsMounted) return;
    lock.unlock();
    if (!Unmount(*share)) throw Error(Messages::FileNotFound);
}

// The caller holds the host's queries. A share whose host went down can be mounted anew.
void SambaBrowser::CheckShareMounted(SmbShare& share) {
    struct stat status;
    if (!share.IsMounted || !stat(share.MountPoint.c_str(), &status) || errno != EHOSTDOWN) return;
    Unmount(share);
    const std::lock_guard lock(mutex_);
    share.Host->Address.clear();
}

bool SambaBrowser::Unmount(SmbShare& share) {
    const bool is_unmounted = Common::UnmountPath(share.MountPoint);
    rmdir(share.MountPoint.c_str());
    const std::lock_guard lock(mutex_);
    share.IsMounted = false;
    return is_unmounted;
}

SambaBrowser::~SambaBrowser() {
    for (SmbHost& host : hosts_)
        for (auto& [key, share] : host.Shares) {
            if (share.IsMounted)
                Unmount(share);
            else
                rmdir(share.MountPoint.c_str());  // left by a mount that failed
        }
}

}  // namespace Network
