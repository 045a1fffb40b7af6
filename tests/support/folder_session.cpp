/*
 * Backs up a folder through an archive session and restores it. A backup first learns the files of
 * the previous one, then lists the folder: folders, links and references to unchanged files are
 * written at once, while other files are queued, written on several threads and only then followed
 * by the closing of their folders. A restore makes folders and links in one pass over the items
 * and afterwards writes the files on threads. FolderPlaces supplies the sessions with the
 * archive's streams and its lock.
 */
#include "support/folder_session.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <mutex>

#include "archive/items/archive_session_info.h"
#include "archive/items/backup_properties.h"
#include "archive/items/readers/reference_properties.h"
#include "archive/places/locations/location_stream_accessor.h"
#include "archive/places/multi_file_place.h"
#include "archive/places/raw_stream_place.h"
#include "archive/places/thread_safe_streams.h"
#include "archive/sessions/client/adaptive_compression.h"
#include "archive/sessions/client/blob_encryption.h"
#include "archive/sessions/client/select_item.h"
#include "archive/sessions/open_session.h"
#include "archive/storages/choose_storage.h"
#include "backup/crypt/crypt_with_password.h"
#include "backup/crypt/genkey.h"
#include "core/common/exception.h"
#include "core/common/guid.h"
#include "core/file/file_name_encoding.h"
#include "core/file/posix_descriptor.h"
#include "platform/agent/folder_location.h"
#include "support/folder_locks.h"

namespace VizOdiziv {
namespace {

namespace fs = std::filesystem;
using Common::String;

// Its children are the files. References below the backup itself would show their names to anybody.
constexpr char16_t kTopFolder[] = u"files", kTopFolderPath[] = u"Session/files";

constexpr uint32_t kFileRank = 1;
constexpr uint8_t kContentTag = 1;
constexpr uint64_t kBlockSize = 1 << 20;
// A file of exactly 4 MiB still goes in as a whole.
constexpr uint64_t kLargeFile = 4 << 20;  // is written piece by piece

// ---- Opening

class FolderPlaces final : public ArchivePlaceAccessorFactory {
public:
    FolderPlaces(fs::path folder, bool is_online)
        : folder_(std::move(folder)), is_online_(is_online) {}

    std::unique_ptr<ArchivePlaceAccessor> CreateAccessor() override {
        return std::make_unique<Accessor>(folder_, is_online_);
    }

private:
    struct Accessor final : ArchivePlaceAccessor {
        Accessor(const fs::path& folder, bool is_online) : Folder(folder), IsOnline(is_online) {}

        std::unique_ptr<ArchivePlace> Open(
            const String& name, uint32_t mode, const ArchiveOpenParameters&,
            const std::shared_ptr<Canceller>& canceller,
            const std::shared_ptr<ArchiveManagement::RealArchiveDeleter>&) override {
            auto location = OpenFolderLocation(Folder, IsOnline);
            Backup::BackupOptions options;
            // The same flag of the mode picks the new format here and the raw stream place below;
            // without it the place is a mapping one.
            options.IsNewFormat = HasOpenModeFlag(mode);
            location->SetBackupOptions(options);
            // One session serves the several threads of RunOnThreads, so its streams have to stand
            // calls from all of them.
            const std::shared_ptr streams = CreateThreadSafeBackupStreamAccessor(
                CreateLocationStreamAccessor(std::move(location), {}));
            // The factory may be a temporary, since the lock it makes keeps only its own file.
            auto lock = CreateArchiveSpinLock(FolderLocks(Folder).CreateLock(name), canceller, 5);
            // Taken before the archive data is opened, and then handed to the place. By the rules
            // of FolderLocks, a reader can open the archive while a backup is writing, but a
            // second writer can't.
            lock->Lock(IsReadMode(mode) ? READ_LOCK : WRITE_LOCK);
            if (HasOpenModeFlag(mode))
                return CreateRawStreamArchivePlace(OpenAppArchiveData(name, streams, false),
                                                   streams, nullptr, std::move(lock), mode,
                                                   IsOnline, nullptr);
            return CreateMappingArchivePlace(OpenAppArchiveData(name, streams, false), name,
                                             streams, std::move(lock), mode, canceller);
        }
        const fs::path Folder;
        const bool IsOnline;
    };

