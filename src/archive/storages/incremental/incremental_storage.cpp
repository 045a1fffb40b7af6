/*
 * Opens the incremental backups of an archive for reading. OpenIncrementalStorage checks the
 * format version, finds the last chain and builds an OpenedStorage, which reads the index of that
 * bunch; the other classes take their lists of backups and bunches from it. The root reader finds
 * the bunch for the time of a listed backup, leaves the backup out if that chain is not actual,
 * and otherwise wraps its item twice to add chain, place and size. The readers share one
 * OpenedStorage and its caches.
 */
#include "archive/storages/incremental/incremental_storage.h"

#include <algorithm>
#include <ranges>

#include "archive/items/property_name_encoder.h"
#include "archive/storages/chains.h"
#include "archive/storages/common_layer.h"
#include "archive/storages/incremental/item_reader.h"
#include "archive/storages/incremental/messages.h"
#include "archive/storages/storage_version.h"
#include "core/common/checked_cast.h"
#include "core/common/tracing.h"
#include "io/enumerators.h"

namespace VizOdiziv {
namespace Incremental {
namespace {

const StorageVersion kIncrementalVersion{u"Incremental", 1};

// What the storage's readers share. A chain is a bunch, and the last one knows all backups.
class OpenedStorage {
public:
    // Throws where the last chain doesn't tell what it knows.
    OpenedStorage(const std::shared_ptr<ArchivePlace>& place, std::u16string_view password,
                  uint64_t last_chain)
        : Place(place),
          Bunches(std::make_shared<BunchCache>(place, password)),
          LastChain(last_chain),
          Chains(place, ReadChainList(*place, kIncrementalVersion.Storage + u".chains"),
                 GetMetaStreamName),
          meta_(Bunches->ReadMeta(last_chain)) {}

    const Metadata& GetMeta() const { return meta_; }

    // Null when there is none. Where a clock was wrong the times of several may fit: then it is the
    // oldest that knew the backup.
    const BunchEntry* FindBunchByTime(int64_t backup_time) const {
        const BunchEntry* found = nullptr;
        // Goes from the newest bunch to the oldest. The first that fits is taken unchecked, and an
        // older one replaces it if its own index knew the backup. Say bunches 1, 2 and 3 all fit:
        // 3 is taken, 2 knew the backup and replaces it, 1 did not, so 2 is the answer. With a
        // single fit no other index is read.
        for (const BunchEntry& bunch : GetMeta().Bunches | std::views::reverse)
            if (bunch.Holds(backup_time) &&
                (!found || known_backups_.Get(bunch.Number)->contains(backup_time)))
                found = &bunch;
        return found;
    }

    const RootItemDescriptor* FindLastRootOfChain() const;

    const std::shared_ptr<ArchivePlace> Place;
    const std::shared_ptr<const BunchCache> Bunches;
    const uint64_t LastChain;
    // Mutable because the readers hold this object as const and still ask which chains are actual.
    mutable ActualChainRegistry Chains;

private:
    std::shared_ptr<const BackupTimes> FindKnownBackups(uint64_t bunch) const;

    const Metadata meta_;
    const CachingRegistry<uint64_t, std::shared_ptr<const BackupTimes>> known_backups_{
        [this](uint64_t bunch) { return FindKnownBackups(bunch); }};
};

// The backups that were there when a bunch, which isn't the last, was written: its own index has
// them. Where that is lost they are those before the first one of the next bunch, since backups are
// listed as they were written.
std::shared_ptr<const BackupTimes> OpenedStorage::FindKnownBackups(uint64_t bunch) const {
    std::vector<RootItemDescriptor> backups;
    try {
        backups = Bunches->ReadMeta(bunch).Roots;
    } catch (const Common::Error& error) {
        Common::TraceErrorAtLevel3(error);
        // FindBunchByTime asks just about bunches with a newer one after them, so there is a next
        // one. If bunch 1 starts at 100 and bunch 2 at 200, and the backups are 100, 150, 200 and
        // 250, then bunch 1 knew 100 and 150.
        const auto next = std::next(std::ranges::find(meta_.Bunches, bunch, &BunchEntry::Number));
        const auto end = std::ranges::find_if(meta_.Roots, [&](const RootItemDescriptor& backup) {
            return backup.Item.BackupTime == next->FirstTime;
        });
        backups.assign(meta_.Roots.begin(), end);
    }
    const auto times = std::make_shared<BackupTimes>();
    for (const RootItemDescriptor& backup : backups) times->insert(backup.Item.BackupTime);
    return times;
}

// The backup written last in the last chain. Null if that bunch isn't listed or no backup fits its
// times, so callers must test the result.
const RootItemDescriptor* OpenedStorage::FindLastRootOfChain() const {
    const auto& [bunches, roots] = GetMeta();
    const auto bunch = std::ranges::find(bunches, LastChain, &BunchEntry::Number);
    if (bunch == bunches.end()) return nullptr;
    for (const RootItemDescriptor& root : roots | std::views::reverse)
        if (bunch->Holds(root.Item.BackupTime)) return &root;
    return nullptr;
}

// ---- Backups

// The place knows only how much of a backup lies outside the bunches.
class SessionItemReaderWrapper final : public ItemReaderDelegate {
public:
    SessionItemReaderWrapper(std::shared_ptr<ItemReader> backup,
                             std::shared_ptr<const BunchCache> bunches, uint64_t bunch,
                             const BlockRange& data)
        : ItemReaderDelegate(std::move(backup)),
          bunches_(std::move(bunches)),
          bunch_(bunch),
          data_(data) {}

