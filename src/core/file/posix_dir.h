#pragma once

#include <string>

#include "core/file/dir.h"
#include "core/file/posix_notification.h"
#include "core/file/posix_place.h"

namespace Common {

class posix_file;

// A read-write directory on the process's working directory as it was at the first call, from
// which every path of the local file system can be opened.
std::unique_ptr<rio_dir> OpenCurrentDirectory();

// The directories that i_dir::OpenSpecialDir knows here.
constexpr uint32_t kStateDirectory = 143;      // /var/lib
constexpr uint32_t kHomeDirectory = 144;       // from the environment
constexpr uint32_t kUserDataDirectory = 145;   // the same
constexpr uint32_t kTemporaryDirectory = 149;  // /tmp
constexpr uint32_t kLogDirectory = 156;        // /var/log

// Requests that a posix_dir answers.

// Sets the times of an entry, in milliseconds since 1970. Links are refused.
struct StmeIoctlRequest : IoctlRequest {
    StmeIoctlRequest(String entry_name, int64_t modification, int64_t access)
        : IoctlRequest("STME"),
          name(std::move(entry_name)),
          modification_time(modification),
          access_time(access) {}
    String name;
    int64_t modification_time;
    int64_t access_time;
};

// The device that holds the directory, or would hold it: that of the nearest ancestor that exists.
struct GsypIoctlRequest : IoctlRequest {
    GsypIoctlRequest() : IoctlRequest("GSYP") {}
    String path;         // out; as GetDirPath gives it
    uint32_t major = 0;  // out
    uint32_t minor = 0;  // out
};

// The name of the file system in upper case; empty for an unknown one.
struct GfstIoctlRequest : IoctlRequest {
    GfstIoctlRequest() : IoctlRequest("GFST") {}
    String name;  // out
};

// A directory of the local file system: a path, which nothing checks before an operation uses it.
// A name may be a path too, relative or absolute; ".." takes back the component before it, without
// a look at the file system. A name that the file system cannot hold is refused.
//
// The agent works as root in folders where users rename and link as they like. So a file that an
// iterator showed is not opened once a symbolic link stands in its place, and a directory opened
// through an iterator is entered without following links. Only an iterator that shows a link itself
// leads to its target: callers who want to stay in a tree check the type first. The same holds for
// identifiers. Once entered it may be held, and is then the same directory wherever it is moved.
//
// A FIFO is never read or written: that would wait for whoever has its other end. Opening a file
// that is there waits two seconds at most for a lease on it.
class posix_dir final : public rio_dir {
public:
    class stat_iterator;
    class iterator;
    class self_iterator;

    explicit posix_dir(std::string path)
        : posix_dir(std::make_shared<PosixPlace>(std::move(path))) {}
    explicit posix_dir(std::shared_ptr<PosixPlace> place) : place_(std::move(place)) {}

    std::unique_ptr<i_file> OpenI(const String& name, uint8_t share_mode) override;
    std::unique_ptr<i_file> OpenI(i_dir::iterator& entry, uint8_t share_mode) override;
    std::unique_ptr<i_file> OpenI(const file_identifier& entry, uint8_t share_mode) override;
    std::unique_ptr<i_dir> OpenDir(const String& name) override;
    std::unique_ptr<i_dir> OpenDir(i_dir::iterator& entry) override;
    std::unique_ptr<i_dir> OpenDir(const file_identifier& entry) override;
    std::unique_ptr<i_dir> OpenDirOfFile(String& path) override;
    // Unlike OpenDir(u"."), it stays the directory that it is at its first use: for walks.
    std::unique_ptr<i_dir> OpenSelf() override;
    std::unique_ptr<i_dir> OpenSpecialDir(uint32_t id) override;

    std::unique_ptr<i_dir::iterator> GetIterator() override;
    std::unique_ptr<i_dir::iterator> GetIterator(const String& name) override;
    std::unique_ptr<i_dir::iterator> GetIterator(const file_identifier& entry) override;
    std::unique_ptr<i_dir::iterator> GetSelfIterator() override;

