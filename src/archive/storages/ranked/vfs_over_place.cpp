#include "archive/storages/ranked/vfs_over_place.h"

#include <sqlite3.h>

#include <cstring>

#include "archive/storages/ranked/messages.h"
#include "core/common/exception.h"
#include "core/file/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;

// SQLite asks on the thread that has called it, and there the failure is asked for.
thread_local Error last_error;

// Lets no exception into SQLite, which gets `failure` instead.
template <class Call>
int Guard(int failure, const Call& call) noexcept {
    try {
        return call();
    } catch (...) {
        last_error = Common::ConvertAnyExceptionToError();
        return failure;
    }
}

// SQLite gives the memory, and calls xClose only if xOpen has set the methods.
struct PlaceFile : sqlite3_file {
    std::shared_ptr<Common::ri_file> Stream;
};

Common::ri_file& StreamOf(sqlite3_file* file) { return *static_cast<PlaceFile*>(file)->Stream; }

// What SQLite asks for beyond the end is zeros, and it has to know. Some streams end with an error.
int Read(sqlite3_file* file, void* buffer, int size, sqlite3_int64 offset) {
    return Guard(SQLITE_IOERR_READ, [&] {
        Common::ri_file& stream = StreamOf(file);
        stream.Seek(offset);
        auto* const bytes = static_cast<char*>(buffer);
        size_t done = 0, count = 1;
        while (stream.IsOk() && count && done < static_cast<size_t>(size)) {
            stream.Read(bytes + done, size - done, count);
            done += count;
        }
        const Error error = stream.TakeError();
        if (error.GetCode() != Messages::EndOfFile.code) Common::ThrowIfError(error);
        // Only the first page is read before its size is known; no other ends within the stream.
        if (offset && done && done < static_cast<size_t>(size))
            throw Error(Messages::FileCorrupted);
        std::memset(bytes + done, 0, size - done);
        return done < static_cast<size_t>(size) ? SQLITE_IOERR_SHORT_READ : SQLITE_OK;
    });
}

int GetSize(sqlite3_file* file, sqlite3_int64* size) {
    return Guard(SQLITE_IOERR_FSTAT, [&] {
        Common::ri_file& stream = StreamOf(file);
        *size = static_cast<sqlite3_int64>(stream.GetSize());
        Common::ThrowIfError(stream.TakeError());
        return SQLITE_OK;
    });
}

const sqlite3_io_methods kFileMethods = [] {
    sqlite3_io_methods methods{};
    methods.iVersion = 1;
    methods.xClose = [](sqlite3_file* file) {
        std::destroy_at(static_cast<PlaceFile*>(file));
        return SQLITE_OK;
    };
    methods.xRead = Read;
    methods.xWrite = [](sqlite3_file*, const void*, int, sqlite3_int64) {
        return SQLITE_IOERR_WRITE;
    };
    methods.xTruncate = [](sqlite3_file*, sqlite3_int64) { return SQLITE_IOERR_TRUNCATE; };
    methods.xSync = [](sqlite3_file*, int) { return SQLITE_IOERR_FSYNC; };
    methods.xFileSize = GetSize;
    methods.xLock = methods.xUnlock = [](sqlite3_file*, int) { return SQLITE_OK; };
    methods.xCheckReservedLock = [](sqlite3_file*, int* is_locked) { return *is_locked = 0; };
    methods.xFileControl = [](sqlite3_file*, int, void*) { return SQLITE_NOTFOUND; };
    methods.xSectorSize = [](sqlite3_file*) { return 512; };
    // What was committed never changes, so SQLite need not look for changes before each query.
    methods.xDeviceCharacteristics = [](sqlite3_file*) { return SQLITE_IOCAP_IMMUTABLE; };
    return methods;
}();

class VfsOverPlace final : public Data::Sqlite::Vfs {
public:
    explicit VfsOverPlace(std::shared_ptr<ArchivePlace> place)
        : place_(std::move(place)),
          name_("place-" + std::to_string(reinterpret_cast<uintptr_t>(this))) {
        const sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
        if (!system) throw Error(Messages::DefaultSqliteVfsInvalid);
        record_ = *system;  // for the time and random numbers
        record_.szOsFile = sizeof(PlaceFile);
        record_.pNext = nullptr;
        record_.zName = name_.c_str();
        record_.pAppData = this;
        record_.xOpen = [](sqlite3_vfs* vfs, const char* name, sqlite3_file* file, int flags,
                           int* out_flags) {
            file->pMethods = nullptr;
            return Guard(SQLITE_CANTOPEN, [&] {
                return static_cast<VfsOverPlace*>(vfs->pAppData)
                    ->Open(name, file, flags, out_flags);
            });
        };
        // A place has databases only: no journals, and nothing to delete.
        record_.xDelete = [](sqlite3_vfs*, const char*, int) { return SQLITE_IOERR_DELETE; };
        record_.xAccess = [](sqlite3_vfs*, const char*, int, int* exists) { return *exists = 0; };
        record_.xFullPathname = [](sqlite3_vfs*, const char* name, int size, char* path) {
            const size_t length = std::strlen(name) + 1;
            if (length > static_cast<size_t>(size)) return SQLITE_CANTOPEN;
            std::memcpy(path, name, length);
            return SQLITE_OK;
        };
        record_.xGetLastError = [](sqlite3_vfs*, int, char*) { return 0; };
        sqlite3_vfs_register(&record_, 0);
    }
    ~VfsOverPlace() override { sqlite3_vfs_unregister(&record_); }

    const char* GetName() const override { return record_.zName; }
    Error TakeLastError() override { return std::exchange(last_error, Error()); }

private:
    int Open(const char* name, sqlite3_file* file, int flags, int* out_flags) {
        if (!(flags & SQLITE_OPEN_MAIN_DB)) return SQLITE_CANTOPEN;
        auto stream = place_->OpenForRead(Common::Utf16FromUtf8(name), STREAM_CACHED);
        if (!stream) return SQLITE_CANTOPEN;
        new (file) PlaceFile{{&kFileMethods}, std::move(stream)};
        if (out_flags) *out_flags = (flags & ~SQLITE_OPEN_READWRITE) | SQLITE_OPEN_READONLY;
        return SQLITE_OK;
    }

    const std::shared_ptr<ArchivePlace> place_;
    const std::string name_;
    sqlite3_vfs record_;
};

}  // namespace

std::shared_ptr<Data::Sqlite::Vfs> CreateVfsOverPlace(std::shared_ptr<ArchivePlace> place) {
    return std::make_shared<VfsOverPlace>(std::move(place));
}

Data::CancelCheck MakeCancelCheck(std::shared_ptr<ArchivePlace> place) {
    return [place = std::move(place)] { place->FindStorageProperty(u"SqliteRanked.version"); };
}

}  // namespace VizOdiziv
