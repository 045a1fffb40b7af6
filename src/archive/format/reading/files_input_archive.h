#pragma once

#include <unordered_map>

#include "archive/format/reading/input_item.h"
#include "archive/format/reading/links.h"
#include "archive/format/reading/session_loading.h"

namespace ArchiveApi {

// An archive that is read from its two files. It shows them as they were when it was opened,
// however they grow.
class RiFilesInputArchive {
public:
    // Without a data file, items have only what lies in the metadata. The files outlive this
    // object. What the sessions say of the options is written into them.
    RiFilesInputArchive(Common::ri_file& metadata, Common::ri_file* data,
                        std::shared_ptr<ArchiveOptions> options);

    InputStreamManager* GetInputDataStreamManager() { return data_ ? &*data_ : nullptr; }
    // These leave out what a crash has taken from the last session: see lost_data_check.h. The
    // first is for a session with SF_FINISHED, the other for SF_BROKEN and SF_INTERRUPTED. For the
    // latter it reads the data only with `force`; else the size of the file has to tell.
    void CheckLastSessionData();
    void CheckLastSession(bool force);
    PreloadSessionResult GetPreloadSessionResult() const { return result_; }
    uint64_t GetLastItemId() const { return total_ ? total_->GetLastItemId() : 0; }
    // Of the session before the last one.
    uint64_t GetLastCompleteItemId() const { return preloader_.GetLastCompleteItemId(); }

    // An item is shared while somebody holds it.
    std::shared_ptr<InputItem> GetRoot() { return GetItem(ITEM_ID_ROOT); }
    std::shared_ptr<InputItem> FindOpenItem(uint64_t id);
    std::shared_ptr<InputItem> GetItemAt(uint64_t id, UnitPosition position);
    // Without a record, an item that is not open yet has no attributes.
    std::shared_ptr<InputItem> GetItem(uint64_t id, uint64_t parent_id = ITEM_ID_MAX,
                                       std::unique_ptr<InputStream> record = {});
    std::shared_ptr<InputItem> GetLinkedItem(uint16_t kind, uint64_t id);
    std::shared_ptr<InputItem> GetRootLinkedItem(uint64_t id);
    void ReleaseItem(uint64_t id);
    // The children of all items, in the order of their records, also those that were deleted.
    void VisitLists(const std::function<void(ItemList list)>& visit) {
        if (total_) total_->VisitLists(visit);
    }
    // The bytes of an item's record, which stands here behind its length; or only the first ones.
    // Throws MetadataReadError where there is none.
    std::vector<uint8_t> ReadRecord(UnitPosition position, uint32_t size = 0);
    // The item that has the non-resident attributes of this one, whose record lies here.
    std::optional<InputSession::LinkTarget> FindPrototype(uint64_t id,
                                                          UnitPosition position) const {
        return total_->ResolveLink(LINK_PROTOTYPE, position.unit_offset, id);
    }
    // The children of an item of the last session that only the paths of others tell.
    std::shared_ptr<ItemIdEnumerator> EnumItemIdSet(uint64_t id);

    LinkHelper& GetLinkHelper() { return link_helper_; }
    InvalidateItemsSupp& GetInvalidateItemsSupp() { return invalidation_; }
    void SetOutputInvalidateItemsSupp(InvalidateItemsSupp* output) {
        invalidation_.SetOutput(output);
    }
    // Those of kind LINK_VERSION.
    const LinkTable& GetLinks();
    std::shared_ptr<InputArchiveItemEnumerator> EnumLinkedFromItems(uint64_t id,
                                                                    uint64_t largest_id,
                                                                    bool skip_invalidated);
    std::shared_ptr<InputArchiveItemEnumerator> EnumLinkedToItems(uint64_t id,
                                                                  bool skip_invalidated);

    // The version that decides what a valid unit must have. It is only raised while nobody reads.
    uint16_t GetArchiveVersion() const { return metadata_.GetVersion(); }
    void RaiseArchiveVersion(uint16_t version);

    // Unless all of the metadata could be read from the disk.
    Common::Error GetBadSectorError() { return metadata_.GetBadSectorError(); }
    // Where the next session goes, and how.
    const MetadataEnd& GetMetadataEnd() const { return preloader_.GetMetadataEnd(); }
    // By DataType, or kDataEnd.
    uint64_t GetDataSize(uint32_t type) const { return total_ ? total_->GetDataCounter(type) : 0; }

    SliceSizes GetSliceSizes(uint64_t slice_id) const {
        return total_ ? total_->GetSliceSizes(slice_id) : SliceSizes();
    }
    uint64_t GetNextSliceId(uint64_t slice_id) const;  // ITEM_ID_MAX behind the last
    uint64_t GetPrevSliceId(uint64_t slice_id) const;  // 0 before the first
    std::shared_ptr<SharedValues> GetDeduplicationStorage() const { return values_; }
    std::recursive_mutex& GetMutex() { return mutex_; }
    // Expires with the archive: items may be dropped later.
    std::weak_ptr<void> GetLifetime() const { return lifetime_; }

private:
    void Check(bool use_data);
    void ListSlices();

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
