#pragma once

#include <memory>

#include "archive/format/units/unit.h"

namespace ArchiveApi {

// A place in data that is being written. Where it lies in the file is known once its unit has been
// placed there; until then Resolve gives false, and the others throw LibraryInternalError.
class Mark {
public:
    virtual ~Mark() = default;
    virtual bool Resolve() = 0;
    virtual uint64_t GetUnitOffset() = 0;
    virtual uint32_t GetUnitSize() = 0;
    virtual uint32_t GetOffsetInUnit() = 0;
};

// ---- Marks that are made of others

// A stored run of bytes: the place of the first, in a "unit" that reaches to the end of the one
// with the last. So are all marks of blocks that new items may use again.
class BlockMark final : public Mark {
public:
    BlockMark(std::shared_ptr<Mark> first, std::shared_ptr<Mark> last)
        : first_(std::move(first)), last_(std::move(last)) {}

    bool Resolve() override { return first_->Resolve() && last_->Resolve(); }
    uint64_t GetUnitOffset() override { return first_->GetUnitOffset(); }
    uint32_t GetUnitSize() override;
    uint32_t GetOffsetInUnit() override { return first_->GetOffsetInUnit(); }

private:
    std::shared_ptr<Mark> first_, last_;
};

// An offset where units end, and no place in data: what else is asked throws InvalidApiUsage.
class EndMark : public Mark {
public:
    uint32_t GetUnitSize() final;
    uint32_t GetOffsetInUnit() final;
};

class EmulateEndMark final : public EndMark {
public:
    explicit EmulateEndMark(uint64_t unit_offset) : unit_offset_(unit_offset) {}

    bool Resolve() override { return true; }
    uint64_t GetUnitOffset() override { return unit_offset_; }

private:
    uint64_t unit_offset_;
};

// The end of a mark's unit.
class EmulateSummEndMark final : public EndMark {
public:
    explicit EmulateSummEndMark(std::shared_ptr<Mark> mark) : mark_(std::move(mark)) {}

    bool Resolve() override { return mark_->Resolve(); }
    uint64_t GetUnitOffset() override { return mark_->GetUnitOffset() + mark_->GetUnitSize(); }

private:
    std::shared_ptr<Mark> mark_;
};

// The size of the units from the one with the first mark to the second, or to the end of the first
// when both lie there. Throws LibraryInternalError for marks that don't follow each other within 4
// GiB.
uint32_t GetUnitSpan(Mark& begin, Mark& end);

}  // namespace ArchiveApi
