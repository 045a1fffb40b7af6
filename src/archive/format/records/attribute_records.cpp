/*
 * Stores where a part of an attribute lies, from its two marks and its size.
 */
#include "archive/format/records/attribute_records.h"

#include "archive/format/messages.h"
#include "archive/format/units/output_streams.h"

namespace ArchiveApi {

void WriteNonresidentToStream(SimpleOutputStream& stream, const NonresidentPart& part) {
    if (!part.begin || !part.end) throw Common::Error(Messages::LibraryInternalError);
    // Worked out before the first write, so that a throw here leaves nothing half written.
    const uint32_t unit_span = GetUnitSpan(*part.begin, *part.end);
    stream.WriteValue(part.begin->GetUnitOffset());
    stream.WriteValue(part.begin->GetOffsetInUnit());
    stream.WriteValue(part.size);
    stream.WriteValue(unit_span);
}

}  // namespace ArchiveApi
