#include "archive/places/multi_file_place.h"

#include <algorithm>
#include <unordered_set>

#include "archive/items/messages.h"
#include "archive/places/generation_stream.h"
#include "archive/places/messages.h"
#include "archive/places/meta/redundant_archive_data.h"
#include "archive/places/stream_names.h"
#include "archive/places/uncommitted_streams.h"
#include "core/common/tracing.h"
#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"
#include "core/text/string_utils.h"
#include "core/threads/thread.h"
#include "core/uri/archive_uri.h"
#include "io/files/limited_ri_file.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::ri_file;
using Common::rio_file;
using Common::String;

constexpr char16_t kGenerationStream[] = u"gen";

// ---- Files that are not found

// A share may know nothing of a file for a moment, and a writer who believes that loses the stream
// for good. So he asks again after a second, for which he waits once for all files that are
// missing. Who only reads has no canceller, and asks again at once.
class GoneFiles {
public:
    GoneFiles(std::shared_ptr<BackupStreamAccessor> accessor, std::shared_ptr<Canceller> canceller)
        : accessor_(std::move(accessor)), canceller_(std::move(canceller)) {}

    // Whether a file is gone, which one of the streams has.
    bool Contain(const String& file, const ArchiveStreamsMeta& streams) {
        if (accessor_->DoesStreamExist(file)) return false;
        return canceller_ ? IsLost(file, streams) : !accessor_->DoesStreamExist(file);
    }

    // For a file that was not found: whether it is of no use to try again. Some are there, but
    // can't be opened: they are in a list that lags behind, or miss a volume.
    bool IsLost(const String& file, const ArchiveStreamsMeta& streams,
                bool was_tried_again = false) {
        if (was_tried_again)
            files_.insert(file);
        else if (canceller_ && !files_.contains(file))
            AddMissing(streams);
        return files_.contains(file);
    }

private:
    void AddMissing(const ArchiveStreamsMeta& streams) {
        std::vector<ArchiveStreamMetaEntry> missing = streams.GetStreams();
        const auto exists = [&](const ArchiveStreamMetaEntry& stream) {
            return accessor_->DoesStreamExist(stream.RealName);
        };
        std::erase_if(missing, exists);
        for (int i = 0; i < 10; ++i) {
            Common::Sleep(100);
            canceller_->ThrowIfCanceled();
        }
        std::erase_if(missing, exists);
        for (const ArchiveStreamMetaEntry& stream : missing) files_.insert(stream.RealName);
    }

    const std::shared_ptr<BackupStreamAccessor> accessor_;
    const std::shared_ptr<Canceller> canceller_;
    std::unordered_set<String> files_;
};

// ---- The metadata

// What it names may be deleted, so a name must not lead out of the location.
void CheckRealName(const String& name) {
    const bool has_folders = name.find(u'/') != name.npos && !Common::IsArlUri(name);
    if (has_folders || (u"/" + name + u"/").find(u"/../") != name.npos)
        throw Error(Messages::FileCorrupted);
}

struct Archive {
    std::shared_ptr<AppArchiveDataWithRedundancy> data;
    std::shared_ptr<ArchiveMeta> meta;
};

// Besides its own metadata, a backup has the second copy of that, and what it wrote into streams.
uint64_t GetSizeOfOtherStreams(const ArchiveSessionMetaEntry& backup) {
    return backup.DataSize + backup.Extent;
}

std::shared_ptr<ArchiveMeta> ReadMeta(const std::shared_ptr<AppArchiveDataWithRedundancy>& data) {
    const std::shared_ptr<ri_file> file = data->OpenForRead();
    const uint64_t size = Common::GetFileSize(*file);
    StreamDescription description;
    const auto payload = OpenStreamReader(file, description);
    const auto meta = std::make_shared<ArchiveMeta>(*payload, size, data, GetSizeOfOtherStreams,
                                                    description.ArchiveVersion);
    CheckStreamHeader(*meta, KIND_ARCHIVE_DATA, description);
    const ArchiveStreamsMeta& streams = *meta->GetStreamsMeta();
    for (const auto& rows : {streams.GetStreams(), streams.GetDeletedStreams()})
        for (const ArchiveStreamMetaEntry& row : rows) CheckRealName(row.RealName);
    return meta;
}

