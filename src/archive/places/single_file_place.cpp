/*
 * Keeps an archive in a single file that grows at its end, and reads back the streams that earlier
 * sessions put there. Opening looks for the last session that ended and loads its metadata, which
 * maps stream names to offsets and sizes. To write, a StreamWriter appends through the
 * StreamWriteController of the place; its Flush enters the stream into the table, and Commit saves
 * the table behind the streams. Until a commit has saved, Close cuts the file back to
 * session_start_. Writers hold the controller weakly, so they end when Commit or Close drops it.
 */
#include "archive/places/single_file_place.h"

#include "archive/items/messages.h"
#include "archive/places/messages.h"
#include "archive/places/meta/archive_meta.h"
#include "archive/places/meta/stream_format.h"
#include "archive/places/meta/volumes_info.h"
#include "core/common/exception.h"
#include "core/common/random.h"
#include "core/common/tracing.h"
#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"
#include "io/files/combined_rio_file.h"
#include "io/files/file_delegate.h"
#include "io/files/file_stub.h"
#include "io/files/limited_ri_file.h"
#include "io/files/shared_file.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::MutexGuard;
using Common::ri_file;
using Common::rio_file;
using Common::String;

// Nothing of a backup lies outside the archive data.
uint64_t GetSizeOfOtherStreams(const ArchiveSessionMetaEntry&) { return 0; }

// ---- The file, which is opened once

// Gives the users of the archive data their own views of the open file.
class CloneAppArchiveData final : public BackupStream {
public:
    // `data` serves for the name, identifier, size and volumes alone. Reading and writing go
    // through views of `file`, so the data isn't opened a second time.
    CloneAppArchiveData(std::shared_ptr<BackupStream> data, std::shared_ptr<rio_file> file)
        : data_(std::move(data)),
          clones_(CreateRioFileCloneGenerator(std::make_unique<RioFileDelegate>(std::move(file)))) {
    }

    // A view for reading is one for writing under a narrower type. When the place is only read,
    // the output half of `file` is the stub from OpenArchiveForRead.
    std::shared_ptr<ri_file> OpenForRead() override { return OpenForWrite(); }
    std::shared_ptr<rio_file> OpenForWrite() override {
        std::unique_ptr<rio_file> clone;
        clones_->Generate(clone);
        return clone;
    }
    uint64_t GetIdentifier() override { return data_->GetIdentifier(); }
    String GetName() override { return data_->GetName(); }
    uint64_t GetSize() override { return data_->GetSize(); }
    void DeleteVolumes(const VolumeFilter& is_unused) override { data_->DeleteVolumes(is_unused); }

private:
    const std::shared_ptr<BackupStream> data_;
    const std::unique_ptr<ValueGenerator<std::unique_ptr<rio_file>>> clones_;
};

// ---- Writing streams

// Gives the streams their places at the end of the file, one after the other.
class StreamWriteController {
public:
    StreamWriteController(std::shared_ptr<ArchiveMeta> meta, const String& file_name,
                          std::shared_ptr<rio_file> writer)
        : meta_(std::move(meta)), file_name_(file_name), writer_(std::move(writer)) {}

    // OpenStream calls this with the mutex already held, so the mutex has to be one that its owner
    // can lock again.
    void EnsureIdle() {
        const MutexGuard guard(&mutex_);
        if (pending_) throw Error(Messages::AnotherStreamBeingWritten);
    }

    // Writes nothing yet: the stream is just noted as pending at the present end of the file. No
    // other may be pending, as two streams that grow at the same end would mix their bytes.
    std::shared_ptr<rio_file> OpenStream(const String& name) {
        const MutexGuard guard(&mutex_);
        EnsureIdle();
        ArchiveStreamMetaEntry stream;
        if (const auto known = meta_->GetStreamsMeta()->FindStream(name)) {
            stream = *known;
        } else {
            stream.Name = name;
            stream.RealName = file_name_;
            Common::GetRandomBytes(&stream.Identifier, sizeof stream.Identifier, false);
        }
        stream.Offset = GetEnd();
        pending_ = stream;
        return writer_;
    }

