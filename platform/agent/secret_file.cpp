/*
 * Opens a secret file first and checks owner and rights on the open descriptor, so that the file
 * checked is the file read. Only a missing file gives an empty descriptor.
 */
#include "secret_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "core/common/error.h"

Common::Descriptor OpenSecretFile(const std::string& path) {
    Common::Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file && errno == ENOENT) return file;
    struct stat status;
    if (!file || fstat(file.Get(), &status) != 0)
        throw Common::AddPosixError(Common::Error(kUnreadableFile, path.c_str()), errno);
    // Mode 0600 leaves 0 under the mask 077 and passes; 0640 leaves 040 and throws.
    if (status.st_uid != geteuid() || (status.st_mode & 077) != 0)
        throw Common::Error(kUnreadableFile,
                            (path + " is not for its owner, the agent, alone.").c_str());
    return file;
}