// The metadata of the older copy, if it is to serve: somebody may have copied the archive while a
// backup was committed, and have the new metadata without the new files. Then this shows what was
// there before, but for what was deleted since. All its files must be there, for a share that lists
// none proves nothing.
std::shared_ptr<ArchiveMeta> FindOlderMeta(
    BackupStreamAccessor& accessor, const std::shared_ptr<AppArchiveDataWithRedundancy>& older_data,
    const ArchiveStreamsMeta& newer, GoneFiles& gone_files) {
    const auto meta = ReadMeta(older_data);
    ArchiveStreamsMeta& streams = *meta->GetStreamsMeta();
    std::unordered_set<String> files;
    for (const ArchiveStreamMetaEntry& stream : streams.GetStreams())
        if (newer.FindStream(stream.Name))
            files.insert(stream.RealName);
        else
            streams.MarkDeleted(stream.Name);

    const auto exists = [&](const String& file) { return accessor.DoesStreamExist(file); };
    const std::vector<ArchiveStreamMetaEntry> newer_streams = newer.GetStreams();
    const auto lost = std::ranges::find_if(newer_streams, [&](const auto& stream) {
        return !files.contains(stream.RealName) && !exists(stream.RealName);
    });
    if (lost == newer_streams.end() || files.empty() || !std::ranges::all_of(files, exists) ||
        !gone_files.Contain(lost->RealName, newer))
        return nullptr;
    Common::TraceErrorAtLevel3(Error(Messages::StreamDamaged, lost->RealName));
    meta->SetMetadataUpdateId(NewGuid());  // no generation stream knows what is left out
    return meta;
}

Archive OpenArchive(const std::shared_ptr<BackupStreamAccessor>& accessor,
                    const std::shared_ptr<AppArchiveData>& main, const String& name,
                    bool is_read_only, GoneFiles& gone_files) {
    const auto data =
        std::make_shared<AppArchiveDataWithRedundancy>(accessor, main, name, is_read_only);
    if (!data->Exists()) {
        if (is_read_only) throw Error(Messages::ArchiveMetadataNotFound);
        return {data, std::make_shared<ArchiveMeta>(data, GetSizeOfOtherStreams)};
    }
    const auto meta = ReadMeta(data);
    if (!data->HasOlderCommit()) return {data, meta};

    std::shared_ptr<ArchiveMeta> older;
    data->SwitchCopies();
    Common::TraceExceptionOf(
        [&] { older = FindOlderMeta(*accessor, data, *meta->GetStreamsMeta(), gone_files); });
    if (older) return {data, older};
    data->SwitchCopies();
    return {data, meta};
}

// Where "site" has its generation stream somebody may have an archive "site_gen", ours or not. The
// stream is short, but a recovery tool may have added zeros.
void CheckGenerationStream(BackupStreamAccessor& accessor, const String& name) {
    constexpr uint64_t kLargestSize = 4096, kSearchedSize = 1 << 20;
    const auto stream = FindStream(accessor, name);
    if (!stream) return;
    const auto file = stream->OpenForRead();
    const uint64_t size = Common::GetFileSize(*file);
    const auto end = FindLastStreamEnd(*file, size - std::min(size, kSearchedSize), size);
    if ((end ? end->end : size) > kLargestSize || (end && end->description.Kind != KIND_DATA))
        throw Error(Messages::NoArchiveMetadata, name);
}

// ---- Files of deleted streams

class StreamRemover {
public:
    StreamRemover(BackupStreamAccessor& accessor, const ArchiveMeta& meta, const String& archive)
        : accessor_(accessor), meta_(meta), archive_(archive) {}

    // A file that is not there, or not the archive's, counts as deleted.
    void Delete(const ArchiveStreamMetaEntry& stream) {
        if (IsOwn(stream)) DeleteStreamIfThere(accessor_, stream.RealName);
    }

    // Forgets the deleted streams whose files are gone. Unless they are to stay, it deletes those
    // that it finds.
    void Purge(bool keep_files) {
        ArchiveStreamsMeta& streams = *meta_.GetStreamsMeta();
        std::unordered_set<String> live, seen;
        for (const ArchiveStreamMetaEntry& row : streams.GetStreams()) live.insert(row.RealName);
        for (const ArchiveStreamMetaEntry& row : streams.GetDeletedStreams())
            // Two writers of one stream may leave its file in both lists.
            if (seen.insert(row.RealName).second &&
                (live.contains(row.RealName) || IsGone(row, keep_files)))
                streams.RemoveDeletedStream(row.RealName);
    }

private:
    bool IsGone(const ArchiveStreamMetaEntry& stream, bool keep_file) {
        if (keep_file) return !accessor_.DoesStreamExist(stream.RealName);
        try {
            Delete(stream);
            return true;
        } catch (const Error& error) {
            Common::TraceErrorAtLevel4(error);
            return false;
        }
    }

