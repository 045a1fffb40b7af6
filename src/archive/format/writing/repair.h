#pragma once

#include "core/common/error.h"

namespace ArchiveApi {

class OutputArchive;

// The work of CreateRepairOperation.
Common::Error RepairImpl(OutputArchive& archive);

}  // namespace ArchiveApi
