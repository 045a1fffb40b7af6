/*
 * Opens a backup through the agent's ArchiveBrowser at the first call that needs it, and keeps it
 * open for later ones. The public calls take the mutex and then go through GetSlice, which does
 * the opening. The backup's contents are kept as well, while views and volumes are fetched anew.
 */
#include "archive/places/slice_accessor.h"

#include <mutex>

#include "agent/archive_manager.h"
#include "archive/items/open_parameters.h"
#include "core/common/exception.h"
#include "core/common/find_component.h"

namespace VizOdiziv {
namespace {

using namespace ArchiveManagement;
using Common::ThrowIfError;

class SliceAccessorImpl final : public SliceAccessor {
public:
    explicit SliceAccessorImpl(SliceAccessParameters parameters)
        : parameters_(std::move(parameters)) {}

    std::shared_ptr<Common::i_dir> OpenRootDirectory() override {
        const std::lock_guard lock(mutex_);
        std::shared_ptr<Common::i_dir> root;
        ThrowIfError(GetSlice().GetView(root));
        return root;
    }

    std::shared_ptr<BackupContents> GetBackup() override {
        const std::lock_guard lock(mutex_);
        if (!backup_) ThrowIfError(GetSlice().GetBackup(backup_));
        return backup_;
    }

    std::vector<VolumeRecord> GetVolumes() override {
        const std::lock_guard lock(mutex_);
        std::vector<VolumeRecord> volumes;
        ThrowIfError(GetSlice().GetVolumes(volumes));
        return volumes;
    }

private:
    // The caller must hold the mutex, which can't be locked twice. If opening throws and slice_ is
    // still null, the next call tries again.
    BrowsedSlice& GetSlice() {
        if (slice_) return *slice_;
        auto& browser = Common::GetComponent<ArchiveBrowser>(
            *parameters_.Components, kArchiveBrowserId, kArchiveManagerVersion);
        const auto open = GetOpenRealSlice(parameters_.Options) ? &ArchiveBrowser::OpenRealSlice
                                                                : &ArchiveBrowser::OpenSlice;
        const auto& [user_name, password] = parameters_.Credentials;
        ThrowIfError((browser.*open)(parameters_.SliceUri, parameters_.Password,
                                     {user_name, password}, slice_));
        return *slice_;
    }

    // Components is a bare pointer first followed when the slice is opened, so the container has
    // to live until then.
    const SliceAccessParameters parameters_;
    std::mutex mutex_;  // held for each call
    std::unique_ptr<BrowsedSlice> slice_;
    std::shared_ptr<BackupContents> backup_;
};

}  // namespace

// Opens nothing yet: a wrong password shows at the first call.
std::shared_ptr<SliceAccessor> CreateSliceAccessor(SliceAccessParameters parameters) {
    return std::make_shared<SliceAccessorImpl>(std::move(parameters));
}

}  // namespace VizOdiziv