    // Main files get copied and renamed, and go on to name the streams of the original.
    bool IsOwn(const ArchiveStreamMetaEntry& stream) {
        const size_t owner_end = stream.RealName.rfind(u"_" + stream.Name);
        const String owner = stream.RealName.substr(0, owner_end);
        const bool has_our_name = owner == archive_ || IsOurName(owner);
        if (!has_our_name && owner_end != owner.npos &&
            accessor_.DoesStreamExist(owner + kOldArchiveExtension))
            return false;
        try {
            StreamDescription description;
            OpenStreamReader(accessor_.OpenStream(stream.RealName, 0)->OpenForRead(), description);
            return IsStreamHeaderOfArchive(meta_, KIND_DATA, description);
        } catch (const Error&) {  // it was cut
            return has_our_name && stream.RealName.starts_with(owner + u"_" + stream.Name + u"_");
        }
    }

    // "site" is "SITE" where case makes no difference. But a share may show both, of a disk that
    // tells them apart, and find all other names in any case. So both must lead to one main file.
    bool IsOurName(const String& owner) {
        if (!Common::EqualsIgnoreCase(owner, archive_)) return false;
        const auto identify = [&](const String& archive) {
            const auto main = FindStream(accessor_, archive + kOldArchiveExtension);
            return main ? main->GetIdentifier() : 0;
        };
        const uint64_t identifier = identify(owner);
        return identifier != 0 && identifier == identify(archive_);
    }

    BackupStreamAccessor& accessor_;
    const ArchiveMeta& meta_;
    const String& archive_;
};

// ---- The place

class MappingArchivePlace final : public SimpleArchivePlaceBase {
public:
    MappingArchivePlace(const Archive& archive, const String& name,
                        std::shared_ptr<BackupStreamAccessor> accessor,
                        std::shared_ptr<ArchiveLock> lock, uint32_t mode, GoneFiles gone_files)
        : lock_(std::move(lock)),
          mode_(mode),
          accessor_(std::move(accessor)),
          name_(name),
          data_(archive.data),
          meta_(archive.meta),
          streams_(*meta_->GetStreamsMeta()),
          is_new_(!data_->Exists()),
          gone_files_(std::move(gone_files)),
          written_(std::make_shared<UncommittedStreams>(accessor_, meta_->GetStreamsMeta())),
          coordinator_(std::make_shared<StreamBasedDeletionCoordinator>(
              accessor_, MakeStreamFileName(name_, kGenerationStream), meta_)) {
        KeepPropertiesIn(meta_->GetRecord());
        coordinator_->CheckStreamVersion();
    }
    ~MappingArchivePlace() override {
        Common::TraceExceptionOf([&] { Close(); });
    }

    String GetUri() override { return accessor_->GetUri(); }
    std::shared_ptr<Common::rio_dir> GetLocationDirectory() override {
        return accessor_->GetLocationDirectory();
    }

    std::shared_ptr<ri_file> OpenForRead(const String& name, uint32_t flags) override;
    std::shared_ptr<rio_file> OpenForWrite(const String& name, uint32_t flags) override;
    std::shared_ptr<rio_file> OpenForReadWrite(const String& name, uint32_t flags) override;

    void Rename(const String&, const String&) override {
        throw Error(Messages::OperationNotSupported);
    }
    Error CheckDataIntegrity(const String& name) override;
    bool DoesExist(const String& name) override;
    void Delete(const String& name) override;
    bool DeleteAll() override;
    uint64_t GetSize() override;
    uint64_t GetSize(const String& name) override;

    std::shared_ptr<BackupsAccessor> GetBackupsAccessor() override {
        return meta_->GetBackupsAccessor();
    }
    std::shared_ptr<DeletionCoordinator> GetDeletionCoordinator() override { return coordinator_; }
    std::shared_ptr<TapeSliceEnumerator> GetTapeSliceEnumerator() override {
        throw Error(Messages::OperationNotSupported);
    }

