#include "archive/places/locations/location_stream_accessor.h"

#include "archive/items/messages.h"
#include "archive/places/messages.h"
#include "archive/places/meta/archive_data.h"
#include "backup/volume_header.h"
#include "backup/volume_names.h"
#include "core/common/tracing.h"
#include "core/file/directory_tree.h"
#include "core/file/file_checks.h"
#include "core/threads/thread.h"
#include "io/enumerators.h"
#include "io/files/does_file_exist.h"

namespace VizOdiziv {
namespace {

using Backup::BackupLocation;
using Backup::FolderArchives;
using Backup::Impl::ArchiveData;
using Common::Error;
using Common::String;

std::shared_ptr<FolderArchives> FindFolderArchives(BackupLocation& location) {
    if (auto archives = Backup::GetInterface<FolderArchives>(location)) return archives;
    const auto provider = Backup::GetInterface<Backup::FolderArchivesProvider>(location);
    const auto provided = provider ? provider->GetFolderArchives() : nullptr;
    return provided ? Backup::GetInterface<FolderArchives>(*provided) : nullptr;
}

class LocationStreamAccessor final : public BackupStreamAccessor {
public:
    LocationStreamAccessor(std::shared_ptr<BackupLocation> location,
                           const StreamWriteSettings& settings)
        : location_(std::move(location)),
          folder_archives_(FindFolderArchives(*location_)),
          settings_(settings) {}

    std::unique_ptr<BackupStream> OpenStream(const String& name, uint32_t mode) override {
        return CreateBackupStreamOverExistingArchiveData(OpenData(name, mode), settings_);
    }

    std::shared_ptr<Common::rio_file> CreateStream(const String& name, uint32_t mode,
                                                   String& real_name) override {
        real_name = name;
        return CreateData(name, mode)->Create(settings_);
    }

    // Lists may lag behind what was written just now, and who believes them writes over it. So they
    // only count where a stream can't be opened without them.
    bool DoesStreamExist(const String& name) override {
        if (!folder_archives_ || location_->GetTraits()->IsNewFormatLocation())
            return CanOpenData(name);
        const auto root = GetRoot();
        if (DoesFileExist(*root, name)) return true;
        if (!MayBeginWithVolume1(name)) return false;
        const Backup::Utils::VolumeNameGenerator volumes(name);
        return DoesFileExist(*root, volumes.GetVolumeName(1)) && CanOpenData(name);
    }

    void DeleteStream(const String& name) override {
        const auto data = OpenData(name, 0);
        const uint32_t volume = Backup::Utils::ParseVolumeFileName(name).VolumeNumber;
        // "site2.qxf" is an archive of its own, whatever format its location has.
        if (Backup::Utils::HasQxfxExtension(name) && volume > 1)
            data->DeleteVolumes({volume - 1}, 0);
        else
            data->Delete(0);
    }

    void RenameStream(const String& from, const String& to) override {
        const auto directory = GetLocationDirectory();
        Common::EnsureFileObjectNotNull(directory.get());
        directory->Rename(from, to);
        Common::EnsureFileObjectValid(*directory);
        if (!directory->IsPosixDir()) return;
        if (const Error error = Common::FlushDirectory(*directory)) throw error;
    }

    std::shared_ptr<DataEnumerator<std::shared_ptr<BackupStream>>> EnumStreams() override {
        return MakeEmptyEnumerator<std::shared_ptr<BackupStream>>();
    }

    String GetUri() override { return location_->GetFolder()->GetUri(); }

    std::shared_ptr<Common::rio_dir> GetLocationDirectory() override {
        return location_->GetFolder()->GetDirectory();
    }

private:
    std::shared_ptr<Common::rio_dir> GetRoot() const {
        auto root = location_->GetRootDirectory();
        Common::EnsureFileObjectNotNull(root.get());
        return root;
    }

    // Old archives may. But "site2" is here an archive of its own and no volume of "site".
    static bool MayBeginWithVolume1(const String& name) {
        const String stem = Backup::Utils::GetFileStem(name);
        const bool ends_with_digit = !stem.empty() && stem.back() >= u'0' && stem.back() <= u'9';
        return !ends_with_digit && !Backup::Utils::HasQxfxExtension(name);
    }

