#include "private_folders.h"

#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <string>

namespace {

// A mount namespace of our own, for which a user other than root needs to be root in a namespace.
bool EnterNamespace() {
    const std::string user = std::to_string(geteuid()), group = std::to_string(getegid());
    if (user == "0") return unshare(CLONE_NEWNS) == 0;
    if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0) return false;
    std::ofstream("/proc/self/setgroups") << "deny";
    std::ofstream("/proc/self/uid_map") << "0 " + user + " 1";
    std::ofstream("/proc/self/gid_map") << "0 " + group + " 1";
    return true;
}

// Mounts an empty folder at parent/Quorvan. The folder that it needs there is made in a layer over
// the parent, below `layers`.
bool MountFolder(const std::string& parent, const std::string& layers) {
    const std::string upper = layers + "/upper", work = layers + "/work";
    const std::string options = "lowerdir=" + parent + ",upperdir=" + upper + ",workdir=" + work;
    const std::string folder = parent + "/Quorvan";
    return mkdir(layers.c_str(), 0755) == 0 && mkdir(upper.c_str(), 0755) == 0 &&
           mkdir(work.c_str(), 0755) == 0 &&
           mount("overlay", parent.c_str(), "overlay", 0, options.c_str()) == 0 &&
           (mkdir(folder.c_str(), 0755) == 0 || errno == EEXIST) &&
           mount("tmpfs", folder.c_str(), "tmpfs", 0, "mode=755") == 0;
}

bool ShowFolder(const std::string& source, const char* folder) {
    return access(source.c_str(), F_OK) != 0 ||
           mount(source.c_str(), folder, nullptr, MS_BIND, nullptr) == 0;
}

}  // namespace

bool MakeModuleFoldersPrivate(const std::string& data) {
    if (!EnterNamespace() || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount("tmpfs", "/tmp", "tmpfs", 0, nullptr) != 0)
        return false;
    const bool done = MountFolder("/etc", "/tmp/1") && MountFolder("/var/lib", "/tmp/2") &&
                      MountFolder("/usr/lib", "/tmp/3");
    // The layers stay in use; /tmp becomes the machine's again.
    const int error = errno;
    umount2("/tmp", MNT_DETACH);
    errno = error;
    return done && ShowFolder(data + "/etc", "/etc/Quorvan") &&
           ShowFolder(data + "/lib", "/usr/lib/Quorvan") &&
           ShowFolder(data + "/var", "/var/lib/Quorvan");
}