    void Commit(const std::optional<Common::Guid>& session_id, bool save) override;
    void Close() override;

private:
    void CheckWritable() const {
        if (IsReadMode(mode_)) throw Error(Messages::ArchiveReadOnly);
    }
    void StartDeletion();
    bool IsGone(const ArchiveStreamMetaEntry& stream) {
        return gone_files_.Contain(stream.RealName, streams_);
    }
    bool HasFile(const ArchiveStreamMetaEntry& stream) {
        return deletes_alone_ || !coordinator_->IsMetadataUpdateRequired() || !IsGone(stream);
    }

    // Calls it with the opened stream, once more if a file was only missing for a moment.
    template <class Use>
    auto UseFile(const ArchiveStreamMetaEntry& stream, const Use& use) {
        for (bool is_second_call = false;; is_second_call = true) {
            try {
                return use(*accessor_->OpenStream(stream.RealName, 0));
            } catch (const Error& error) {
                if (!error.FindByCode(Messages::FileNotFound.code) ||
                    gone_files_.IsLost(stream.RealName, streams_, is_second_call))
                    throw;
            }
        }
    }
    StreamRemover GetRemover() { return {*accessor_, *meta_, name_}; }
    std::optional<StreamEnd> FindOwnEnd(ri_file& file, const ArchiveStreamMetaEntry& stream);
    std::shared_ptr<ri_file> OpenFile(BackupStream& opened, const ArchiveStreamMetaEntry& stream,
                                      StreamDescription& description);
    void SaveMeta(const std::optional<Common::Guid>& session_id);

    std::shared_ptr<ArchiveLock> lock_;
    const uint32_t mode_;
    const std::shared_ptr<BackupStreamAccessor> accessor_;
    const String name_;
    const std::shared_ptr<AppArchiveDataWithRedundancy> data_;
    const std::shared_ptr<ArchiveMeta> meta_;
    ArchiveStreamsMeta& streams_;
    const bool is_new_;
    GoneFiles gone_files_;
    const std::shared_ptr<UncommittedStreams> written_;
    const std::shared_ptr<StreamBasedDeletionCoordinator> coordinator_;
    bool is_flushed_ = false;     // what was read of the metadata is on the disk
    bool deletes_alone_ = false;  // so other files that are missing were lost, not deleted
    enum { OPEN, FAILED, GIVEN_UP, SAVED } transaction_ = OPEN;
};

// A stream that is being extended, or whose writer died, has its last end somewhere behind the size
// that is known of it. So has a file from a recovery tool, which goes on with zeros.
std::optional<StreamEnd> MappingArchivePlace::FindOwnEnd(ri_file& file,
                                                         const ArchiveStreamMetaEntry& stream) {
    constexpr uint64_t kSearchedSize = 1 << 20;
    const uint64_t searched_end = stream.Size + std::min(kSearchedSize, ~stream.Size);
    return FindLastStreamEnd(file, stream.Size, std::min(Common::GetFileSize(file), searched_end),
                             [&](const StreamEnd& end) {
                                 return end.description.Name == stream.Name &&
                                        IsStreamHeaderOfArchive(*meta_, KIND_DATA, end.description);
                             });
}

// Gives the payload. Where something stands behind the end, the stream is shown as it lies, since
// positions in it count from its start.
std::shared_ptr<ri_file> MappingArchivePlace::OpenFile(BackupStream& opened,
                                                       const ArchiveStreamMetaEntry& stream,
                                                       StreamDescription& description) {
    const std::shared_ptr<ri_file> file = opened.OpenForRead();
    try {
        const auto payload = OpenStreamReader(file, description);
        CheckStreamHeader(*meta_, KIND_DATA, description);
        return payload;
    } catch (const Error& error) {
        const auto end = FindOwnEnd(*file, stream);
        if (!end) throw;
        Common::TraceErrorAtLevel2(
            Error(Messages::StreamDamaged, stream.RealName).AddReason(error));
        description = end->description;
        file->Rewind();
        return file;
    }
}

std::shared_ptr<ri_file> MappingArchivePlace::OpenForRead(const String& name, uint32_t flags) {
    constexpr uint64_t kLongestEnd = 5000;
    const ArchiveStreamMetaEntry stream = streams_.GetStreamByName(name);
    StreamDescription description;
    const std::shared_ptr<ri_file> file = UseFile(
        stream, [&](BackupStream& opened) { return OpenFile(opened, stream, description); });
    if (!(flags & STREAM_COMMITTED)) return file;
    const uint64_t size = Common::GetFileSize(*file);
    if (size <= stream.Size) return file;
    // Others may have counted the size in another way. Then no end stands there.
    const auto end = FindLastStreamEnd(
        *file, stream.Size, std::min(size, stream.Size + kLongestEnd),
        [&](const StreamEnd& found) { return found.payload_size == stream.Size; });
    return end ? CreateLimitedRiFile(file, 0, stream.Size) : file;
}

