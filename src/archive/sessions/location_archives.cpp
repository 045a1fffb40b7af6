#include "archive/sessions/location_archives.h"

#include "archive/places/locations/open_place.h"
#include "archive/places/locations/opened_archive.h"
#include "archive/storages/archive2/archive2_storage.h"
#include "archive/storages/choose_storage.h"
#include "core/common/find_component.h"

namespace VizOdiziv {
namespace {

using ArchiveManagement::BackupApiFacade;
using Common::String;

// Deletes an archive whose streams are files of the location.
void DeleteArchiveStreams(ArchivePlace& place, const String& name) {
    const std::shared_ptr<ArchivePlace> borrowed(std::shared_ptr<void>(), &place);
    OpenArchive2Storage(name, borrowed, MODE_MODIFY | MODE_FLAG_NEW_FORMAT, {})
        .Writer->DeleteArchive();
}

class RawArchiveAccessOverComponents final : public RawArchiveAccessEnvironment {
public:
    RawArchiveAccessOverComponents(Core::ComponentContainer& components,
                                   std::shared_ptr<StorageFactory> storage_factory,
                                   std::shared_ptr<MessengerFactory> messenger_factory,
                                   LockMode lock_mode)
        : components_(components),
          facade_(Common::GetComponent<BackupApiFacade>(components,
                                                        ArchiveManagement::kArchiveBrowserId,
                                                        ArchiveManagement::kArchiveManagerVersion)),
          storage_factory_(CreateCompositeStorageFactory(CreateStandardStorageFactory(),
                                                         std::move(storage_factory))),
          messenger_factory_(std::move(messenger_factory)),
          lock_mode_(lock_mode) {}

    std::unique_ptr<ArchivePlaceAccessStrategy> CreateArchivePlaceAccessStrategy(
        const String& place_uri, const Common::Credentials& credentials) override {
        const auto names = std::make_shared<ArchiveNameResolver>();
        return MakeStrategy(
            names, CreateArchivePlaceOverBackupLocationAccessorFactory(
                       facade_, place_uri, credentials, MakeLocks(names, place_uri, credentials),
                       messenger_factory_, DeleteArchiveStreams));
    }

    std::unique_ptr<ArchivePlaceAccessStrategy> CreateArchivePlaceAccessStrategy(
        const std::shared_ptr<Backup::Impl::ArchiveData>& data, bool exists) override {
        const auto names = std::make_shared<ArchiveNameResolver>();
        auto locks =
            MakeLocks(names, GetArchiveDataLocationPath(*data), GetArchiveDataCredentials(*data));
        return MakeStrategy(names, CreateArchivePlaceOverArchiveDataAccessorFactory(
                                       data, exists, std::move(locks), DeleteArchiveStreams));
    }

    BackupApiFacade& GetBackupApiFacade() override { return facade_; }

private:
    std::shared_ptr<AppArchiveLockFactory> MakeLocks(
        const std::shared_ptr<ArchiveNameResolver>& names, const String& place_uri,
        const Common::Credentials& credentials) const {
        return CreateArchiveLockFactory(lock_mode_, components_, names, place_uri, credentials);
    }
    std::unique_ptr<ArchivePlaceAccessStrategy> MakeStrategy(
        const std::shared_ptr<ArchiveNameResolver>& names,
        std::shared_ptr<ArchivePlaceAccessorFactory> places) const {
        return std::make_unique<ArchivePlaceAccessStrategy>(std::move(places), storage_factory_,
                                                            names);
    }

    Core::ComponentContainer& components_;
    BackupApiFacade& facade_;
    const std::shared_ptr<StorageFactory> storage_factory_;
    const std::shared_ptr<MessengerFactory> messenger_factory_;
    const LockMode lock_mode_;
};

}  // namespace

std::shared_ptr<RawArchiveAccessEnvironment> CreateRawArchiveAccessOverComponents(
    Core::ComponentContainer& components, std::shared_ptr<StorageFactory> storage_factory,
    std::shared_ptr<MessengerFactory> messenger_factory, LockMode lock_mode) {
    return std::make_shared<RawArchiveAccessOverComponents>(
        components, std::move(storage_factory), std::move(messenger_factory), lock_mode);
}

}  // namespace VizOdiziv
