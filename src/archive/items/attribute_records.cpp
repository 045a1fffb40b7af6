/*
 * Writes the attributes of an item into its record. Resident attributes go in with their data, or
 * with a digest when the data is kept in the deduplication storage; for a part of a non-resident
 * attribute only its place and size are written. The order and width of the values are the stored
 * format, so a reader has to follow them exactly.
 */
#include "archive/items/attribute_records.h"

#include <span>

#include "archive/format/output_streams.h"
#include "archive/items/key_value_storage.h"
#include "archive/items/marks.h"
#include "archive/items/output_archive.h"

namespace ArchiveApi {

void WriteResidentAttributes(OutputItem& item, SimpleOutputStream& stream) {
    const auto& attributes = item.GetResidentAttributes();
    stream.WriteValue<uint32_t>(attributes.size());
    for (const ResidentAttribute& attribute : attributes) {
        std::span<const uint8_t> data = attribute.data;
        // Declared outside the condition because data may point into it until the bytes are
        // written below.
        Md5Digest key;
        if (attribute.id & DEDUBLICATED_RESIDENT)
            data = key = item.GetArchive().GetDedublicationStorage().Put(attribute.data);
        // The flag stays in the id, so a reader can tell a digest from the data itself. An
        // attribute of 300 bytes is stored with size 16 and its MD5 digest if flagged, else with
        // size 300 and its bytes.
        stream.WriteValue(attribute.id);
        stream.WriteValue<uint16_t>(data.size());
        stream.Write(data.data(), data.size());
    }
}

void WriteNonresidentToStream(SimpleOutputStream& stream, const NonresidentPart& part) {
    if (!part.begin || !part.end) throw Common::Error(Messages::LibraryInternalError);
    const uint32_t unit_span = GetUnitSpan(*part.begin, *part.end);
    // These values are written with the types they have, so changing the type of a getter or field
    // changes the format.
    stream.WriteValue(part.begin->GetUnitOffset());
    stream.WriteValue(part.begin->GetOffsetInUnit());
    stream.WriteValue(part.size);
    stream.WriteValue(unit_span);
}

}  // namespace ArchiveApi
