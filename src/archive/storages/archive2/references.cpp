// References to items that there are already, most of them from an earlier backup. Where the item
// lies in the same archive, a new one takes over what it has, with its blobs as they are stored:
//
//     a file     gets a copy of the properties
//     a folder   so does that, and is a new version of the old one, whose children it shows. With
//                ExpandReferences it has children of its own instead, made in the same way
//
// Items of other storages, and those that are being written, get an item that only has their path.
#include "archive/format/messages.h"
#include "archive/items/messages.h"
#include "archive/items/readers/reference_properties.h"
#include "archive/storages/archive2/item_properties.h"
#include "archive/storages/archive2/item_reader.h"
#include "archive/storages/archive2/item_writer.h"
#include "archive/storages/failed_backups.h"
#include "archive/storages/messages.h"
#include "core/common/tracing.h"
#include "io/paths/item_path.h"

namespace VizOdiziv {

using ArchiveApi::ATTRIBUTE_RESIDENT;

// Of folders below each other. The references of a damaged archive may lead round in a circle.
constexpr int kMostLevels = 2000;

void Archive2ItemWriter::AddChildReference(const ItemUid& uid) {
    ItemUid name = uid;
    name.FullPath = PathBuilder(uid.FullPath).GetChild();
    {
        const auto lock = Lock();
        MarkAsDirectory();
    }
    // This backup isn't there to be read yet; one of its time that failed may be.
    const bool is_own = uid.BackupTime == backup_time_;
    const auto target = is_own ? nullptr : archive_->Links->Resolve(uid, uid.BackupTime);
    if (target && TryGetArchive2Item(target))
        AddHardLink(target, name, uid);
    else
        AddReferenceItem(name, uid);
}

void Archive2ItemWriter::AddReferenceItem(const ItemUid& name, const ItemUid& uid) {
    const auto lock = Lock();
    const auto item = archive_->Hold(item_->CreateSubitem());
    WriteItemRecord(*item, {name, rank_, uid.FullPath});
    item->Close();
}

void Archive2ItemWriter::AddHardLink(const std::shared_ptr<ItemReader>& target, const ItemUid& name,
                                     const ItemUid& uid, int level) {
    if (level > kMostLevels) throw Common::Error(Messages::ItemNotResolved, uid.FullPath);
    const auto target_item = TryGetArchive2Item(target);
    const uint32_t rank = target->GetRank();
    PropertyTree properties;
    TryReadItemProperties(*target, rank, properties);
    const bool is_directory =
        FindTreeProperty<bool>(properties, kIsDirectoryProperty).value_or(false);
    const bool is_version = is_directory && !archive_->ExpandReferences;
    const auto last_version = is_version ? FindLastVersion(*target_item, uid) : nullptr;

    auto lock = Lock();
    const auto item = archive_->Hold(
        is_version ? item_->CreateLinkedSubitem(
                         (last_version ? TryGetArchive2Item(last_version) : target_item)->GetId())
                   : item_->CreateSubitem());
    try {
        item->DeriveNonresidentAttributes(*target_item);
    } catch (const Common::Error& error) {
        if (!error.FindByCode(Messages::DataReadError.code)) throw;
        throw Common::Error(Messages::FullBackupRequired).AddReason(error);
    }
    WriteItemRecord(*item, {{name.FullPath, name.ItemType, backup_time_}, rank});
    Archive2ItemWriter writer(archive_, item, rank, backup_time_);
    writer.CopyProperties(*target_item);
    lock.unlock();

    if (is_directory && archive_->ExpandReferences) {
        const ItemUid actual_uid = ReadActualUid(*target).value_or(uid);
        for (const auto children = target->GetChildren(); children->IsValid();
             children->MoveNext()) {
            const auto child = children->GetValue();
            ItemUid child_name = child->GetUid();
            const ItemUid child_uid = PropagateActualUid(*child, actual_uid).value();
            if (TryGetArchive2Item(child)) {
                writer.AddHardLink(child, child_name, child_uid, level + 1);
            } else {
                child_name.BackupTime = child_uid.BackupTime;
                writer.AddReferenceItem(child_name, child_uid);
            }
        }
    }
    writer.Close();
}

// Versions link to the last one before them, in whatever backup that is. Null if it is the item
// itself, or can't be had: then it is below a deleted backup, or has moved.
std::shared_ptr<ItemReader> Archive2ItemWriter::FindLastVersion(ArchiveApi::Item& item,
                                                                const ItemUid& uid) {
    uint64_t last_id = item.GetId();
    ItemUid last_uid = uid;
    {
        const auto lock = Lock();
        for (const auto newer = item.EnumLinkedFromItems(ArchiveApi::ITEM_ID_MAX); newer->Next();)
            last_id = newer->GetItemId();
        if (last_id == item.GetId()) return nullptr;

        std::map<uint64_t, int64_t>& times = archive_->BackupTimes;
        if (times.empty())
            for (const auto backups = archive_->Root->EnumSubitems(); backups->Next();)
                Common::TraceExceptionOf([&] {
                    const ItemUid backup = ReadItemRecord(*backups->GetItem()).Uid;
                    times.emplace(backups->GetItemId(), backup.BackupTime);
                });
        const auto next = times.upper_bound(last_id);  // an item gets its id after its backup
        if (next == times.begin()) return nullptr;
        last_uid.BackupTime = std::prev(next)->second;
    }
    std::shared_ptr<ItemReader> reader;
    Common::TraceExceptionOf([&] { reader = archive_->Links->Find(last_uid); });
    const auto found = reader ? TryGetArchive2Item(reader) : nullptr;
    return found && found->GetId() == last_id ? reader : nullptr;
}

// But for those that tell of the backup in which the item was.
void Archive2ItemWriter::CopyProperties(ArchiveApi::Item& from) {
    PropertyNameEncoder& encoder = *archive_->Links->GetPropertyNameEncoder();
    const uint16_t dirty_state = encoder.Encode(kItemDirtyStateProperty);
    const uint16_t time = encoder.Encode("BackupTime");
    const PropertyValueType new_time = static_cast<uint64_t>(backup_time_);

    for (const auto attributes = from.EnumAttributes(ATTRIBUTE_RESIDENT); attributes->Next();) {
        const uint32_t id = attributes->GetId();
        if (!IsPropertyAttribute(id)) continue;
        const uint8_t tag = GetAttributeTag(id);
        if (tag == PropertySetAttributeTag && GetAttributeRank(id) == rank_) {
            PropertyTree properties = ReadWholePropertySet(*attributes);
            properties.erase(kItemDirtyStateProperty);
            properties.insert_or_assign("BackupTime", new_time);
            WriteProperties(rank_, properties);
        } else if (tag == PropertyValueAttributeTag && GetPropertyNameId(id) == time) {
            WriteProperties(rank_, {{"BackupTime", new_time}});
        } else if (tag != PropertyValueAttributeTag || GetPropertyNameId(id) != dirty_state) {
            WriteAttribute(*item_, id, ReadAttribute(*attributes));
        }
    }
}

}  // namespace VizOdiziv
