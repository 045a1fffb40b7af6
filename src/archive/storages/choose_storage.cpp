#include "archive/storages/choose_storage.h"

#include <algorithm>

#include "archive/storages/archive2/archive2_storage.h"
#include "archive/storages/incremental/incremental_storage.h"
#include "archive/storages/ranked/sqlite_ranked_storage.h"
#include "io/paths/location_uri.h"

namespace VizOdiziv {
namespace {

class StandardStorageFactory final : public StorageFactory {
public:
    std::vector<ItemStorage> Create(const std::shared_ptr<ArchivePlace>& place,
                                    const Common::String& archive_name, uint32_t mode,
                                    const ArchiveOpenParameters& parameters) override {
        if (parameters.OpenFlag) OpenArchive3Storage();  // throws: that is a "*.qxfx"
        if (HasOpenModeFlag(mode) || IsQuorvanCloudUri(place->GetUri()))
            return {OpenArchive2Storage(archive_name, place, mode, parameters)};
        return {OpenSqliteRankedStorage(place, mode, parameters),
                OpenIncrementalStorage(place, mode, parameters)};
    }
};

class CompositeStorageFactory final : public StorageFactory {
public:
    CompositeStorageFactory(std::shared_ptr<StorageFactory> first,
                            std::shared_ptr<StorageFactory> second)
        : first_(std::move(first)), second_(std::move(second)) {}

    std::vector<ItemStorage> Create(const std::shared_ptr<ArchivePlace>& place,
                                    const Common::String& archive_name, uint32_t mode,
                                    const ArchiveOpenParameters& parameters) override {
        auto storages = first_->Create(place, archive_name, mode, parameters);
        for (ItemStorage& storage : second_->Create(place, archive_name, mode, parameters))
            if (std::ranges::find(storages, storage.Name, &ItemStorage::Name) == storages.end())
                storages.push_back(std::move(storage));
        return storages;
    }

private:
    const std::shared_ptr<StorageFactory> first_, second_;
};

}  // namespace

std::shared_ptr<StorageFactory> CreateStandardStorageFactory() {
    return std::make_shared<StandardStorageFactory>();
}

std::shared_ptr<StorageFactory> CreateCompositeStorageFactory(
    std::shared_ptr<StorageFactory> first, std::shared_ptr<StorageFactory> second) {
    return std::make_shared<CompositeStorageFactory>(std::move(first), std::move(second));
}

}  // namespace VizOdiziv