    // The wrapped reader goes first, since BackupMetaSize comes from it, and is there just when
    // the place found the backup. A meta size of 10 and 500 of data then give a BackupSize of 510,
    // which replaces that of the place.
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override {
        reader_->ReadProperties(rank, properties);
        if (rank != kComputedPropertiesRank) return;
        if (const auto size = FindTreeProperty<uint64_t>(properties, "BackupMetaSize"))
            properties["BackupSize"] = *size + GetDataSize();
    }

private:
    uint64_t GetDataSize() const {
        // Size 0 stands for all from the position to the end of the bunch: a total of 1000 and a
        // position of 400 give 600. For a position of 1200 min makes the result 0, where the
        // unsigned difference would wrap round.
        if (data_.Size != 0) return data_.Size;
        const uint64_t end = bunches_->GetTotalSize(bunch_);
        return end - std::min(end, data_.Position);
    }

    const std::shared_ptr<const BunchCache> bunches_;
    const uint64_t bunch_;
    const BlockRange data_;
};

class IncrementalRootReader final : public ItemReader,
                                    public std::enable_shared_from_this<IncrementalRootReader> {
public:
    IncrementalRootReader(std::shared_ptr<const OpenedStorage> storage,
                          std::shared_ptr<LinkResolver> resolver)
        : storage_(std::move(storage)), resolver_(std::move(resolver)) {}

    std::shared_ptr<ItemReader> GetChild(const ItemUid& name) const override {
        // Time 0 fits any time, and then the first listed backup of that name in an actual chain
        // is returned. The chain is looked up last, just for entries that match.
        for (const RootItemDescriptor& root : storage_->GetMeta().Roots)
            if (root.Item.Name == name.FullPath &&
                (name.BackupTime == 0 || name.BackupTime == root.Item.BackupTime) &&
                IsActualSession(root))
                return CreateSessionReader(root);
        return nullptr;
    }

    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override {
        const std::vector<RootItemDescriptor>& roots = storage_->GetMeta().Roots;
        // Held by both functions below, so that the storage, and with it the roots they refer to,
        // lives as long as the enumerator.
        const auto self = shared_from_this();
        return MakeTransformingEnumerator(
            MakeFilteringEnumerator(
                MakeContainerEnumerator(std::views::iota(size_t{0}, roots.size())),
                [self, &roots](size_t index) { return self->IsActualSession(roots[index]); }),
            [self, &roots](size_t index) { return self->CreateSessionReader(roots[index]); });
    }

    uint32_t GetRank() const override { return 0; }
    ItemUid GetUid() const override { return {}; }

private:
    uint64_t GetBunchByTime(const RootItemDescriptor& root) const {
        const BunchEntry* const bunch = storage_->FindBunchByTime(root.Item.BackupTime);
        // A listed backup that no bunch holds is an error for the root reader, while GroupByChain
        // passes over it.
        if (!bunch) throw Common::Error(Messages::BackupNotInBunches);
        return bunch->Number;
    }
    bool IsActualSession(const RootItemDescriptor& root) const {
        return storage_->Chains.IsActual(GetBunchByTime(root));
    }

    std::shared_ptr<ItemReader> CreateSessionReader(const RootItemDescriptor& root) const {
        const uint64_t bunch = GetBunchByTime(root);
        // The inner wrapper supplies BackupMetaSize, from which the outer one reckons the full
        // size, so they can't change places. The place is asked by the session id for version 1
        // too.
        return std::make_shared<SessionItemReaderWrapper>(
            CreateSessionItemReaderCommonWrapper(
                CreateRootItemReader(storage_->Bunches, storage_->LastChain, bunch, root.Item,
                                     resolver_),
                bunch, *storage_->Place, kSessionIdProperty),
            storage_->Bunches, bunch, root.Data);
    }

    const std::shared_ptr<const OpenedStorage> storage_;
    const std::shared_ptr<LinkResolver> resolver_;
};

// ---- The storage

class IncrementalStorageReader final : public ItemStorageReader {
public:
    explicit IncrementalStorageReader(std::shared_ptr<const OpenedStorage> storage)
        : storage_(std::move(storage)) {}

