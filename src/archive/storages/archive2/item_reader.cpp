#include "archive/storages/archive2/item_reader.h"

#include <algorithm>
#include <deque>

#include "archive/format/messages.h"
#include "archive/items/messages.h"
#include "archive/items/open_parameters.h"
#include "archive/storages/archive2/attribute.h"
#include "archive/storages/archive2/blob_attribute.h"
#include "archive/storages/archive2/item_properties.h"
#include "archive/storages/failed_backups.h"
#include "archive/storages/name_hash.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "io/enumerators.h"

namespace VizOdiziv {
namespace {

using ArchiveApi::ATTRIBUTE_NONRESIDENT;
using ArchiveApi::ATTRIBUTE_RESIDENT;
using Common::Error;
using Common::String;

// What all readers below a root share. The mutex is not held while references are followed: other
// readers have locks of their own, and may be waiting for it.
struct Archive2Reader {
    const std::shared_ptr<ArchiveApi::Item> Root;  // the archive, which outlives its items
    const std::shared_ptr<LinkResolver> Links;
    const ArchiveMutex Mutex;
};
using ArchivePointer = std::shared_ptr<const Archive2Reader>;

// ---- Children

struct Child {
    std::shared_ptr<ArchiveApi::Item> Item = {};  // null without one that can be shown
    ItemRecord Record = {};
    Error Damage = {};  // why it can't be read
};

template <class Function>
Child ReadChild(const Function& open_item) {
    Child child;
    try {
        child.Item = open_item();
        if (!child.Item || child.Item->IsItemPartiallyBroken()) return {};
        child.Record = ReadItemRecord(*child.Item);
    } catch (const Error& error) {
        child.Damage = error;
    }
    return child;
}

// Goes through the children that can be shown. Damage hides none of the others. It is a child, too,
// for whoever reads must hear of it. Backups that are lost come last, and have a name and a time.
class ChildWalk {
public:
    ChildWalk(std::shared_ptr<ArchiveApi::ItemEnumerator> items, bool are_backups)
        : items_(std::move(items)), are_backups_(are_backups) {}

    std::optional<Child> ReadNext() {
        while (items_) {
            Child child = ReadListed();
            if (!child.Item && !child.Damage) continue;
            if (!are_backups_) return child;
            if (!child.Damage) {
                times_.emplace(child.Item->GetId(), child.Record.Uid.BackupTime);
                return child;
            }
            damage_ = child.Damage;
            Common::TraceErrorAtLevel2(damage_);
            // Others never had a name: they broke off.
            if (child.Item && damage_.GetCode() == Messages::MetadataReadError.code)
                lost_.push_back(std::move(child));
        }
        return TakeLost();
    }
    const Error& GetDamage() const { return damage_; }  // of backups, or of their list

private:
    // Backups are deleted by their times. So this one gets a free one, just before that of the
    // sound backup before it: nobody takes it for the newest.
    std::optional<Child> TakeLost() {
        if (lost_.empty()) return {};
        Child backup = std::move(lost_.back());
        lost_.pop_back();
        const uint64_t id = backup.Item->GetId();
        auto neighbour = times_.lower_bound(id);
        if (neighbour != times_.begin()) --neighbour;
        int64_t time = times_.empty() ? id : neighbour->second;
        const auto taken = std::views::values(times_);
        while (std::ranges::find(taken, time) != taken.end()) --time;
        times_.emplace(id, time);
        backup.Record.Uid = {kSessionItemName, kSessionItemType, time};
        return backup;
    }

    Child ReadListed() {
        const auto items = std::exchange(items_, nullptr);  // at its end it would begin again
        return ReadChild([&]() -> std::shared_ptr<ArchiveApi::Item> {
            if (!items->Next()) return nullptr;
            items_ = items;
            return items->GetItem();
        });
    }

    std::shared_ptr<ArchiveApi::ItemEnumerator> items_;  // null at the end
    const bool are_backups_;
    std::map<uint64_t, int64_t> times_;  // of backups, by their ids
    std::vector<Child> lost_;
    Error damage_;
};

// Tells where the children of some name may be found.
class ChildIndex {
public:
    struct Entry {
        uint32_t NameHash;
        int64_t BackupTime;
        uint64_t ItemId;
    };