    const fs::path folder_;
    const bool is_online_;
};

// ---- Files

Common::Descriptor OpenFile(const fs::path& file, int flags) {
    Common::Descriptor descriptor(open(file.c_str(), flags | O_CLOEXEC, 0600));
    // The code of the error has to stay the one from errno, since PassOverMissing tells a vanished
    // file by it.
    if (descriptor.Get() < 0) throw std::system_error(errno, std::generic_category(), file);
    return descriptor;
}

// Between the listing of a folder and the reading of its files some may vanish, as mail does. They
// are left out.
template <class Work>
void PassOverMissing(const Work& work) {
    // The exceptions of std::filesystem derive from system_error, so an entry that vanishes before
    // its folder is listed or its link is read is passed over like one that lstat or open can't
    // find.
    try {
        work();
    } catch (const std::system_error& error) {
        if (error.code() != std::errc::no_such_file_or_directory) throw;
    }
}

// Makes an entry beside the one that may have its name, which stays until the new one is whole.
template <class Work>
void Replace(const fs::path& file, const Work& make) {
    Common::Guid guid;
    guid.Generate();
    // Lies in the same folder and so in the same file system, without which rename could not put
    // it in place in one step.
    const fs::path made = file.parent_path() / ("." + guid.ToString() + ".tmp");
    try {
        make(made);
        // A file or link of that name is replaced. A folder there makes the renaming fail, and the
        // new entry is removed again.
        fs::rename(made, file);
    } catch (...) {
        // Does not mind if there is nothing, as when the work failed before it created the entry.
        fs::remove(made);
        throw;
    }
}

// Calls the function for each number below the count, on so many threads. Once a call has failed no
// others are made, and its exception is thrown.
void RunOnThreads(size_t threads, size_t count, const std::function<void(size_t)>& function) {
    std::atomic<size_t> next = 0;
    std::vector<std::future<void>> calls;
    // No more threads than calls, and none at all for a count of 0.
    for (size_t i = 0; i < std::min(threads, count); ++i)
        calls.push_back(std::async(std::launch::async, [&] {
            try {
                // The atomic increment gives each number to one thread only. A thread that is done
                // early takes the next number, so long calls don't hold up a fixed share of the
                // others.
                for (size_t number; (number = next++) < count;) function(number);
            } catch (...) {
                // Lets the other threads finish the call they are in and then find no number left.
                next = count;
                throw;
            }
        }));
    // All are waited for first, so an exception leaves here only when no thread is working any
    // more. If several calls failed, the first in this list that has an exception gives it, which
    // need not be the earliest in time.
    for (const auto& call : calls) call.wait();
    for (auto& call : calls) call.get();
}

// ---- Into the archive

class FolderWriter {
public:
    FolderWriter(ArchiveSession& session, const FolderBackup& backup) : time_(backup.Time) {
        // Without a previous backup no file is known, so all are written in full.
        if (!backup.Previous) return;
        const auto items = session.SelectItems({{{.What = {.BackupTime = backup.Previous,
                                                           .Path = kTopFolderPath,
                                                           .Traversal = TraversalKind::Descendants},
                                                  .Where = {}}}});
        for (; items->IsValid(); items->MoveNext()) {
            const auto item = items->GetDataReader();
            const ItemUid uid = items->GetUid();
            PropertyTree properties = ReadItemProperties(*item, kFileRank);
            // AddEntry compares the properties as a whole with those it builds itself. One more
            // entry would make each file look changed.
            properties.erase("ItemDirtyState");  // the storage has added it
            // If the item is itself a reference, the uid it stands for is kept. Suppose a file was
            // stored at time 3 and referred to at time 5: a backup at time 7 then refers to 3
            // directly, not by way of 5.
            known_files_[uid.FullPath] = {std::move(properties),
                                          ReadActualUid(*item).value_or(uid)};
        }
    }