    std::shared_ptr<ItemReader> OpenRoot(const std::shared_ptr<LinkResolver>& resolver) override {
        InitPropertyEncoding(*resolver->GetPropertyNameEncoder());
        return std::make_shared<IncrementalRootReader>(storage_, resolver);
    }

    DeletionPlan GroupByChain(const BackupTimes& backups) override {
        DeletionPlan plan;
        for (const RootItemDescriptor& root : storage_->GetMeta().Roots) {
            const int64_t time = root.Item.BackupTime;
            if (!backups.contains(time)) continue;
            const BunchEntry* const bunch = storage_->FindBunchByTime(time);
            // With 100 in bunch 1 and 250 in bunch 2, both actual, the plan maps 1 to 100 and 2 to
            // 250.
            if (bunch && storage_->Chains.IsActual(bunch->Number)) plan[bunch->Number].insert(time);
        }
        return plan;
    }

    // Without a writer none can be deleted.
    DeletionPlan KeepFullyCoveredChains(const DeletionPlan&) override { return {}; }

    std::optional<uint32_t> GetArchiveVersion(const std::shared_ptr<LinkResolver>&) override {
        // The version of one backup stands for the whole archive. The common layer counts an empty
        // answer as 0 when it opens the root.
        const RootItemDescriptor* const backup = storage_->FindLastRootOfChain();
        if (!backup) return {};
        return backup->ArchiveVersion;
    }

private:
    // Other storages take over these numbers. Here names are texts, so it does no harm when one of
    // them has another number already.
    void InitPropertyEncoding(PropertyNameEncoder& encoder) const {
        const RootItemDescriptor* const backup = storage_->FindLastRootOfChain();
        if (!backup || backup->ArchiveVersion <= 2) return;
        // The position of a name is its number, so an empty one is skipped but keeps its place:
        // "A", "", "B" gives 0 to "A" and 2 to "B".
        for (size_t i = 0; i < backup->PropertyNames.size(); ++i) {
            const std::string& name = backup->PropertyNames[i];
            if (name.empty()) continue;
            const auto id = Common::CheckedCast<uint16_t>(i);
            Common::TraceExceptionOf([&] { encoder.Register(name, id); });
        }
    }

    const std::shared_ptr<const OpenedStorage> storage_;
};

}  // namespace
}  // namespace Incremental

ItemStorage OpenIncrementalStorage(const std::shared_ptr<ArchivePlace>& place, uint32_t mode,
                                   const ArchiveOpenParameters& parameters) {
    using namespace Incremental;
    ItemStorage storage;
    storage.Name = kIncrementalVersion.Storage;
    const uint8_t version = kIncrementalVersion.Read(*place);
    // A newer format is traced, not thrown: the caller gets a storage with a name but without a
    // reader.
    if (version > kIncrementalVersion.Current) {
        Common::TraceErrorAtLevel3(kIncrementalVersion.MakeUnsupportedError(version));
        return storage;
    }
    const auto& options = parameters.ReadOptions;
    const auto open = [&](uint64_t chain) {
        // OpenedStorage reads the index in its constructor, so a damaged one throws before
        // storage.Reader is set.
        storage.Reader = std::make_shared<IncrementalStorageReader>(std::make_shared<OpenedStorage>(
            place, options ? std::u16string_view(options->Password) : std::u16string_view(),
            chain));
    };
    // What can't be read just now is no reason to refuse a writer: this storage gets none.
    FindLastChain(*place, kIncrementalVersion.Storage, mode, GetMetaStreamName, {}, open);
    return storage;
}

}  // namespace VizOdiziv