    // Backups are in the order of their times, and of items with one name the newest comes first.
    // So does the last backup of some time: one that failed may have been tried again.
    ChildIndex(ChildWalk children, bool are_backups) {
        while (const auto child = children.ReadNext()) {
            if (child->Damage && !are_backups)
                damage_ = child->Damage;
            else
                entries_.push_back({HashName(child->Record.Uid.FullPath),
                                    child->Record.Uid.BackupTime, child->Item->GetId()});
        }
        std::ranges::sort(entries_, [=](const Entry& left, const Entry& right) {
            if (left.NameHash != right.NameHash) return left.NameHash < right.NameHash;
            if (left.BackupTime == right.BackupTime) return left.ItemId > right.ItemId;
            return (left.BackupTime < right.BackupTime) == are_backups;
        });
    }

    auto Find(const String& name) const {
        return std::ranges::equal_range(entries_, HashName(name), {}, &Entry::NameHash);
    }
    // What isn't there may be what couldn't be read.
    void ThrowDamage() const { Common::ThrowIfError(damage_); }

private:
    std::vector<Entry> entries_;
    Error damage_;
};

// ---- Readers

// The root, and what it has in common with the items below it.
class Archive2ItemReaderBase : public ItemReader {
public:
    Archive2ItemReaderBase(ArchivePointer archive, std::shared_ptr<ArchiveApi::Item> item)
        : archive_(std::move(archive)), item_(std::move(item)) {}

    std::shared_ptr<ItemReader> GetChild(const ItemUid& name) const override;
    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override;
    uint32_t GetRank() const override { return 0; }
    ItemUid GetUid() const override { return {}; }

protected:
    const ArchivePointer archive_;
    const std::shared_ptr<ArchiveApi::Item> item_;

private:
    bool IsRoot() const { return item_ == archive_->Root; }
    ChildWalk ListChildren() const;

    mutable std::unique_ptr<const ChildIndex> index_;  // once somebody has looked for a child
};

class Archive2ItemReader final : public Archive2ItemReaderBase {
public:
    Archive2ItemReader(ArchivePointer archive, std::shared_ptr<ArchiveApi::Item> item, ItemUid uid,
                       uint32_t rank)
        : Archive2ItemReaderBase(std::move(archive), std::move(item)),
          uid_(std::move(uid)),
          rank_(rank) {}

    std::vector<uint32_t> GetPropertyRanks() const override;
    std::vector<BlockInfo> GetBlobs() const override;
    void ReadProperties(uint32_t rank, PropertyTree& properties) const override;
    std::shared_ptr<RandomAccessInputStream> ReadBlob(uint8_t tag) const override;
    uint32_t GetRank() const override { return rank_; }
    ItemUid GetUid() const override { return uid_; }

    const std::shared_ptr<ArchiveApi::Item>& GetItem() const { return item_; }

private:
    const ItemUid uid_;
    const uint32_t rank_;
};

// A backup whose record is lost.
class LostBackupItemReader final : public ItemReader {
public:
    LostBackupItemReader(ItemUid uid, Error damage)
        : uid_(std::move(uid)), damage_(std::move(damage)) {}

    std::vector<uint32_t> GetPropertyRanks() const override { return {GetRank()}; }
    void ReadProperties(uint32_t, PropertyTree&) const override { throw damage_; }
    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override { throw damage_; }
    uint32_t GetRank() const override { return 0; }
    ItemUid GetUid() const override { return uid_; }

private:
    const ItemUid uid_;
    const Error damage_;
};

// A reference has the time of the backup that it leads to. If that is deleted, a backup that took
// over the folder with the reference may still have the item.
std::shared_ptr<ItemReader> Resolve(const LinkResolver& links, const ItemRecord& reference,
                                    int64_t backup_time) {
    // It may lead to others. In a circle, a second attempt for each of them would have no end.
    constexpr int kMostRetriedLevels = 3;
    thread_local int level = 0;
    struct LevelScope {
        LevelScope() { ++level; }
        ~LevelScope() { --level; }
    } const scope;

    ItemUid target = reference.Uid;
    target.FullPath = *reference.ReferencePath;
    try {
        return links.Resolve(target, backup_time);
    } catch (const Error& error) {
        if (target.BackupTime == backup_time || level > kMostRetriedLevels ||
            !error.FindByCode(Messages::ItemNotResolved.code))
            throw;
    }
    target.BackupTime = backup_time;
    return links.Resolve(target, backup_time);
}

// The time is that of the backup that the child is in; 0 for a backup.
std::shared_ptr<ItemReader> CreateChildReader(const ArchivePointer& archive, const Child& child,
                                              int64_t backup_time) {
    if (child.Damage && backup_time == 0)
        return std::make_shared<LostBackupItemReader>(child.Record.Uid, child.Damage);
    Common::ThrowIfError(child.Damage);
    ItemUid uid = child.Record.Uid;
    if (backup_time != 0) uid.BackupTime = backup_time;
    if (child.Record.ReferencePath) return Resolve(*archive->Links, child.Record, uid.BackupTime);
    return std::make_shared<Archive2ItemReader>(archive, child.Item, std::move(uid),
                                                child.Record.Rank);
}

// Takes several children at once, since writers may hold the mutex for long.
class Archive2ItemReaderEnumerator final : public ItemReaderEnumerator {
public:
    Archive2ItemReaderEnumerator(ArchivePointer archive, ChildWalk children, int64_t backup_time)
        : archive_(std::move(archive)), children_(std::move(children)), backup_time_(backup_time) {
        ReadMore();
    }