    // Puts the stream into the table. One that goes on reaches from where it began to its new end.
    void CommitStream() {
        const MutexGuard guard(&mutex_);
        ArchiveStreamsMeta& streams = *meta_->GetStreamsMeta();
        const auto known = streams.FindStream(pending_->Name);
        // The offset in the table counts, not that of pending_. A new stream that began at 400
        // gets size 30 when the file ends at 430; at the next flush it is known, and an end of 450
        // makes it 50. A stream known from before with offset 100 gets 430 - 100 = 330, so
        // whatever lies between its old end and the added bytes becomes part of it.
        ArchiveStreamMetaEntry stream = known.value_or(*pending_);
        stream.Size = GetEnd() - stream.Offset;
        if (known)
            streams.UpdateStream(stream);
        else
            streams.Create(stream);
    }

    // Frees the end of the file for the next stream. One that was never flushed isn't in the table
    // by then, and its bytes just take up space.
    void FinishStream() {
        const MutexGuard guard(&mutex_);
        pending_.reset();
    }

    uint64_t GetEnd() { return Common::GetFileSize(*writer_); }

    rio_file& GetWriter() const { return *writer_; }

private:
    const std::shared_ptr<ArchiveMeta> meta_;
    const String file_name_;
    const std::shared_ptr<rio_file> writer_;
    std::optional<ArchiveStreamMetaEntry> pending_;  // the stream that is being written
    Common::Mutex mutex_;
};

// Ends with the place: its calls throw from then on.
class StreamWriter final : public OFileDelegate {
public:
    // OpenStream throws while another stream is pending. The destructor doesn't run then, so the
    // pending entry of the other stream stays.
    StreamWriter(const std::shared_ptr<StreamWriteController>& controller, const String& name,
                 std::weak_ptr<BackupsAccessor> backups)
        : OFileDelegate(controller->OpenStream(name)),
          controller_(controller),
          backups_(std::move(backups)) {}

    ~StreamWriter() override {
        if (const auto controller = controller_.lock()) controller->FinishStream();
    }

    void Write(const void* buffer, size_t size, size_t& count) override {
        count = 0;
        Common::KeepErrorOf(*this, [&] {
            if (HasError()) return;
            // Called for its check alone: once the place has let go of the controller, this throws
            // before anything is written.
            GetController();
            const auto backups = backups_.lock();
            // Asked again ahead of each write until it returns true.
            if (backups && !are_dependencies_written_)
                are_dependencies_written_ = backups->WriteBackupDependencies(*this);
            OFileDelegate::Write(buffer, size, count);
        });
    }

    // Enters the stream into the table but doesn't flush the file; Commit does that once for all
    // streams.
    void Flush() override {
        if (IsOk()) Common::KeepErrorOf(*this, [this] { GetController()->CommitStream(); });
    }

private:
    std::shared_ptr<StreamWriteController> GetController() const {
        auto result = controller_.lock();
        Common::CheckExpression(result != nullptr, "result");
        return result;
    }

    const std::weak_ptr<StreamWriteController> controller_;
    const std::weak_ptr<BackupsAccessor> backups_;
    bool are_dependencies_written_ = false;
};

// ---- The place

class SingleStreamArchivePlace final : public SimpleArchivePlaceBase {
public:
    SingleStreamArchivePlace(Backup::BackupLocation* location, std::shared_ptr<AppArchiveData> data,
                             std::shared_ptr<ArchiveLock> lock, uint32_t mode, const String& uri,
                             std::shared_ptr<TapeSliceEnumerator> slices);
    // A destructor must not throw, so what fails in Close is only traced.
    ~SingleStreamArchivePlace() override {
        Common::TraceExceptionOf([&] { Close(); });
    }

    String GetUri() override { return uri_; }
    std::shared_ptr<Common::rio_dir> GetLocationDirectory() override { return nullptr; }

    std::shared_ptr<ri_file> OpenForRead(const String& name, uint32_t) override {
        const ArchiveStreamMetaEntry stream = GetStreams().GetStreamByName(name);
        return CreateLimitedRiFile(data_->OpenForRead(), stream.Offset, stream.Size);
    }
    std::shared_ptr<rio_file> OpenForWrite(const String& name, uint32_t) override {
        // Comes before Delete: if the place is only read, or another stream is still open, the old
        // stream must not vanish from the table.
        GetWriteController()->EnsureIdle();
        if (DoesExist(name)) Delete(name);
        return CreateCombinedRioFile(CreateRioFileStub(false), MakeStreamWriter(name));
    }
    std::shared_ptr<rio_file> OpenForReadWrite(const String& name, uint32_t) override;

