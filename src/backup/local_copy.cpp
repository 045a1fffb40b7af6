#include "backup/local_copy.h"

#include <fcntl.h>

#include <algorithm>
#include <limits>
#include <optional>
#include <string>

#include "backup/ioctl_requests.h"
#include "core/common/exception.h"
#include "core/common/safe_assert.h"
#include "core/file/file.h"
#include "core/file/file_checks.h"
#include "core/file/posix_file.h"
#include "io/files/file_delegate.h"

namespace backupmedia {
namespace {

using namespace Common;
using VizOdiziv::PointerVariant;

// Three bytes of the cache, far behind its data, are only there to be locked: the first as long as
// somebody reads the cache, the second while a cached file is made, the third as long as somebody
// writes through the cache.
constexpr uint64_t kReaderLockByte = 0x7FFFFFFFFFFFFFFC;
constexpr uint64_t kOpenLockByte = 0x7FFFFFFFFFFFFFFD;
constexpr uint64_t kWriterLockByte = 0x7FFFFFFFFFFFFFFE;

// ---- Bringing into step -----------------------------------------------------------------------

std::string ReadBlock(ri_file& file, uint64_t start, size_t size) {
    std::string block(size, '\0');
    file.Seek(start);
    Read(file, block.data(), size);
    ThrowIfFileFailed(file);
    return block;
}

// Appends to the cache, which ends at `start`, what the original has from there on, up to its `end`
// or farther if it has grown.
void AppendTail(ri_file& original, posix_file& cache, uint64_t start, uint64_t end) {
    original.Seek(start);
    ThrowIfFileFailed(original);
    VizOdiziv::AdvsIoctlRequest announcement;
    announcement.size = std::numeric_limits<int64_t>::max();
    original.IOCTL(announcement);
    original.SetError({});  // not every file reads ahead

    cache.Seek(start);
    ThrowIfFileFailed(cache);
    uint64_t copied;
    Error error = SimpleCopyFile(&original, &cache, 0x100000, &copied);
    if (!error) {
        cache.Flush();  // only the end is compared, also after a power cut
        error = cache.TakeError();
    }
    if (error.FindByCode(Messages::DiskFull.code)) cache.Truncate(start);
    ThrowIfError(error);
    if (copied < end - start) throw Error(Messages::CannotReadFile);
}

// Judges by the end of what both have, since the original may be slow: files of archives grow at
// the end. False: the cache has what the original lacks, but others still read it.
bool Synchronize(ri_file& original, posix_file& cache) {
    const uint64_t original_size = original.GetSize();
    ThrowIfFileFailed(original);
    const uint64_t cache_size = cache.GetSize();
    ThrowIfFileFailed(cache);

    uint64_t common_size = std::min(original_size, cache_size);
    const size_t block_size = std::min<uint64_t>(common_size, 0x10000);
    const uint64_t block_start = common_size - block_size;
    if (ReadBlock(original, block_start, block_size) != ReadBlock(cache, block_start, block_size))
        common_size = 0;
    if (common_size < cache_size) {
        if (LockOpenFile(cache.GetDescriptor(), F_WRLCK, kReaderLockByte, false)) return false;
        cache.Truncate(common_size);
        ThrowIfFileFailed(cache);
    }
    if (common_size < original_size) AppendTail(original, cache, common_size, original_size);
    return true;
}

// ---- Opening ----------------------------------------------------------------------------------

void ThrowUnlessOpened(Error reason) {
    if (reason) throw Error(Messages::CannotOpenFile).AddReason(std::move(reason));
}

// A cache whose locks end when it is closed, even if a process that is being forked has it open.
PointerVariant<rio_file> UnlockAtEnd(std::unique_ptr<rio_file> cache) {
    return {cache.release(), [](rio_file* file) {
                if (const auto* own = dynamic_cast<posix_file*>(file))
                    for (const uint64_t byte : {kWriterLockByte, kReaderLockByte, kOpenLockByte})
                        LockOpenFile(own->GetDescriptor(), F_UNLCK, byte, false);
                delete file;
            }};
}

// Brings the two into step, unless somebody writes through the cache. Gives the size of the cache,
// which a writer may change from then on, or nothing when the cache can't be used.
std::optional<uint64_t> OpenCache(ri_file* original, rio_file* file, bool is_writer) {
    if (!original || !file) {
        SAFE_ASSERT(!"Invalid cached file ctor usage");
        throw Error(Messages::InvalidUsage);
    }
    ThrowIfFileFailed(*file);
    ThrowIfFileFailed(*original);

    auto& cache = dynamic_cast<posix_file&>(*file);
    const int descriptor = cache.GetDescriptor();
    ThrowUnlessOpened(LockOpenFile(descriptor, F_WRLCK, kOpenLockByte, true));
    const Error has_writer = LockOpenFile(descriptor, F_WRLCK, kWriterLockByte, false);
    if (is_writer) ThrowUnlessOpened(has_writer);
    if (!has_writer) {
        if (!is_writer)
            ThrowUnlessOpened(LockOpenFile(descriptor, F_UNLCK, kWriterLockByte, false));
        if (!Synchronize(*original, cache)) {
            original->Rewind();
            ThrowIfFileFailed(*original);
            return {};
        }
    }
    const uint64_t size = cache.GetSize();
    cache.Rewind();
    ThrowUnlessOpened(cache.TakeError());
    ThrowUnlessOpened(
        LockOpenFile(descriptor, is_writer ? F_UNLCK : F_RDLCK, kReaderLockByte, false));
    ThrowUnlessOpened(LockOpenFile(descriptor, F_UNLCK, kOpenLockByte, false));
    return size;
}

// ---- The files ----------------------------------------------------------------------------------

// Reads from the cache, locks ranges of the original.
template <class Delegate, class Original>
class CachedFile : public Delegate {
public:
    CachedFile(std::unique_ptr<Original> original, PointerVariant<rio_file> cache)
        : Delegate(std::move(cache)), original_(std::move(original)) {}

