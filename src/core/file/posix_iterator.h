#pragma once

#include <dirent.h>
#include <sys/stat.h>

#include "core/file/posix_dir.h"

namespace Common {

// An entry of a posix_dir, by its name in the file system's encoding, and what it was.
struct the_identifier final : file_identifier {
    the_identifier(std::string name, EntryType entry_type)
        : native_name(std::move(name)), type(entry_type) {}
    std::unique_ptr<file_identifier> Clone() const override {
        return std::make_unique<the_identifier>(*this);
    }

    const std::string native_name;
    const EntryType type;
};

// Describes an entry itself, not what a link leads to. All numbers come from one look at the entry,
// taken when the first of them is asked for; the type stays the one that was listed.
class posix_dir::stat_iterator : public i_dir::iterator {
public:
    PosixEntry GetEntry() const { return {directory_, native_name_}; }

    Descriptor OpenEntry() const;  // as posix_dir::OpenEntry

    std::unique_ptr<file_identifier> GetIdentifier() override;
    const String& GetName() override { return name_; }
    uint64_t GetEntrySize() override { return StatFile().st_size; }
    uint64_t GetAllocatedSize() override { return StatFile().st_blocks * uint64_t{512}; }
    EntryType GetType() override;
    uint64_t GetModificationTime() override;
    uint64_t GetChangeTime() override;
    uint64_t GetAccessTime() override;
    uint32_t GetUnixMode() override { return StatFile().st_mode; }
    bool IsHidden() override {
        return HasError() || native_name_.empty() || native_name_[0] == '.';
    }
    uint32_t GetUnixOwner() override { return StatFile().st_uid; }
    uint32_t GetUnixGroup() override { return StatFile().st_gid; }
    uint32_t GetLinkCount() override { return StatFile().st_nlink; }
    uint32_t GetDeviceMajor() override;
    uint32_t GetDeviceMinor() override;
    uint64_t GetInode() override { return StatFile().st_ino; }
    String GetSymLinkTarget() override;

protected:
    // The descriptor is that of the directory, where the entries are looked up by their names, or
    // of the one entry.
    enum class Holds { Directory, Entry };
    stat_iterator(std::shared_ptr<PosixPlace> directory, int descriptor, Holds holds)
        : directory_(std::move(directory)), descriptor_(descriptor), holds_(holds) {}

    void StandOn(std::string native_name, unsigned char listed_type = DT_UNKNOWN);
    const struct stat& StatFile();  // neutral values while an error is kept

private:
    const char* GetLookupName() const { return holds_ == Holds::Entry ? "" : native_name_.c_str(); }

    const std::shared_ptr<PosixPlace> directory_;  // none around the root
    const int descriptor_;
    const Holds holds_;
    std::string native_name_;
    String name_;
    unsigned char listed_type_ = DT_UNKNOWN;
    bool is_status_valid_ = false;
    struct stat status_ = {};
};

// Walks the entries of a directory except "." and "..".
class posix_dir::iterator final : public stat_iterator {
public:
    iterator(std::shared_ptr<PosixPlace> directory, DIR* stream);  // takes over the stream
    ~iterator() override { closedir(stream_); }

    void Next() override;

private:
    DIR* const stream_;
};

// Stands on one entry and holds it: all that it tells, and a file opened through it, is of that
// very entry, even if another has taken its name.
class posix_dir::self_iterator final : public stat_iterator {
public:
    self_iterator(PosixEntry entry, Descriptor held);

    void Next() override { SetNotSupported(); }

private:
    const Descriptor held_;
};

}  // namespace Common
