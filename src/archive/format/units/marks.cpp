#include "archive/format/units/marks.h"

#include "archive/format/messages.h"
#include "core/common/error.h"
#include "core/common/safe_assert.h"

namespace ArchiveApi {

uint32_t BlockMark::GetUnitSize() {
    EmulateSummEndMark end(last_);
    return GetUnitSpan(*first_, end);
}

uint32_t EndMark::GetUnitSize() { throw Common::Error(Messages::InvalidApiUsage); }
uint32_t EndMark::GetOffsetInUnit() { throw Common::Error(Messages::InvalidApiUsage); }

uint32_t GetUnitSpan(Mark& begin, Mark& end) {
    const uint64_t offset = begin.GetUnitOffset();
    uint64_t end_offset = end.GetUnitOffset();
    if (end_offset == offset) end_offset += begin.GetUnitSize();
    const bool is_span = end_offset > offset && end_offset - offset <= UINT32_MAX;
    SAFE_ASSERT(is_span);
    if (!is_span) throw Common::Error(Messages::LibraryInternalError);
    return end_offset - offset;
}

}  // namespace ArchiveApi
