#include "archive/places/meta/app_archive_data.h"

#include <optional>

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

class NewArchiveDataOverStreamAccessor final : public AppArchiveData {
public:
    NewArchiveDataOverStreamAccessor(std::shared_ptr<BackupStreamAccessor> accessor,
                                     const String& name, bool is_new_format)
        : accessor_(std::move(accessor)), name_(name), is_new_format_(is_new_format) {}

    bool Exists() override {
        const Common::MutexGuard guard(&mutex_);
        return is_created_ && DoesArchiveStreamExist(*accessor_, name_);
    }

    std::shared_ptr<rio_file> OpenForWrite() override {
        const Common::MutexGuard guard(&mutex_);
        if (Exists()) return GetStream()->OpenForWrite();
        const uint32_t mode =
            is_new_format_ ? BackupStreamAccessor::NEW_FORMAT : BackupStreamAccessor::OLD_FORMAT;
        String real_name;
        const auto file = accessor_->CreateStream(name_, mode, real_name);
        name_ = real_name;
        is_created_ = true;
        return file;
    }

    String GetName() override {
        const Common::MutexGuard guard(&mutex_);
        return name_;
    }

    std::shared_ptr<ri_file> OpenForRead() override { return GetStream()->OpenForRead(); }
    uint64_t GetIdentifier() override { return GetStream()->GetIdentifier(); }
    uint64_t GetSize() override { return GetStream()->GetSize(); }
    void DeleteVolumes(const std::set<uint32_t>& volumes) override {
        GetStream()->DeleteVolumes(volumes);
    }

private:
    std::shared_ptr<BackupStream> GetStream() {
        const Common::MutexGuard guard(&mutex_);
        if (!is_created_) throw Error(Messages::FileNotFound);
        if (!stream_) stream_ = accessor_->OpenStream(name_, 0);
        return stream_;
    }

    const std::shared_ptr<BackupStreamAccessor> accessor_;
    String name_;  // once it is created, the one that the location gave it
    const bool is_new_format_;
    bool is_created_ = false;
    std::shared_ptr<BackupStream> stream_;
    Common::Mutex mutex_;
};

class ExistingArchiveData final : public AppArchiveData {
public:
    explicit ExistingArchiveData(std::shared_ptr<BackupStream> stream)
        : stream_(std::move(stream)) {}

    bool Exists() override { return true; }
    std::shared_ptr<ri_file> OpenForRead() override { return stream_->OpenForRead(); }
    std::shared_ptr<rio_file> OpenForWrite() override { return stream_->OpenForWrite(); }
    uint64_t GetIdentifier() override { return stream_->GetIdentifier(); }
    String GetName() override { return stream_->GetName(); }
    uint64_t GetSize() override { return stream_->GetSize(); }
    void DeleteVolumes(const std::set<uint32_t>& volumes) override {
        stream_->DeleteVolumes(volumes);
    }

private:
    const std::shared_ptr<BackupStream> stream_;
};

class ArchiveDataOverBackupArchiveData final : public AppArchiveData {
public:
    ArchiveDataOverBackupArchiveData(std::shared_ptr<ArchiveData> data, bool exists,
                                     const StreamWriteSettings& settings)
        : data_(std::move(data)), exists_(exists), settings_(settings) {}

    bool Exists() override { return exists_; }
    std::shared_ptr<ri_file> OpenForRead() override { return data_->OpenForRead(); }
    std::shared_ptr<rio_file> OpenForWrite() override {
        if (exists_) return data_->OpenForWrite(settings_);
        auto file = data_->Create(settings_);
        exists_ = true;
        return file;
    }
    uint64_t GetIdentifier() override { return data_->GetIdentifier(); }
    String GetName() override { return data_->GetFileName(); }
    uint64_t GetSize() override { return data_->GetSize(); }
    void DeleteVolumes(const std::set<uint32_t>& volumes) override {
        data_->DeleteVolumes({volumes.begin(), volumes.end()}, 0);
    }

private:
    const std::shared_ptr<ArchiveData> data_;
    bool exists_;
    const StreamWriteSettings settings_;
};

}  // namespace

std::unique_ptr<AppArchiveData> CreateNewArchiveDataOverStreamAccessor(
    std::shared_ptr<BackupStreamAccessor> accessor, const String& name, bool is_new_format) {
    return std::make_unique<NewArchiveDataOverStreamAccessor>(std::move(accessor), name,
                                                              is_new_format);
}

std::unique_ptr<AppArchiveData> CreateExistingArchiveDataOverStreamAccessor(
    BackupStreamAccessor& accessor, const String& name) {
    return CreateExistingArchiveDataOverStream(accessor.OpenStream(name, 0));
}

std::unique_ptr<AppArchiveData> CreateExistingArchiveDataOverStream(
    std::shared_ptr<BackupStream> stream) {
    return std::make_unique<ExistingArchiveData>(std::move(stream));
}

std::unique_ptr<AppArchiveData> CreateArchiveDataOverBackupArchiveData(
    std::shared_ptr<ArchiveData> data, bool exists, const StreamWriteSettings& settings) {
    return std::make_unique<ArchiveDataOverBackupArchiveData>(std::move(data), exists, settings);
}

std::unique_ptr<BackupStream> CreateBackupStreamOverExistingArchiveData(
    std::shared_ptr<ArchiveData> data, const StreamWriteSettings& settings) {
    return CreateArchiveDataOverBackupArchiveData(std::move(data), true, settings);
}

std::unique_ptr<AppArchiveData> OpenAppArchiveData(const String& name,
                                                   std::shared_ptr<BackupStreamAccessor> accessor,
                                                   bool is_new_format) {
    const auto* extension = is_new_format ? kNewArchiveExtension : kOldArchiveExtension;
    const String stream = Common::IsArlUri(name) ? name : name + extension;
    if (DoesArchiveStreamExist(*accessor, stream))
        return CreateExistingArchiveDataOverStreamAccessor(*accessor, stream);
    return CreateNewArchiveDataOverStreamAccessor(std::move(accessor), stream, false);
}

bool DoesArchiveStreamExist(BackupStreamAccessor& accessor, const String& name) {
    if (!Common::IsArlUri(name)) return accessor.DoesStreamExist(name);
    constexpr uint32_t kArchiveNotFound = 0x400002;  // as locations of archives say it
    try {
        return accessor.OpenStream(name, 0)->OpenForRead() != nullptr;
    } catch (const Error& error) {
        if (!error.FindByCode(kArchiveNotFound) && !error.FindByCode(Messages::FileNotFound.code))
            throw;
        return false;
    }
}

}  // namespace VizOdiziv