std::shared_ptr<rio_file> MappingArchivePlace::OpenForWrite(const String& name, uint32_t flags) {
    CheckWritable();
    const uint32_t mode = GetCreationMode(flags);
    const uint64_t old_size = DoesExist(name) ? GetSize(name) : 0;
    ArchiveStreamMetaEntry stream;
    stream.Name = name;
    const auto file =
        accessor_->CreateStream(MakeUniqueStreamFileName(name_, name), mode, stream.RealName);
    written_->Take(stream.RealName, {});
    CheckRealName(stream.RealName);  // or nobody could open the archive again
    if (streams_.FindStream(name)) streams_.MarkDeleted(name);
    return CreateStreamAppender(CreateStreamWriter(file, DescribeStream(*meta_, name, KIND_DATA)),
                                written_, stream, old_size);
}

std::shared_ptr<rio_file> MappingArchivePlace::OpenForReadWrite(const String& name, uint32_t) {
    CheckWritable();
    ArchiveStreamMetaEntry stream = streams_.GetStreamByName(name);
    StreamDescription description;
    const std::shared_ptr<rio_file> file = UseFile(stream, [&](BackupStream& opened) {
        OpenFile(opened, stream, description);
        return opened.OpenForWrite();
    });
    description.Version = kStreamDescriptionVersion;
    const uint64_t size = Common::GetFileSize(*file);
    written_->Take(stream.RealName, size);
    stream.Size = size;  // with the old end, which stays where it is
    return CreateStreamAppender(CreateStreamWriter(file, description), written_, stream, size);
}

Error MappingArchivePlace::CheckDataIntegrity(const String& name) {
    const ArchiveStreamMetaEntry stream = streams_.GetStreamByName(name);
    return UseFile(stream, [&](BackupStream& opened) {
        const std::shared_ptr<ri_file> file = opened.OpenForRead();
        Error error = CheckStreamIntegrity(file);
        if (error.FindByCode(Messages::FileCorrupted.code))
            if (const auto end = FindOwnEnd(*file, stream))
                error = CheckStreamIntegrity(CreateLimitedRiFile(file, 0, end->end));
        if (error) error = Error(Messages::StreamDamaged, stream.RealName).AddReason(error);
        if (error.FindByCode(Messages::FileNotFound.code)) throw error;  // a volume is missing
        return error;
    });
}

bool MappingArchivePlace::DoesExist(const String& name) {
    const auto stream = streams_.FindStream(name);
    return stream && HasFile(*stream);
}

uint64_t MappingArchivePlace::GetSize() {
    uint64_t size = data_->GetSize();
    for (const ArchiveStreamMetaEntry& stream : streams_.GetStreams())
        if (const auto opened = FindStream(*accessor_, stream.RealName)) size += opened->GetSize();
    return size;
}

uint64_t MappingArchivePlace::GetSize(const String& name) {
    return UseFile(streams_.GetStreamByName(name),
                   [](BackupStream& opened) { return opened.GetSize(); });
}

// A power cut must not bring back older metadata once streams are gone because of this one.
void MappingArchivePlace::StartDeletion() {
    if (!is_flushed_) data_->FlushToDisk();
    is_flushed_ = true;
    deletes_alone_ |= !coordinator_->IsMetadataUpdateRequired();
    coordinator_->StartDeletion();
    data_->DropNewerCommit();
}

void MappingArchivePlace::Delete(const String& name) {
    CheckWritable();
    const ArchiveStreamMetaEntry stream = streams_.GetStreamByName(name);
    StartDeletion();
    streams_.MarkDeleted(name);
    GetRemover().Delete(stream);
    streams_.RemoveDeletedStream(stream.RealName);
}

bool MappingArchivePlace::DeleteAll() {
    CheckWritable();
    StartDeletion();
    streams_.MarkAllDeleted();
    GetRemover().Purge(false);
    data_->DeleteSecondCopy();
    return false;
}