    void AddFolder(const std::shared_ptr<ItemWriter>& writer, const String& item_path,
                   const fs::path& folder) {
        for (const auto& entry : fs::directory_iterator(folder))
            PassOverMissing([&] { AddEntry(writer, item_path, entry.path()); });
    }

    // Large files come last: while one of them is written the others soon wait.
    void WriteFiles(const FolderBackup& backup) {
        // The stable variant keeps the order of the listing within the small and within the large
        // files.
        std::ranges::stable_partition(files_, [](const File& file) { return !file.IsLarge(); });
        // The threads share the list without a lock, as nothing is added to it any more and each
        // call reads only its own element.
        RunOnThreads(backup.Threads, files_.size(), [&](size_t i) {
            // Runs on the worker threads, perhaps several at a time, so the callback must be able
            // to stand that. It comes before the file is opened, hence also for one that turns out
            // to be gone, but not for folders, links or unchanged files. If it throws, the backup
            // stops.
            if (backup.OnFile) backup.OnFile();
            PassOverMissing([&] { Write(files_[i]); });
        });
        files_.clear();
        for (const auto& folder : folders_) folder->Close();  // each behind those below it
    }

private:
    // A file that waits to be written, with what the listing found. The shared pointer keeps the
    // writer of its folder alive until then.
    struct File {
        std::shared_ptr<ItemWriter> folder;
        fs::path path;
        String name;
        PropertyTree properties;

        uint64_t GetSize() const { return GetTreeProperty<uint64_t>(properties, "Size"); }
        bool IsLarge() const { return GetSize() > kLargeFile; }
    };

