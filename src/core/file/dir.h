#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "core/file/file.h"

// Directories are file objects too: an operation that fails gives no object and stores its error
// in the directory it was called on. Names are UTF-16; "." is the directory itself.
namespace Common {

// What an entry is. Codes of 128 and above are directories.
enum class EntryType : uint32_t {
    File = 0,
    CharacterDevice = 1,
    BlockDevice = 2,
    Fifo = 3,
    Socket = 4,
    SymLink = 5,
    Directory = 128,
    // Directories that are entered only by name: walks and removals don't list them.
    Unlisted = 150,
    UnlistedToo = 151,
};

constexpr bool IsDirectory(EntryType type) { return type >= EntryType::Directory; }
constexpr bool IsListedDirectory(EntryType type) {
    return IsDirectory(type) && type != EntryType::Unlisted && type != EntryType::UnlistedToo;
}

// The share mode of an opened file: with 1 others may open it too and ranges can be locked, with
// any other value the whole file is locked while it is open.
constexpr uint8_t kExclusive = 0;
constexpr uint8_t kShared = 1;

constexpr uint32_t kUnknown = 0xFFFFFFFF;  // of a number that a file system does not keep

struct AccessRights {
    uint32_t reserved = 0;
    uint32_t unix_permissions = 0;
};

// The identity of an entry, to open it later; only the directory that gave it understands it.
class file_identifier {
public:
    virtual ~file_identifier() = default;
    virtual std::unique_ptr<file_identifier> Clone() const = 0;
};

class i_dir;

// Is told once when a directory changes; RearmNotification asks for the next change. Called from a
// thread of its own; the directory is valid during the call.
class NotificationSink {
public:
    virtual ~NotificationSink() = default;
    virtual void OnChange(i_dir& directory) = 0;
};

class i_dir : public virtual file_object {
public:
    // Stands on one entry, which the getters describe. While it keeps an error it stands on none.
    // Times are milliseconds since 1970 (UTC), 0 where there is none.
    class iterator : public virtual file_object {
    public:
        virtual void Next() = 0;  // past the last entry: EndOfFile

        virtual std::unique_ptr<file_identifier> GetIdentifier() = 0;
        virtual const String& GetName() = 0;
        virtual String GetAltName() { return {}; }
        virtual String GetDisplayName() { return GetName(); }
        virtual uint64_t GetAuxValue() { return 0; }
        virtual uint64_t GetEntrySize() = 0;
        virtual uint64_t GetAllocatedSize() { return GetEntrySize(); }
        virtual EntryType GetType() = 0;
        virtual uint64_t GetModificationTime() { return 0; }
        virtual uint64_t GetChangeTime() { return 0; }
        virtual uint64_t GetCreationTime() { return 0; }
        virtual uint64_t GetAccessTime() { return 0; }
        virtual uint32_t GetDOSAttributes() { return kUnknown; }
        virtual uint32_t GetUnixMode() { return kUnknown; }
        virtual bool IsHidden() { return false; }
        virtual uint32_t GetUnixOwner() { return kUnknown; }
        virtual uint32_t GetUnixGroup() { return kUnknown; }
        virtual uint32_t GetAuxFlag() { return 0; }
        virtual uint32_t GetLinkCount() { return 1; }
        virtual uint32_t GetDeviceMajor() { return 0; }
        virtual uint32_t GetDeviceMinor() { return 0; }
        virtual uint32_t GetAuxState() { return 1; }
        virtual uint64_t GetInode() { return 0; }
        virtual String GetSymLinkTarget() { return {}; }  // empty for other entries
    };

    // How another directory lies to this one.
    enum class Relation : uint32_t { Same = 0, Inside = 1, Unrelated = 2 };

    // A directory with the identity of one of its entries.
    using Resolved = std::pair<std::unique_ptr<i_dir>, std::unique_ptr<file_identifier>>;

    virtual std::unique_ptr<i_file> OpenI(const String& name, uint8_t share_mode) = 0;
    virtual std::unique_ptr<i_file> OpenI(iterator& entry, uint8_t share_mode) = 0;
    virtual std::unique_ptr<i_file> OpenI(const file_identifier& entry, uint8_t share_mode) = 0;
    virtual std::unique_ptr<i_dir> OpenDir(const String& name) = 0;
    virtual std::unique_ptr<i_dir> OpenDir(iterator& entry) = 0;
    virtual std::unique_ptr<i_dir> OpenDir(const file_identifier& entry) = 0;

    // Opens the directory part of a path and leaves the last component in `path`.
    virtual std::unique_ptr<i_dir> OpenDirOfFile(String& path) = 0;
    virtual std::unique_ptr<i_dir> OpenSelf() { return nullptr; }
    virtual std::unique_ptr<i_dir> OpenSpecialDir(uint32_t id);

    virtual std::unique_ptr<iterator> GetIterator() = 0;  // on the first entry
    virtual std::unique_ptr<iterator> GetIterator(const String& name) = 0;
    virtual std::unique_ptr<iterator> GetIterator(const file_identifier& entry) = 0;
    virtual std::unique_ptr<iterator> GetSelfIterator() = 0;

