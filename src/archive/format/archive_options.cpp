#include "archive/format/archive_options.h"

#include <bit>

namespace ArchiveApi {

void StoredArchiveOptions::ApplyTo(ArchiveOptions& options) const {
    if (!(flags & kUncompressedHeader)) options.EnableCompressedHeader();
    if (flags & kSessionFlag) options.SetSessionFlag(true);
    if (schema_version != 0) options.SetSchemaVersion(schema_version);
    if (hash_block_size != 0) options.SetHashBlockSize(hash_block_size);
    // Any other is damage, which no checksum tells, and could make each unit take up to 4 GiB.
    if (std::has_single_bit(data_padding)) options.SetDataPadding(data_padding);
}

StoredArchiveOptions StoreArchiveOptions(const ArchiveOptions& options) {
    StoredArchiveOptions stored{};
    if (options.GetSessionFlag()) stored.flags |= StoredArchiveOptions::kSessionFlag;
    if (!options.IsCompressedHeader()) stored.flags |= StoredArchiveOptions::kUncompressedHeader;
    stored.data_padding = options.GetDataPadding();
    stored.schema_version = options.GetSchemaVersion();
    return stored;
}

}  // namespace ArchiveApi