    void Rename(const String&, const String&) override {
        throw Error(Messages::OperationNotSupported);
    }
    Error CheckDataIntegrity(const String&) override { return {}; }
    bool DoesExist(const String& name) override {
        return GetStreams().FindStream(name).has_value();
    }
    // Changes the table in memory; the file learns of it when Commit saves the metadata.
    void Delete(const String& name) override { GetStreams().MarkDeleted(name); }
    bool DeleteAll() override {
        GetStreams().MarkAllDeleted();
        return false;
    }
    uint64_t GetSize() override { return data_->GetSize(); }
    uint64_t GetSize(const String& name) override {
        return GetStreams().GetStreamByName(name).Size;
    }

    std::shared_ptr<BackupsAccessor> GetBackupsAccessor() override {
        return meta_->GetBackupsAccessor();
    }
    std::shared_ptr<DeletionCoordinator> GetDeletionCoordinator() override {
        return std::make_shared<DeletionCoordinator>();
    }
    std::shared_ptr<TapeSliceEnumerator> GetTapeSliceEnumerator() override {
        if (!slices_) throw Error(Messages::OperationNotSupported);
        return slices_;
    }

    void Commit(const std::optional<Common::Guid>& session_id, bool save) override;
    void Close() override;

private:
    void OpenArchiveForRead();
    void OpenArchiveForWrite(Backup::BackupLocation* location,
                             const std::shared_ptr<AppArchiveData>& data, uint32_t mode);
    void TakeBack();
    std::shared_ptr<ArchiveMeta> ReadArchiveMetadata(const std::shared_ptr<ri_file>& file);

    ArchiveStreamsMeta& GetStreams() const { return *meta_->GetStreamsMeta(); }
    // Also decides whether writing is still allowed: the controller is missing after a commit that
    // saves and after Close, too.
    const std::shared_ptr<StreamWriteController>& GetWriteController() const {
        if (!write_controller_) throw Error(Messages::ArchiveReadOnly);
        return write_controller_;
    }
    std::shared_ptr<Common::o_file> MakeStreamWriter(const String& name) const {
        return std::make_shared<StreamWriter>(GetWriteController(), name,
                                              meta_->GetBackupsAccessor());
    }

    // Declared first and so destroyed last: when the constructor throws, this object lets go of
    // the file before the lock.
    std::shared_ptr<ArchiveLock> lock_;
    std::shared_ptr<BackupStream> data_;
    std::shared_ptr<AppArchiveData> new_data_;  // null where the session goes on with a stream
    const String uri_;
    const std::shared_ptr<TapeSliceEnumerator> slices_;
    std::shared_ptr<ArchiveMeta> meta_;
    std::shared_ptr<StreamWriteController> write_controller_;  // null when it is only read
    // Where the bytes of this session begin, and the length that TakeBack restores.
    uint64_t session_start_ = 0;
    bool is_committed_ = false;
    bool is_changing_ = false;  // until a commit has saved it, the file is to be cut back
};

SingleStreamArchivePlace::SingleStreamArchivePlace(Backup::BackupLocation* location,
                                                   std::shared_ptr<AppArchiveData> data,
                                                   std::shared_ptr<ArchiveLock> lock, uint32_t mode,
                                                   const String& uri,
                                                   std::shared_ptr<TapeSliceEnumerator> slices)
    : lock_(std::move(lock)), data_(data), uri_(uri), slices_(std::move(slices)) {
    if (IsAppendMode(mode))
        OpenArchiveForWrite(location, data, mode);
    else if (data->Exists())
        OpenArchiveForRead();
    else
        throw Error(Messages::ArchiveMetadataNotFound);
    // Needs meta_, which both ways of opening either set or throw.
    KeepPropertiesIn(meta_->GetRecord());
}

void SingleStreamArchivePlace::OpenArchiveForRead() {
    const std::shared_ptr<ri_file> file = data_->OpenForRead();
    // The data is wrapped before the metadata is read, because ReadArchiveMetadata hands data_ on
    // to the ArchiveMeta. The views need a file for both directions, hence the stub for output.
    data_ = std::make_shared<CloneAppArchiveData>(
        data_, CreateCombinedRioFile(file, std::shared_ptr<Common::o_file>(CreateOFileStub())));
    meta_ = ReadArchiveMetadata(data_->OpenForRead());
    if (!meta_) throw Error(Messages::StreamFormatNotRecognized);
}

