/*
 * Judges by an item's properties whether a backup failed, and acts on the answer. IsItemDirty
 * looks at one item; IsSessionVisible adds the test for missing session information and weighs
 * both against a mask. The decorators carry a decision down to the children, level by level.
 * TryRemoveFailedBackups uses the same test with the mask turned round, so hiding and removing
 * follow one rule.
 */
#include "archive/storages/failed_backups.h"

#include "archive/items/archive_session_info.h"
#include "archive/items/backup_properties.h"
#include "archive/items/open_parameters.h"
#include "archive/items/readers/item_reader_decorators.h"
#include "archive/items/readers/reference_resolver.h"
#include "archive/storages/messages.h"
#include "core/common/tracing.h"

namespace VizOdiziv {
namespace {

constexpr char kItemRecovered[] = "ItemRecovered";

bool IsSessionWithoutInfo(const ItemReader& item) {
    return IsSessionItemUid(item.GetUid()) && !HasArchiveSessionInfo(item);
}

class UnreadableBackupItemReader final : public ItemReaderDelegate {
public:
    using ItemReaderDelegate::ItemReaderDelegate;

    std::vector<uint32_t> GetPropertyRanks() const override { return {}; }
    bool HasProperties(uint32_t) const override { return false; }
};

class AlwaysCleanItemReader final : public ChildrenDecoratingItemReader {
public:
    // The factory is also what decorates the children, so the clean state reaches each level
    // below.
    explicit AlwaysCleanItemReader(std::shared_ptr<ItemReader> item)
        : ChildrenDecoratingItemReader(std::move(item), CreateAlwaysCleanItemReader) {}

    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        reader_->ReadProperties(rank, properties);
        if (rank == GetRank()) properties[kItemDirtyStateProperty] = false;
    }
};

class DirtyChildrenFilteringItemReader final : public ChildrenDecoratingItemReader {
public:
    // The item itself is not tested, so the caller must know that it is complete.
    explicit DirtyChildrenFilteringItemReader(std::shared_ptr<ItemReader> item)
        : ChildrenDecoratingItemReader(std::move(item), [](std::shared_ptr<ItemReader> child) {
              return IsItemDirty(*child) ? nullptr
                                         : CreateDirtyChildrenFilteringItemReader(std::move(child));
          }) {}

    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        reader_->ReadProperties(rank, properties);
        if (rank == GetRank() && !properties.contains(kItemDirtyStateProperty))
            properties[kItemRecovered] = true;
    }
};

}  // namespace

bool IsItemDirty(const ItemReader& item) {
    PropertyTree properties;
    if (!TryReadItemProperties(item, item.GetRank(), properties)) return true;
    return FindTreeProperty<bool>(properties, kItemDirtyStateProperty)
        .value_or(!properties.contains(kTotalSizeProperty));
}

std::optional<bool> IsSessionVisible(const ItemReader& backup,
                                     std::optional<uint32_t> shown_mask) try {
    if (!shown_mask) return true;
    const bool is_dirty = IsItemDirty(backup);  // throws for a damaged one, even if all are shown
    // Each flag lifts one of the two tests. With FAILED_DIRTY an unfinished backup passes the
    // first, but it still needs session information unless FAILED_WITHOUT_INFO is set too.
    return (*shown_mask & FAILED_DIRTY || !is_dirty) &&
           (*shown_mask & FAILED_WITHOUT_INFO || !IsSessionWithoutInfo(backup));
} catch (const Common::Error& error) {
    Common::TraceErrorAtLevel3(error);
    return {};
}

std::shared_ptr<ItemReader> CreateUnreadableBackupItemReader(std::shared_ptr<ItemReader> backup) {
    return std::make_shared<UnreadableBackupItemReader>(std::move(backup));
}

std::shared_ptr<ItemReader> CreateAlwaysCleanItemReader(std::shared_ptr<ItemReader> item) {
    return std::make_shared<AlwaysCleanItemReader>(std::move(item));
}

std::shared_ptr<ItemReader> CreateDirtyChildrenFilteringItemReader(
    std::shared_ptr<ItemReader> item) {
    return std::make_shared<DirtyChildrenFilteringItemReader>(std::move(item));
}

void TryRemoveFailedBackups(ItemStorageReader& reader, ItemStorageWriter& writer,
                            const std::shared_ptr<LinkResolver>& resolver, uint32_t removed_mask) {
    try {
        const auto root = reader.OpenRoot(resolver);
        if (!root) return;
        // A plan names backups by their times, and a failed one is often tried again.
        BackupTimes failed, sound;
        for (const auto children = root->GetChildren(); children->IsValid(); children->MoveNext()) {
            const auto backup = children->GetValue();
            // What is not to be removed counts as shown. To remove FAILED_DIRTY the other bits are
            // set, so just unfinished backups give false. One that can't be read gives an empty
            // answer, goes among the sound ones and is kept.
            const bool is_removed = IsSessionVisible(*backup, ~removed_mask) == false;
            (is_removed ? failed : sound).insert(backup->GetUid().BackupTime);
        }
        // Failed times 100 and 200 with a sound backup at 200 leave 100: a plan with 200 would
        // name the sound one too.
        std::erase_if(failed, [&](int64_t time) { return sound.contains(time); });
        const DeletionPlan plan = reader.KeepFullyCoveredChains(reader.GroupByChain(failed));
        if (!plan.empty()) writer.DeleteBackups(plan, resolver->GetPropertyNameEncoder());
    } catch (const Common::Error& error) {
        Common::TraceErrorAtLevel2(
            Common::Error(Messages::FailedBackupsNotDeleted).AddReason(error));
    }
}

}  // namespace VizOdiziv
