#pragma once

#include "archive/items/archive_options.h"
#include "archive/items/output_item.h"

namespace ArchiveApi {

class MetadataManager;
class OutputStreamManager;
class Stream;

using HashBlockIndex = std::map<std::array<uint8_t, 16>, std::shared_ptr<Mark>>;  // by MD5

// The writing half of an archive: one session. It owns the items that are written, hands out ids
// and handles, writes the records of closed items when there are enough of them, and ends the
// session. One thread at a time uses it.
class OutputArchive {
public:
    // `input` is the archive as it was before this session; it may be empty, and outlives this.
    // Without `reuse_metadata`, the metadata file is written anew.
    OutputArchive(std::shared_ptr<Stream> metadata, std::shared_ptr<Stream> data,
                  InputArchive& input, std::shared_ptr<ArchiveOptions> options,
                  bool reuse_metadata);
    ~OutputArchive();  // what was not finished has no end record, and never was

    ArchiveOptions& GetOptions() { return *options_; }
    InputArchive& GetUsedInputArchive() { return input_; }
    OutputStreamManager& GetDataStreamManager() { return *data_; }
    KeyValueStorage& GetDedublicationStorage() { return *deduplication_; }
    OutputInvalidateSupp& GetInvalidateSupp() { return invalidation_; }
    HashBlockIndex* GetHashBlockIndex() { return hash_blocks_.get(); }  // null: not asked for

    // ---- Items

    uint64_t NewItemId();
    // A handle of an item that is open, closed but not written yet, or new. The last one that goes
    // closes the item.
    std::shared_ptr<OutputItem> GetOrCreateItem(uint64_t id, uint64_t parent_id);
    std::shared_ptr<OutputItem> TakeItem(uint64_t id);  // null for one that is neither
    OutputItem* FindItem(uint64_t id);                  // open, or closed and not written yet
    OutputItem* GetUsedItem(uint64_t id);               // open
    bool IsUsed(uint64_t id) { return GetUsedItem(id); }

    // Only one item writes non-resident data at a time; the one before is flushed.
    void SetCurrentNonresidentItem(OutputItem& item);
    void CheckIntermediateFlush();

    // An item that is memorized can be found again by the place of its record.
    void MemorizeItem(uint64_t id);
    UnitPosition GetMemorizedItemPosition(uint64_t id);
    void SetItemPosition(uint64_t id, UnitPosition position);

    // ---- The session

    void StartMetadata();
    void Finish(bool commit);
    // Writes the whole tree of the input with new ids, as the only session of a new metadata file.
    Common::Error Consolidate();

    uint64_t GetDataSize(uint32_t type);  // of all sessions
    uint64_t GetCurrentSize() { return GetDataSize(TYPE_DATA_NON_RESIDENT); }
    bool HasQuota();
};

}  // namespace ArchiveApi
