#pragma once

#include <deque>

#include "archive/format/units/unit_reader.h"

// Which units make up the metadata. A kill takes the end of the last unit, and a power cut that or
// whole pages. The next backup voids such a unit with one of type BLOCK_TYPE_REVERT, which takes
// back what stands before it: one unit, or all in a row that have no end.
//
// All else is damage, and stays: a unit that has its end, but not what stands before that.
namespace ArchiveApi {

// Bytes between units of encrypted files: the rest of a cipher block, and the first of a chain.
constexpr uint64_t kMostFiller = 2 * kCipherBlock;

struct MetadataEnd {
    uint64_t offset = 0;        // where to write next; behind the end of a file that was cut
    uint32_t revert_count = 0;  // how many units must void the end first
    bool is_damaged = false;    // backups may be missing, and not because of a crash
};

// Gives the units of all sessions. `end` is complete after the last one.
class MetadataStreamProducer {
public:
    MetadataStreamProducer(InputStreamManager& manager, MetadataEnd& end);
    // Of a unit, which may be damaged, or the place where one was; invalid after the last one.
    UnitPosition GetNextPosition();
    // How many bytes before the unit that was given last belong to none.
    uint64_t GetGap() const { return gap_; }

private:
    struct Unit {
        uint64_t offset, gap;
    };
    bool FindMore();
    bool FindLostUnit(uint64_t start, uint64_t end);
    void Revert();
    void FinishEnd();
    bool IsDamaged(const Unit& unit);

    InputStreamManager& manager_;
    MetadataEnd& end_;
    uint64_t cursor_;
    std::deque<Unit> units_;     // that come next; the last one may be taken back
    std::vector<Unit> endless_;  // behind them: what follows tells whether they count
    bool is_reverted_ = false;
    uint64_t gap_ = 0;
};

}  // namespace ArchiveApi
