#pragma once

#include "core/common/error.h"

namespace ArchiveApi {

class OutputArchive;

// The work of CreateRepairOperation, which only looks for damage. What a crash has left, the next
// session puts in order: broken_session.h, reading/lost_data_check.h.
Common::Error RepairImpl(OutputArchive& archive);

}  // namespace ArchiveApi
