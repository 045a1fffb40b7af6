/*
 * Reads an archive from its metadata file and, if given, its data file. The constructor preloads
 * the sessions into total_, which then answers for children, links and stored options; in an
 * archive without sessions it stays null, and the methods that can be called then test for that.
 * Items are made on demand and shared through open_items_ while somebody holds them. Versions are
 * followed through a link table that is loaded at first use, and slices through a sorted list of
 * ids.
 */
#include "archive/format/reading/files_input_archive.h"

#include <algorithm>

#include "archive/format/reading/lost_data_check.h"
#include "archive/format/records/shared_values.h"
#include "core/common/tracing.h"

namespace ArchiveApi {

RiFilesInputArchive::RiFilesInputArchive(Common::ri_file& metadata, Common::ri_file* data,
                                         std::shared_ptr<ArchiveOptions> options)
    : options_(std::move(options)),
      // The metadata first: what it names is in the data file already.
      metadata_(metadata, true, kMetadataCacheLimit),
      preloader_(metadata_) {
    if (data) data_.emplace(*data, false, kDataCacheLimit);
    // Done before preloading, so that the metadata is read with the version the caller has asked
    // for.
    RaiseArchiveVersion(options_->GetArchiveVersion());

    result_ = preloader_.PreloadSessions();
    // No total session, stored options or slices follow from here; the shared values start out
    // empty.
    if (result_ == SF_EMPTY) {
        values_ = std::make_shared<SharedValues>();
        return;
    }

    total_ = preloader_.GetTotalSession();
    invalidation_.SetSession(&total_->GetInvalidateSupp());
    values_ = total_->GetKeyValueStorage();
    if (total_->GetFormatVersion() != 0) total_->GetStoredOptions().ApplyTo(*options_);
    // 0 stands for a version that is not set yet, and takes that of the sessions. One that the
    // caller or the stored options have set stays.
    if (options_->GetArchiveVersion() == 0) options_->SetArchiveVersion(total_->GetFormatVersion());
    RaiseArchiveVersion(options_->GetArchiveVersion());
    if (data_)
        for (const UnitInfoSource& source : total_->GetUnitInfoSources())
            data_->AddUnitInfoSource(source);
    ListSlices();
}

void RiFilesInputArchive::RaiseArchiveVersion(uint16_t version) {
    // The version only goes up: with 3 in place, a call with 2 changes nothing. The data file
    // follows the metadata, so both have the same one.
    metadata_.SetVersion(std::max(version, metadata_.GetVersion()));
    if (data_) data_->SetVersion(metadata_.GetVersion());
}

// ---- Items

std::shared_ptr<InputItem> RiFilesInputArchive::FindOpenItem(uint64_t id) {
    // GetItem calls this with the mutex already held, so it must stay a recursive one. The table
    // doesn't keep items alive: an entry whose item is gone gives null.
    const std::lock_guard lock(mutex_);
    const auto item = open_items_.find(id);
    return item != open_items_.end() ? item->second.lock() : nullptr;
}

std::shared_ptr<InputItem> RiFilesInputArchive::GetItem(uint64_t id, uint64_t parent_id,
                                                        std::unique_ptr<InputStream> record) {
    // Items get their ids after those above them. What a damaged list names instead may be one of
    // these, and a walk would not end.
    if (parent_id != ITEM_ID_MAX && id <= parent_id)
        throw Common::Error(Messages::MetadataReadError).With("id", id);
    // Held from the search to the entry in the table, or two threads could each make an object for
    // the same id.
    const std::lock_guard lock(mutex_);
    // The open item keeps the record it was made with; the one passed in is dropped.
    if (auto item = FindOpenItem(id)) return item;
    const auto item = std::make_shared<InputItem>(*this, id, parent_id, std::move(record));
    if (total_) item->AddChildren(*total_);
    open_items_[id] = item;
    return item;
}

std::shared_ptr<InputItem> RiFilesInputArchive::GetItemAt(uint64_t id, UnitPosition position) {
    // Units behind the end known so far have to be made visible before a stream can be opened on
    // them.
    if (position.unit_offset >= metadata_.GetFileEnd()) {  // of the session that is being written
        metadata_.ShowNewUnits();
        if (data_) data_->ShowNewUnits();
    }
    // The parent is not known here, and ITEM_ID_MAX switches off the comparison of ids in GetItem.
    return GetItem(id, ITEM_ID_MAX, InputStream::CreateInstance(metadata_, position));
}

void RiFilesInputArchive::ReleaseItem(uint64_t id) {
    const std::lock_guard lock(mutex_);
    const auto item = open_items_.find(id);
    // Another thread may have opened the item anew since its last owner let go. That entry is not
    // expired and must stay.
    if (item != open_items_.end() && item->second.expired()) open_items_.erase(item);
}

std::vector<uint8_t> RiFilesInputArchive::ReadRecord(UnitPosition position, uint32_t size) {
    // A size of 0 means that the caller doesn't know it, and costs an extra look at the record.
    if (size == 0) size = InputStream::CreateInstance(metadata_, position)->GetSize();
    // The bytes stand behind a length of 4 bytes: for a record at offset 16 they begin at 20.
    position.offset_in_unit += sizeof size;
    std::vector<uint8_t> bytes(size);
    if (metadata_.ReadAt(position, bytes.data(), size) != size)
        throw MakeMetadataReadError(position);
    return bytes;
}

std::shared_ptr<ItemIdEnumerator> RiFilesInputArchive::EnumItemIdSet(uint64_t id) {
    // Without sessions the enumerator gets an empty list, not null.
    return std::make_shared<ItemIdEnumerator>(total_ ? total_->GetPathChildren(id)
                                                     : std::vector<uint64_t>());
}

// ---- Links

// Those of many backups take long to load and much memory, and most users need none.
const LinkTable& RiFilesInputArchive::GetLinks() {
    // Keeps two threads from loading the table at once. Later calls get the same table, even if it
    // is empty.
    const std::lock_guard lock(mutex_);
    if (!links_) {
        std::vector<LinkRecord> links;
        if (total_) total_->CollectLinks(LINK_VERSION, links);
        links_.emplace(std::move(links));
    }
    return *links_;
}

std::shared_ptr<InputItem> RiFilesInputArchive::GetLinkedItem(uint16_t kind, uint64_t id) {
    if (kind == LINK_VERSION) {
        const LinkRecord* const link = GetLinks().Find(id);
        return link ? GetItemAt(link->to_id, link->to_position) : nullptr;
    }
    // Other kinds are resolved from the place where the item's own record lies. So the item must
    // be open and know that place, or the result is null.
    const auto item = FindOpenItem(id);
    if (!item || !item->HasRawPosition() || !total_) return nullptr;
    const auto target = total_->ResolveLink(kind, item->GetBlockOffset(), id);
    return target ? GetItemAt(target->id, target->position) : nullptr;
}

std::shared_ptr<InputItem> RiFilesInputArchive::GetRootLinkedItem(uint64_t id) {
    const LinkRecord* root = nullptr;
    // Follows the links to the oldest version. With 9 linked to 7 and 7 to 4, root ends as the
    // link from 7, and item 4 is returned. An item without a link gives null, not itself.
    while (const LinkRecord* const link = GetLinks().Find(id)) {
        root = link;
        id = link->to_id;
    }
    return root ? GetItemAt(root->to_id, root->to_position) : nullptr;
}

std::shared_ptr<InputArchiveItemEnumerator> RiFilesInputArchive::EnumLinkedFromItems(
    uint64_t id, uint64_t largest_id, bool skip_invalidated) {
    return EnumNewerVersions(*this, GetLinks(), id, largest_id, skip_invalidated);
}

std::shared_ptr<InputArchiveItemEnumerator> RiFilesInputArchive::EnumLinkedToItems(
    uint64_t id, bool skip_invalidated) {
    return EnumOlderVersions(*this, GetLinks(), id, skip_invalidated);
}

// ---- Slices

void RiFilesInputArchive::ListSlices() {
    const auto root = GetRoot();
    // Damage may hide some.
    Common::TraceExceptionOf([&] {
        // An exception ends the walk and goes to the log; the ids found before it stay in the
        // list.
        for (ChildCursor cursor; root->MoveToNextChild(cursor);)
            slice_ids_.push_back(GetChildId(cursor));
    });
    // Both searches below are binary and need this order. It is outside the traced part, so a list
    // cut short by damage is sorted too.
    std::ranges::sort(slice_ids_);
}

uint64_t RiFilesInputArchive::GetNextSliceId(uint64_t slice_id) const {
    // ITEM_ID_MAX is also the answer for no further slice, so a loop has to stop there and not ask
    // again.
    if (slice_id == ITEM_ID_MAX) throw Common::Error(Messages::InvalidApiUsage);
    // The id need not be in the list. With slices 3, 5 and 9, both 5 and 6 give 9, and 9 gives
    // ITEM_ID_MAX.
    const auto next = std::ranges::upper_bound(slice_ids_, slice_id);
    return next != slice_ids_.end() ? *next : ITEM_ID_MAX;
}

uint64_t RiFilesInputArchive::GetPrevSliceId(uint64_t slice_id) const {
    if (slice_id == 0) throw Common::Error(Messages::InvalidApiUsage);
    // With slices 3, 5 and 9, both 5 and 4 give 3, and 3 gives 0, which stands for none and is
    // refused as an argument.
    const auto slice = std::ranges::lower_bound(slice_ids_, slice_id);
    return slice != slice_ids_.begin() ? *std::prev(slice) : 0;
}

// ---- Checks

void RiFilesInputArchive::Check(bool use_data) {
    // It has lost metadata, and no data.
    if (preloader_.GetLastSession()->GetDamage()) return;
    // Needs a total session. Both callers below make sure of it, as they get here only with
    // results other than SF_EMPTY.
    CheckLastSessionOperation(*this, *preloader_.GetLastSession(), *total_, use_data).Execute();
}

void RiFilesInputArchive::CheckLastSessionData() {
    // Only for a session that has its end; CheckLastSession takes those that don't.
    if (result_ == SF_FINISHED) Check(true);
}

void RiFilesInputArchive::CheckLastSession(bool force) {
    // A broken session is compared with the data in any case, an interrupted one only with force.
    // For a finished or an empty one nothing happens.
    if (result_ == SF_BROKEN || result_ == SF_INTERRUPTED) Check(result_ == SF_BROKEN || force);
}

}  // namespace ArchiveApi
