#pragma once

#include "archive/format/reading/input_archive.h"
#include "archive/format/records/hash_block_index.h"

namespace ArchiveApi {

class KeptItems;

// Finds all blocks with digests that new items may use again. What can't be read is left out.
std::unique_ptr<HashBlockIndex> IndexHashBlocks(InputArchive& input, KeptItems& kept_items);

}  // namespace ArchiveApi
