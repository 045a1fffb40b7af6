/*
 * Passes an archive's streams through to the accessor of their location and wraps the files it
 * opens. Those for writing get a WrittenStream, which compares the size and the name with what it
 * left behind; cached ones get a local copy on top of that. The place holds the lock, the data and
 * the accessor together until Close gives them up, after which calls that need the data or the
 * accessor fail a check. The functions at the end look through wrapping places to reach this one.
 */
#include "archive/places/raw_stream_place.h"

#include "archive/items/messages.h"
#include "archive/places/messages.h"
#include "archive/places/raw_stream_cache.h"
#include "backup/local_copy.h"
#include "backup/volume_names.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/file/directory_tree.h"
#include "core/file/file_checks.h"
#include "core/threads/thread.h"
#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::ri_file;
using Common::rio_file;
using Common::String;

constexpr uint32_t kStreamMode = 0;  // of the location: the stream by its own name

// A number of the stream, or 0 where its location can't tell one.
uint64_t TryGetIdentifier(BackupStream& stream) {
    uint64_t identifier = 0;
    // An exception is traced and leaves the 0 in place.
    Common::TraceExceptionOf([&] { identifier = stream.GetIdentifier(); });
    return identifier;
}

// A stream that is written. Another machine may not see our lock, or may have got it while this one
// slept. Its backups would be overwritten here, or ours lie in a file that it has replaced.
class WrittenStream final : public RioFileDelegate {
public:
    // A stream that was created has no identifier yet.
    WrittenStream(std::shared_ptr<rio_file> file, std::shared_ptr<BackupStreamAccessor> accessor,
                  const String& name, std::optional<uint64_t> identifier)
        : RioFileDelegate(std::move(file)),
          accessor_(std::move(accessor)),
          name_(name),
          identifier_(identifier),
          size_(identifier ? Common::GetFileSize(*this) : 0) {}

    void Write(const void* buffer, size_t size, size_t& count) override {
        // Set first, so a refused write reports that nothing was written.
        count = 0;
        if (!IsUnchanged()) return;
        // Taken before the write moves it. With size_ 100, 20 bytes at 40 leave 100, while 20
        // bytes at 90 make it 110. What counts is what was really written, so a partial write
        // isn't mistaken for somebody else's.
        const uint64_t position = SeekRel(0);
        RioFileDelegate::Write(buffer, size, count);
        size_ = std::max(size_, position + count);
    }
    void Truncate(int64_t size) override {
        if (!IsUnchanged()) return;
        // The new size is noted only on success; otherwise the next check would compare with a
        // size the file never had.
        RioFileDelegate::Truncate(size);
        if (IsOk()) size_ = size;
    }
    void IOCTL(Common::IoctlRequest& request) override {  // which may free a part, or add one
        if (!IsUnchanged()) return;
        RioFileDelegate::IOCTL(request);
        // Asked anew, as the request doesn't tell here what it did to the size.
        if (IsOk()) size_ = GetSize();
    }
    void Flush() override {
        // Flushed before the checks, so that they look at the file with our data in it.
        RioFileDelegate::Flush();
        if (!IsUnchanged()) return;
        bool has_name = true;  // also where the location fails to tell: all is written
        Common::TraceExceptionOf([&] { has_name = HasName(); });
        if (!has_name) SetError(Error(Messages::ArchiveLocked));
    }

private:
    // Also false while an earlier error stands, so one failure stops the writes that follow. If
    // asking for the size fails, that error is kept and not replaced by ArchiveLocked.
    bool IsUnchanged() {
        if (GetSize() != size_ && IsOk()) SetError(Error(Messages::ArchiveLocked));
        return IsOk();
    }
    // Whether the name still leads to our stream. A stream that was there before must be found, if
    // need be at the second try; a created one may be missing until it was seen once.
    bool HasName() {
        auto stream = FindStream(*accessor_, name_);
        if (!stream && identifier_) {  // shares overlook a file for a moment
            Common::Sleep(1000);
            stream = FindStream(*accessor_, name_);
        }
        if (!stream) return !identifier_;  // some get their names only when they are closed
        const uint64_t identifier = TryGetIdentifier(*stream);
        // The numbers of some locations don't last, and the sizes of others lag behind.
        if (identifier_ && identifier != identifier_ && stream->GetSize() != size_) return false;
        // From here on a created stream is treated like one that was there: it must keep its name.
        identifier_ = identifier;
        return true;
    }

    // Shared, so a file that outlives Close can still look up its name.
    const std::shared_ptr<BackupStreamAccessor> accessor_;
    const String name_;
    // A 0 from a location that can't tell one counts as present too, and so demands the name.
    std::optional<uint64_t> identifier_;  // once it was there under its name
    // Starts at 0 for a created stream, else at the size found on opening.
    uint64_t size_;                       // as we left it
};