    virtual String GetDirPath() { return {}; }  // empty where directories have no path
    virtual Relation CompareDir(i_dir& other) = 0;
    virtual int CompareIdentifiers(const file_identifier& a,
                                   const file_identifier& b) = 0;  // 0: same
    virtual uint32_t GetLocationKind() { return 137; }
    virtual void GetDriveSize(uint64_t& total, uint64_t& free, uint64_t& available);
    virtual String GetVolumeLabel();
    virtual bool IsSeparator(char16_t c) { return c == u'/' || c == u'\\'; }
    virtual char16_t GetSeparator() { return u'\\'; }
    virtual bool IsPosixDir() { return false; }

    // Asks for one notice of a change; without a sink it withdraws the request.
    virtual void EnableNotification(std::shared_ptr<NotificationSink> sink);
    void DisableNotification() { EnableNotification(nullptr); }
    virtual void RearmNotification() {}

    // By default a second object on this directory and a copy of the identifier, if one is given.
    virtual Resolved ResolveSymLinks(const file_identifier* entry, uint32_t flags);
};

namespace Detail {
// Hands an object on as the richer interface that it has.
template <class Derived, class Base>
std::unique_ptr<Derived> As(std::unique_ptr<Base> object) {
    auto* derived = dynamic_cast<Derived*>(object.get());
    if (derived) object.release();
    return std::unique_ptr<Derived>(derived);
}
}  // namespace Detail

// A directory whose files can be read at any position. Its opening operations are those of i_dir,
// for each form of an entry, with richer results; templates, since they must not override them.
class ri_dir : public i_dir {
public:
    template <class Entry>
    std::unique_ptr<ri_file> OpenI(Entry&& entry, uint8_t share_mode) {
        return Detail::As<ri_file>(AsBase().OpenI(entry, share_mode));
    }
    template <class Entry>
    std::unique_ptr<ri_dir> OpenDir(Entry&& entry) {
        return Detail::As<ri_dir>(AsBase().OpenDir(entry));
    }
    template <class Path>
    std::unique_ptr<ri_dir> OpenDirOfFile(Path& path) {
        return Detail::As<ri_dir>(AsBase().OpenDirOfFile(path));
    }

protected:
    i_dir& AsBase() { return *this; }
};

// The operations that change a directory.
class o_dir : public virtual file_object {
public:
    virtual std::unique_ptr<o_file> OpenO(const String& name, uint8_t share_mode) = 0;
    virtual void Remove(const String& name) = 0;
    virtual void Rename(const String& old_name, const String& new_name) = 0;
    virtual void CreateHardLink(const String& name, const String& target);
    virtual void CreateSymLink(const String& name, const String& target);
    virtual void CreateDir(const String& name, const AccessRights* rights = nullptr) = 0;
    virtual void RemoveDir(const String& name) = 0;
    virtual void SetAccessRights(const String& name, const AccessRights& rights);
    virtual void SetDOSAttributes(const String& name, uint32_t attributes);
    virtual void SetUnixPermissions(const String& name, uint32_t mode);
    virtual void SetUnixOwner(const String& name, uint32_t user, uint32_t group);
    virtual void CreateDeviceNode(const String& name, EntryType kind, uint32_t mode, uint32_t major,
                                  uint32_t minor);

    // The same as in rio_dir, which every o_dir is, too; but what they give can only be written.
    std::unique_ptr<o_file> Create(const String& name, uint8_t share_mode,
                                   const AccessRights* rights = nullptr);
    std::unique_ptr<o_dir> OpenDir(const String& name);
    std::unique_ptr<o_dir> OpenDirOfFile(String& path);
};

// A directory to read and write. Without rights a new entry gets the implementation's default.
class rio_dir : public ri_dir, public o_dir {
public:
    template <class Entry>
    std::unique_ptr<rio_dir> OpenDir(Entry&& entry) {
        return Detail::As<rio_dir>(AsBase().OpenDir(entry));
    }
    template <class Path>
    std::unique_ptr<rio_dir> OpenDirOfFile(Path& path) {
        return Detail::As<rio_dir>(AsBase().OpenDirOfFile(path));
    }
    std::unique_ptr<i_dir> OpenSelf() override { return AsBase().OpenDir(u"."); }

    using o_dir::OpenO;
    virtual std::unique_ptr<o_file> OpenO(iterator& entry, uint8_t share_mode) = 0;
    virtual std::unique_ptr<o_file> OpenO(const file_identifier& entry, uint8_t share_mode) = 0;
    virtual std::unique_ptr<rio_file> OpenIO(const String& name, uint8_t share_mode) = 0;
    virtual std::unique_ptr<rio_file> OpenIO(iterator& entry, uint8_t share_mode) = 0;
    virtual std::unique_ptr<rio_file> OpenIO(const file_identifier& entry, uint8_t share_mode) = 0;

    // Creates a file, or empties the one that is there.
    virtual std::unique_ptr<rio_file> Create(const String& name, uint8_t share_mode,
                                             const AccessRights* rights = nullptr) = 0;
};

}  // namespace Common
