#pragma once

#include "archive/sessions/client/collect_batches.h"

namespace VizOdiziv {

// Writes the root of a storage, in an archive that was opened in this mode.
std::unique_ptr<ItemWriter> CreateSimpleItemWriter(std::shared_ptr<ClientWriteSession> session,
                                                   const Common::String& storage_name,
                                                   const StorageItemOptions& options,
                                                   uint32_t mode);

}  // namespace VizOdiziv
