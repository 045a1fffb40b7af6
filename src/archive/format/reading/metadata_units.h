#pragma once

#include <optional>

#include "archive/format/units/unit_reader.h"

// Which units make up the metadata. A backup that was killed may leave damaged ones at the end. The
// next one voids them with a unit of type BLOCK_TYPE_REVERT, which takes back what stands before
// it: one whole unit, or all damaged ones in a row.
namespace ArchiveApi {

enum MetadataTail : uint32_t {
    METADATA_GOOD = 0,
    METADATA_INCOMPLETE = 1,  // what is written next has to void the end first
    METADATA_BROKEN = 2,      // there is damage, not only at the end: nothing may be appended
};

struct MetadataEnd {
    // Backups may be missing, and not because of a crash.
    bool IsDamaged() const { return tail == METADATA_BROKEN || has_gap; }

    MetadataTail tail = METADATA_GOOD;
    uint64_t offset = 0;        // where to write next; behind the end of a file that was cut
    uint32_t revert_count = 0;  // how many units must void the end
    bool has_gap = false;       // between units lies what is none, but may have been one
};

// Gives the units of all sessions. `end` is complete after the last one.
class MetadataStreamProducer {
public:
    MetadataStreamProducer(InputStreamManager& manager, MetadataEnd& end);
    UnitPosition GetNextPosition();  // invalid after the last one
    // Whether a unit may be missing between the one that was given last and the one before it.
    bool IsBehindGap() const { return is_behind_gap_; }

private:
    struct Unit {
        uint64_t offset;
        bool is_revert, is_behind_gap;
    };
    std::optional<Unit> FindNext();

    InputStreamManager& manager_;
    MetadataEnd& end_;
    uint64_t cursor_;
    std::optional<Unit> current_;
    bool is_behind_gap_ = false;
};

}  // namespace ArchiveApi
