/*
 * Opens a ranked SQLite storage for reading and gives what lies below an instance the instance's
 * backup time. The factory makes the storage, and its reader wraps the root in decorators that go
 * down by levels: ShowBackup handles the children of the root, and ShowInstance the children of
 * those that are sessions. Items of other kinds pass through these two unchanged.
 */
#include "archive/storages/applications/cpanel_storage.h"

#include "archive/items/readers/item_reader_decorators.h"
#include "archive/places/messages.h"
#include "archive/storages/ranked/sqlite_ranked_storage.h"
#include "core/common/messages.h"

namespace VizOdiziv {
namespace {

constexpr uint32_t kInstanceItemType = 4;  // one installation of the application

std::shared_ptr<ItemReader> ShowInstance(std::shared_ptr<ItemReader> item) {
    // Taken as a copy before the item is moved into the decorator, since that call needs the
    // backup time as well.
    const ItemUid uid = item->GetUid();
    if (uid.ItemType != kInstanceItemType) return item;
    return CreateBackupTimeItemReaderDecorator(std::move(item), uid.BackupTime);
}

std::shared_ptr<ItemReader> ShowBackup(std::shared_ptr<ItemReader> item) {
    if (!IsSessionItemUid(item->GetUid())) return item;
    return std::make_shared<ChildrenDecoratingItemReader>(std::move(item), ShowInstance);
}

// Whatever else a storage can do is left out: the agent's backup that holds this one is deleted and
// checked as a whole.
class CPanelStorageReader final : public ItemStorageReader {
public:
    explicit CPanelStorageReader(std::shared_ptr<ItemStorageReader> reader)
        : reader_(std::move(reader)) {}

    std::shared_ptr<ItemReader> OpenRoot(const std::shared_ptr<LinkResolver>& resolver) override {
        auto root = reader_->OpenRoot(resolver);
        // A null root is passed on and not wrapped, so the caller can still tell that there is
        // none.
        if (!root) return nullptr;
        return CreateUidBasedPropertiesItemReaderDecorator(
            std::make_shared<ChildrenDecoratingItemReader>(std::move(root), ShowBackup));
    }

    std::optional<uint32_t> GetArchiveVersion(
        const std::shared_ptr<LinkResolver>& resolver) override {
        return reader_->GetArchiveVersion(resolver);
    }

private:
    const std::shared_ptr<ItemStorageReader> reader_;
};

class CPanelStorageFactory final : public StorageFactory {
public:
    std::vector<ItemStorage> Create(const std::shared_ptr<ArchivePlace>& place,
                                    const Common::String&, uint32_t mode,
                                    const ArchiveOpenParameters& parameters) override {
        // The mode is checked before the storage is opened, so a refused one touches nothing at
        // the place.
        if (!IsReadMode(mode)) throw Common::Error(Messages::ArchiveReadOnly);
        auto reader = OpenSqliteRankedStorage(place, mode, parameters).Reader;
        if (!reader) throw Common::Error(Messages::OptionalIsNull);
        return {{u"", std::make_shared<CPanelStorageReader>(std::move(reader)), nullptr, {}}};
    }
};

}  // namespace

std::shared_ptr<StorageFactory> CreateCPanelStorageFactory() {
    return std::make_shared<CPanelStorageFactory>();
}

}  // namespace VizOdiziv
