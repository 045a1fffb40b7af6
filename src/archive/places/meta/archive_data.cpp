/*
 * Presents the stream that holds an archive's data and metadata as an AppArchiveData, kept either
 * by a storage location or by the agent's own object. The factory functions pick the
 * implementation and its first state, existing or new. A new one makes its stream on the first
 * OpenForWrite, which turns to Create. OpenAppArchiveData asks DoesArchiveStreamExist which state
 * applies. Both implementations note a creation only after it has succeeded, so a failed one can
 * be tried again.
 */
#include "archive/places/meta/archive_data.h"

#include <optional>

#include "archive/places/meta/volumes_info.h"
#include "archive/places/stream_names.h"
#include "core/file/messages.h"
#include "core/threads/mutex.h"
#include "core/uri/archive_uri.h"

namespace VizOdiziv {
namespace {

using Backup::Impl::ArchiveData;
using Common::Error;
using Common::ri_file;
using Common::rio_file;
using Common::String;

// It has three states: new, with neither stream_ nor created_name_; opened, with stream_ alone;
// and created, with created_name_ and a stream_ that GetStream opens when needed. Only Create
// leads to the last one.
class ArchiveDataOverStreamAccessor final : public AppArchiveData {
public:
    // Without a stream it is new.
    ArchiveDataOverStreamAccessor(std::shared_ptr<BackupStreamAccessor> accessor,
                                  const String& name, bool is_new_format,
                                  std::shared_ptr<BackupStream> stream)
        : accessor_(std::move(accessor)),
          name_(name),
          is_new_format_(is_new_format),
          stream_(std::move(stream)) {}

    bool Exists() override {
        const Common::MutexGuard guard(&mutex_);
        // After a creation the location is asked each time, since it knows whether the new stream
        // is there yet. Before that, the stream given at construction settles it.
        return created_name_ ? DoesArchiveStreamExist(*accessor_, *created_name_)
                             : stream_ != nullptr;
    }

    std::shared_ptr<rio_file> OpenForWrite() override {
        const Common::MutexGuard guard(&mutex_);
        // Exists, GetStream and Create lock mutex_ again, so it must be one that its holder can
        // lock twice. Held throughout, it keeps a second thread from creating the stream between
        // the check and the creation.
        return Exists() ? GetStream()->OpenForWrite() : Create();
    }

    std::shared_ptr<rio_file> Create() override {
        const Common::MutexGuard guard(&mutex_);
        const uint32_t mode =
            is_new_format_ ? BackupStreamAccessor::NEW_FORMAT : BackupStreamAccessor::OLD_FORMAT;
        String created_name;
        // The name goes to a local first, so that created_name_ changes only once CreateStream has
        // returned. If that throws, the object keeps its former name and stream.
        auto file = accessor_->CreateStream(name_, mode, created_name);
        created_name_ = created_name;
        // What was open belongs to the time before the creation. The next GetStream opens the
        // stream under created_name_ instead.
        stream_.reset();
        return file;
    }

    // This leaves created_name_ and stream_ as they are, so the object doesn't go back to being
    // new. That is why no call may follow.
    void Delete() override { accessor_->DeleteStream(GetName()); }

    String GetName() override {
        const Common::MutexGuard guard(&mutex_);
        if (created_name_) return *created_name_;
        return stream_ ? stream_->GetName() : name_;
    }

    // The mutex is held just while GetStream finds the stream. The call itself runs on a shared
    // pointer, which a Create in another thread can't take away.
    std::shared_ptr<ri_file> OpenForRead() override { return GetStream()->OpenForRead(); }
    uint64_t GetIdentifier() override { return GetStream()->GetIdentifier(); }
    uint64_t GetSize() override { return GetStream()->GetSize(); }
    void DeleteVolumes(const VolumeFilter& is_unused) override {
        GetStream()->DeleteVolumes(is_unused);
    }

private:
    std::shared_ptr<BackupStream> GetStream() {
        const Common::MutexGuard guard(&mutex_);
        if (!stream_) {
            if (!created_name_) throw Error(Messages::FileNotFound);
            // If this throws, stream_ stays null and the next call tries again.
            stream_ = accessor_->OpenStream(*created_name_, 0);
        }
        return stream_;
    }

    const std::shared_ptr<BackupStreamAccessor> accessor_;
    const String name_;
    const bool is_new_format_;
    std::optional<String> created_name_;  // which the location gave it
    std::shared_ptr<BackupStream> stream_;
    Common::Mutex mutex_;
};

class ArchiveDataOverBackupArchiveData final : public AppArchiveData {
public:
    ArchiveDataOverBackupArchiveData(std::shared_ptr<ArchiveData> data, bool exists,
                                     const StreamWriteSettings& settings)
        : data_(std::move(data)), exists_(exists), settings_(settings) {}

