#include "backup/cached_streams.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <limits>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "backup/file_requests.h"
#include "core/common/error_record.h"
#include "core/common/safe_assert.h"
#include "core/file/file_error.h"
#include "core/file/posix_file.h"
#include "core/file/utils.h"
#include "io/files/file_delegate.h"

namespace backupmedia {
namespace {

using namespace Common;
using VizOdiziv::PointerVariant;

// Two bytes of the cache, far behind its data, are only there to be locked: the first while a
// cached file is made, the second as long as somebody writes through the cache.
constexpr uint64_t kOpenLockByte = 0x7FFFFFFFFFFFFFFD;
constexpr uint64_t kWriterLockByte = 0x7FFFFFFFFFFFFFFE;

void ThrowErrorOf(file_object& file) {
    if (file.HasError()) throw file.TakeError();
}

// ---- Locks ----------------------------------------------------------------------------------

// What this process does with one cache. The locks of a file belong to the process: they don't keep
// its threads apart, and all go when any of its descriptors of the file is closed. So the same
// rules are kept here once more, and what is closed while the locks are needed is closed for good
// later.
class CacheInUse {
public:
    // Gives the same object for all files that are open on one cache.
    static std::shared_ptr<CacheInUse> Find(const posix_file& cache);

    // Waits while another thread opens the cache. False, with nothing to end, when this process
    // writes through it.
    bool BeginOpening() {
        std::unique_lock guard(mutex_);
        opened_.wait(guard, [this] { return !is_opening_; });
        is_opening_ = !writer_;
        return is_opening_;
    }

    void EndOpening(const rio_file* writer) {
        const std::lock_guard guard(mutex_);
        is_opening_ = false;
        writer_ = writer;
        CloseUnlessLocked();
        opened_.notify_all();
    }

    void Close(std::unique_ptr<rio_file> file) {
        const std::lock_guard guard(mutex_);
        if (file.get() == writer_) writer_ = nullptr;
        closing_.push_back(std::move(file));
        CloseUnlessLocked();
    }

private:
    void CloseUnlessLocked() {
        if (!is_opening_ && !writer_) closing_.clear();
    }

