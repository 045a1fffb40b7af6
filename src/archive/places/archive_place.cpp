/*
 * Translates stream flags into creation modes and keeps the named properties of a place in a
 * RawArchiveMeta, whose mutex is held for each access.
 */
#include "archive/places/archive_place.h"

#include "archive/places/backup_stream.h"
#include "archive/places/messages.h"
#include "archive/places/meta/archive_meta_records.h"

namespace VizOdiziv {

using Common::MutexGuard;
using Common::String;

// Flags outside the mask don't matter: STREAM_NEW_FORMAT | STREAM_CACHED is 12, which the mask of
// 11 reduces to 8, so NEW_FORMAT results. Two formats together, such as 1 | 2 = 3, match no case
// and throw, as 0 does.
uint32_t GetCreationMode(uint32_t stream_flags) {
    switch (stream_flags & (STREAM_OLD_FORMAT | STREAM_FOLDER_ARCHIVE | STREAM_NEW_FORMAT)) {
        case STREAM_OLD_FORMAT:
            return BackupStreamAccessor::OLD_FORMAT;
        case STREAM_FOLDER_ARCHIVE:
            return BackupStreamAccessor::FOLDER_ARCHIVE;
        case STREAM_NEW_FORMAT:
            return BackupStreamAccessor::NEW_FORMAT;
    }
    throw Common::Error(Messages::StreamModeNotSupported, stream_flags);
}

SimpleArchivePlaceBase::SimpleArchivePlaceBase(std::map<String, String> properties)
    : properties_(std::make_shared<RawArchiveMeta>()) {
    // No lock is needed yet, as no other thread can know the new object.
    properties_->StorageProperties = std::move(properties);
}

void SimpleArchivePlaceBase::SetStorageProperty(const String& name, const String& value) {
    const MutexGuard guard(&properties_->Mutex);
    properties_->StorageProperties[name] = value;
}

std::optional<String> SimpleArchivePlaceBase::FindStorageProperty(const String& name) {
    const MutexGuard guard(&properties_->Mutex);
    const auto found = properties_->StorageProperties.find(name);
    if (found == properties_->StorageProperties.end()) return {};
    // A copy made under the lock, so later changes don't touch it.
    return found->second;
}

void SimpleArchivePlaceBase::RemoveStorageProperty(const String& name) {
    const MutexGuard guard(&properties_->Mutex);
    properties_->StorageProperties.erase(name);
}

}  // namespace VizOdiziv