    bool IsValid() const override { return !next_.empty(); }
    std::shared_ptr<ItemReader> GetValue() override {
        Detail::EnsureIsValid(IsValid());
        return CreateChildReader(archive_, next_.front(), backup_time_);
    }
    void MoveNext() override {
        Detail::EnsureIsValid(IsValid());
        next_.pop_front();
        if (next_.empty()) ReadMore();
    }

private:
    void ReadMore() {
        constexpr size_t kChildrenAtOnce = 32;
        const std::lock_guard lock(*archive_->Mutex);
        while (next_.size() < kChildrenAtOnce) {
            auto child = children_.ReadNext();
            if (!child) return;
            next_.push_back(*std::move(child));
        }
    }

    const ArchivePointer archive_;
    ChildWalk children_;
    const int64_t backup_time_;
    std::deque<Child> next_;
};

// A folder that is a new version has the children of the first one.
ChildWalk Archive2ItemReaderBase::ListChildren() const {
    const auto first = IsRoot() ? nullptr : item_->GetRootLinkedItem();
    return {(first ? first : item_)->EnumSubitems(), IsRoot()};
}

std::unique_ptr<ItemReaderEnumerator> Archive2ItemReaderBase::GetChildren() const {
    const std::lock_guard lock(*archive_->Mutex);
    return std::make_unique<Archive2ItemReaderEnumerator>(archive_, ListChildren(),
                                                          GetUid().BackupTime);
}

std::shared_ptr<ItemReader> Archive2ItemReaderBase::GetChild(const ItemUid& name) const {
    const int64_t backup_time = GetUid().BackupTime;
    Child found;
    {
        const std::lock_guard lock(*archive_->Mutex);
        if (!index_) index_ = std::make_unique<ChildIndex>(ListChildren(), IsRoot());
        for (const ChildIndex::Entry& entry : index_->Find(name.FullPath)) {
            const int64_t time = IsRoot() ? entry.BackupTime : backup_time;
            if (name.BackupTime != 0 && name.BackupTime != time) continue;
            found = ReadChild([&] { return item_->FindSubitem(entry.ItemId); });
            if (found.Damage) found.Record.Uid = {kSessionItemName, kSessionItemType, time};
            if (found.Damage || found.Record.Uid.FullPath == name.FullPath) break;
            found = {};
        }
        if (!found.Item && !found.Damage) index_->ThrowDamage();
    }
    if (!found.Item && !found.Damage) return nullptr;
    return CreateChildReader(archive_, found, backup_time);
}

std::vector<uint32_t> Archive2ItemReader::GetPropertyRanks() const {
    std::set<uint32_t> ranks;
    const std::lock_guard lock(*archive_->Mutex);
    for (const auto attributes = item_->EnumAttributes(ATTRIBUTE_RESIDENT); attributes->Next();) {
        const uint32_t id = attributes->GetId();
        if (IsPropertyAttribute(id)) ranks.insert(GetAttributeRank(id));
    }
    return {ranks.begin(), ranks.end()};
}

// Of a rank without any there are none: properties that are empty leave no trace.
void Archive2ItemReader::ReadProperties(uint32_t rank, PropertyTree& properties) const {
    const std::lock_guard lock(*archive_->Mutex);
    properties = ReadPropertyAttributes(*item_, rank, rank == rank_,
                                        *archive_->Links->GetPropertyNameEncoder());
}

std::vector<BlockInfo> Archive2ItemReader::GetBlobs() const {
    std::vector<BlockInfo> blobs;
    const std::lock_guard lock(*archive_->Mutex);
    for (const auto attributes = item_->EnumAttributes(ATTRIBUTE_NONRESIDENT); attributes->Next();)
        blobs.push_back(
            {GetAttributeTag(attributes->GetId()), GetAttributeRank(attributes->GetId())});
    return blobs;
}

std::shared_ptr<RandomAccessInputStream> Archive2ItemReader::ReadBlob(uint8_t tag) const {
    const std::lock_guard lock(*archive_->Mutex);
    const auto attributes = item_->EnumAttributes(ATTRIBUTE_NONRESIDENT);
    while (attributes->Next())
        if (GetAttributeTag(attributes->GetId()) == tag)
            return OpenBlobAttribute(archive_, attributes, archive_->Mutex);
    return ItemReader::ReadBlob(tag);  // throws
}

// ---- Opening an archive

void ReadPropertyNameEncodings(ArchiveApi::Item& backup, PropertyNameEncoder& encoder,
                               std::optional<uint32_t>& archive_version) {
    for (const auto attributes = backup.EnumAttributes(ATTRIBUTE_RESIDENT); attributes->Next();) {
        const uint8_t tag = GetAttributeTag(attributes->GetId());
        if (tag != PropertyNameEncodingAttributeTag && tag != ArchiveVersionAttributeTag) continue;
        const std::vector<uint8_t> data = ReadAttribute(*attributes);
        Serialization::FlatDeserializer record(data, kHeaderless);
        if (tag == PropertyNameEncodingAttributeTag)
            encoder.Register(record.ReadStringField(1),
                             ExtractPropertyNameEncodingId(attributes->GetId()));
        else if (!archive_version)
            archive_version = record.ReadUInt32(1);
    }
}

// Each backup has the names that there were up to its end. So the last complete one tells all,
// but for what failed ones after it have added. Their times may be wrong, but not their ids.
uint32_t ReadBackups(const ArchivePointer& archive) {
    std::vector<uint64_t> ids;
    // This opens the archive. Numbers of names that it has must not be given to others.
    const auto backups = archive->Root->EnumSubitems();
    Common::TraceExceptionOf([&] {  // damage is told at the end, behind all that can be read
        while (backups->Next()) ids.push_back(backups->GetItemId());
    });
    std::ranges::sort(ids, std::greater());
    std::optional<uint32_t> archive_version;
    for (const uint64_t id : ids) {
        const Child backup = ReadChild([&] { return archive->Root->FindSubitem(id); });
        if (!backup.Item || backup.Damage) continue;
        ReadPropertyNameEncodings(*backup.Item, *archive->Links->GetPropertyNameEncoder(),
                                  archive_version);
        const Archive2ItemReader reader(archive, backup.Item, backup.Record.Uid,
                                        backup.Record.Rank);
        if (IsSessionVisible(reader, FAILED_WITHOUT_INFO) == true) break;
    }
    constexpr uint32_t kFirstVersion = 2;  // which backups did not store yet
    return archive_version.value_or(kFirstVersion);
}

}  // namespace

std::shared_ptr<ItemReader> OpenArchive2RootItemReader(
    std::shared_ptr<ArchiveApi::Item> root, const std::shared_ptr<LinkResolver>& resolver,
    const ArchiveMutex& mutex, uint32_t& archive_version) {
    const std::lock_guard lock(*mutex);
    const ArchivePointer archive(new Archive2Reader{root, resolver, mutex});
    archive_version = ReadBackups(archive);
    return std::make_shared<Archive2ItemReaderBase>(archive, std::move(root));
}

void InvalidateBackups(ArchiveApi::Item& root, const BackupTimes& times) {
    std::vector<std::shared_ptr<ArchiveApi::Item>> found;
    BackupTimes missing = times;
    ChildWalk backups(root.EnumSubitems(), true);
    while (const auto backup = backups.ReadNext()) {
        const int64_t time = backup->Record.Uid.BackupTime;
        if (!times.contains(time)) continue;
        found.push_back(backup->Item);
        missing.erase(time);
    }
    if (!missing.empty()) Common::ThrowIfError(backups.GetDamage());  // it may hide one of them
    for (const auto& backup : found) backup->InvalidateItem();
}

std::shared_ptr<ArchiveApi::Item> TryGetArchive2Item(const std::shared_ptr<ItemReader>& reader) {
    const auto origin = ItemReaderDelegate::FindBlobReader(reader);
    const auto* const item = dynamic_cast<const Archive2ItemReader*>(origin.get());
    return item ? item->GetItem() : nullptr;
}

}  // namespace VizOdiziv