class RawStreamArchivePlace final : public SimpleArchivePlaceBase {
public:
    // The cache is built from the members data_ and accessor_, not from the parameters, which are
    // moved from by then; so both must stay declared before cache_. An empty URI gives a cache
    // that refuses every name.
    RawStreamArchivePlace(std::shared_ptr<AppArchiveData> data,
                          std::shared_ptr<BackupStreamAccessor> accessor,
                          std::shared_ptr<TapeSliceEnumerator> slices,
                          std::shared_ptr<ArchiveLock> lock, uint32_t mode, bool is_cached,
                          StorageRemover remover)
        : is_read_only_(IsReadMode(mode)),
          remover_(std::move(remover)),
          slices_(std::move(slices)),
          lock_(std::move(lock)),
          data_(std::move(data)),
          accessor_(std::move(accessor)),
          cache_(is_cached && !Backup::Utils::HasQxfxExtension(data_->GetName())
                     ? accessor_->GetUri()
                     : String()) {
        // A failure here is traced and doesn't keep the archive from being opened.
        if (!is_read_only_) Common::TraceExceptionOf([this] { FlushNames(); });
    }

    String GetUri() override { return Get(accessor_).GetUri(); }
    std::shared_ptr<Common::rio_dir> GetLocationDirectory() override {
        return Get(accessor_).GetLocationDirectory();
    }

    std::shared_ptr<ri_file> OpenForRead(const String& name, uint32_t flags) override {
        const auto open = [&] {
            return Get(accessor_).OpenStream(name, kStreamMode)->OpenForRead();
        };
        std::shared_ptr<ri_file> file = open(), copy;
        if (!IsCached(name, flags)) return file;
        Common::TraceExceptionOf([&] {  // the disk here may be full
            copy = backupmedia::CreateReadOnlyCachedFile(
                std::make_unique<RIFileDelegate>(std::move(file)), cache_.Open(name));
        });
        // Without a copy the stream is opened a second time, since the first file may already have
        // been moved into the failed attempt.
        return copy ? copy : open();
    }
    std::shared_ptr<rio_file> OpenForWrite(const String& name, uint32_t flags) override {
        EnsureWritable();
        String real_name;
        auto file = Get(accessor_).CreateStream(name, GetCreationMode(flags), real_name);
        // Later lookups, such as the check on flushing, go by the name asked for, so a location
        // that chose another one can't be used.
        Common::CheckExpression(name == real_name, "name == realName");
        return Watch(std::move(file), name, flags, std::nullopt);
    }
    std::shared_ptr<rio_file> OpenForReadWrite(const String& name, uint32_t flags) override {
        EnsureWritable();
        const auto stream = Get(accessor_).OpenStream(name, kStreamMode);
        // Unlike OpenForWrite this passes an identifier, even if it is 0, which marks the stream
        // as one that existed before.
        const uint64_t identifier = TryGetIdentifier(*stream);
        return Watch(stream->OpenForWrite(), name, flags, identifier);
    }

    void Rename(const String& from, const String& to) override {
        EnsureWritable();
        // The stream comes first: if this throws, the copy stays with the old name, where the
        // stream still is.
        Get(accessor_).RenameStream(from, to);
        cache_.Rename(from, to);
    }
    Error CheckDataIntegrity(const String&) override { return {}; }
    bool DoesExist(const String& name) override {
        if (Get(accessor_).DoesStreamExist(name)) return true;
        // Readers clean up here as well, so that a copy left behind isn't taken for that of a
        // later stream with this name.
        cache_.Remove(name);
        return false;
    }
    void Delete(const String& name) override {
        EnsureWritable();
        // The copy goes first. If deleting the stream then fails, it merely lacks a copy, which
        // can be made again.
        cache_.Remove(name);
        DeleteStreamIfThere(Get(accessor_), name);
    }
    bool DeleteAll() override {
        EnsureWritable();
        // The remover gets this place to work on, so it has to run before Close.
        remover_(*this, GetName());
        return true;
    }

    uint64_t GetSize() override { return Get(data_).GetSize(); }
    uint64_t GetSize(const String& name) override {
        return Get(accessor_).OpenStream(name, kStreamMode)->GetSize();
    }
    std::shared_ptr<BackupsAccessor> GetBackupsAccessor() override { return nullptr; }
    std::shared_ptr<DeletionCoordinator> GetDeletionCoordinator() override {
        return std::make_shared<DeletionCoordinator>();
    }
    std::shared_ptr<TapeSliceEnumerator> GetTapeSliceEnumerator() override {
        // Archives that were given no enumerator refuse here.
        if (!slices_) throw Error(Messages::OperationNotSupported);
        return slices_;
    }