// Gives null when no session has ended in the file.
std::shared_ptr<ArchiveMeta> SingleStreamArchivePlace::ReadArchiveMetadata(
    const std::shared_ptr<ri_file>& file) {
    const uint64_t size = Common::GetFileSize(*file);
    // The payload stops at payload_size, so that whatever a killed session left behind this end
    // stays out of it.
    const auto read = [&](const StreamEnd& end) {
        const auto payload = CreateLimitedRiFile(file, 0, end.payload_size);
        return std::make_shared<ArchiveMeta>(*payload, size, data_, GetSizeOfOtherStreams,
                                             end.description.ArchiveVersion);
    };
    // A killed session may have left a stream that is itself such an archive, or a piece of one.
    // There the sessions start elsewhere.
    const auto is_own = [&](const StreamEnd& end) {
        if (end.description.Kind != KIND_ARCHIVE_DATA) return false;
        try {
            // With payload_size 1520 and DataSize 520 the session has to begin at 1000, which must
            // be a start that Commit gave to AddSession.
            return read(end)->HasSessionAt(end.payload_size - end.description.DataSize);
        } catch (const Error& error) {
            // Whoever passed over the last session because of a read that failed would lose it.
            if (error.FindByCode(Messages::FileOperationFailed.code) && !IsVolumeGone(error)) throw;
            // An error that gets here rules out this end alone; an earlier one may still be the
            // archive's.
            return false;
        }
    };
    auto end = FindLastStreamEnd(*file, 0, size, is_own);
    // A commit without a backup has no session of its own.
    const auto last = FindLastStreamEnd(*file, size - std::min<uint64_t>(size, 1), size);
    // An end that closes the file wins if it has the same ArchiveId, or if there is no other. With
    // a different ArchiveId it belongs to something that was stored as a stream, and the session
    // found above counts.
    if (last && (!end || last->description.ArchiveId == end->description.ArchiveId)) end = last;
    if (!end) return nullptr;
    // Only `last` can bring another kind here, since is_own turns it away.
    if (end->description.Kind != KIND_ARCHIVE_DATA)
        throw Error(Messages::NoArchiveMetadata, data_->GetName());
    auto meta = read(*end);
    CheckStreamHeader(*meta, KIND_ARCHIVE_DATA, end->description);
    return meta;
}

// Appends behind all that the file holds, even behind what a killed session left. If no session
// has ended there, it starts afresh at 0.
void SingleStreamArchivePlace::OpenArchiveForWrite(Backup::BackupLocation* location,
                                                   const std::shared_ptr<AppArchiveData>& data,
                                                   uint32_t mode) {
    if (data->Exists()) {
        const EnumeratingScope scope(location);
        const std::shared_ptr<ri_file> file = data->OpenForRead();
        session_start_ = Common::GetFileSize(*file);
        // An empty file has no metadata to look for and counts as new, whichever append mode is
        // used.
        if (session_start_ != 0) meta_ = ReadArchiveMetadata(file);
        if (session_start_ != 0 && !meta_ && !IsOpenMode3(mode))
            throw Error(Messages::StreamFormatNotRecognized);
    }
    // What a killed first session has left may not have its name on the disk.
    data_ =
        std::make_shared<CloneAppArchiveData>(data, meta_ ? data->OpenForWrite() : data->Create());
    // The size measured above no longer holds: if a killed session left 700 bytes, Create has
    // dropped them, and the session begins at 0, not at 700. Setting new_data_ lets TakeBack
    // delete the file.
    if (!meta_) {
        new_data_ = data;
        meta_ = std::make_shared<ArchiveMeta>(data_, GetSizeOfOtherStreams);
        session_start_ = 0;
    }
    const std::shared_ptr<rio_file> file = data_->OpenForWrite();
    // The writer goes on from the position of this view. A seek that failed has to stop here,
    // before new bytes land among older streams.
    file->Seek(session_start_);
    Common::EnsureFileObjectValid(*file);
    const String name = data_->GetName();
    write_controller_ = std::make_shared<StreamWriteController>(
        meta_, name, CreateStreamWriter(file, DescribeStream(*meta_, name, KIND_ARCHIVE_DATA)));
    // From here on Close cuts the file back, unless a commit that saves clears this.
    is_changing_ = true;
}