    void Read(void* buffer, size_t size, size_t& count) override {
        count = 0;
        const uint64_t position = this->SeekRel(0);
        const uint64_t end = this->GetSize();
        if (this->HasError()) return;
        if (position > end) return this->SetError(Error(Messages::EndOfFile));
        Delegate::Read(buffer, std::min<uint64_t>(size, end - position), count);
    }
    uint64_t SeekEnd(int64_t distance) override { return this->Seek(this->GetSize() + distance); }

    void LockShared(uint64_t start, uint64_t length, bool wait) override {
        this->Forward(*original_, [&](auto& file) { file.LockShared(start, length, wait); });
    }
    void Unlock(uint64_t start, uint64_t length) override {
        this->Forward(*original_, [&](auto& file) { file.Unlock(start, length); });
    }

protected:
    const std::unique_ptr<Original> original_;
};

class ReadOnlyCachedFile final : public CachedFile<VizOdiziv::RIFileDelegate, ri_file> {
public:
    ReadOnlyCachedFile(std::unique_ptr<ri_file> original, PointerVariant<rio_file> cache,
                       uint64_t size)
        : CachedFile(std::move(original), std::move(cache)), size_(size) {}

    uint64_t GetSize() override {
        return Forward([this](auto&) { return size_; });
    }

private:
    const uint64_t size_;
};

class ReadWriteCachedFile final : public CachedFile<VizOdiziv::RioFileDelegate, rio_file> {
public:
    using CachedFile::CachedFile;

    // The original first: the cache must never have what the original lacks.
    void Write(const void* buffer, size_t size, size_t& count) override {
        count = 0;
        const uint64_t position = SeekRel(0);
        size_t written = 0;
        Forward(*original_, [&](rio_file& original) {
            original.Seek(position);
            original.Write(buffer, size, written);
        });
        if (written == 0) return;
        rio_file& cache = GetDelegatee();  // takes what was written before an error, too
        cache.Write(buffer, written, count);
        if (cache.HasError()) SetError(cache.TakeError());
    }
    void Flush() override {
        Forward(*original_, [](auto& original) { original.Flush(); });
        CachedFile::Flush();
    }
    void Truncate(int64_t size) override {
        Forward(*original_, [&](auto& original) { original.Truncate(size); });
        CachedFile::Truncate(size);
    }
    void LockExclusive(uint64_t start, uint64_t length, bool wait) override {
        Forward(*original_, [&](auto& file) { file.LockExclusive(start, length, wait); });
    }
};

}  // namespace

std::unique_ptr<ri_file> CreateReadOnlyCachedFile(std::unique_ptr<ri_file> original,
                                                  std::unique_ptr<rio_file> cache) {
    auto opened = UnlockAtEnd(std::move(cache));
    const auto size = OpenCache(original.get(), opened.get(), false);
    if (!size) return original;
    return std::make_unique<ReadOnlyCachedFile>(std::move(original), std::move(opened), *size);
}

std::unique_ptr<rio_file> CreateReadWriteCachedFile(std::unique_ptr<rio_file> original,
                                                    std::unique_ptr<rio_file> cache) {
    auto opened = UnlockAtEnd(std::move(cache));
    if (!OpenCache(original.get(), opened.get(), true)) return original;
    return std::make_unique<ReadWriteCachedFile>(std::move(original), std::move(opened));
}

}  // namespace backupmedia