    // Both arguments are ignored, as written streams need no further step; readers are still
    // refused.
    void Commit(const std::optional<Common::Guid>&, bool) override { EnsureWritable(); }
    // The lock is given up last, so nobody else gets in while the data and the accessor are held
    // here. A second call does nothing.
    void Close() override {
        accessor_.reset();
        data_.reset();
        lock_.reset();
    }

    void Dump(const String& name, const String& prefix) { cache_.Dump(name, prefix); }
    const std::shared_ptr<ArchiveLock>& GetLock() const { return lock_; }
    String GetName() const { return Get(data_).GetName(); }

private:
    // Of an object that Close gives up.
    template <class Object>
    static Object& Get(const std::shared_ptr<Object>& object) {
        Common::CheckExpression(object != nullptr, "!is_closed");
        return *object;
    }
    // A writer that was killed may have renamed a stream. In a power cut, the old one would come
    // back in place of all that is added from now on.
    void FlushNames() {
        const auto directory = accessor_->GetLocationDirectory();
        // Locations without a directory, or with one of another kind, are passed over.
        if (directory && directory->IsPosixDir())
            Common::ThrowIfError(Common::FlushDirectory(*directory));
    }
    void EnsureWritable(Common::Here here = {}) const {
        if (is_read_only_) throw Error(Common::RaisedText(Messages::ArchiveReadOnly, here));
    }
    bool IsCached(const String& name, uint32_t flags) const {
        // The flag alone isn't enough: for "*.qxfx" archives, or with is_cached unset, the cache
        // refuses all names.
        return flags & STREAM_CACHED && cache_.Caches(name);
    }
    std::shared_ptr<rio_file> Watch(std::shared_ptr<rio_file> opened, const String& name,
                                    uint32_t flags, std::optional<uint64_t> identifier) {
        // Lies beneath the cached file, so what that passes on to the location is checked as well.
        auto file = std::make_unique<WrittenStream>(std::move(opened), accessor_, name, identifier);
        if (!IsCached(name, flags)) return file;
        auto both = backupmedia::CreateReadWriteCachedFile(std::move(file), cache_.Open(name));
        // A cached file is handed out positioned at its end, an uncached one as the accessor
        // opened it.
        both->SeekEnd(0);
        Common::EnsureFileObjectValid(*both);
        return both;
    }

    const bool is_read_only_;
    const StorageRemover remover_;
    const std::shared_ptr<TapeSliceEnumerator> slices_;
    std::shared_ptr<ArchiveLock> lock_;  // goes after those below
    std::shared_ptr<AppArchiveData> data_;
    std::shared_ptr<BackupStreamAccessor> accessor_;
    RawStreamCache cache_;
};

// Peels off wrappers, however many are nested, until a place is no delegate. Gives null if that is
// of another kind. The pointer owns nothing and lives no longer than the outermost place.
RawStreamArchivePlace* FindRawStreamPlace(ArchivePlace& outermost) {
    ArchivePlace* place = &outermost;
    while (auto* wrapper = dynamic_cast<ArchivePlaceDelegate*>(place))
        place = wrapper->GetDelegatee().get();
    return dynamic_cast<RawStreamArchivePlace*>(place);
}

}  // namespace

std::unique_ptr<ArchivePlace> CreateRawStreamArchivePlace(
    std::shared_ptr<AppArchiveData> data, std::shared_ptr<BackupStreamAccessor> accessor,
    std::shared_ptr<TapeSliceEnumerator> slices, std::shared_ptr<ArchiveLock> lock, uint32_t mode,
    bool is_cached, StorageRemover remover) {
    return std::make_unique<RawStreamArchivePlace>(std::move(data), std::move(accessor),
                                                   std::move(slices), std::move(lock), mode,
                                                   is_cached, std::move(remover));
}

void DumpCachedRawStream(ArchivePlace& place, const String& name, const String& prefix) {
    // Goes to the cache alone, so it works on a closed place too.
    if (auto* raw_place = FindRawStreamPlace(place)) raw_place->Dump(name, prefix);
}

std::shared_ptr<ArchiveLock> FindRawStreamLock(ArchivePlace& place) {
    const auto* raw_place = FindRawStreamPlace(place);
    // The caller shares the lock, and keeping the result holds it beyond Close. A closed place
    // gives null.
    return raw_place ? raw_place->GetLock() : nullptr;
}

std::optional<String> FindRawStreamName(ArchivePlace& place) {
    const auto* raw_place = FindRawStreamPlace(place);
    // Unlike the lock, the name can't be had from a closed place: GetName fails its check then.
    return raw_place ? std::optional(raw_place->GetName()) : std::nullopt;
}

}  // namespace VizOdiziv