// Extends a stream without moving it. The reader sees everything from its offset to the present
// end of the file: with offset 100 and a file of 400 bytes that is 300, even if the stream's size
// is 50. CommitStream will count the size in the same way, so positions in the stream agree before
// and after.
std::shared_ptr<rio_file> SingleStreamArchivePlace::OpenForReadWrite(const String& name, uint32_t) {
    const ArchiveStreamMetaEntry stream = GetStreams().GetStreamByName(name);
    const std::shared_ptr<StreamWriteController>& controller = GetWriteController();
    controller->EnsureIdle();
    const std::shared_ptr<ri_file> file = data_->OpenForRead();
    const uint64_t size = Common::GetFileSize(*file);
    return CreateCombinedRioFile(CreateLimitedRiFile(file, stream.Offset, size - stream.Offset),
                                 MakeStreamWriter(name));
}

// Succeeds once at most. Without `save` it only bars another commit: is_changing_ stays set, and
// Close cuts off what was written. The same happens when saving fails, as the flag is cleared only
// after the last flush.
void SingleStreamArchivePlace::Commit(const std::optional<Common::Guid>& session_id, bool save) {
    if (is_committed_) throw Error(Messages::TransactionCommitted);
    if (save) {
        const auto controller = GetWriteController();
        write_controller_.reset();  // what fails now is final, and nothing gets behind the end
        // Taken before Save, so the size leaves out the session's own metadata: from 1000 to 1500
        // it is 500.
        const uint64_t size = controller->GetEnd() - session_start_;
        // Without an id and without earlier sessions there is nothing to enter, but the metadata
        // is saved all the same.
        if (session_id)
            meta_->AddSession({*session_id, size, session_start_});
        else if (meta_->HasSessions())
            meta_->UpdateLastSession(size);
        meta_->Save(controller->GetWriter());
        // The end alone says that the session exists: all else has to be on the disk before.
        Common::CheckedFlush(*data_->OpenForWrite());
        Common::CheckedFlush(controller->GetWriter());
        is_changing_ = false;
        // Waits until the new metadata is on the disk, since the old metadata counts until then
        // and may name these volumes. The session stands by now, so a failure is only traced.
        Common::TraceExceptionOf([&] { meta_->GetBackupsAccessor()->DeleteRemovedVolumes(); });
    }
    is_committed_ = true;
}

// Can be called again, as a missing lock means that the place is closed. For the same reason the
// place needs a lock from the start, or nothing would be taken back. The writers are ended first,
// then the file is cut under the lock, and the lock goes last, even if cutting fails.
void SingleStreamArchivePlace::Close() {
    if (!lock_) return;
    write_controller_.reset();
    if (is_changing_) Common::TraceExceptionOf([&] { TakeBack(); });
    lock_.reset();
}

// On tape an empty stream would stand for the archive, in place of its earlier backups. So a new
// one is deleted.
void SingleStreamArchivePlace::TakeBack() {
    {
        // Has a block of its own so that this view is gone before the file may be deleted below.
        const std::shared_ptr<rio_file> file = data_->OpenForWrite();
        file->Truncate(session_start_);
        Common::ThrowIfFileFailed(*file);
        Common::CheckedFlush(*file);
    }
    // An archive with earlier sessions has its old length again and stays.
    if (!new_data_) return;
    // The old ones have the file open.
    data_ = new_data_;
    // Replaces the old table instead of dropping it, so that calls after Close still find one.
    meta_ = std::make_shared<ArchiveMeta>(data_, GetSizeOfOtherStreams);
    if (new_data_->GetSize() == 0) new_data_->Delete();
}

}  // namespace

std::unique_ptr<ArchivePlace> CreateSingleStreamArchivePlace(
    std::shared_ptr<Backup::BackupLocation> location, std::shared_ptr<AppArchiveData> data,
    std::shared_ptr<ArchiveLock> lock, uint32_t mode, const String& uri,
    std::shared_ptr<TapeSliceEnumerator> slices) {
    // The location is passed as a bare pointer because only the constructor uses it; the place
    // doesn't keep it.
    return std::make_unique<SingleStreamArchivePlace>(
        location.get(), std::move(data), std::move(lock), mode, uri, std::move(slices));
}

}  // namespace VizOdiziv
