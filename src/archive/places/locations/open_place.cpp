#include "archive/places/locations/open_place.h"

#include "archive/items/open_parameters.h"
#include "archive/places/locations/error_callbacks.h"
#include "archive/places/locations/location_settings.h"
#include "archive/places/locations/location_stream_accessor.h"
#include "archive/places/locations/messages.h"
#include "archive/places/locations/opened_archive.h"
#include "archive/places/locations/tape_slices.h"
#include "archive/places/locations/tape_stream_accessor.h"
#include "archive/places/multi_file_place.h"
#include "archive/places/single_file_place.h"
#include "archive/places/thread_safe_streams.h"
#include "core/uri/uri.h"
#include "io/paths/location_uri.h"

namespace VizOdiziv {
namespace {

using ArchiveManagement::RealArchiveDeleter;
using Backup::BackupLocation;
using Backup::Impl::ArchiveData;
using Common::String;

// ---- What an opened archive tells of its location

bool IsTapeUri(const String& uri) {
    return uri.starts_with(u"atis:/tape") || uri.starts_with(u"atis:///tape") ||
           uri.starts_with(u"avfs:/tape");
}

bool IsBspUri(const String& uri) { return !uri.empty() && Common::Uri(uri).GetScheme() == u"bsp"; }

class LocationTraitsAware final : public ArchivePlaceDelegate {
public:
    LocationTraitsAware(std::shared_ptr<ArchivePlace> place,
                        std::shared_ptr<BackupLocation> location)
        : ArchivePlaceDelegate(std::move(place)), location_(std::move(location)) {}

