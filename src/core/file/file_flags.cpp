/*
 * Reads and writes entry flags by sending tagged requests through IOCTL. A getter copies the
 * answer out of the request's own field, then takes the error from the object that was asked.
 */
#include "core/file/file_flags.h"

#include "core/file/posix_file.h"

namespace Common {
namespace {

struct EntryFlagsRequest : IoctlRequest {
    EntryFlagsRequest(const char (&tag_name)[5], const String& entry_name, uint32_t entry_flags)
        : IoctlRequest(tag_name), name(entry_name.c_str()), flags(entry_flags) {}
    // Points into the caller's string, which must outlive the request and stay unchanged.
    const char16_t* name;
    uint32_t flags;
};

struct SmufIoctlRequest : IoctlRequest {
    explicit SmufIoctlRequest(uint32_t new_flags) : IoctlRequest("SMUF"), flags(new_flags) {}
    uint32_t flags;
};

}  // namespace

Error GetFileFlags(i_dir& directory, i_dir::iterator& entry, uint32_t& flags) {
    const std::unique_ptr<i_file> file = directory.OpenI(entry, kShared);
    // Without a file the directory holds the error; after a successful open the file does.
    if (!file) return directory.TakeError();
    GuflIoctlRequest request;
    file->IOCTL(request);
    flags = request.flags;
    return file->TakeError();
}

Error GetEntryFlags(o_dir& directory, const String& name, uint32_t& flags) {
    EntryFlagsRequest request("GMFN", name, 0);
    directory.IOCTL(request);
    // Copied even on failure, so the result counts only if no error is returned.
    flags = request.flags;
    return directory.TakeError();
}

Error SetEntryFlags(o_dir& directory, const String& name, uint32_t flags) {
    EntryFlagsRequest request("SMFN", name, flags);
    directory.IOCTL(request);
    return directory.TakeError();
}

Error SetFileFlags(file_object& file, uint32_t flags) {
    SmufIoctlRequest request(flags);
    file.IOCTL(request);
    return file.TakeError();
}

}  // namespace Common
