#pragma once

#include "archive/format/archive_options.h"
#include "archive/format/records/invalidation.h"
#include "archive/format/records/shared_values.h"
#include "archive/format/writing/deduplication_index.h"
#include "archive/format/writing/item_positions.h"
#include "archive/format/writing/output_item.h"

namespace ArchiveApi {

class BlockSparser;
class KeptItems;
class MetadataManager;
class OutputStreamManager;
class StoredItem;
class Stream;

// The operation value with which space that nothing needs any more is given back.
constexpr uint32_t kFreeUnusedData = 1;
// That has happened before the session, which says so.
constexpr uint32_t kUnusedDataIsFree = 2;

// The items of a session whose records are not written yet, by id.
struct PendingItem {
    std::unique_ptr<OutputItem> item;
    std::weak_ptr<OutputItem> handle;
    bool is_used = true;  // somebody may still change it, or add children
};
using PendingItems = std::map<uint64_t, PendingItem>;

// The writing half of an archive: one session. It owns the items that are written, hands out ids
// and handles, writes the records of closed items when there are enough of them, and ends the
// session. One thread at a time uses it.
class OutputArchive {
public:
    // `input` is the archive as it was before this session; it may be empty, and outlives this.
    // With `reuse_metadata` the session follows those of the metadata file; else that is a new one.
    // Throws InvalidApiUsage for a stream that can't be written, and MetadataOnBadSector for an
    // input that the disk can't read.
    OutputArchive(std::shared_ptr<Stream> metadata, std::shared_ptr<Stream> data,
                  InputArchive& input, std::shared_ptr<ArchiveOptions> options,
                  bool reuse_metadata);
    ~OutputArchive();  // a session that was not finished never was

    ArchiveOptions& GetOptions() { return *options_; }
    InputArchive& GetUsedInputArchive() { return input_; }
    OutputStreamManager& GetDataStreamManager() { return *data_; }
    SharedValues& GetDedublicationStorage() { return *deduplication_; }
    OutputInvalidateSupp& GetInvalidateSupp() { return invalidation_; }
    OutputLinkHelper& GetLinkHelper() { return links_; }
    // Of the blocks that are stored already, from the first call on. Null unless equal blocks are
    // to be stored once.
    HashBlockIndex* GetHashBlockIndex();
    // Those of the input whose data new items may use again.
    KeptItems& GetKeptItems();

    // ---- Items

    uint64_t NewItemId();
    // A handle of an item that is open, closed but not written yet, or new. The last one that goes
    // closes the item. What fails then is thrown by Finish.
    std::shared_ptr<OutputItem> GetOrCreateItem(uint64_t id, uint64_t parent_id);
    std::shared_ptr<OutputItem> TakeItem(uint64_t id);  // null for one that would be new
    OutputItem* FindItem(uint64_t id);                  // the same, without a handle
    OutputItem* GetUsedItem(uint64_t id);               // null unless it is open

    // Only one item writes non-resident data at a time; the one before is flushed.
    void SetCurrentNonresidentItem(OutputItem& item);
    void CheckIntermediateFlush(const OutputItem* closed = nullptr);

    // An open item that is memorized can be found again by the place of its record, once that is
    // written. Until then, and for others, the position is invalid.
    void MemorizeItem(uint64_t id);
    void SetItemPosition(uint64_t id, UnitPosition position);
    UnitPosition GetMemorizedItemPosition(uint64_t id) const;

    // ---- The session

    // Writes what comes before the first item, unless that was done. A session that never ended
    // gets its end first.
    void StartMetadata();
    // The session counts once this has returned. Throws InvalidApiUsage while an item is open. When
    // a file fails, the session is taken back.
    void Finish();
    // What the session has declared invalid so far stays so, also if the session never ends. After
    // a failure, Finish throws the same.
    void SaveInvalidation();
    // When a file has failed, as on a full disk, cuts both back to where the session began, or last
    // saved that: there would be no room for the next one.
    void TakeBackAfterFailure();
    // Instead of all that: writes the whole tree of the input with new ids, as the only session of
    // a new metadata file. The data stays where it is. What is still used of it can be given, where
    // the rest was freed.
    Common::Error Consolidate(std::optional<uint64_t> used_data_size);

    uint64_t GetDataSize(uint32_t type) const;  // by DataType, of all sessions
    uint64_t GetCurrentSize() const { return GetDataSize(TYPE_DATA_NON_RESIDENT); }

private:
    void ReleaseItem(OutputItem& item) noexcept;
    void MarkItemAsFree(OutputItem& item);

    uint64_t GetEstimatedSize() const;
    void TraceState(const char* stage) const;
    void FlushItemData();
    void IntermediateFlush();
    std::unique_ptr<BlockSparser> TrySparse();
    void EndSession(BlockSparser* sparser);

    // In consolidation.cpp, as Consolidate.
    void CopyAllItems();
    void KeepWhatBelongsTo(uint64_t id, const StoredItem& item);

    const std::shared_ptr<Stream> metadata_stream_, data_stream_;
    InputArchive& input_;
    const std::shared_ptr<ArchiveOptions> options_;
    const bool reuse_metadata_;
    std::unique_ptr<OutputStreamManager> metadata_, data_;
    std::unique_ptr<MetadataManager> metadata_manager_;  // while there is a session

    uint64_t data_start_ = 0;                     // of what this session adds
    uint64_t kept_metadata_ = 0, kept_data_ = 0;  // of the files, whatever fails
    uint64_t last_item_id_;
    PendingItems items_;
    uint64_t closed_size_ = 0;            // about that of the records that can be written
    OutputItem* current_item_ = nullptr;  // that writes non-resident data
    Common::Error close_error_;           // the first that Finish has to tell

    std::shared_ptr<SharedValues> deduplication_;
    std::unique_ptr<HashBlockIndex> hash_blocks_;
    std::unique_ptr<KeptItems> kept_items_;
    OutputInvalidateSupp invalidation_;
    OutputLinkHelper links_;
    std::map<uint64_t, UnitPosition> memorized_;  // invalid: where links_ says
    std::optional<uint64_t> used_data_size_;      // of the data file, once the rest is to be freed

    const std::shared_ptr<void> alive_ = std::make_shared<char>();  // handles may stay longer
};

}  // namespace ArchiveApi