    std::shared_ptr<Backup::LocationTraits> GetLocationTraits() override {
        return location_->GetTraits();
    }
    bool IsCloudOrTapeLocation() override {
        const String uri = place_->GetUri();
        return IsQuorvanCloudUri(uri) || IsTapeUri(uri) ||
               (IsBspUri(uri) && GetLocationTraits()->IsTape()) ||
               location_->GetBackupOptions().IsCloudOrTape;
    }
    bool GetLocationOptionFlag() override { return location_->GetBackupOptions().OptionFlag; }
    uint64_t GetLocationOptionValue() override { return location_->GetBackupOptions().OptionValue; }

private:
    const std::shared_ptr<BackupLocation> location_;
};

// ---- Opening

void CheckOptions(const ArchiveOpenParameters& parameters, uint32_t mode,
                  Backup::LocationTraits& traits) {
    const bool is_synthetic = !IsReadMode(mode) && parameters.WriteOptions &&
                              parameters.WriteOptions->CopiesReferencedItems;
    if (is_synthetic && !CanCopyItems(traits))
        throw Common::Error(Messages::NoSyntheticBackupOnTape);
}

std::shared_ptr<ArchiveLock> TakeLock(std::unique_ptr<ArchiveLock> lock, uint32_t mode,
                                      const std::shared_ptr<Canceller>& canceller) {
    auto waiting = CreateArchiveSpinLock(std::move(lock), canceller);
    waiting->Lock(IsReadMode(mode) ? READ_LOCK : WRITE_LOCK);
    return waiting;
}

struct Opened {
    std::shared_ptr<BackupLocation> Location;
    std::shared_ptr<ArchiveLock> Lock;
    std::shared_ptr<BackupStreamAccessor> Streams = {};
    std::shared_ptr<AppArchiveData> Data = {};
    std::shared_ptr<TapeSliceEnumerator> Slices = {};  // null but on tape
};

std::unique_ptr<ArchivePlace> ChoosePlace(const Opened& opened, const String& name, uint32_t mode,
                                          const StorageRemover& remover,
                                          const std::shared_ptr<Canceller>& canceller) {
    const auto traits = opened.Location->GetTraits();
    const bool is_new_format_location = traits->IsNewFormatLocation();
    std::unique_ptr<ArchivePlace> place;
    if (is_new_format_location || HasOpenModeFlag(mode))
        place = CreateRawStreamArchivePlace(opened.Data, opened.Streams, opened.Slices, opened.Lock,
                                            mode, is_new_format_location, remover);
    else if (opened.Slices)
        place = CreateSingleStreamArchivePlace(opened.Location, opened.Data, opened.Lock, mode,
                                               opened.Streams->GetUri(), opened.Slices);
    else
        place = CreateMappingArchivePlace(opened.Data, name, opened.Streams, opened.Lock, mode,
                                          canceller);
    return std::make_unique<LocationTraitsAware>(std::move(place), opened.Location);
}

class ArchivePlaceOverBackupLocationAccessor final : public ArchivePlaceAccessor,
                                                     public ArchivePlaceAccessorFactory {
public:
    ArchivePlaceOverBackupLocationAccessor(ArchiveManagement::BackupApiFacade& archive_manager,
                                           const String& place_uri,
                                           const Common::Credentials& credentials,
                                           std::shared_ptr<AppArchiveLockFactory> lock_factory,
                                           std::shared_ptr<MessengerFactory> messenger_factory,
                                           StorageRemover remover)
        : archive_manager_(archive_manager),
          place_uri_(place_uri),
          credentials_(credentials),
          lock_factory_(std::move(lock_factory)),
          messenger_factory_(std::move(messenger_factory)),
          remover_(std::move(remover)) {}

    std::unique_ptr<ArchivePlaceAccessor> CreateAccessor() override {
        return std::make_unique<ArchivePlaceOverBackupLocationAccessor>(*this);
    }

    std::unique_ptr<ArchivePlace> Open(
        const String& name, uint32_t mode, const ArchiveOpenParameters& parameters,
        const std::shared_ptr<Canceller>& canceller,
        const std::shared_ptr<RealArchiveDeleter>& deleter) override {
        if (parameters.OpenFlag) mode |= MODE_FLAG_NEW_FORMAT;
        const bool is_read = IsReadMode(mode);
        const std::shared_ptr<BackupLocation> location = archive_manager_.OpenLocation(
            place_uri_, credentials_,
            ConvertSessionOptions(parameters, is_read, HasOpenModeFlag(mode),
                                  archive_manager_.CreateBackupOptions()),
            CreateOperationSettings(parameters, is_read),
            messenger_factory_->CreateMessenger(archive_manager_, deleter));
        CheckOptions(parameters, mode, *location->GetTraits());

        Opened opened{location, TakeLock(lock_factory_->CreateLock(name), mode, canceller)};
        const StreamWriteSettings settings = MakeStreamWriteSettings(parameters, *location);
        if (const auto tape = Backup::GetInterface<Backup::MultiFullArchiveFactory>(*location))
            OpenTape(opened, tape, settings, name, mode, parameters);
        else
            OpenFiles(opened, settings, name, parameters);
        return ChoosePlace(opened, name, mode, remover_, canceller);
    }

private:
    static void OpenFiles(Opened& opened, const StreamWriteSettings& settings, const String& name,
                          const ArchiveOpenParameters& parameters) {
        const EnumeratingScope scope(opened.Location.get());
        opened.Streams = CreateThreadSafeBackupStreamAccessor(
            CreateLocationStreamAccessor(opened.Location, settings));
        opened.Data = OpenAppArchiveData(name, opened.Streams, parameters.OpenFlag);
        if (opened.Location->GetTraits()->IsTape())
            opened.Slices = CreateTapeSliceEnumerator(
                *opened.Location,
                parameters.ReadOptions ? parameters.ReadOptions->Password : String());
    }

    static void OpenTape(Opened& opened, std::shared_ptr<Backup::MultiFullArchiveFactory> tape,
                         const StreamWriteSettings& settings, const String& name, uint32_t mode,
                         const ArchiveOpenParameters& parameters) {
        opened.Streams = CreateThreadSafeBackupStreamAccessor(
            CreateTapeStreamAccessor(opened.Location, std::move(tape), settings, name, parameters));
        opened.Slices = CreateTapeSliceEnumerator(*opened.Location, {});
        const bool exists = !IsOpenMode3(mode) && (IsReadMode(mode) || IsModifyMode(mode) ||
                                                   opened.Streams->DoesStreamExist(name));
        opened.Data = exists ? CreateExistingArchiveDataOverStreamAccessor(opened.Streams, name)
                             : CreateNewArchiveDataOverStreamAccessor(opened.Streams, name,
                                                                      HasOpenModeFlag(mode));
    }

    ArchiveManagement::BackupApiFacade& archive_manager_;
    const String place_uri_;
    const Common::Credentials credentials_;
    const std::shared_ptr<AppArchiveLockFactory> lock_factory_;
    const std::shared_ptr<MessengerFactory> messenger_factory_;
    const StorageRemover remover_;
};

class ArchivePlaceOverArchiveDataAccessor final : public ArchivePlaceAccessor,
                                                  public ArchivePlaceAccessorFactory {
public:
    ArchivePlaceOverArchiveDataAccessor(std::shared_ptr<ArchiveData> data, bool exists,
                                        std::shared_ptr<AppArchiveLockFactory> lock_factory,
                                        StorageRemover remover)
        : data_(std::move(data)),
          exists_(exists),
          lock_factory_(std::move(lock_factory)),
          remover_(std::move(remover)) {}

    std::unique_ptr<ArchivePlaceAccessor> CreateAccessor() override {
        return std::make_unique<ArchivePlaceOverArchiveDataAccessor>(*this);
    }

    std::unique_ptr<ArchivePlace> Open(const String& name, uint32_t mode,
                                       const ArchiveOpenParameters& parameters,
                                       const std::shared_ptr<Canceller>& canceller,
                                       const std::shared_ptr<RealArchiveDeleter>&) override {
        if (data_->IsNewFormatArchive()) mode |= MODE_FLAG_NEW_FORMAT;
        std::shared_ptr<BackupLocation> location = data_->GetLocation();
        if (const auto provider = Backup::GetInterface<Backup::FolderArchivesProvider>(*location))
            if (auto archives = provider->GetFolderArchives()) location = std::move(archives);
        const auto holder = data_->GetCallbackHolder();
        if (IsModifyMode(mode) && holder)
            holder->SetCallback(CreateBreakOnDiskFull(holder->GetCallback()));

        const auto traits = location->GetTraits();
        CheckOptions(parameters, mode, *traits);
        const StreamWriteSettings settings = MakeStreamWriteSettings(parameters, *location);
        const String archive_name = GetArchiveNameOfArchiveData(*data_, name);
        Opened opened{location, TakeLock(lock_factory_->CreateLock(archive_name), mode, canceller)};
        // A tape is begun anew where the session says so.
        const bool exists =
            exists_ && (!traits->IsTape() || HasOpenModeFlag(mode) || !IsOpenMode3(mode));
        opened.Data = CreateArchiveDataOverBackupArchiveData(data_, exists, settings);
        const auto tape = traits->IsTape()
                              ? Backup::GetInterface<Backup::MultiFullArchiveFactory>(*location)
                              : nullptr;
        opened.Streams = CreateThreadSafeBackupStreamAccessor(
            tape ? CreateTapeStreamAccessor(location, tape, settings, data_->GetName(), parameters)
                 : CreateLocationStreamAccessor(location, settings));
        if (traits->IsTape()) opened.Slices = CreateTapeSliceEnumerator(*location, {});
        return ChoosePlace(opened, archive_name, mode, remover_, canceller);
    }

private:
    const std::shared_ptr<ArchiveData> data_;
    const bool exists_;
    const std::shared_ptr<AppArchiveLockFactory> lock_factory_;
    const StorageRemover remover_;
};

}  // namespace

bool CanCopyItems(Backup::LocationTraits& traits) {
    return !traits.IsTape() && !traits.IsNewFormatLocation();
}

std::shared_ptr<ArchivePlaceAccessorFactory> CreateArchivePlaceOverBackupLocationAccessorFactory(
    ArchiveManagement::BackupApiFacade& archive_manager, const String& place_uri,
    const Common::Credentials& credentials, std::shared_ptr<AppArchiveLockFactory> lock_factory,
    std::shared_ptr<MessengerFactory> messenger_factory, StorageRemover remover) {
    return std::make_shared<ArchivePlaceOverBackupLocationAccessor>(
        archive_manager, place_uri, credentials, std::move(lock_factory),
        std::move(messenger_factory), std::move(remover));
}

std::shared_ptr<ArchivePlaceAccessorFactory> CreateArchivePlaceOverArchiveDataAccessorFactory(
    std::shared_ptr<ArchiveData> data, bool exists,
    std::shared_ptr<AppArchiveLockFactory> lock_factory, StorageRemover remover) {
    return std::make_shared<ArchivePlaceOverArchiveDataAccessor>(
        std::move(data), exists, std::move(lock_factory), std::move(remover));
}

}  // namespace VizOdiziv
