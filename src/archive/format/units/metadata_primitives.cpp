#include "archive/format/units/metadata_primitives.h"

#include <cstring>

#include "archive/format/units/output_streams.h"
#include "core/common/safe_assert.h"

namespace ArchiveApi {

SizedBlockWriter::SizedBlockWriter(RandomOutputStream& stream)
    : stream_(stream), start_(stream.Reserve(sizeof(uint32_t))) {}

SizedBlockWriter::~SizedBlockWriter() {
    try {
        const uint32_t size = stream_.GetPosition() - start_ - sizeof size;
        stream_.WriteTo(start_, &size, sizeof size);
    } catch (const Common::Error&) {
        SAFE_ASSERT(!"The stream was flushed within a block");
    }
}

void SkipSizedBlock(SimpleInputStream& stream) { ReadSizedStruct(stream, nullptr, 0); }

void ReadSizedStruct(SimpleInputStream& stream, void* record, size_t size) {
    const uint32_t stored_size = ReadExact<uint32_t>(stream);
    const size_t read = std::min<size_t>(size, stored_size), rest = stored_size - read;
    if (size > 0) std::memset(record, 0, size);
    if ((read > 0 && stream.Read(record, read) != read) || (rest > 0 && stream.Skip(rest) != rest))
        throw Common::Error(Messages::ArchiveReadError).AddReason(stream.GetError());
}

void ReadRawAccess(const RawAccessRecord& source, uint64_t offset, void* buffer, size_t size) {
    UnitPosition position = source.position;
    position.offset_in_unit += offset;
    if (offset + size > source.size || source.manager->ReadAt(position, buffer, size) != size)
        throw MakeMetadataReadError(position);
}

}  // namespace ArchiveApi