    // Goes by the flag from construction and Create, without asking data_.
    bool Exists() override { return exists_; }
    std::shared_ptr<ri_file> OpenForRead() override { return data_->OpenForRead(); }
    std::shared_ptr<rio_file> OpenForWrite() override {
        return exists_ ? data_->OpenForWrite(settings_) : Create();
    }
    std::shared_ptr<rio_file> Create() override {
        auto file = data_->Create(settings_);
        // Set after the creation: had that thrown, the next OpenForWrite would create again
        // instead of opening what isn't there.
        exists_ = true;
        return file;
    }
    void Delete() override { data_->Delete(0); }
    uint64_t GetIdentifier() override { return data_->GetIdentifier(); }
    String GetName() override { return data_->GetFileName(); }
    uint64_t GetSize() override { return data_->GetSize(); }
    void DeleteVolumes(const VolumeFilter& is_unused) override {
        // The data takes volume numbers, not a filter, so the filter is turned into a list first.
        // The reader is a temporary and is let go at the end of this statement, before a volume is
        // deleted.
        const std::vector<uint32_t> volumes = GetUnusedVolumes(*data_->OpenForRead(), is_unused);
        if (!volumes.empty()) data_->DeleteVolumes(volumes, 0);
    }

private:
    const std::shared_ptr<ArchiveData> data_;
    bool exists_;
    const StreamWriteSettings settings_;
};

}  // namespace

std::unique_ptr<AppArchiveData> CreateNewArchiveDataOverStreamAccessor(
    std::shared_ptr<BackupStreamAccessor> accessor, const String& name, bool is_new_format) {
    return std::make_unique<ArchiveDataOverStreamAccessor>(std::move(accessor), name, is_new_format,
                                                           nullptr);
}

std::unique_ptr<AppArchiveData> CreateExistingArchiveDataOverStreamAccessor(
    std::shared_ptr<BackupStreamAccessor> accessor, const String& name, uint32_t mode) {
    // A failure to open goes straight to the caller, before there is an object that could take
    // itself for new.
    auto stream = accessor->OpenStream(name, mode);
    return std::make_unique<ArchiveDataOverStreamAccessor>(std::move(accessor), name, false,
                                                           std::move(stream));
}

std::unique_ptr<AppArchiveData> CreateArchiveDataOverBackupArchiveData(
    std::shared_ptr<ArchiveData> data, bool exists, const StreamWriteSettings& settings) {
    return std::make_unique<ArchiveDataOverBackupArchiveData>(std::move(data), exists, settings);
}

std::unique_ptr<BackupStream> CreateBackupStreamOverExistingArchiveData(
    std::shared_ptr<ArchiveData> data, const StreamWriteSettings& settings) {
    // With true, OpenForWrite goes to the data's own OpenForWrite and not to Create.
    return CreateArchiveDataOverBackupArchiveData(std::move(data), true, settings);
}

std::unique_ptr<AppArchiveData> OpenAppArchiveData(const String& name,
                                                   std::shared_ptr<BackupStreamAccessor> accessor,
                                                   bool is_new_format) {
    const auto* extension = is_new_format ? kNewArchiveExtension : kOldArchiveExtension;
    const String stream = Common::IsArlUri(name) ? name : name + extension;
    // The check and both branches use the same full name, so a new archive gets the very name that
    // was just found free.
    if (DoesArchiveStreamExist(*accessor, stream))
        return CreateExistingArchiveDataOverStreamAccessor(std::move(accessor), stream);
    return CreateNewArchiveDataOverStreamAccessor(std::move(accessor), stream, false);
}

bool DoesArchiveStreamExist(BackupStreamAccessor& accessor, const String& name) {
    if (!Common::IsArlUri(name)) return accessor.DoesStreamExist(name);
    constexpr uint32_t kArchiveNotFound = 0x400002;  // as locations of archives say it
    try {
        return accessor.OpenStream(name, 0)->OpenForRead() != nullptr;
    } catch (const Error& error) {
        // These two codes alone mean absence. Any other error goes on to the caller: if a failed
        // connection passed for a missing archive, OpenAppArchiveData would start a new one.
        if (!error.FindByCode(kArchiveNotFound) && !error.FindByCode(Messages::FileNotFound.code))
            throw;
        return false;
    }
}

}  // namespace VizOdiziv
