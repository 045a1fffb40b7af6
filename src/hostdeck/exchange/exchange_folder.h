#pragma once

#include <sys/types.h>

#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "core/file/posix_descriptor.h"

// The folders in which panels put their requests and find the answers. Whoever can write there may
// ask: nobody looks at who he is. Customers control those of containers, and the add-on works on
// them as root: only these functions touch them. No link leads them out of the container, and they
// keep no descriptor, which would keep the container's file system mounted. No file there can make
// them wait, nor what a customer mounts: only disks count. Yet any file system may hang: nobody
// calls them on a thread that others need, or with a lock.
//
// A root is the directory that a container sees as "/"; for the machine itself it is "/". Names are
// those of request files, without a folder.
namespace VizOdiziv::Hostdeck {

// Opens a folder of the container, with O_PATH. Throws when it can't.
Common::Descriptor OpenFolder(const std::string& root, const char* path);

inline constexpr size_t kLargestRequest = 1 << 20;  // bytes; json_rpc.cpp refuses more

struct RequestFile {
    std::string text;  // of a larger one a byte more than that; empty for what is no regular file
    dev_t device;
    ino_t inode;
    uint64_t birth;  // in nanoseconds; 0 where the file system doesn't tell
    bool has_begun;  // when the agent ended
};

// Reads a request; nothing when there is none. It stays in its folder until it is answered.
std::optional<RequestFile> TakeRequest(const std::string& root, const std::string& name);

// Keeps the request from being listed again before the next start, which answers one that has begun
// and deletes one that can't be answered. Throws when that can't be noted.
enum class RequestMark : time_t { Begun = 0, Unanswerable = 1 };  // when it was written, since 1970
void MarkRequest(const std::string& root, const std::string& name, const RequestFile& request,
                 RequestMark mark);

// Puts the answer beside the request, whole or not at all, and deletes the request in any case;
// throws when it can't. One of the same name that has come meanwhile stays. The answer is the
// panel's to delete: nobody else does. False when there was no place for it: a shorter one may fit
// into the room that the request has left.
bool WriteAnswer(const std::string& root, const std::string& name, const RequestFile& request,
                 const std::string& answer);

// The names of up to `limit` requests that have not begun. In a new folder those that had begun
// when the agent ended are there too, and all that were written more than two minutes ago are
// deleted: nobody waits for their answers any more. Throws when one can't be deleted.
std::vector<std::string> ListRequests(const std::string& root, size_t limit, bool is_new,
                                      const std::stop_token& stop = {});

}  // namespace VizOdiziv::Hostdeck
