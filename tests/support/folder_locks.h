/*
 * Builds three kinds of locks from two bytes of a file. Readers and writers share byte 0, a writer
 * also takes byte 1 for itself, and an exclusive lock takes byte 0 alone. So readers go together
 * with one writer, but not with an exclusive lock.
 */
#pragma once

#include <fcntl.h>

#include <filesystem>
#include <system_error>

#include "archive/places/archive_lock.h"
#include "core/file/posix_descriptor.h"

namespace VizOdiziv {

// Locks archives between processes, by a file "ARCHIVE.lock" in a folder.
class FolderLocks final : public AppArchiveLockFactory {
public:
    explicit FolderLocks(std::filesystem::path folder) : folder_(std::move(folder)) {}

    std::unique_ptr<ArchiveLock> CreateLock(const Common::String& archive_name) override {
        return std::make_unique<FileLock>(folder_ /
                                          (Common::Utf8FromUtf16(archive_name) + ".lock"));
    }

private:
    // All share the first byte but who excludes them. The second is the writer's.
    class FileLock final : public ArchiveLock {
    public:
        explicit FileLock(const std::string& file)
            : file_(open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)) {}
        ~FileLock() override { Lock(NO_LOCK); }  // a forked process may have the file, too

        // These locks belong to the open file and not to the process, so two FileLock objects
        // exclude each other even within one process.
        void Lock(uint32_t kind) override { Take(kind, F_OFD_SETLKW); }
        bool TryLock(uint32_t kind, Common::Error*) override { return Take(kind, F_OFD_SETLK); }

    private:
        bool Take(uint32_t kind, int command) {
            if (kind == kind_) return true;
            // Everything is given up before the new kind is taken. Others may get in between, and
            // a failed attempt leaves no lock at all, not the former one.
            kind_ = NO_LOCK;
            SetByte(0, F_UNLCK, F_OFD_SETLK);
            SetByte(1, F_UNLCK, F_OFD_SETLK);
            if (kind == NO_LOCK) return true;
            if (!SetByte(0, kind == EXCLUSIVE_LOCK ? F_WRLCK : F_RDLCK, command)) return false;
            if (kind == WRITE_LOCK && !SetByte(1, F_WRLCK, command)) {
                // Otherwise a writer who was turned away would still keep out an exclusive lock.
                SetByte(0, F_UNLCK, F_OFD_SETLK);
                return false;
            }
            kind_ = kind;
            return true;
        }

        bool SetByte(off_t byte, short type, int command) {
            // The zeros count: l_pid must be 0 for these commands, and l_whence 0 measures from
            // the start of the file.
            struct flock range {};
            range.l_type = type;
            range.l_start = byte;
            range.l_len = 1;
            while (fcntl(file_.Get(), command, &range) != 0) {
                if (errno == EAGAIN || errno == EACCES) return false;
                if (errno != EINTR) throw std::system_error(errno, std::generic_category());
            }
            return true;
        }

        const Common::Descriptor file_;
        uint32_t kind_ = NO_LOCK;  // that is held
    };

    const std::filesystem::path folder_;
};

}  // namespace VizOdiziv