    void AddEntry(const std::shared_ptr<ItemWriter>& writer, const String& folder_path,
                  const fs::path& file) {
        const String name = Common::FromFileSystemName(file.filename());
        // The path in the archive, by which the previous backup knows the entry.
        const String path = PathBuilder(folder_path).GetChildPath(name);
        struct stat status;
        if (lstat(file.c_str(), &status) != 0)
            throw std::system_error(errno, std::generic_category(), file);
        // Unlike the time of the last change to the data, nobody can set this one back.
        PropertyTree properties{
            {"Mode", uint64_t{status.st_mode}},
            {"Changed", uint64_t(status.st_ctim.tv_sec) * 1'000'000'000 + status.st_ctim.tv_nsec}};

        if (S_ISDIR(status.st_mode)) {
            const auto child = writer->CreateChild(kFileRank, {name, 0, time_});
            child->WriteProperties(kFileRank, properties);
            AddFolder(child, path, file);
            // Can't be closed yet, because its files are only queued. Added after the recursion,
            // so for a/b the folder b comes before a and is closed before it.
            folders_.push_back(child);
        } else if (S_ISLNK(status.st_mode)) {
            properties["Target"] = Common::FromFileSystemName(fs::read_symlink(file));
            writer->AddChild({kFileRank, {name, 0, time_}, {{kFileRank, properties}}});
        } else if (S_ISREG(status.st_mode)) {  // who opens a FIFO may wait for ever
            properties["Size"] = uint64_t(status.st_size);
            const auto known = known_files_.find(path);
            // Mode, time of change and size must all agree. What was a folder or link in the
            // previous backup has no size among its properties, so it never matches a file.
            if (known != known_files_.end() && known->second.first == properties)
                writer->AddChildReference(known->second.second);
            else
                files_.push_back({writer, file, name, properties});
        }
    }

    // Goes on until the size is reached, since read may return less than it is asked for. The
    // buffer is shorter only at the end of the file, and empty if nothing was left, which Write
    // takes as the end of a large file.
    static std::unique_ptr<Buffer> Read(const Common::Descriptor& file, uint64_t size) {
        auto buffer = CreateUninitializedBuffer(size);
        uint64_t read = 0;
        for (ssize_t count; read < size; read += count) {
            count = ::read(file.Get(), buffer->GetData() + read, size - read);
            if (count < 0) throw std::system_error(errno, std::generic_category());
            if (count == 0) break;
        }
        return ShrinkBuffer(std::move(buffer), read);
    }

    void Write(const File& file) const {
        const auto source = OpenFile(file.path, O_RDONLY);
        const BlockInfo blob{kContentTag, kFileRank};
        // A small file is read up to the size from the listing: if it has grown since, the rest is
        // left out, and if it has shrunk, the blob is shorter than its Size property. A large one
        // is read to its present end. Either way the change gives the file a later time, so the
        // next backup does not take it for known.
        if (!file.IsLarge()) {
            file.folder->AddChild({kFileRank,
                                   {file.name, 0, time_},
                                   {{kFileRank, file.properties}},
                                   BlobData{blob, Read(source, file.GetSize())}});
            return;
        }
        const auto item = file.folder->CreateChild(kFileRank, {file.name, 0, time_});
        item->WriteProperties(kFileRank, file.properties);
        const auto stream = item->CreateBlob(blob);
        for (;;) {
            auto block = Read(source, kBlockSize);
            if (block->GetDataSize() == 0) break;
            stream->Write(std::move(block));
        }
        // The blob has to be complete before its item is closed. The folder stays open, since
        // other threads may be adding to it.
        stream->Close();
        item->Close();
    }

    const int64_t time_;
    // From the path in the archive to the properties and the uid of the item that holds the data.
    // Filled by the constructor and only read afterwards.
    std::map<String, std::pair<PropertyTree, ItemUid>> known_files_;
    // All folders below the top one, inner before outer. The top folder is closed by BackUpFolder.
    std::vector<std::shared_ptr<ItemWriter>> folders_;
    std::vector<File> files_;
};

// ---- And back

// How the blobs of the backups are stored. Files may lie in an earlier one than that which shows
// them.
class StoredBackups {
public:
    explicit StoredBackups(ArchiveSession& session) : session_(session) {}

    std::shared_ptr<DataReader> Decode(std::shared_ptr<DataReader> item, int64_t backup_time) {
        // An unchanged file is a reference, and its bytes were compressed and encrypted as its own
        // backup did it. If the backup of time 5 shows a file stored at time 3, the key and the
        // compression of 3 apply.
        if (const auto uid = ReadActualUid(*item)) backup_time = uid->BackupTime;
        const Backup& backup = Find(backup_time);
        // The reverse of writing, where data is first compressed and then encrypted: the
        // decrypting reader sits next to the archive and the decompressing one around it.
        if (!backup.key.empty()) item = CreateDecryptingDataReader(std::move(item), backup.key);
        if (backup.is_compressed) item = CreateDecompressingDataReader(std::move(item));
        return item;
    }

private:
    struct Backup {
        bool is_compressed;
        Crypto::KeyBlob key;
    };

    // Looks each backup up once, so the key is not recovered again for every file. The references
    // it returns stay valid, because a std::map does not move its elements when others are added.
    // There is no lock: RestoreFolder calls Decode from its single pass over the items, before any
    // thread starts.
    const Backup& Find(int64_t time) {
        const auto known = backups_.find(time);
        if (known != backups_.end()) return known->second;
        const auto info = ReadArchiveSessionInfo(
            *GetArchiveItem(session_, kSessionItemName, kSessionItemType, time).DataReader);
        Backup backup{info.Compression != 0, {}};
        // Without encryption the key stays empty, and Decode then leaves out the decrypting
        // reader. With it, value() throws if the session was opened without read options.
        if (info.Encryption != 0)
            backup.key = GetRecoveredKey(session_.GetOptions().ReadOptions.value().Password,
                                         info.EncryptionKeyInfo);
        return backups_.emplace(time, backup).first->second;
    }

    // Only referred to, so the session must outlive this object.
    ArchiveSession& session_;
    std::map<int64_t, Backup> backups_;
};

void WriteFile(const fs::path& file, const DataReader& item) {
    Replace(file, [&](const fs::path& made) {
        // Closed at the end of this function, so before Replace gives the file its final name. If
        // reading, decoding or writing fails, a file that was there before remains as it was. The
        // stored mode is not applied.
        const auto target = OpenFile(made, O_WRONLY | O_CREAT | O_EXCL);
        const auto source = item.ReadBlob(kContentTag);
        // An empty file gives an empty block at once and is still created.
        for (;;) {
            const auto block = source->Read(kBlockSize);
            if (block->GetDataSize() == 0) break;
            if (write(target.Get(), block->GetData(), block->GetDataSize()) !=
                ssize_t(block->GetDataSize()))
                throw std::system_error(errno, std::generic_category(), file);
        }
    });
}

}  // namespace

std::shared_ptr<ArchiveSession> OpenFolderSession(const fs::path& archive, uint32_t mode,
                                                  const ArchiveOpenParameters& parameters,
                                                  std::shared_ptr<Canceller> canceller) {
    // The flag is all that sets this apart from the online variant below; it reaches
    // OpenFolderLocation and the raw stream place.
    return CreateLocalArchiveSession(std::make_shared<FolderPlaces>(archive, false),
                                     CreateStandardStorageFactory(), u"site", mode, parameters,
                                     std::move(canceller));
}

std::shared_ptr<ArchiveSession> OpenOnlineFolderSession(const fs::path& archive, uint32_t mode,
                                                        const ArchiveOpenParameters& parameters,
                                                        std::shared_ptr<Canceller> canceller) {
    return CreateLocalArchiveSession(std::make_shared<FolderPlaces>(archive, true),
                                     CreateStandardStorageFactory(), u"site", mode, parameters,
                                     std::move(canceller));
}

ArchiveOpenParameters MakeFolderParameters(std::optional<uint32_t> compression_level,
                                           const String& password) {
    ArchiveOpenParameters parameters;
    parameters.ReadOptions.emplace().Password = password;
    WriteOptions& options = parameters.WriteOptions.emplace();
    // No level at all means no compression, which is not the same as a given level of 0: that one
    // leaves IsUncompressed false.
    options.IsUncompressed = !compression_level;
    options.CompressionLevel.Level = compression_level.value_or(0);
    if (password.empty()) return parameters;
    options.ArchiveProtection = {true, password, 3};
    Crypto::EncryptionParameters encryption{
        .algorithm = 3, .pbkdf2Exponent = 4, .protectors = {{{}, Crypto::SecretText(password)}}};
    Crypto::KeyBlob key;
    // Only the key info is kept in the parameters, and the key itself is dropped. BackUpFolder
    // recovers it from the password and this info, and StoredBackups does so from the copy stored
    // with the backup.
    Common::ThrowIfError(Crypto::GenerateKey(encryption, key, options.Backup.EncryptionKeyInfo));
    return parameters;
}

void BackUpFolder(ArchiveSession& session, const fs::path& folder, const FolderBackup& backup) {
    // Reads the items of the previous backup before any writer exists, so if that fails nothing of
    // the new backup has been begun.
    FolderWriter folder_writer(session, backup);
    const auto root = session.CreateItemWriter(backup.Storage, nullptr);
    const auto item =
        root->CreateChild(kBackupPropertiesRank, {kSessionItemName, kSessionItemType, backup.Time});

    const ArchiveOpenParameters& parameters = session.GetOptions();
    ArchiveSessionInfo info;
    std::shared_ptr<ItemWriter> writer = item;
    if (IsArchivePasswordProtected(parameters)) {
        const WriteOptions& options = *parameters.WriteOptions;
        info.Encryption = options.ArchiveProtection.Algorithm;
        info.EncryptionKeyInfo = options.Backup.EncryptionKeyInfo;
        // Wrapped first and thus nearest to the archive. The compressing writer goes around it, so
        // data is compressed before it is encrypted; the other way round there would be hardly
        // anything left to compress.
        writer = CreateEncryptingItemWriter(
            writer, GetRecoveredKey(options.ArchiveProtection.Password, info.EncryptionKeyInfo));
    }
    info.Compression = GetWriteCompressionLevel(parameters);
    if (info.Compression != 0)
        writer = CreateAdaptiveCompressingItemWriter(writer, info.Compression);
    // Written through the item itself and not the wrapped writer, because a restore needs this
    // info to find out the key and the compression in the first place.
    item->WriteProperties(kBackupPropertiesRank,
                          {{"ArchiveSessionInfo", EncodeArchiveSessionInfo(info)},
                           {"BackupTime", uint64_t(backup.Time)},
                           {"ItemType", uint64_t{kSessionItemType}}});

    // Made from the wrapped writer, so everything below it passes through compression and
    // encryption.
    const auto files = writer->CreateChild(kFileRank, {kTopFolder, 0, backup.Time});
    folder_writer.AddFolder(files, kTopFolderPath, folder);
    folder_writer.WriteFiles(backup);
    // From the inside out: WriteFiles has closed the folders below already. If anything above
    // throws, none of these three is closed.
    files->Close();
    item->Close();
    root->Close();
}

void RestoreFolder(ArchiveSession& session, int64_t backup_time, const fs::path& folder) {
    GetArchiveItem(session, kTopFolderPath, 0, backup_time);  // a query below it would find nothing
    std::mutex mutex;
    std::exception_ptr error;
    // Notes the first error and lets the work go on, so one damaged item does not keep the others
    // from being restored. The mutex is needed because the threads that write the files come
    // through here, too.
    const auto try_to = [&](const auto& work) {
        try {
            work();
        } catch (...) {
            const std::lock_guard guard(mutex);
            if (!error) error = std::current_exception();
        }
    };

    StoredBackups backups(session);
    std::vector<std::pair<fs::path, std::shared_ptr<DataReader>>> files;  // are read in this order
    const auto restore = [&](ItemsReader& items) {
        fs::path file = folder;
        const String item_path = items.GetUid().FullPath;
        const auto steps = SplitPath(item_path);
        // The first two steps are the top folder's own path. Session/files/a/b.txt thus becomes
        // a/b.txt below the target folder.
        for (size_t i = 2; i < steps.size(); ++i) file /= Common::ToFileSystemName(steps[i].Name);

        const std::shared_ptr<DataReader> item = items.GetDataReader();
        const PropertyTree properties = ReadItemProperties(*item, kFileRank);
        const auto mode = GetTreeProperty<uint32_t>(properties, "Mode");
        if (S_ISDIR(mode)) {
            // The status is that of the entry itself, so a link to a folder counts as none and is
            // removed; otherwise files would be written to where it points. A real folder stays,
            // with whatever else it contains.
            if (!fs::is_directory(fs::symlink_status(file))) fs::remove(file);
            // Makes one level only, so a folder has to come before its contents in the selection.
            fs::create_directory(file);
        } else if (S_ISLNK(mode)) {
            const String target = GetTreeProperty<String>(properties, "Target");
            Replace(file, [&](const fs::path& link) {
                fs::create_symlink(Common::ToFileSystemName(target), link);
            });
        } else {
            // Only noted here, while folders and links are made at once. So all folders are there
            // before a thread writes into them.
            files.emplace_back(std::move(file), backups.Decode(item, items.GetUid().BackupTime));
        }
    };
    // Two levels: an error of a single item skips just that one, while an error of the selection
    // ends the listing, and the files found until then are still written.
    try_to([&] {
        const auto items = session.SelectItems({{{.What = {.BackupTime = backup_time,
                                                           .Path = kTopFolderPath,
                                                           .Traversal = TraversalKind::Descendants},
                                                  .Where = {}}}});
        for (; items->IsValid(); items->MoveNext()) try_to([&] { restore(*items); });
    });
    constexpr size_t kThreads = 3;
    // Errors end in try_to and never reach RunOnThreads, which would stop at the first. So, unlike
    // in a backup, every file is tried.
    RunOnThreads(kThreads, files.size(),
                 [&](size_t i) { try_to([&] { WriteFile(files[i].first, *files[i].second); }); });
    // All threads are done by now, so the error is read without the mutex.
    if (error) std::rethrow_exception(error);
}

}  // namespace VizOdiziv