    std::mutex mutex_;
    std::condition_variable opened_;
    bool is_opening_ = false;
    const rio_file* writer_ = nullptr;
    std::vector<std::unique_ptr<rio_file>> closing_;
};

std::shared_ptr<CacheInUse> CacheInUse::Find(const posix_file& cache) {
    struct stat status;
    if (fstat(cache.GetDescriptor(), &status) != 0) throw MakeFileError(Messages::CannotOpenFile);

    static std::mutex mutex;
    static std::map<std::pair<dev_t, ino_t>, std::weak_ptr<CacheInUse>> caches;
    const std::lock_guard guard(mutex);
    std::erase_if(caches, [](const auto& entry) { return entry.second.expired(); });
    auto& known = caches[{status.st_dev, status.st_ino}];
    auto cache_in_use = known.lock();
    if (!cache_in_use) known = cache_in_use = std::make_shared<CacheInUse>();
    return cache_in_use;
}

// ---- Bringing into step -----------------------------------------------------------------------

std::string ReadBlock(ri_file& file, uint64_t start, size_t size) {
    std::string block(size, '\0');
    file.Seek(start);
    Read(file, block.data(), size);
    ThrowErrorOf(file);
    return block;
}

// Appends to the destination, which ends at `start`, what the source has from there on.
void AppendTail(ri_file& source, rio_file& destination, uint64_t start) {
    source.Seek(start);
    ThrowErrorOf(source);
    VizOdiziv::AdvsIoctlRequest announcement;
    announcement.size = std::numeric_limits<int64_t>::max();
    source.IOCTL(announcement);
    source.SetError({});  // not every file reads ahead

    destination.Seek(start);
    ThrowErrorOf(destination);
    if (Error error = SimpleCopyFile(&source, &destination, 0x100000)) throw error;
    destination.Flush();
    ThrowErrorOf(destination);
}

// Judges by the end of what both have, since the original may be slow: files of archives grow at
// the end. Without `writable_original` a longer cache stays as it is.
void Synchronize(ri_file& original, rio_file* writable_original, rio_file& cache) {
    const uint64_t original_size = original.GetSize();
    ThrowErrorOf(original);
    uint64_t cache_size = cache.GetSize();
    ThrowErrorOf(cache);

    const uint64_t common_size = std::min(original_size, cache_size);
    const size_t block_size = std::min<uint64_t>(common_size, 0x10000);
    const uint64_t block_start = common_size - block_size;
    if (ReadBlock(original, block_start, block_size) != ReadBlock(cache, block_start, block_size)) {
        cache.Truncate(0);
        ThrowErrorOf(cache);
        cache_size = 0;
    }
    if (cache_size < original_size)
        AppendTail(original, cache, cache_size);
    else if (cache_size > original_size && writable_original)
        AppendTail(cache, *writable_original, original_size);
}

// ---- Opening ----------------------------------------------------------------------------------

struct OpenedCache {
    PointerVariant<rio_file> file;
    uint64_t size;
};

void ThrowUnlessOpened(Error reason) {
    if (reason) throw Error(Messages::CannotOpenFile).AddReason(std::move(reason));
}

// The system takes it for a deadlock when two processes each wait for a cache that another thread
// of the other opens. That thread waits for nobody, so this one tries again.
void LockForOpening(rio_file& cache) {
    while (true) {
        cache.LockExclusive(kOpenLockByte, 1, true);
        Error error = cache.TakeError();
        if (error.FindByCode(kPosixErrorCode).GetNumberParameter("code") != EDEADLK)
            return ThrowUnlessOpened(std::move(error));
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

// Gives the size of the cache, which another process may change from then on.
uint64_t LockAndSynchronize(ri_file& original, rio_file* writable_original, rio_file& cache) {
    LockForOpening(cache);
    cache.LockExclusive(kWriterLockByte, 1, false);
    Error error = cache.TakeError();
    const bool has_writer = bool(error.FindByCode(Messages::CannotLockFile.code));
    if (writable_original || !has_writer) ThrowUnlessOpened(std::move(error));
    if (!has_writer) {
        if (!writable_original) cache.Unlock(kWriterLockByte, 1);
        Synchronize(original, writable_original, cache);
    }
    const uint64_t size = cache.GetSize();
    cache.Unlock(kOpenLockByte, 1);
    cache.Rewind();
    ThrowUnlessOpened(cache.TakeError());
    return size;
}

OpenedCache OpenCache(ri_file* original, rio_file* writable_original,
                      std::unique_ptr<rio_file> file) {
    if (!original || !file) {
        SAFE_ASSERT(!"Invalid cached file ctor usage");
        throw Error(Messages::InvalidUsage);
    }
    ThrowErrorOf(*file);

    const auto use = CacheInUse::Find(dynamic_cast<posix_file&>(*file));
    const PointerVariant<rio_file> cache(
        file.release(), [use](rio_file* closed) { use->Close(std::unique_ptr<rio_file>(closed)); });
    ThrowErrorOf(*original);
    if (!use->BeginOpening()) {
        if (writable_original) ThrowUnlessOpened(Error(Messages::CannotLockFile));
        return {cache, cache->GetSize()};
    }
    try {
        const uint64_t size = LockAndSynchronize(*original, writable_original, *cache);
        use->EndOpening(writable_original ? cache.get() : nullptr);
        return {cache, size};
    } catch (...) {
        use->EndOpening(nullptr);
        throw;
    }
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
    ReadOnlyCachedFile(std::unique_ptr<ri_file> original, OpenedCache cache)
        : CachedFile(std::move(original), std::move(cache.file)), size_(cache.size) {}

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
    OpenedCache opened = OpenCache(original.get(), nullptr, std::move(cache));
    return std::make_unique<ReadOnlyCachedFile>(std::move(original), std::move(opened));
}

std::unique_ptr<rio_file> CreateReadWriteCachedFile(std::unique_ptr<rio_file> original,
                                                    std::unique_ptr<rio_file> cache) {
    OpenedCache opened = OpenCache(original.get(), original.get(), std::move(cache));
    return std::make_unique<ReadWriteCachedFile>(std::move(original), std::move(opened.file));
}

}  // namespace backupmedia