    // Only the location knows whether "site1" is a volume of "site" or an archive of its own, too.
    bool CanOpenData(const String& name) try {
        OpenData(name, 0);
        return true;
    } catch (const Error& error) {
        if (error.FindByCode(Messages::FileNotFound.code)) return false;
        throw;
    }

    void SetNewFormat(bool is_new_format) {
        Backup::BackupOptions options = location_->GetBackupOptions();
        options.IsNewFormat = is_new_format;
        location_->SetBackupOptions(options);
    }

    std::unique_ptr<ArchiveData> CreateData(const String& name, uint32_t mode) {
        if (mode > NEW_FORMAT) throw Error(Messages::StreamModeNotSupported, mode);
        if (mode == FOLDER_ARCHIVE && !folder_archives_) throw Error(Messages::NotSupported);
        SetNewFormat(mode == NEW_FORMAT);
        return mode == FOLDER_ARCHIVE ? folder_archives_->OpenFolderArchiveData(name)
                                      : location_->CreateArchiveData(name);
    }

    std::unique_ptr<ArchiveData> OpenData(const String& name, uint32_t mode) {
        return folder_archives_ ? OpenBesideFolderArchives(name, mode) : OpenPlain(name, mode);
    }

    std::unique_ptr<ArchiveData> OpenPlain(const String& name, uint32_t mode) {
        if (mode & 1) throw Error(Messages::StreamModeNotSupported, mode);
        const bool is_always_new = location_->GetTraits()->SupportsOnlyNewFormat();
        if (is_always_new && !location_->GetBackupOptions().IsNewFormat)
            throw Error(Messages::OperationNotSupported);
        SetNewFormat(is_always_new || Backup::Utils::HasQxfxExtension(name));
        return location_->OpenArchiveData(name);
    }

    std::unique_ptr<ArchiveData> OpenBesideFolderArchives(String name, uint32_t mode) {
        const bool is_always_new = location_->GetTraits()->IsNewFormatLocation();
        if (!is_always_new && !DoesFileExist(*GetRoot(), name))
            name = folder_archives_->ResolveStreamName(name);

        const CreationMode format = is_always_new ? NEW_FORMAT : FindFormat(name);
        if (format == FOLDER_ARCHIVE) return folder_archives_->OpenFolderArchiveData(name);
        SetNewFormat(format == NEW_FORMAT);
        if (format == OLD_FORMAT && mode & 1) name = folder_archives_->ResolveStreamName(name);
        return location_->OpenArchiveData(name);
    }

    // How the stream was created, as its volume header tells. Others may have the rest locked.
    CreationMode FindFormat(const String& name) const {
        if (Backup::Utils::HasQxfxExtension(name)) return NEW_FORMAT;
        backupmedia::ArchiveVolumeInfo volume;
        const auto read = [&] {
            return backupmedia::GetArchiveVolumeInfo(*GetRoot(), name, volume);
        };
        Error error = read();
        // Where a bad sector has taken the header, another copy of the stream may serve. But a
        // share may only have been away for a moment.
        if (error.FindByCode(Messages::CannotReadFile.code)) {
            Common::Sleep(1000);
            error = read();
        }
        if (volume.Format != 0)
            return volume.State == backupmedia::VolumeState::Flagged ? FOLDER_ARCHIVE : OLD_FORMAT;
        if (!error.FindByCode(Messages::FileCorrupted.code) &&
            !error.FindByCode(Messages::EndOfFile.code) &&
            !error.FindByCode(Messages::CannotReadFile.code))
            throw error;
        Common::TraceErrorAtLevel1(error);
        return NEW_FORMAT;
    }

    const std::shared_ptr<BackupLocation> location_;
    const std::shared_ptr<FolderArchives> folder_archives_;  // null where there are none
    const StreamWriteSettings settings_;
};

}  // namespace

std::unique_ptr<BackupStreamAccessor> CreateLocationStreamAccessor(
    std::shared_ptr<BackupLocation> location, const StreamWriteSettings& settings) {
    return std::make_unique<LocationStreamAccessor>(std::move(location), settings);
}

}  // namespace VizOdiziv
