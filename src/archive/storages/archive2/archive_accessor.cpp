#include "archive/storages/archive2/archive_accessor.h"

#include "archive/format/append_archive.h"
#include "archive/format/maintenance.h"
#include "archive/format/messages.h"
#include "archive/format/read_only_archive.h"
#include "archive/items/messages.h"
#include "archive/places/messages.h"
#include "archive/places/meta/volumes_info.h"
#include "archive/places/password_errors.h"
#include "archive/places/raw_stream_place.h"
#include "archive/places/stream_names.h"
#include "archive/storages/archive2/messages.h"
#include "archive/storages/messages.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/file/checked_operations.h"
#include "core/file/file_checks.h"
#include "core/file/messages.h"
#include "io/files/file_delegate.h"

namespace VizOdiziv {
namespace {

using ArchiveApi::Stream;
using Common::Error;
using Common::String;

constexpr uint16_t kSchemaVersion = 1;
constexpr uint32_t kMetadataFlags = STREAM_NEW_FORMAT | STREAM_CACHED;
constexpr uint32_t kDataFlags = STREAM_NEW_FORMAT;

// A first backup that broke off can leave metadata with a key and the header of a session at most.
// Throws for a key that is damaged: its length tells nothing, and there may be many backups.
bool HoldsBackup(std::shared_ptr<Common::ri_file> metadata) {
    constexpr uint64_t kSmallestBackup = 160;
    const uint64_t size = Common::GetFileSize(*metadata);
    if (size < kSmallestBackup) return false;
    const auto stream =
        ArchiveApi::OpenReadStream(std::make_unique<RIFileDelegate>(std::move(metadata)));
    if (!stream->IsEncrypted()) return true;
    Crypto::KeyInformation key;
    std::unique_ptr<Crypto::RecoverKeyProcessor> processor;
    Common::ThrowIfError(stream->GetKeyInformation(key));
    Common::ThrowIfError(Crypto::CreateRecoverKeyProcessor(key, processor));
    return size >= sizeof(uint32_t) + key.size() + kSmallestBackup;
}

void CheckSchema(Stream& metadata) {
    const auto check = [&](uint16_t version) {
        try {
            ArchiveApi::CheckArchiveSchema(*metadata.GetIFile(), version);
            return Error();
        } catch (const Error& error) {
            if (!error.FindByCode(Messages::UnsupportedArchiveVersion.code)) throw;
            return error;
        }
    };
    const Error error = check(kSchemaVersion);
    if (!error) return;
    if (check(0)) throw Error(Messages::ArchiveTooNew);
    throw error;  // the schema is older, or damaged
}

}  // namespace

ArchiveAccessor::ArchiveAccessor(const String& archive_name, std::shared_ptr<ArchivePlace> place,
                                 uint32_t mode, Crypto::EncryptionParameters encryption)
    : data_name_(archive_name + kOldArchiveExtension),
      metadata_name_(data_name_ + u".meta"),
      consolidated_name_(data_name_ + u"~.meta"),
      place_(std::move(place)),
      mode_(mode),
      encryption_(std::move(encryption)) {}

ArchiveAccessor::~ArchiveAccessor() {
    if (!IsAppendMode(mode_) || !archive_) return;
    archive_.reset();
    Common::TraceExceptionOf(
        [this] { DumpCachedRawStream(*place_, metadata_name_, u"after_backup_"); });
}

// ---- The streams

std::shared_ptr<Stream> ArchiveAccessor::OpenExistingStream(const String& name, uint32_t flags) {
    if (IsReadMode(mode_))
        return ArchiveApi::OpenReadStream(
            std::make_unique<RIFileDelegate>(place_->OpenForRead(name, flags)));
    return ArchiveApi::OpenReadWriteStream(
        std::make_unique<RioFileDelegate>(place_->OpenForReadWrite(name, flags)));
}

void ArchiveAccessor::RecoverKey(Stream& metadata) {
    if (encryption_.protectors.empty()) throw Error(Messages::PasswordRequired);
    const Error error = Crypto::RecoverObjectKey(metadata, encryption_.protectors.front().password);
    if (IsIncorrectPasswordError(error)) throw Error(Messages::PasswordRequired).AddReason(error);
    Common::ThrowIfError(error);
}

std::shared_ptr<Stream> ArchiveAccessor::OpenMetadata(const String& name) {
    auto metadata = OpenExistingStream(name, kMetadataFlags);
    if (metadata->IsEncrypted()) {
        RecoverKey(*metadata);
    } else if (IsAppendMode(mode_) && !encryption_.protectors.empty() &&
               encryption_.algorithm != 0) {  // with which archives began in plain
        // A protected backup would lie there in plain.
        throw Error(Messages::OperationNotSupported);
    }
    CheckSchema(*metadata);
    return metadata;
}

std::shared_ptr<Stream> ArchiveAccessor::CreateMetadata(const String& name) {
    auto file = std::make_unique<RioFileDelegate>(place_->OpenForWrite(name, kMetadataFlags));
    Common::CheckedFlush(*file);  // it is there before the data: else it would pass for lost
    return ArchiveApi::OpenReadWriteStream(std::move(file));
}

std::shared_ptr<Stream> ArchiveAccessor::OpenData(bool is_new) {
    auto data = is_new ? ArchiveApi::OpenReadWriteStream(std::make_unique<RioFileDelegate>(
                             place_->OpenForWrite(data_name_, kDataFlags)))
                       : OpenExistingStream(data_name_, kDataFlags);
    data->SetCompressionLevel(0);
    return data;
}

// ---- The archive

std::shared_ptr<Stream> ArchiveAccessor::FindMetadata() {
    // Where it holds none, a first backup goes on or has broken off, and the next begins anew.
    if (place_->DoesExist(metadata_name_))
        return HoldsBackup(place_->OpenForRead(metadata_name_, kMetadataFlags))
                   ? OpenMetadata(metadata_name_)
                   : nullptr;
    // Without it, the data may be that of many backups.
    const String other_data_name = data_name_.substr(0, data_name_.size() - 3) + u"QXF";
    if (!place_->DoesExist(data_name_) && !place_->DoesExist(other_data_name)) return nullptr;
    if (!place_->DoesExist(consolidated_name_))
        throw Error(Messages::ArchiveMetadataNotFound).AddReason(Error(Messages::FileNotFound));

    // Where a rename has broken off, the next metadata is the only one. It is whole then; what an
    // earlier deletion has left may not be, and some locations overlook a file for a moment.
    auto consolidated = OpenMetadata(consolidated_name_);
    ArchiveApi::EnsureMetadataWhole(*consolidated);
    if (!place_->DoesExist(metadata_name_)) {
        if (IsReadMode(mode_)) return consolidated;
        consolidated.reset();
        place_->Rename(consolidated_name_, metadata_name_);
    }
    return OpenMetadata(metadata_name_);
}

std::shared_ptr<ArchiveApi::Archive> ArchiveAccessor::GetArchive(bool creates) {
    const std::lock_guard guard(*mutex_);
    if (archive_) return archive_;
    auto archive = OpenArchive(creates);
    // The deletion was killed, or found a full disk and a reader. Or a backup has removed one that
    // had failed.
    if (archive && !IsReadMode(mode_) && archive->HasDeletedSlices()) {
        archive.reset();
        archive = OpenArchive(creates, TryFreeSpace() ? ArchiveApi::kUnusedDataIsFree : 0);
    }
    if (archive && archive->IsDamaged())
        Common::TraceErrorAtLevel3(
            Error(Messages::LastChainCorrupted).AddReason(Error(Messages::MetadataReadError)));
    return archive_ = std::move(archive);
}

std::shared_ptr<ArchiveApi::Archive> ArchiveAccessor::OpenArchive(bool creates,
                                                                  uint32_t operation_value) {
    // Who tries to be alone gives it up.
    if (const auto lock = FindRawStreamLock(*place_); lock && !IsReadMode(mode_))
        lock->Lock(WRITE_LOCK);
    auto metadata = FindMetadata();
    const bool is_new = !metadata;
    if (is_new && !creates) return nullptr;

    if (is_new) {
        metadata = CreateMetadata(metadata_name_);
        Crypto::EncryptionParameters encryption = encryption_;
        if (encryption.algorithm == 0) encryption.algorithm = 1;  // 0 would protect nothing
        Common::ThrowIfError(metadata->CreateEncryption(encryption));
    }
    const auto data = OpenData(is_new);
    std::shared_ptr<ArchiveApi::Archive> archive;
    if (IsReadMode(mode_))
        archive = std::make_shared<ArchiveApi::InputArchiveImpl>(metadata, data);
    else
        archive = std::make_shared<ArchiveApi::AppendArchiveImpl>(metadata, data, operation_value);
    archive->GetArchiveOptions().SetSchemaVersion(kSchemaVersion);
    return archive;
}

void ArchiveAccessor::SaveArchive() {
    const std::lock_guard guard(*mutex_);
    if (archive_) archive_->Save();
}

void ArchiveAccessor::GiveUpArchive(bool has_only_deleted) {
    const std::lock_guard guard(*mutex_);
    const auto lock = FindRawStreamLock(*place_);  // null once others may write
    if (archive_ && lock) has_only_deleted ? archive_->Save() : archive_->GiveUp();
}

void ArchiveAccessor::DeleteArchiveStreams() {
    // Metadata without data would show backups that are gone, and so would the next metadata alone.
    for (const String& name : {consolidated_name_, metadata_name_, data_name_})
        if (place_->DoesExist(name)) place_->Delete(name);
}

// ---- What deleted backups leave

// Only when nobody else has the archive open: a restore that goes on would read zeros. The write
// lock may be gone afterwards.
bool ArchiveAccessor::TryFreeSpace() {
    bool is_free = false;
    Common::TraceExceptionOf([&] {
        const auto lock = FindRawStreamLock(*place_);
        if (!lock || !lock->TryLock(EXCLUSIVE_LOCK)) return;
        DeleteConsolidated();
        ArchiveApi::FreeUnusedData(*OpenMetadata(metadata_name_), *OpenData(false));
        is_free = true;
    });
    return is_free;
}

void ArchiveAccessor::ConsolidateMetadata() {
    const std::lock_guard guard(*mutex_);
    if (!IsModifyMode(mode_) || !archive_) return;
    const std::weak_ptr<ArchiveApi::Archive> users = archive_;
    archive_.reset();

    try {
        DumpCachedRawStream(*place_, metadata_name_, u"after_delete_");
        const auto lock = FindRawStreamLock(*place_);
        const bool is_alone = lock && users.expired() && lock->TryLock(EXCLUSIVE_LOCK);
        // For a moment it was free, and another writer may have come.
        if (lock && !is_alone && !lock->TryLock(WRITE_LOCK)) throw Error(Messages::ArchiveLocked);
        ReplaceMetadata(is_alone);
        DumpCachedRawStream(*place_, metadata_name_, u"after_consolidation_");
    } catch (...) {
        const Error error = Common::ConvertAnyExceptionToError();
        Common::TraceErrorAtLevel3(Error(Messages::DeletedMetadataNotRemoved).AddReason(error));
    }
}

void ArchiveAccessor::DeleteConsolidated() {
    if (place_->DoesExist(consolidated_name_) && place_->DoesExist(metadata_name_))
        place_->Delete(consolidated_name_);
}

void ArchiveAccessor::ReplaceMetadata(bool is_alone) {
    // A rename takes the first volume only. The file itself tells, its copy on this machine not.
    const auto check_volumes = [this](const String& name) {
        if (GetVolumesCount(*place_->OpenForRead(name, kDataFlags)) > 1)
            throw Error(Messages::OperationNotSupported);
    };
    DeleteConsolidated();
    check_volumes(metadata_name_);
    try {
        {
            const auto metadata = OpenMetadata(metadata_name_), data = OpenData(false);
            // First, since the disk may be full. A restore that goes on would read zeros.
            std::optional<uint64_t> used_size;
            if (is_alone) used_size = ArchiveApi::FreeUnusedData(*metadata, *data);
            const auto consolidated = CreateMetadata(consolidated_name_);
            if (metadata->IsEncrypted()) {  // with the same key, for all who can recover it
                Crypto::KeyInformation key;
                Common::ThrowIfError(metadata->GetKeyInformation(key));
                Common::ThrowIfError(consolidated->CreateEncryption(std::move(key)));
                RecoverKey(*consolidated);
            }
            const auto operation =
                ArchiveApi::CreateConsolidateOperation(metadata, data, consolidated, used_size);
            operation->SetEventHandler(ArchiveApi::NoneEventHandler);
            Common::ThrowIfError(operation->Execute());
            // Damage that did no harm so far could make all backups unreadable.
            CheckSchema(*consolidated);
            // Without our lock, others may have added backups since it was read.
            uint64_t size;
            Common::CheckedFlush(*metadata->GetOFile(size));
        }  // which closes the streams
        check_volumes(consolidated_name_);
        place_->Rename(consolidated_name_, metadata_name_);
    } catch (...) {
        Common::TraceExceptionOf([this] {
            FindMetadata();  // tries again what the rename has left undone
            DeleteConsolidated();
        });
        throw;
    }
}

}  // namespace VizOdiziv
