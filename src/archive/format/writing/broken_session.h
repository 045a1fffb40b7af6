#pragma once

namespace ArchiveApi {

class MetadataManager;
class OutputArchive;

// Completes the last session of the input, which never ended. Items that were open when it broke
// off are known from the way to others, and have no place among the children of their parents.
// They get one; all else is in the file.
void CompleteBrokenSession(OutputArchive& archive, MetadataManager& metadata);

}  // namespace ArchiveApi
