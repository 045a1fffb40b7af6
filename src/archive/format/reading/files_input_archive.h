#pragma once

#include <unordered_map>

#include "archive/format/reading/input_item.h"
#include "archive/format/reading/links.h"
#include "archive/format/reading/session_loading.h"

namespace ArchiveApi {

// An archive that is read from its two files. It shows them as they were when it was opened,
// however they grow.
class RiFilesInputArchive final : public InputArchive {
public:
    // Without a data file, items have only what lies in the metadata. The files outlive this
    // object. What the sessions say of the options is written into them.
    RiFilesInputArchive(Common::ri_file& metadata, Common::ri_file* data,
                        std::shared_ptr<ArchiveOptions> options);

    InputStreamManager* GetInputDataStreamManager() override { return data_ ? &*data_ : nullptr; }
    void CheckLastSessionData() override;
    void CheckLastSession(bool force) override;
    PreloadSessionResult GetPreloadSessionResult() override { return result_; }
    uint64_t GetLastItemId() override { return total_ ? total_->GetLastItemId() : 0; }
    uint64_t GetLastCompleteItemId() override { return preloader_.GetLastCompleteItemId(); }

    std::shared_ptr<InputItem> GetRoot() { return GetItem(ITEM_ID_ROOT, ITEM_ID_MAX, nullptr); }
    std::shared_ptr<InputItem> FindOpenItem(uint64_t id) override;
    std::shared_ptr<InputItem> GetItemAt(uint64_t id, UnitPosition position) override;
    std::shared_ptr<InputItem> GetItem(uint64_t id, uint64_t parent_id,
                                       std::unique_ptr<InputStream> record) override;
    std::shared_ptr<InputItem> GetLinkedItem(uint16_t kind, uint64_t id) override;
    std::shared_ptr<InputItem> GetRootLinkedItem(uint64_t id) override;
    void ReleaseItem(uint64_t id) override;
    void VisitItemsWithDigests(const ItemVisitor& visit) override {
        if (total_) total_->VisitItemsWithDigests(visit);
    }
    std::shared_ptr<ItemIdEnumerator> EnumItemIdSet(uint64_t id) override;

    LinkHelper& GetLinkHelper() override { return link_helper_; }
    InvalidateItemsSupp& GetInvalidateItemsSupp() override { return invalidation_; }
    void SetOutputInvalidateItemsSupp(InvalidateItemsSupp* output) override {
        invalidation_.SetOutput(output);
    }
    std::shared_ptr<InputArchiveItemEnumerator> EnumLinkedFromItems(uint64_t id,
                                                                    uint64_t largest_id,
                                                                    bool skip_invalidated) override;
    std::shared_ptr<InputArchiveItemEnumerator> EnumLinkedToItems(uint64_t id,
                                                                  bool skip_invalidated) override;

    // The version that decides what a valid unit must have. It is only raised while nobody reads.
    uint16_t GetArchiveVersion() const { return metadata_.GetVersion(); }
    void RaiseArchiveVersion(uint16_t version);

    const MetadataEnd& GetMetadataEnd() override { return preloader_.GetMetadataEnd(); }
    uint64_t GetDataSize(uint32_t type) override {
        return total_ ? total_->GetDataCounter(type) : 0;
    }

    SliceSizes GetSliceSizes(uint64_t slice_id) override {
        return total_ ? total_->GetSliceSizes(slice_id) : SliceSizes();
    }
    uint64_t GetNextSliceId(uint64_t slice_id) override;
    uint64_t GetPrevSliceId(uint64_t slice_id) override;
    std::shared_ptr<SharedValues> GetDeduplicationStorage() override { return values_; }
    std::recursive_mutex& GetMutex() override { return mutex_; }
    std::weak_ptr<void> GetLifetime() override { return lifetime_; }

private:
    void Check(bool use_data);
    void ListSlices();
    const LinkTable& GetLinks();

    const std::shared_ptr<ArchiveOptions> options_;
    std::recursive_mutex mutex_;  // of the items and what they share

    InputStreamManager metadata_;
    std::optional<InputStreamManager> data_;
    SessionPreloader preloader_;
    std::unique_ptr<InputSession> total_;  // all sessions in one; null when there are none
    PreloadSessionResult result_ = SF_EMPTY;
    std::shared_ptr<SharedValues> values_;
    InputInvalidateSupp invalidation_;
    std::optional<LinkTable> links_;  // once somebody has asked for them
    InputLinkHelper link_helper_{*this};
    std::vector<uint64_t> slice_ids_;  // sorted
    std::unordered_map<uint64_t, std::weak_ptr<InputItem>> open_items_;
    const std::shared_ptr<void> lifetime_ = std::make_shared<char>();
};

}  // namespace ArchiveApi
