#include "archive/storages/ranked/bunch_provider.h"

#include "core/common/exception.h"

namespace VizOdiziv {

BunchProvider::BunchProvider(std::shared_ptr<ArchivePlace> place,
                             std::shared_ptr<Data::Sqlite::Vfs> read_vfs,
                             Data::Database main_database,
                             std::shared_ptr<FileMirroringEngine> engine)
    : place_(std::move(place)),
      read_vfs_(std::move(read_vfs)),
      main_database_(std::move(main_database)),
      engine_(std::move(engine)) {}

BunchAccess BunchProvider::GetBunch(uint64_t bunch) {
    std::optional<BunchAccess> removed;  // its databases are closed without the lock
    const std::lock_guard lock(mutex_);
    const auto writable = writable_bunches_.find(bunch);
    if (writable != writable_bunches_.end()) return writable->second;
    if (const BunchAccess* const known = bunches_.Find(bunch)) return *known;

    const BunchAccess access{
        std::make_shared<RankedDatabaseProvider>(read_vfs_, bunch, main_database_),
        CreateMultiFilePositionalReader(place_, bunch)};
    removed = bunches_.Put(bunch, access);
    return access;
}

// Nothing here takes long: databases and streams are opened when they are used first.
WritableBunchAccess BunchProvider::GetWritableBunch(uint64_t bunch) {
    constexpr size_t kItemsInTransaction = 100;
    const std::lock_guard lock(mutex_);
    const auto known = writable_bunches_.find(bunch);
    if (known != writable_bunches_.end()) return known->second;

    Common::CheckExpression(engine_ != nullptr, "engine");
    WritableBunchAccess access;
    access.Databases = std::make_shared<RankedDatabaseProvider>(engine_, bunch, main_database_);
    access.BlobReader = CreateMultiFilePositionalReader(place_, bunch);
    access.ItemsBuffer = std::make_shared<VizOdiziv::ItemsBuffer>(access.Databases->GetConnection(),
                                                                  kItemsInTransaction);
    access.BlobWriter = CreateMultiFilePositionalWriter(place_, bunch);
    return writable_bunches_.emplace(bunch, access).first->second;
}

void BunchProvider::ReleaseWritableBunch(uint64_t bunch) {
    std::optional<BunchAccess> read;
    std::optional<WritableBunchAccess> written;
    {
        const std::lock_guard lock(mutex_);
        const auto found = writable_bunches_.find(bunch);
        if (found != writable_bunches_.end()) written = found->second;
    }
    // It stays writable until all is done: nobody opens its databases and streams meanwhile.
    if (written) {
        written->ItemsBuffer->Finish();
        written->BlobWriter->Close();
        written->Databases->Close();
    }
    const std::lock_guard lock(mutex_);
    writable_bunches_.erase(bunch);
    if (BunchAccess* const known = bunches_.Find(bunch)) read = std::move(*known);
    bunches_.Erase(bunch, bunch);
}

void BunchProvider::ReleaseAllWritableBunches() {
    std::vector<uint64_t> bunches;
    {
        const std::lock_guard lock(mutex_);
        for (const auto& [bunch, access] : writable_bunches_) bunches.push_back(bunch);
    }
    for (const uint64_t bunch : bunches) ReleaseWritableBunch(bunch);
}

}  // namespace VizOdiziv