void MappingArchivePlace::Commit(const std::optional<Common::Guid>& session_id, bool save) {
    // One that failed, as on a full disk, can still be given up.
    const bool is_open = transaction_ == OPEN || (transaction_ == FAILED && !save);
    if (!is_open) throw Error(Messages::TransactionCommitted);
    // Who only deletes makes no archive: a share may have missed the one that is there.
    if (!save || (IsModifyMode(mode_) && is_new_)) {
        transaction_ = GIVEN_UP;
        return;
    }
    CheckWritable();
    if (coordinator_->IsMetadataUpdateRequired())
        for (const ArchiveStreamMetaEntry& stream : streams_.GetStreams()) {
            const bool is_written = written_->Contains(stream.RealName);
            if (deletes_alone_ && !is_written) continue;
            if (!IsGone(stream)) continue;
            if (is_written) throw Error(Messages::StreamDamaged, stream.RealName);
            streams_.MarkDeleted(stream.Name);
        }
    GetRemover().Purge(true);
    transaction_ = FAILED;  // for good, unless it succeeds now
    SaveMeta(session_id);
    transaction_ = SAVED;
    // The backup exists now, whatever becomes of the space of others.
    Common::TraceExceptionOf([&] { meta_->GetBackupsAccessor()->DeleteRemovedVolumes(); });
    Common::TraceExceptionOf([&] {
        // An archive that was copied from a tape has its streams between the commits.
        const auto lies_in_data = [&](const ArchiveStreamMetaEntry& stream) {
            return stream.Offset != 0 || stream.RealName == data_->GetName();
        };
        if (std::ranges::none_of(streams_.GetStreams(), lies_in_data)) data_->FreeOldCommits();
    });
}

// The commit. All streams that the metadata names are on the disk, uncommitted_streams.h sees
// to that, and with them their names: backup_stream.h.
void MappingArchivePlace::SaveMeta(const std::optional<Common::Guid>& session_id) {
    const std::shared_ptr<rio_file> file = data_->OpenForWrite();
    const uint64_t start = Common::GetFileSize(*file);
    if (session_id)
        meta_->AddSession({*session_id, written_->GetAddedSize(), start});
    else if (meta_->HasSessions())
        meta_->UpdateLastSession(written_->GetAddedSize());
    meta_->SetMetadataUpdateId(coordinator_->GetStreamVersion());

    const auto writer =
        CreateStreamWriter(file, DescribeStream(*meta_, data_->GetName(), KIND_ARCHIVE_DATA));
    meta_->Save(*writer);
    Common::CheckedFlush(*writer);
}

void MappingArchivePlace::Close() {
    if (!lock_) return;
    if (!IsReadMode(mode_) && transaction_ != SAVED)
        Common::TraceExceptionOf([&] {
            data_->RollBack();  // if it fails a copy may name the streams, and they must stay
            written_->RollBack();
        });
    lock_.reset();
}

}  // namespace

std::unique_ptr<ArchivePlace> CreateMappingArchivePlace(
    std::shared_ptr<AppArchiveData> data, const String& archive_name,
    std::shared_ptr<BackupStreamAccessor> accessor, std::shared_ptr<ArchiveLock> lock,
    uint32_t mode, std::shared_ptr<Canceller> canceller) {
    const bool is_read_only = IsReadMode(mode);
    GoneFiles gone_files(accessor, is_read_only ? nullptr : std::move(canceller));
    const auto open = [&] {
        uint64_t size = 0;
        Common::TraceExceptionOf([&] {  // the other copy may do
            if (is_read_only && data->Exists()) size = data->GetSize();
        });
        try {
            return OpenArchive(accessor, data, archive_name, is_read_only, gone_files);
        } catch (const Error&) {
            if (size == 0 || data->GetSize() == size) throw;
        }
        // Since it was found, the last commit has become an old one, and may have been freed.
        return OpenArchive(accessor, data, archive_name, true, gone_files);
    };
    if (!is_read_only)
        CheckGenerationStream(*accessor, MakeStreamFileName(archive_name, kGenerationStream));
    Archive archive = open();
    if (!is_read_only && !archive.meta->GetStreamsMeta()->GetDeletedStreams().empty()) {
        if (lock->TryLock(EXCLUSIVE_LOCK)) {
            // While the lock changes its kind, another agent may write.
            archive = open();
            archive.data->FlushToDisk();
            StreamRemover(*accessor, *archive.meta, archive_name).Purge(false);
        }
        lock->Lock(WRITE_LOCK);
        archive = open();
    }
    return std::make_unique<MappingArchivePlace>(archive, archive_name, std::move(accessor),
                                                 std::move(lock), mode, std::move(gone_files));
}

}  // namespace VizOdiziv
