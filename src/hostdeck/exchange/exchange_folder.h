#pragma once

#include <sys/types.h>

#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "core/file/posix_descriptor.h"

// The folders in which panels put their requests and find the answers. Customers control those of
// containers, and the add-on works on them as root: only these functions touch them. No link leads
// them out of the container, nothing there can make them wait, and they keep no descriptor, which
// would keep the container's file system mounted.
//
// A root is the directory that a container sees as "/"; for the machine itself it is "/". Names are
// those of request files, without a folder. Failures are traced.
namespace VizOdiziv::Hostdeck {

// Opens a folder of the container, with O_PATH. Throws when it can't.
Common::Descriptor OpenFolder(const std::string& root, const char* path);

struct RequestFile {
    std::string text;  // empty for what is no regular file of up to 1 MiB
    dev_t device;
    ino_t inode;
};

// Reads a request; nothing when there is none. It stays in its folder until it is answered.
std::optional<RequestFile> TakeRequest(const std::string& root, const std::string& name);

// Keeps the request from being listed again; the next start of the add-on deletes it.
void MarkRequestAsBegun(const std::string& root, const std::string& name,
                        const RequestFile& request);

// Puts the answer beside the request, whole or not at all, and deletes the request in any case. One
// of the same name that has come meanwhile stays.
void WriteAnswer(const std::string& root, const std::string& name, const RequestFile& request,
                 const std::string& answer);

// The names of up to `limit` requests that have not begun. With `delete_old`, all those that were
// written more than two minutes ago are deleted instead: nobody waits for their answers any more.
std::vector<std::string> ListRequests(const std::string& root, size_t limit, bool delete_old,
                                      const std::stop_token& stop = {});

}  // namespace VizOdiziv::Hostdeck