    String GetDirPath() override;  // ends in "/"
    Relation CompareDir(i_dir& other) override;
    int CompareIdentifiers(const file_identifier& a, const file_identifier& b) override;
    uint32_t GetLocationKind() override { return 131; }
    void GetDriveSize(uint64_t& total, uint64_t& free, uint64_t& available) override;
    bool IsSeparator(char16_t c) override { return c == u'/'; }
    char16_t GetSeparator() override { return u'/'; }
    bool IsPosixDir() override { return true; }
    void EnableNotification(std::shared_ptr<NotificationSink> sink) override;
    void RearmNotification() override;

    std::unique_ptr<o_file> OpenO(const String& name, uint8_t share_mode) override;
    std::unique_ptr<o_file> OpenO(i_dir::iterator& entry, uint8_t share_mode) override;
    std::unique_ptr<o_file> OpenO(const file_identifier& entry, uint8_t share_mode) override;
    std::unique_ptr<rio_file> OpenIO(const String& name, uint8_t share_mode) override;
    std::unique_ptr<rio_file> OpenIO(i_dir::iterator& entry, uint8_t share_mode) override;
    std::unique_ptr<rio_file> OpenIO(const file_identifier& entry, uint8_t share_mode) override;

    // By default files get the mode 0644 and directories 0755, less the process's umask.
    std::unique_ptr<rio_file> Create(const String& name, uint8_t share_mode,
                                     const AccessRights* rights) override;
    void CreateDir(const String& name, const AccessRights* rights) override;

    // Creates a file that only its owner can open and that stays locked while it is open. Whatever
    // has the name already is an error.
    std::unique_ptr<posix_file> CreatePrivate(const String& name);

    // Opens an entry, also a symbolic link itself, not to read it but to name it in system calls,
    // whatever becomes of its path.
    Descriptor OpenEntry(const String& name);

    void Remove(const String& name) override;
    void RemoveDir(const String& name) override;
    void Rename(const String& old_name, const String& new_name) override;
    void CreateHardLink(const String& name, const String& target) override;
    void CreateSymLink(const String& name, const String& target) override;
    void CreateDeviceNode(const String& name, EntryType kind, uint32_t mode, uint32_t major,
                          uint32_t minor) override;

    // The permissions of a symbolic link are refused; its owner is its own.
    void SetAccessRights(const String& name, const AccessRights& rights) override;
    void SetUnixPermissions(const String& name, uint32_t mode) override;
    void SetUnixOwner(const String& name, uint32_t user, uint32_t group) override;

    void IOCTL(IoctlRequest& request) override;

private:
    PosixEntry GetSelf() const { return {place_->GetParent(), place_->GetName()}; }
    PosixEntry Find(const std::string& native_name);
    PosixEntry Find(const String& name);
    PosixEntry Find(i_dir::iterator& entry);
    PosixEntry Find(const file_identifier& entry);
    PosixEntry AsHeld(const PosixEntry& entry) const;

    std::unique_ptr<i_dir> MakeDir(const PosixEntry& entry, bool follows_link);
    std::unique_ptr<posix_file> Open(const PosixEntry& entry, int flags, uint8_t share_mode,
                                     uint32_t mode = 0);
    std::unique_ptr<posix_file> Open(i_dir::iterator& entry, int flags, uint8_t share_mode);
    std::unique_ptr<posix_file> TakeFile(int descriptor, const PosixEntry& entry, int flags,
                                         uint8_t share_mode);
    std::unique_ptr<i_dir::iterator> MakeSelfIterator(const PosixEntry& entry);

    std::unique_ptr<posix_file> CreateFile(const String& name, int flags, uint8_t share_mode,
                                           uint32_t mode);

    template <class Call, class... Entries>
    void Change(const RaisedText& failure, Call call, const Entries&... entries);
    Descriptor OpenPath(const PosixEntry& entry);
    Descriptor OpenChangeable(const PosixEntry& entry);
    void SetTimes(const StmeIoctlRequest& request);
    void FindDevice(GsypIoctlRequest& request);
    void FindFileSystem(GfstIoctlRequest& request);

    const std::shared_ptr<PosixPlace> place_;
    String path_text_;  // for GetDirPath, once it was asked
    std::unique_ptr<posix_notification> notification_;
};

}  // namespace Common
