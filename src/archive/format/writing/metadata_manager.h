#pragma once

#include <deque>
#include <map>

#include "archive/format/writing/output_archive.h"

namespace ArchiveApi {

class RandomOutputStream;

// The links of a session: for each policy, pairs of the linked item and the one that links to it.
using LinkCollector = std::map<uint16_t, std::vector<std::pair<uint64_t, uint64_t>>>;

// Writes the metadata of a session: records, which it packs into units. What a unit refers to is on
// the disk before the unit is, and that one before the next: whatever is left after a crash is the
// beginning of the session, and can be read.
//
// A call at the wrong time, of a session or outside, throws InvalidApiUsage. A failure ends the
// session.
class MetadataManager {
public:
    MetadataManager(OutputArchive& archive, OutputStreamManager& metadata,
                    OutputStreamManager& data);
    ~MetadataManager();

    // ---- Before a session

    // Takes back the last unit of the file, or all damaged ones at its end.
    void DoRevertLastBlock();
    // Goes on with the last session of the file, which has no end.
    void DoStartSynchro();
    void DoStart();
    // For a new file that nobody opens before its only session has ended: only the list of data
    // units and the end wait for the disk.
    void SyncOnlyTheEnd() { syncs_ = false; }

    // ---- In a session

    // Writes the records of the closed items, beginning with the children of the first item, and
    // takes them out of the table. Open ones stay there, and their own children may follow later.
    void DoMetadataTree(PendingItems& items);
    // Items that were declared invalid, from this id on, and those that were cut.
    void DoInvalidateItems(uint64_t first_id);
    // New values that items share, how much data there is, and the data units written.
    void DoSummary();
    void DoUnitInfo(UnitsIterator& units);  // other data units
    // The space of items that were declared invalid before may be free from now on.
    void WriteCheckpoint();
    void FlushCurrentStream();

    // Both end a session; the first is for one that was continued.
    void DoSynchro(uint64_t last_item_id);
    void DoFinish(uint64_t last_item_id);

private:
    void CheckStarted(bool expected, Common::Here here = {}) const;
    RandomOutputStream& GetStream();
    void WriteTag(uint16_t tag);
    void SyncData();
    void SyncMetadata();

    std::vector<uint64_t> TakeClosedChildren(PendingItems& items, OutputItem& parent);
    void OutputMetadataTreeRoot(PendingItems& items, OutputItem& anchor);
    void OutputPath(const std::vector<OutputItem*>& path);
    void OutputMetadataChildren(PendingItems& items, std::vector<uint64_t> children);
    void OutputItemRecord(OutputItem& item);
    void OutputNonresidentAttribute(const NonresidentAttribute& attribute);
    void DoLinks();

    OutputArchive& archive_;
    OutputStreamManager &metadata_, &data_;
    bool started_ = false;
    bool syncs_ = true;                           // each unit
    std::unique_ptr<RandomOutputStream> stream_;  // the unit that is being filled
    LinkCollector links_;                         // of the items in it
    std::deque<OutputItem*> open_items_;          // whose children are still to be written
    uint64_t data_end_ = 0;                       // of the data that items refer to
};

}  // namespace ArchiveApi
