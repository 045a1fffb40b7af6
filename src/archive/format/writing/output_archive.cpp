/*
 * Runs the writing of an archive: it keeps the table of items, decides when their data and records
 * go to the files, and begins and ends the session. TakeItem hands out handles; when the last one
 * of an item goes, ReleaseItem closes the item and may set off an IntermediateFlush. Data is
 * flushed before the records that point to it. StartMetadata begins the session only when there is
 * something to write, and Finish writes the rest and ends it. An error while closing waits in
 * close_error_ until Finish throws it.
 */
#include "archive/format/writing/output_archive.h"

#include <algorithm>

#include "archive/format/reading/files_input_archive.h"
#include "archive/format/units/archive_file.h"
#include "archive/format/units/output_stream_manager.h"
#include "archive/format/writing/broken_session.h"
#include "archive/format/writing/freed_space.h"
#include "archive/format/writing/kept_items.h"
#include "archive/format/writing/metadata_manager.h"
#include "backup/ioctl_requests.h"
#include "core/common/tracing.h"

namespace ArchiveApi {
namespace {

using Common::Error;

constexpr uint32_t kMetadataPadding = 128;
constexpr uint64_t kMostPendingSize = 0x100000;  // of records that wait

// Fills the file up to this size, and gives how large it is then. Files that are encrypted can get
// larger, since they begin a piece of their own.
uint64_t IncreaseFileSize(Common::o_file& file, uint64_t size, uint64_t new_size) {
    // An error of this request is dropped, and the size stays as it was. With padding the size can
    // already lie above new_size, and the loop then writes nothing.
    VizOdiziv::WpadIoctlRequest request;
    request.offset = size;
    file.IOCTL(request);
    if (!file.TakeError()) size += request.padding_size;

    std::array<uint8_t, 1024> filler;
    filler.fill(0xFF);  // completes no header that was cut
    // From 5000 to 7100 bytes, it writes 1024, 1024 and 52.
    while (size < new_size) {
        const uint32_t count = std::min<uint64_t>(new_size - size, filler.size());
        Common::Write(file, filler.data(), count);
        if (file.HasError()) throw Error(Messages::ArchiveWriteError).AddReason(file.TakeError());
        size += count;
    }
    return size;
}

// Gives where the first unit of a session goes in a metadata file that has others.
uint64_t PrepareMetadataToActualSize(Common::o_file& file, uint64_t size, InputArchive& input) {
    if (size == 0) return 0;
    // A shorter file is filled, so that the first unit begins at the end the reader found, or
    // behind it. A file that is longer than that is refused.
    const uint64_t end = input.GetMetadataEnd().offset;
    if (size > end) throw Error(Messages::LibraryInternalError);
    return size == end ? size : IncreaseFileSize(file, size, end);
}

// ---- For the log

template <class T>
T ReadNumber(const std::vector<uint8_t>& data, size_t offset) {
    // Stays zero when the number does not lie whole in the data. DumpItem then shows an empty
    // text.
    T number = 0;
    if (offset + sizeof number <= data.size()) std::memcpy(&number, &data[offset], sizeof number);
    return number;
}

// Of characters of two bytes, the lower ones.
std::string ReadText(const std::vector<uint8_t>& data, size_t offset, size_t length) {
    // Three characters from offset 8 are the bytes 8, 10 and 12. Where the data ends early, so
    // does the text.
    std::string text;
    for (; offset < data.size() && text.size() < length; offset += 2) text += char(data[offset]);
    return text;
}

std::string DumpItem(OutputItem& item) {
    std::string line = "id = " + std::to_string(item.GetId());
    for (const auto& [id, data] : item.GetResidentAttributes()) {
        if ((id & 0xFF) == 16)
            line += " item_common: " + ReadText(data, 44, ReadNumber<uint16_t>(data, 0));
        else if ((id & 0xFF) == 193)
            line += " uid: " + ReadText(data, 8, ReadNumber<uint32_t>(data, 4));
    }
    return line + "\n";
}

}  // namespace

OutputArchive::OutputArchive(std::shared_ptr<Stream> metadata, std::shared_ptr<Stream> data,
                             InputArchive& input, std::shared_ptr<ArchiveOptions> options,
                             bool reuse_metadata)
    : metadata_stream_(std::move(metadata)),
      data_stream_(std::move(data)),
      input_(input),
      options_(std::move(options)),
      reuse_metadata_(reuse_metadata),
      last_item_id_(input.GetLastItemId()),
      deduplication_(input.GetDeduplicationStorage()) {
    // These calls also fill in the sizes of the files, which the steps below start from.
    Common::o_file* const metadata_file = metadata_stream_->GetOFile(kept_metadata_);
    Common::o_file* const data_file = data_stream_->GetOFile(data_start_);
    if (!metadata_file || !data_file) throw Error(Messages::InvalidApiUsage);
    if (const Error error = input.GetBadSectorError())
        throw Error(Messages::MetadataOnBadSector).AddReason(error);
    // A copy, because kept_metadata_ must stay the size before any filling: a failure then takes
    // the filling back too.
    uint64_t metadata_size = kept_metadata_;
    if (reuse_metadata)
        metadata_size = PrepareMetadataToActualSize(*metadata_file, metadata_size, input);
    // Where a data file was cut, earlier backups still point behind its end.
    InputStreamManager* const old_data = input.GetInputDataStreamManager();
    if (const uint64_t end = old_data ? old_data->GetListedEnd() : 0; end > data_start_) {
        Common::TraceErrorAtLevel3(Error(Messages::PartlyRecovered, data_start_, end));
        Common::ThrowIfError(data_stream_->ContinueAt(data_start_ = end));
    }
    // Set after the move above, so that a failure never takes the file back to before what earlier
    // backups point to.
    kept_data_ = data_start_;

    const uint16_t version = options_->GetArchiveVersion();
    metadata_ = std::make_unique<OutputStreamManager>(*metadata_file, metadata_size,
                                                      metadata_stream_->GetCompressionLevel(),
                                                      version, kMetadataPadding);
    data_ = std::make_unique<OutputStreamManager>(*data_file, data_start_,
                                                  data_stream_->GetCompressionLevel(), version,
                                                  options_->GetDataPadding());
}

OutputArchive::~OutputArchive() = default;

// Built when it is first asked for. Callers must expect null, which they get where deduplication
// is off.
HashBlockIndex* OutputArchive::GetHashBlockIndex() {
    if (!hash_blocks_ && options_->IsDeduplication())
        hash_blocks_ = IndexHashBlocks(input_, GetKeptItems());
    return hash_blocks_.get();
}

KeptItems& OutputArchive::GetKeptItems() {
    if (!kept_items_) kept_items_ = std::make_unique<KeptItems>(input_);
    return *kept_items_;
}

// ---- Items

uint64_t OutputArchive::NewItemId() {
    // The highest id given out is ITEM_ID_MAX - 1.
    if (last_item_id_ >= ITEM_ID_MAX - 1) throw Error(Messages::LibraryInternalError);
    return ++last_item_id_;
}

std::shared_ptr<OutputItem> OutputArchive::GetOrCreateItem(uint64_t id, uint64_t parent_id) {
    // For an item that is already in the table, parent_id has no effect.
    if (!FindItem(id)) items_[id].item = std::make_unique<OutputItemCommon>(*this, id, parent_id);
    return TakeItem(id);
}

// The table owns the item, and a handle only shows that it is in use. While one is left, further
// calls share it, so ReleaseItem runs once, after the last. As long as the item is in the table,
// it can be taken again.
std::shared_ptr<OutputItem> OutputArchive::TakeItem(uint64_t id) {
    const auto found = items_.find(id);
    if (found == items_.end()) return {};
    PendingItem& entry = found->second;
    std::shared_ptr<OutputItem> handle = entry.handle.lock();
    if (!handle) {
        // A handle may outlive the archive. alive_ has expired by then, and the release leaves the
        // archive alone.
        const auto release = [this, alive = std::weak_ptr(alive_)](OutputItem* item) {
            if (!alive.expired()) ReleaseItem(*item);
        };
        entry.handle = handle = {entry.item.get(), release};
        entry.is_used = true;
    }
    return handle;
}

OutputItem* OutputArchive::FindItem(uint64_t id) {
    const auto found = items_.find(id);
    return found == items_.end() ? nullptr : found->second.item.get();
}

OutputItem* OutputArchive::GetUsedItem(uint64_t id) {
    const auto found = items_.find(id);
    return found == items_.end() || !found->second.is_used ? nullptr : found->second.item.get();
}

// Runs when a handle is dropped, where nobody could catch an exception. So the first error is
// kept, and Finish throws it instead of ending the session.
void OutputArchive::ReleaseItem(OutputItem& item) noexcept {
    try {
        item.Close();
        // Before the flush, so that this item already counts as closed and its record can go
        // along.
        MarkItemAsFree(item);
        CheckIntermediateFlush(&item);  // before much waits: all closed children go into one unit
    } catch (...) {
        const Error error = Common::ConvertAnyExceptionToError();
        Common::TraceCommonError(4, error);
        if (!close_error_) close_error_ = error;
    }
}

void OutputArchive::MarkItemAsFree(OutputItem& item) {
    if (current_item_ == &item) current_item_ = nullptr;
    closed_size_ += item.GetMetadataSize() + 4;
    items_.at(item.GetId()).is_used = false;
}

void OutputArchive::MemorizeItem(uint64_t id) {
    if (!GetUsedItem(id)) throw Error(Messages::InvalidApiUsage);
    // An entry without a position yet: until SetItemPosition gives one, GetMemorizedItemPosition
    // asks links_.
    memorized_[id] = {};
}

void OutputArchive::SetItemPosition(uint64_t id, UnitPosition position) {
    memorized_[id] = position;
}

// An invalid position means that the item has no entry, or that links_ knows no place for it
// either.
UnitPosition OutputArchive::GetMemorizedItemPosition(uint64_t id) const {
    const auto found = memorized_.find(id);
    if (found == memorized_.end()) return {};
    if (found->second.IsValid()) return found->second;
    const UnitPosition position = links_.GetItemPosition(id);
    return position.unit_offset == kNoOffset ? UnitPosition() : position;
}

// ---- When records are written

void OutputArchive::SetCurrentNonresidentItem(OutputItem& item) {
    // If A is current and B begins to write, A is flushed first, perhaps with all closed items,
    // and only then B becomes current. This way the data of two items never mixes.
    if (current_item_ == &item) return;
    if (current_item_) CheckIntermediateFlush();
    current_item_ = &item;
}

uint64_t OutputArchive::GetEstimatedSize() const {
    return closed_size_ + deduplication_->GetSerializedSize() + data_->GetUnitInfoSize();
}

void OutputArchive::CheckIntermediateFlush(const OutputItem* closed) {
    // Cleared before the call, so that a failed flush does not leave the item current.
    if (OutputItem* const item = std::exchange(current_item_, nullptr)) item->FlushNonresident();
    // Nothing would tell a closed backup that is never saved from others.
    if (closed && closed->GetParentId() == ITEM_ID_ROOT) return;
    // Either is enough: the number of data units from the options, or 1 MiB of waiting records.
    if (data_->GetUnitCount() >= options_->GetFlushUnitCount() ||
        GetEstimatedSize() >= kMostPendingSize)
        IntermediateFlush();
}

// Records and digests tell where data lies in the file, so that must be there first.
void OutputArchive::FlushItemData() {
    // After this flush the marks of the parts can be resolved; without it, the items would give up
    // their digests instead of writing them. The flush at the end does the same for the hash
    // records, whose marks are withheld until they are in the file. Items in use are passed over,
    // as more data may follow.
    Common::ThrowIfError(data_->Flush(false));
    const std::unique_ptr<OutputStream> hashes = data_->CreateStream(TYPE_DATA_SERVICE, false);
    for (const auto& [id, entry] : items_)
        if (!entry.is_used) entry.item->FlushUpdatedHash(*hashes);
    hashes->Close();
    Common::ThrowIfError(data_->Flush(false));
    data_->ResetUnitCount();
}

void OutputArchive::IntermediateFlush() {
    FlushItemData();
    StartMetadata();
    TraceState("Before");
    metadata_manager_->DoMetadataTree(items_);
    metadata_manager_->DoSummary();
    metadata_manager_->FlushCurrentStream();
    TraceState("After");
    // The sum begins anew, since the records it stood for have been written.
    closed_size_ = 0;
}

void OutputArchive::TraceState(const char* stage) const {
    constexpr uint64_t kLargeSize = 7'000'000;
    constexpr size_t kMostItems = 22;
    uint64_t size = GetEstimatedSize();
    size_t used = 0;
    std::string items;
    // Each item in use adds to the size and the count, but only the first 22 are described. Their
    // text is logged only for a size above 7,000,000.
    for (const auto& [id, entry] : items_) {
        if (!entry.is_used) continue;
        size += entry.item->GetMetadataSize() + 4;
        if (++used <= kMostItems) items += DumpItem(*entry.item);
    }
    if (size > kLargeSize) Common::TraceTextMessage(1, 23, 0, items.c_str());
    Common::TraceTextMessage(
        1, 23, 0,
        Common::FormatNarrow(
            "IntermediateFlush. {0}: count_in_use = {1} count_changed = {2} size:{3}", stage, used,
            items_.size() - used, size)
            .c_str());
}

// ---- The session

void OutputArchive::StartMetadata() {
    // Later calls in the same session do nothing, so whoever is about to write metadata can simply
    // call this.
    if (metadata_manager_) return;
    metadata_manager_ = std::make_unique<MetadataManager>(*this, *metadata_, *data_);
    // Without reuse_metadata_ the file counts as empty, and nothing of an earlier session is taken
    // back, completed or declared invalid here.
    const PreloadSessionResult last = reuse_metadata_ ? input_.GetPreloadSessionResult() : SF_EMPTY;
    // The order is fixed: units are taken back and a broken session is completed while no new one
    // has begun, since the manager refuses calls at the wrong time.
    if (reuse_metadata_)
        for (uint32_t i = 0; i != input_.GetMetadataEnd().revert_count; ++i)
            metadata_manager_->DoRevertLastBlock();
    if (last == SF_BROKEN) CompleteBrokenSession(*this, *metadata_manager_);
    metadata_manager_->DoStart();
    // What this session itself deletes comes behind it: the next one finds that, and frees it.
    if (options_->GetOperationValue() == kUnusedDataIsFree) metadata_manager_->WriteCheckpoint();
    // Needs a running session, so it follows DoStart. With 40 as the last complete item, it begins
    // at 41.
    if (last == SF_INTERRUPTED)
        metadata_manager_->DoInvalidateItems(input_.GetLastCompleteItemId() + 1);
}

void OutputArchive::Finish() try {
    Common::ThrowIfError(close_error_);
    // An item in use stays in the table, so the root must have been released before the tree is
    // written.
    if (GetUsedItem(ITEM_ID_ROOT)) throw Error(Messages::InvalidApiUsage);
    if (!items_.empty()) {
        FlushItemData();
        StartMetadata();
        metadata_manager_->DoMetadataTree(items_);
        // The tree begins with the children of the first item, so the root itself is left over and
        // goes here. Whatever else remains was not reached from it, or is still in use.
        items_.erase(ITEM_ID_ROOT);
        if (!items_.empty()) throw Error(Messages::InvalidApiUsage);  // they hang nowhere
    }
    if (invalidation_.HasChanges()) StartMetadata();
    // Nothing was written and nothing declared invalid, so the files get no new session.
    if (!metadata_manager_) return;

    // First, because from then on only what earlier sessions declared invalid counts as such.
    metadata_manager_->DoInvalidateItems(0);
    invalidation_.Clear();
    // Prepared before the session ends, because its used size goes into the summary. It frees
    // blocks only after the end: if anything fails until then, the old data is still all there.
    const std::unique_ptr<BlockSparser> sparser = TrySparse();
    EndSession(sparser.get());
    if (sparser) Common::TraceExceptionOf([&] { sparser->SparseBlocks(); });
} catch (...) {
    TakeBackAfterFailure();
    throw;
}

void OutputArchive::SaveInvalidation() try {
    if (!invalidation_.HasInvalidatedItems()) return;
    // Its data may be half a stream, which nothing can interrupt.
    if (OutputItem* const item = std::exchange(current_item_, nullptr)) item->FlushNonresident();
    StartMetadata();
    metadata_manager_->DoInvalidateItems(0);
    metadata_manager_->FlushCurrentStream();
    // Takes over the sizes of now. A later failure takes the files back to this point, and what
    // was just saved stays.
    metadata_stream_->GetOFile(kept_metadata_);
    data_stream_->GetOFile(kept_data_);
} catch (...) {
    // Whoever can do without goes on, but the session can't end any more.
    if (!close_error_) close_error_ = Common::ConvertAnyExceptionToError();
    TakeBackAfterFailure();
    throw;
}

void OutputArchive::TakeBackAfterFailure() {
    // They wait for what is under way.
    const Error metadata_error = metadata_->GetWriter().Flush(false);
    const Error data_error = data_->GetWriter().Flush(false);
    // Without a write error the files keep their length, as the session that has begun can be
    // read. One error in either file is enough to cut both.
    if (!metadata_error && !data_error) return;
    // What a flush has failed to save may be there all the same, and show the backup. So the
    // metadata goes first: it names the data.
    Common::TraceExceptionOf([this] {
        // If this fails, the next line is not reached, and the data that the metadata still names
        // stays.
        Common::ThrowIfError(metadata_stream_->ContinueAt(kept_metadata_));
        Common::ThrowIfError(data_stream_->ContinueAt(kept_data_));
    });
}

std::unique_ptr<BlockSparser> OutputArchive::TrySparse() try {
    // Null means that the session ends without freeing anything, be it that nothing is to be freed
    // or that preparing it failed. Freeing takes kFreeUnusedData and, besides, a last session that
    // was broken or interrupted, or changes in invalidation_.
    const PreloadSessionResult last = input_.GetPreloadSessionResult();
    if (options_->GetOperationValue() != kFreeUnusedData ||
        (last != SF_BROKEN && last != SF_INTERRUPTED && !invalidation_.HasChanges()))
        return {};
    return std::make_unique<BlockSparser>(
        input_, ItemTable(input_), data_->GetFile(), data_start_, [this](uint64_t id) {
            return input_.GetInvalidateItemsSupp().IsItemInvalidated(id) == ITEM_VALID;
        });
} catch (const Error& error) {
    Common::TraceCommonError(3, error);
    return {};
}

void OutputArchive::EndSession(BlockSparser* sparser) {
    // Must precede the summary, which tells how much data there is: GetDataSize counts differently
    // once this is set. The checkpoint belongs to the session too, so it comes before DoFinish.
    if (sparser) used_data_size_ = sparser->GetUsedSize();
    metadata_manager_->DoSummary();
    if (sparser && sparser->CanFree()) metadata_manager_->WriteCheckpoint();
    metadata_manager_->DoFinish(last_item_id_);
    metadata_manager_.reset();
}

// The used size takes the place of the old total. With 10 new, 100 old and 60 used, non-resident
// data gives 110 before it is known and 70 afterwards. Other types then give only what is new.
uint64_t OutputArchive::GetDataSize(uint32_t type) const {
    const uint64_t size = data_->GetDataSize(type);
    if (!used_data_size_) return size + input_.GetDataSize(type);
    return size + (type == TYPE_DATA_NON_RESIDENT ? *used_data_size_ : 0);
}

}  // namespace ArchiveApi
